// What the tests of filters put around them.
#pragma once

#include "base/errorcontext.h"
#include "base/streams/stream.h"
#include "tests/errorrecorder.h"

#include <algorithm>
#include <vector>

namespace BSE {

using Bytes = std::vector<unsigned char>;

// A source that can only be read byte by byte is one that goes on behind the coded data, as around the inline
// images of a page: nothing of what follows may be taken.
class CStrictSource final : public IByteStream {
public:
    explicit CStrictSource(Bytes data) : m_data(std::move(data)) {}
    bool IsValid() const override { return true; }
    std::int64_t GetLength() override { return -1; }
    bool IsSeekable() const override { return false; }
    bool Rewind() override { return m_next == 0; }
    bool Skip(std::uint64_t) override { return true; }
    std::int64_t GetPos() override { return static_cast<std::int64_t>(m_next); }
    bool SetPos(std::int64_t position) override { return position == GetPos(); }
    std::uint64_t GetBufferSize() const override { return 1; }
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override {
        count = std::min<std::uint64_t>(count, m_data.size() - m_next);
        std::copy_n(m_data.begin() + static_cast<std::ptrdiff_t>(m_next), count, to);
        m_next += count;
        return count;
    }
    std::uint64_t Write(const unsigned char*, std::uint64_t) override { return 0; }

private:
    Bytes m_data;
    std::size_t m_next = 0;
};

} // namespace BSE
