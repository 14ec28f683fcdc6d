// Error numbers as hosts of the library know them, whatever the system underneath calls them.
#pragma once

#include <cstdint>
#include <string>

namespace platform {

// 0 is success. Hosts compare against these numbers, so they never change.
using Code = std::uint32_t;

inline constexpr Code NoError = 0;
inline constexpr Code FileNotFound = 2;
inline constexpr Code PathNotFound = 3;
inline constexpr Code TooManyOpenFiles = 4;
inline constexpr Code AccessDenied = 5;
inline constexpr Code NotEnoughMemory = 8;
inline constexpr Code WriteProtected = 19;
inline constexpr Code GeneralFailure = 31;
inline constexpr Code InUse = 32;
inline constexpr Code BrokenPipe = 109;
inline constexpr Code DiskFull = 112;
inline constexpr Code InvalidName = 123;
inline constexpr Code ModuleNotFound = 126;
inline constexpr Code SymbolNotFound = 127;
inline constexpr Code BadArguments = 160;
inline constexpr Code AlreadyExists = 183;
inline constexpr Code WouldBlock = 10035;
inline constexpr Code ConnectionReset = 10054;
inline constexpr Code TimedOut = 10060;
inline constexpr Code ConnectionRefused = 10061;
inline constexpr Code HostNotFound = 11001;

[[nodiscard]] Code CodeFromErrno(int number) noexcept;

// Throws for what the system lacks only at the moment: memory, or room for another open file. For whoever
// remembers the answer.
void ThrowIfPassing(Code code);

// English text of a code, without a full stop; empty when the code is unknown.
[[nodiscard]] std::u16string CodeText(Code code);

// Puts errno back when it goes, so that tracing and clean-up never change what a caller is about to read.
class ErrnoKeeper {
public:
    ErrnoKeeper() noexcept;
    ~ErrnoKeeper();
    ErrnoKeeper(const ErrnoKeeper&) = delete;
    ErrnoKeeper& operator=(const ErrnoKeeper&) = delete;

private:
    int m_errno;
};

} // namespace platform
