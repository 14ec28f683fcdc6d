/*
 * Connects to a host over TCP and moves bytes in both directions, tracing what happens on the way.
 * The constructor resolves the name and tries the addresses in turn. The result of the latest
 * operation stays in m_error, which serves the caller as an explanation and Read as its memory of
 * a timeout. Writing clears that memory, so a request has to be written before reading can go on
 * after a timeout.
 */
#include "base/net/tcp.h"

#include "base/trace.h"

#include <vector>

namespace BSE {
namespace {

constexpr std::string_view kComponent = "TCP";

} // namespace

CTCPStream::CTCPStream(const std::string& host, std::uint16_t port, int timeoutSeconds)
    : m_timeout(timeoutSeconds) {
    std::vector<platform::Address> addresses;
    m_error = platform::ResolveHost(host, port, platform::Family::Any, addresses);
    if (m_error != platform::NoError) {
        Trace(TraceSeverity::Error, kComponent, "Resolving host '%s' failed with error %d: %S", host, m_error,
              platform::CodeText(m_error));
    }
    for (const platform::Address& address : addresses) {
        // Each attempt overwrites m_error, so when none succeeds the code of the last address
        // remains.
        Connect(address, port);
        if (IsValid()) return;
    }
}

void CTCPStream::Connect(const platform::Address& address, std::uint16_t port) {
    m_socket = platform::Socket::Connect(address, m_error);
    if (IsValid()) {
        Trace(TraceSeverity::Detail, kComponent, "[%u] Connection to [%s]:%d established.", m_socket.Number(),
              platform::AddressText(address), port);
    } else {
        Trace(TraceSeverity::Error, kComponent, "Connection to [%s]:%d failed with error %d: %S",
              platform::AddressText(address), port, m_error, platform::CodeText(m_error));
    }
}

bool CTCPStream::Close() {
    // Closing twice does no harm: the destructor calls this again after an explicit Close.
    if (!m_socket.IsOpen()) return true;
    // Fetched while the socket is still open, for the trace messages below.
    const std::uint32_t number = m_socket.Number();
    m_error = m_socket.Close();
    if (m_error == platform::NoError) {
        Trace(TraceSeverity::Detail, kComponent, "[%u] Socket closed.", number);
    } else {
        Trace(TraceSeverity::Error, kComponent, "[%u] Closing socket failed with error %d: %S", number,
              m_error, platform::CodeText(m_error));
    }
    return m_error == platform::NoError;
}

std::uint64_t CTCPStream::Read(unsigned char* to, std::uint64_t count) {
    // With a timeout of 120 seconds, a caller that reads again gets 0 at once and doesn't wait
    // another 120.
    if (m_error == platform::TimedOut) return 0;
    // Cleared first, so that 0 bytes without an error mean the end of input or a read that
    // couldn't start.
    m_error = platform::NoError;
    if (!IsValid() || count == 0) return 0;
    bool isEnd = false;
    const std::size_t got = m_socket.Receive(to, count, m_timeout, isEnd, m_error);
    // Once set, the flag stays set for the life of the stream.
    m_isEndOfInput |= isEnd;
    if (m_error == platform::TimedOut) {
        Trace(TraceSeverity::Error, kComponent, "[%u] Timeout during read.", m_socket.Number());
    } else if (m_error != platform::NoError) {
        TraceError("Receive");
    }
    return got;
}

std::uint64_t CTCPStream::Write(const unsigned char* from, std::uint64_t count) {
    // This also lifts the block that a timeout put on Read, even when there is nothing to write.
    m_error = platform::NoError;
    if (!IsValid() || count == 0) return 0;
    const std::size_t sent = m_socket.Send(from, count, m_error);
    if (m_error != platform::NoError) TraceError("Send");
    return sent;
}

void CTCPStream::TraceError(std::string_view what) const {
    // Takes the code from m_error, so it must be called before another operation replaces it.
    Trace(TraceSeverity::Error, kComponent, "[%u] %s failed with error %d: %S", m_socket.Number(), what,
          m_error, platform::CodeText(m_error));
}

} // namespace BSE
