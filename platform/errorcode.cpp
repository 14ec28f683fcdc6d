/*
 * Translates the system's errno values into the platform's codes, and codes into text. One table
 * serves both directions, so an error's code and its message can't drift apart. ThrowIfPassing
 * turns two of the codes into exceptions, and ErrnoKeeper carries errno unchanged across a scope.
 */
#include "platform/errorcode.h"

#include <cerrno>
#include <new>
#include <string_view>
#include <system_error>

namespace platform {

namespace {

struct Row {
    Code code;
    std::u16string_view text;
    int numbers[4]; // the errno values that mean it
};

// Searched from the top, so a number listed twice would give the upper row's code. Rows without
// numbers are found only by their code.
constexpr Row kRows[] = {
    {NoError, u"The operation completed successfully", {}},
    {FileNotFound, u"The file cannot be found", {ENOENT}},
    {PathNotFound, u"The path cannot be found", {ENOTDIR, ELOOP}},
    {TooManyOpenFiles, u"Too many files are open", {EMFILE, ENFILE}},
    {AccessDenied, u"Access is denied", {EACCES, EPERM, EISDIR}},
    {6, u"The handle is invalid", {EBADF}},
    {NotEnoughMemory, u"There is not enough memory", {ENOMEM}},
    {17, u"The file cannot be moved to a different disk", {EXDEV}},
    {WriteProtected, u"The medium is write-protected", {EROFS}},
    {GeneralFailure, u"A device does not work", {EIO, ENXIO, ENODEV}},
    {InUse, u"The file is in use", {EBUSY, ETXTBSY}},
    {87, u"A parameter is incorrect", {EINVAL}},
    {BrokenPipe, u"The pipe has been ended", {EPIPE}},
    {DiskFull, u"There is not enough space on the disk", {ENOSPC, EDQUOT, EFBIG}},
    {InvalidName, u"The file name is incorrect", {EILSEQ}},
    {ModuleNotFound, u"The module cannot be found", {}},
    {SymbolNotFound, u"The module has no such function", {}},
    {145, u"The folder is not empty", {ENOTEMPTY}},
    {BadArguments, u"One or more arguments are not correct", {}},
    {AlreadyExists, u"The file exists already", {EEXIST}},
    {206, u"The file name is too long", {ENAMETOOLONG}},
    {WouldBlock, u"The operation would have to wait", {EAGAIN}},
    {10047, u"The address family is not supported", {EAFNOSUPPORT}},
    {10050, u"The network is down", {ENETDOWN}},
    {10051, u"The network cannot be reached", {ENETUNREACH}},
    {10053, u"The connection was given up", {ECONNABORTED}},
    {ConnectionReset, u"The peer reset the connection", {ECONNRESET}},
    {10057, u"There is no connection", {ENOTCONN}},
    {TimedOut, u"The peer did not answer in time", {ETIMEDOUT}},
    {ConnectionRefused, u"The peer refused the connection", {ECONNREFUSED}},
    {10065, u"The host cannot be reached", {EHOSTUNREACH}},
    {HostNotFound, u"The host is not known", {}},
    {11002, u"The name service did not answer", {}},
    {11003, u"The name service failed", {}},
};

} // namespace

Code CodeFromErrno(int number) noexcept {
    // Answered before the search because unused places in the rows hold zero too; the result would
    // otherwise depend on the order of rows.
    if (number == 0) return NoError;
    for (const Row& row : kRows)
        for (int known : row.numbers)
            if (known == number) return row.code;
    // An unlisted number still has to be reported as a failure.
    return GeneralFailure;
}

// Returns normally for other codes, which the caller must still handle. ENFILE shares its code
// with EMFILE and so is thrown as EMFILE.
void ThrowIfPassing(Code code) {
    if (code == NotEnoughMemory) throw std::bad_alloc();
    if (code == TooManyOpenFiles) throw std::system_error(EMFILE, std::generic_category());
}

std::u16string CodeText(Code code) {
    for (const Row& row : kRows)
        if (row.code == code) return std::u16string(row.text);
    // Empty for a code that has no row.
    return {};
}

// Takes the value at construction, so it must be created before the calls that might change errno.
ErrnoKeeper::ErrnoKeeper() noexcept : m_errno(errno) {}
ErrnoKeeper::~ErrnoKeeper() {
    errno = m_errno;
}

} // namespace platform
