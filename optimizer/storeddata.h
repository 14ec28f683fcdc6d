// New data as a file stores them.
#pragma once

#include "base/streams/stream.h"
#include "pdf/core/object.h"

#include <cstdint>

namespace PDF {

constexpr std::int64_t kFilterCost = 20; // of the entry

// Compressed where that saves something. Large data are judged by their beginning.
struct CStoredData {
    explicit CStoredData(const BSE::CByteStreamPtr& data) : CStoredData(data, data->GetLength()) {}
    // `size` may be rough: encrypted data don't know theirs.
    CStoredData(const BSE::CByteStreamPtr& data, std::int64_t size);

    [[nodiscard]] std::int64_t GetSize() const {
        return stream->GetLength() + (isCompressed ? kFilterCost : 0);
    }
    void PutInto(const CIndirectPtr& object) const;

    BSE::CByteStreamPtr stream;
    bool isCompressed = false;
};

} // namespace PDF
