/*
 * Tests small system services: error numbers, calendar times, UUIDs and loadable modules. The
 * cases are independent, but some change errno or the TZ variable, which belong to the thread or
 * the whole process.
 */
#include "platform/errorcode.h"
#include "platform/module.h"
#include "platform/path.h"
#include "platform/random.h"
#include "platform/time.h"

#include <gtest/gtest.h>

#include <dlfcn.h>

#include <cctype>
#include <cerrno>
#include <cstdlib>
#include <string_view>

using namespace platform;

TEST(ErrorCode, HostsKnowTheseNumbers) {
    // Different errors may share a code, as ENOSPC and EFBIG do with 112. An unknown number such
    // as 12345 falls back to 31 instead of passing through.
    const std::pair<int, Code> cases[] = {{0, 0},        {ENOENT, 2},  {EACCES, 5},        {ENOSPC, 112},
                                          {EEXIST, 183}, {EFBIG, 112}, {ETIMEDOUT, 10060}, {12345, 31}};
    for (const auto& [number, code] : cases) {
        EXPECT_EQ(CodeFromErrno(number), code);
        EXPECT_FALSE(CodeText(code).empty());
    }
    EXPECT_EQ(CodeText(99999), u"");
    errno = EEXIST;
    {
        const ErrnoKeeper keeper;
        errno = 0;
    }
    EXPECT_EQ(errno, EEXIST);
}

TEST(Time, SplitsMomentsInBothZones) {
    // A fixed rule makes the results independent of the machine's zone: POSIX writes one hour east
    // of UTC as -1. March 5 precedes the change to summer time, giving +60; July gives +120.
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    const auto text = [](const Calendar& c) {
        char buffer[100];
        std::snprintf(buffer, sizeof buffer, "%d-%d-%d %d:%d:%d.%d w%d %+d", c.year, c.month, c.day, c.hour,
                      c.minute, c.second, c.millisecond, c.weekday, c.offsetMinutes);
        return std::string(buffer);
    };
    EXPECT_EQ(text(Utc(1709643909042)), "2024-3-5 13:5:9.42 w2 +0");
    EXPECT_EQ(text(Local(1709643909042)), "2024-3-5 14:5:9.42 w2 +60");
    EXPECT_EQ(text(Local(1720000000000)), "2024-7-3 11:46:40.0 w3 +120");
    // Moments before 1970 round down, so -1 is millisecond 999 of the previous second.
    EXPECT_EQ(text(Utc(-1)), "1969-12-31 23:59:59.999 w3 +0");
    unsetenv("TZ");
    EXPECT_GT(NowMs(), 1709643909042);
}

TEST(Random, UuidsAreWellFormedAndDiffer) {
    const std::string uuid = NewUuid();
    std::string shape = uuid;
    // Upper-case digits are left as they are, so they fail the comparison of shapes.
    for (char& c : shape)
        if (std::isxdigit(static_cast<unsigned char>(c)) && !std::isupper(static_cast<unsigned char>(c)))
            c = 'x';
    EXPECT_EQ(shape, "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx");
    EXPECT_EQ(uuid[14], '4');
    EXPECT_NE(std::string_view("89ab").find(uuid[19]), std::string_view::npos);
    EXPECT_NE(uuid, NewUuid());
}

TEST(Module, LoadsByAbsolutePathOnly) {
    Code code;
    // The system's loader would search its library folders for a bare name; here it must be
    // refused.
    EXPECT_EQ(LoadModule(u"libc.so.6", code), nullptr);
    EXPECT_EQ(code, ModuleNotFound);
    EXPECT_EQ(LoadModule(u"/none.so", code), nullptr);
    EXPECT_EQ(code, ModuleNotFound);

    Dl_info library;
    // Asks which library holds getenv, to get the path of a module that surely exists.
    ASSERT_NE(dladdr(reinterpret_cast<void*>(&std::getenv), &library), 0);
    void* module = LoadModule(PathText(library.dli_fname), code);
    ASSERT_NE(module, nullptr);
    EXPECT_NE(ModuleSymbol(module, "getenv"), nullptr);
    EXPECT_EQ(ModuleSymbol(module, "no_such_function"), nullptr);
    UnloadModule(module);
}
