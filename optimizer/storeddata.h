// New data as a file stores them.
#pragma once

#include "base/streams/stream.h"
#include "common/budget.h"
#include "pdf/core/object.h"

#include <cstdint>

namespace PDF {

constexpr std::int64_t kFilterCost = 20; // of the entry

// Compressed where that saves something. Large data are judged by their beginning.
struct CStoredData {
    CStoredData() = default;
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

// Undoes the first filters of a stream as far as they only make its data printable, or compress them less
// than Flate does. Where no others are left, the data are stored as if they had come plain. They stay as they
// are where that saves nothing, where the budget doesn't hold them, where parameters have no value yet, and
// where they show a fault, which each reader takes in its own way.
void UndoWeakFilters(const CIndirectPtr& object, common::Budget& budget);

} // namespace PDF
