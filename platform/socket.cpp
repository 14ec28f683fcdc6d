/*
 * Resolves host names and carries bytes over blocking TCP connections, reporting failures of the
 * system as codes. The addresses that ResolveHost finds are meant for Socket::Connect, whose
 * result then sends and receives until it is closed. A descriptor belongs to one Socket at a time
 * and moves along with it; -1 stands for none. Time limits are kept by Wait, which polls before
 * the blocking call, and errno must survive from the failing call to its translation.
 */
#include "platform/socket.h"

#include "platform/descriptor.h"

#include <netdb.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <memory>
#include <utility>

namespace platform {

namespace {

Code CodeFromResolver(int result) {
    switch (result) {
    case 0:
        return NoError;
    case EAI_AGAIN:
        return 11002;
    case EAI_FAIL:
        return 11003;
    case EAI_MEMORY:
        return NotEnoughMemory;
    case EAI_SYSTEM:
        return CodeFromErrno(errno);
    default:
        return HostNotFound;
    }
}

const sockaddr* SystemAddress(const Address& address) {
    return reinterpret_cast<const sockaddr*>(address.bytes);
}

// What the socket is ready for, 0 when the time is up, below 0 on failure. Negative seconds wait without
// limit.
int Wait(int descriptor, short events, int seconds) {
    using namespace std::chrono;
    // Fixed once, so that signals which interrupt poll don't prolong the wait.
    const auto end = steady_clock::now() + std::chrono::seconds(std::max(seconds, 0));
    for (;;) {
        pollfd item{descriptor, events, 0};
        // Rounded up: with 0.4 ms left, a time-out of 0 would make the loop spin until the end.
        const auto left = std::max(ceil<milliseconds>(end - steady_clock::now()), milliseconds(0));
        // One poll lasts 1000 seconds at most, which fits an int; a limit of 1500 seconds takes
        // two rounds.
        const int timeout =
            seconds < 0 ? -1 : static_cast<int>(std::min<std::int64_t>(left.count(), 1'000'000));
        const int result = poll(&item, 1, timeout);
        // May hold POLLERR or POLLHUP, which poll reports unasked, so a positive result needn't
        // mean the wanted event.
        if (result > 0) return item.revents;
        if (result < 0 && errno != EINTR) return -1;
        if (seconds >= 0 && steady_clock::now() >= end) return 0;
    }
}

} // namespace

Code ResolveHost(const std::string& host, std::uint16_t port, Family family,
                 std::vector<Address>& addresses) {
    addrinfo hints{};
    hints.ai_family = family == Family::IPv4 ? AF_INET : family == Family::IPv6 ? AF_INET6 : AF_UNSPEC;
    // Without a socket type, getaddrinfo would list the same address once for each type.
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_protocol = IPPROTO_TCP;
    addrinfo* found = nullptr;
    const std::string service = std::to_string(port);
    const int result = getaddrinfo(host.c_str(), service.c_str(), &hints, &found);
    if (result != 0) return CodeFromResolver(result);
    const std::unique_ptr<addrinfo, void (*)(addrinfo*)> list(found, &freeaddrinfo);
    for (const addrinfo* entry = found; entry; entry = entry->ai_next) {
        Address address;
        if (entry->ai_addrlen > sizeof address.bytes) continue;
        address.length = entry->ai_addrlen;
        std::memcpy(address.bytes, entry->ai_addr, entry->ai_addrlen);
        // Added behind what the caller already has there; a failed lookup returns before this and
        // leaves the list as it was.
        addresses.push_back(address);
    }
    return NoError;
}

std::string AddressText(const Address& address) {
    char text[NI_MAXHOST];
    const int result =
        getnameinfo(SystemAddress(address), address.length, text, sizeof text, nullptr, 0, NI_NUMERICHOST);
    return result == 0 ? text : std::string();
}

Socket::~Socket() {
    Close();
}

Socket::Socket(Socket&& other) noexcept : m_descriptor(std::exchange(other.m_descriptor, -1)) {}

Socket& Socket::operator=(Socket&& other) noexcept {
    // Moving a socket to itself would otherwise close its own connection.
    if (this != &other) {
        Close();
        m_descriptor = std::exchange(other.m_descriptor, -1);
    }
    return *this;
}

Socket Socket::Connect(const Address& address, Code& code) {
    code = NoError;
    Socket connection(socket(SystemAddress(address)->sa_family, SOCK_STREAM | SOCK_CLOEXEC, IPPROTO_TCP));
    int result = connection.IsOpen() ? 0 : -1;
    if (result == 0) result = connect(connection.m_descriptor, SystemAddress(address), address.length);
    if (result < 0 && errno == EINTR && connection.IsOpen()) {
        // Interrupted, it goes on by itself; asking for it again would be an error.
        socklen_t size = sizeof result;
        // SO_ERROR tells how the connection attempt ended. It is stored right in errno, where the
        // translation below looks for it.
        result = Wait(connection.m_descriptor, POLLOUT, -1) > 0 &&
                         getsockopt(connection.m_descriptor, SOL_SOCKET, SO_ERROR, &errno, &size) == 0 &&
                         errno == 0
                     ? 0
                     : -1;
    }
    if (result == 0) return connection;
    code = CodeFromErrno(errno);
    return {};
}

std::size_t Socket::Receive(void* to, std::size_t count, int timeoutSeconds, bool& ended, Code& code) {
    ended = false;
    code = NoError;
    // recv would return 0 for an empty request, which would pass for the end of the connection.
    if (count == 0) return 0;
    if (timeoutSeconds >= 0) {
        const int ready = Wait(m_descriptor, POLLIN, timeoutSeconds);
        if (ready <= 0) {
            code = ready == 0 ? TimedOut : CodeFromErrno(errno);
            return 0;
        }
    }
    const ssize_t got = Uninterrupted([&] { return recv(m_descriptor, to, count, 0); });
    if (got < 0) code = CodeFromErrno(errno);
    ended = got == 0;
    return got < 0 ? 0 : static_cast<std::size_t>(got);
}

std::size_t Socket::Send(const void* from, std::size_t count, Code& code) {
    // May take fewer bytes than `count`; the caller has to send the rest.
    const ssize_t sent = Uninterrupted([&] { return send(m_descriptor, from, count, MSG_NOSIGNAL); });
    code = sent < 0 ? CodeFromErrno(errno) : NoError;
    return sent < 0 ? 0 : static_cast<std::size_t>(sent);
}

bool Socket::IsIdle(Code& code) {
    // POLLOUT is asked for too, so a quiet connection answers as soon as it can be written instead
    // of waiting for data. POLLIN also comes when the peer has closed, so such a connection isn't
    // idle.
    const int ready = Wait(m_descriptor, POLLIN | POLLOUT, -1);
    code = ready < 0 ? CodeFromErrno(errno) : NoError;
    return ready > 0 && !(ready & (POLLIN | POLLHUP | POLLERR));
}

Code Socket::Close() {
    if (!IsOpen()) return NoError;
    // The descriptor is forgotten even when close fails: Linux has freed the number by then, and a
    // second close could hit another file.
    return close(std::exchange(m_descriptor, -1)) == 0 ? NoError : CodeFromErrno(errno);
}

} // namespace platform
