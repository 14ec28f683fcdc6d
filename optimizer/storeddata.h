// New data as a file stores them.
#pragma once

#include "base/filters/flate.h"
#include "base/streams/filestream.h"
#include "base/streams/memory.h"
#include "pdf/core/streamobject.h"

#include <cstdint>

namespace PDF {

constexpr std::int64_t kFilterCost = 20; // of the entry

// Compressed, unless they are too short for that.
struct CStoredData {
    explicit CStoredData(const BSE::CByteStreamPtr& data) : CStoredData(data, data->GetLength()) {}
    // `size` may be rough: encrypted data don't know theirs.
    CStoredData(const BSE::CByteStreamPtr& data, std::int64_t size) : stream(data) {
        const BSE::CByteStreamPtr target = MakeTarget(size);
        const BSE::CByteStreamPtr encoder = BSE::MakeObject<BSE::CFlateEncodeFilter>(
            target, nullptr, BSE::FlateFormat::Zlib, data->GetLength());
        data->Rewind();
        if (!encoder->CopyFrom(data.Get(), BSE::kToEnd) || !encoder->Finish()) return;
        // The encoder has counted what it took.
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

private:
    // Attached films may be too large for the memory.
    static BSE::CByteStreamPtr MakeTarget(std::int64_t size) {
        constexpr std::int64_t mostInMemory = 64 << 20;
        if (size > mostInMemory)
            if (auto file = BSE::MakeObject<BSE::CTempFileStream>(); file->IsValid()) return file;
        return BSE::MakeObject<BSE::CMemoryStream>();
    }
};

} // namespace PDF
