// Blocking TCP over IPv4 and IPv6.
#pragma once

#include "platform/errorcode.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

namespace platform {

enum class Family { Any, IPv4, IPv6 };

struct Address {
    alignas(8) unsigned char bytes[128] = {};
    std::uint32_t length = 0;
};

Code ResolveHost(const std::string& host, std::uint16_t port, Family family, std::vector<Address>& addresses);
// Numeric, without the port; empty for an address that isn't one.
[[nodiscard]] std::string AddressText(const Address& address);

// One connection. Move-only; the destructor closes it.
class Socket {
public:
    Socket() = default;
    ~Socket();
    Socket(Socket&& other) noexcept;
    Socket& operator=(Socket&& other) noexcept;

    // Waits as long as the system does.
    [[nodiscard]] static Socket Connect(const Address& address, Code& code);

    [[nodiscard]] bool IsOpen() const { return m_descriptor >= 0; }
    // For trace lines.
    [[nodiscard]] std::uint32_t Number() const { return static_cast<std::uint32_t>(m_descriptor); }

    // Up to `count` bytes. 0 with `ended` set when the peer closed its side, 0 with code 10060 when nothing
    // came in time. A negative time-out waits without limit.
    std::size_t Receive(void* to, std::size_t count, int timeoutSeconds, bool& ended, Code& code);
    // How many bytes were taken; a peer that is gone gives a code, never a signal.
    std::size_t Send(const void* from, std::size_t count, Code& code);
    // Waits until the connection can be read or written; true when there is nothing to read.
    [[nodiscard]] bool IsIdle(Code& code);
    Code Close();

private:
    explicit Socket(int descriptor) : m_descriptor(descriptor) {}

    int m_descriptor = -1;
};

} // namespace platform
