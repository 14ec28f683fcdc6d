#pragma once

#include "base/streams/filter.h"

namespace BSE {

// The complement of every bit of the source.
class CInvertDecodeFilter final : public CBufferedDecodeFilter {
public:
    explicit CInvertDecodeFilter(CByteStreamPtr source) : CBufferedDecodeFilter(std::move(source), nullptr) {}

    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;
};

} // namespace BSE
