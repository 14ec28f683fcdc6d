#pragma once

#include "base/streams/stream.h"
#include "platform/socket.h"

#include <cstdint>
#include <string>

namespace BSE {

// A blocking connection. Nothing here is reported: after a read or write of 0 elements GetError tells what
// happened, and whoever asked for the connection makes an error of it.
class CTCPStream final : public IByteStream {
public:
    // Connects to the first address of the host that answers; not valid when none does. Reads give up after
    // so many seconds without data, or never when that is negative; then there is nothing to read until the
    // next request is written, and nobody waits a second time.
    CTCPStream(const std::string& host, std::uint16_t port, int timeoutSeconds = -1);
    ~CTCPStream() override { Close(); }

    [[nodiscard]] platform::Code GetError() const { return m_error; }
    void SetTimeout(int seconds) { m_timeout = seconds; }
    // Writable, with nothing to read and the peer still there.
    [[nodiscard]] bool IsIdle() { return m_socket.IsOpen() && m_socket.IsIdle(m_error); }
    // The peer has closed its side, and everything it sent has been read.
    [[nodiscard]] bool IsEndOfInput() const { return m_isEndOfInput; }
    bool Close();

    [[nodiscard]] bool IsValid() const override { return m_socket.IsOpen(); }
    [[nodiscard]] std::int64_t GetLength() override { return -1; }
    [[nodiscard]] bool IsSeekable() const override { return false; }
    bool Rewind() override { return false; }
    bool Skip(std::uint64_t) override { return false; }
    [[nodiscard]] std::int64_t GetPos() override { return -1; }
    bool SetPos(std::int64_t) override { return false; }
    [[nodiscard]] std::uint64_t GetBufferSize() const override { return kBufferSize; }
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;
    std::uint64_t Write(const unsigned char* from, std::uint64_t count) override;

private:
    void Connect(const platform::Address& address, std::uint16_t port);
    void TraceError(std::string_view what) const;

    platform::Socket m_socket;
    platform::Code m_error = platform::NoError;
    int m_timeout;
    bool m_isEndOfInput = false;
};

} // namespace BSE
