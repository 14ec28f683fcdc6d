// New data as a file stores them.
#pragma once

#include "base/filters/flate.h"
#include "base/streams/memory.h"
#include "pdf/core/streamobject.h"

#include <cstdint>

namespace PDF {

constexpr std::int64_t kFilterCost = 20; // of the entry

// Compressed, unless they are too short for that.
struct CStoredData {
    explicit CStoredData(const BSE::CByteStreamPtr& data) : stream(data) {
        const auto target = BSE::MakeObject<BSE::CMemoryStream>();
        const BSE::CByteStreamPtr encoder = BSE::MakeObject<BSE::CFlateEncodeFilter>(
            target, nullptr, BSE::FlateFormat::Zlib, data->GetLength());
        data->Rewind();
        // Encrypted data don't know their length, but the encoder has counted them.
        if (!encoder->CopyFrom(data.Get(), BSE::kToEnd) || !encoder->Finish()) return;
        if (target->GetLength() + kFilterCost >= encoder->GetLength()) return;
        stream = target;
        isCompressed = true;
    }
    [[nodiscard]] std::int64_t GetSize() const {
        return stream->GetLength() + (isCompressed ? kFilterCost : 0);
    }
    void PutInto(const CIndirectPtr& object) const {
        if (isCompressed) object.AddEntry("Filter", Make<CNameObject>("FlateDecode"));
        object->SetStreamObject(Make<CStreamObject>(stream));
    }

    BSE::CByteStreamPtr stream;
    bool isCompressed = false;
};

} // namespace PDF
