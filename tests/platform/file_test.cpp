/*
 * Tests file access against the real file system, with a fresh fixture and folder for each test.
 * OpenFile stores its outcome in the fixture's code, which the next call overwrites, so it has to
 * be checked before another file is opened. Errors are provoked with a size limit, a process's own
 * memory and a closed pipe. Those tests change state of the whole process, such as descriptor 1,
 * and put it back before they end.
 */
#include "platform/file.h"

#include "testfolder.h"

#include <cstdio>
#include <gtest/gtest.h>

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace platform;

namespace {

class FileTest : public testing::Test {
protected:
    File OpenFile(const std::string& name, Open mode) {
        return File::OpenPath(folder.Path(name), mode, code);
    }

    TestFolder folder;
    Code code = NoError;
};

} // namespace

TEST_F(FileTest, ModesCreateKeepOrEmpty) {
    const struct {
        Open mode;
        Code whenMissing;
        std::string_view afterWriting; // "ab" at position 0 of a file that held "12345"
    } cases[] = {
        {Open::Read, FileNotFound, "12345"},      {Open::CreateReadWrite, NoError, "ab"},
        {Open::ReadWrite, FileNotFound, "ab345"}, {Open::CreateWrite, NoError, "ab"},
        {Open::Append, NoError, "12345ab"},       {Open::ReadRegular, FileNotFound, "12345"},
    };
    for (const auto& c : cases) {
        // The returned file is a temporary and closes at the end of this statement. What a
        // creating mode left behind is then removed, or the next row would not find the name
        // missing.
        OpenFile("missing", c.mode);
        EXPECT_EQ(code, c.whenMissing) << int(c.mode);
        std::filesystem::remove(folder.Bytes("missing"));
        folder.Write("old", "12345");
        File file = OpenFile("old", c.mode);
        ASSERT_TRUE(file.IsOpen());
        const bool isReadOnly = c.mode == Open::Read || c.mode == Open::ReadRegular;
        // Append disregards the position, so writing at 0 gives "12345ab"; ReadWrite overwrites in
        // place and gives "ab345".
        EXPECT_EQ(file.WriteAt(0, "ab", 2), isReadOnly ? 0u : 2u);
        // The refused write is remembered, which is why closing a read-only file reports an error
        // here.
        EXPECT_EQ(file.Close() != NoError, isReadOnly);
        EXPECT_EQ(folder.Read("old"), c.afterWriting) << int(c.mode);
    }
    EXPECT_FALSE(OpenFile("", Open::Read).IsOpen());
    EXPECT_EQ(code, AccessDenied) << "a folder is no file";
    EXPECT_FALSE(OpenFile("no/file", Open::CreateWrite).IsOpen());
    EXPECT_EQ(code, PathNotFound);
    // System calls end a path at the first null character. Without the check this name would open
    // "old" itself, and CreateWrite would empty it.
    const std::u16string cut = folder.Path("old") + u'\0' + u"x";
    EXPECT_FALSE(File::OpenPath(cut, Open::CreateWrite, code).IsOpen());
    EXPECT_EQ(code, InvalidName);
}

TEST_F(FileTest, NobodyEmptiesAFileThatIsOpenForReading) {
    constexpr Open modes[] = {Open::Read, Open::CreateReadWrite, Open::ReadWrite, Open::CreateWrite,
                              Open::Append};
    for (Open first : modes) {
        for (Open second : modes) {
            folder.Write("file", "content");
            std::filesystem::remove(folder.Bytes("link"));
            // A hard link is a second name for the same file, so the conflict must be noticed by
            // the file's identity and not by its path.
            std::filesystem::create_hard_link(folder.Bytes("file"), folder.Bytes("link"));
            const File held = OpenFile("file", first);
            // Read only after the first opening, since a creating mode has emptied the file by
            // then. The second, refused opening must leave exactly this content.
            const std::string before = folder.Read("file");
            const File other = OpenFile("link", second);
            const bool mayShare = first == Open::Read && second == Open::Read;
            EXPECT_EQ(other.IsOpen(), mayShare);
            EXPECT_EQ(code, mayShare ? NoError : InUse);
            EXPECT_EQ(folder.Read("file"), before);
        }
    }
    EXPECT_TRUE(OpenFile("file", Open::CreateWrite).IsOpen()) << "closing gives the file free";
}

TEST_F(FileTest, AFullDiskIsTold) {
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // Only the soft limit is lowered; the hard one stays, so the old value can be set again. Of
    // the second 700 bytes just 300 fit below 1000.
    const rlimit small{1000, before.rlim_max};
    File file = OpenFile("file", Open::CreateReadWrite);
    setrlimit(RLIMIT_FSIZE, &small);
    const std::string data(700, 'x');
    const std::size_t first = file.WriteAt(0, data.data(), data.size());
    const std::size_t second = file.WriteAt(700, data.data(), data.size());
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_EQ(first, 700u);
    EXPECT_EQ(second, 300u);
    // With the limit lifted, writing works again, yet the earlier error stays until Close returns
    // it.
    EXPECT_EQ(file.WriteAt(0, "y", 1), 1u);
    EXPECT_EQ(file.LastError(), DiskFull) << "a failure sticks";
    EXPECT_EQ(file.Close(), DiskFull);
}

TEST_F(FileTest, AFailedReadIsNotTheEnd) {
    // Reading address 0 of the process's memory fails. A failure and the end of a file both return
    // 0 bytes, so LastError alone tells them apart, as the empty file below shows.
    File memory = File::OpenPath(u"/proc/self/mem", Open::Read, code);
    char byte;
    EXPECT_EQ(memory.ReadAt(0, &byte, 1), 0u); // nothing is mapped there
    EXPECT_EQ(memory.LastError(), GeneralFailure);

    folder.Write("file", "");
    File empty = OpenFile("file", Open::Read);
    EXPECT_EQ(empty.ReadAt(0, &byte, 1), 0u);
    EXPECT_EQ(empty.LastError(), NoError);
}

TEST_F(FileTest, AClosedPipeIsAnErrorNotTheEnd) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    std::fflush(stdout); // the report of this program so far
    const int before = dup(1);
    dup2(ends[1], 1);
    // Descriptor 1 is now the only writing end. The saved copy in before is needed to get the real
    // output back.
    close(ends[1]);
    File output = File::Standard(1);
    EXPECT_FALSE(output.IsDisk());
    EXPECT_EQ(output.Size(), -1);
    EXPECT_EQ(output.Write("abc", 3), 3u);
    char got[10];
    EXPECT_EQ(read(ends[0], got, sizeof got), 3);
    close(ends[0]);
    // The last reader is gone, so the system answers the write with EPIPE and raises SIGPIPE,
    // which by default ends a process. Getting 0 back means that the process outlived it.
    EXPECT_EQ(output.Write("abc", 3), 0u);
    EXPECT_EQ(output.Close(), BrokenPipe);
    EXPECT_NE(fcntl(1, F_GETFD), -1) << "the standard output stays open";
    dup2(before, 1);
    close(before);
}

TEST_F(FileTest, AStandardHandleGoesOnWhereOthersStopped) {
    std::fflush(stdout); // the report of this program so far
    const int before = dup(1);
    const int target = open(folder.Bytes("out").c_str(), O_CREAT | O_RDWR, 0600);
    dup2(target, 1);
    close(target);
    // This moves the shared file offset to 4. The File must continue from there and leave it at 8
    // for "three"; writing from position 0 would replace "one ".
    EXPECT_EQ(write(1, "one ", 4), 4);
    {
        File output = File::Standard(1);
        EXPECT_FALSE(output.IsDisk());
        output.Write("two ", 4);
    }
    EXPECT_EQ(write(1, "three", 5), 5);
    dup2(before, 1);
    close(before);
    EXPECT_EQ(folder.Read("out"), "one two three");
}

TEST_F(FileTest, TemporaryFilesHaveNoName) {
    File file = File::Temporary(folder.Path(""), code);
    ASSERT_TRUE(file.IsOpen());
    // Starting at 5 leaves a gap of five zero bytes, so the size becomes 8 and a read of 8 bytes
    // from position 5 gets just 3.
    EXPECT_EQ(file.WriteAt(5, "abc", 3), 3u);
    char got[8] = {};
    EXPECT_EQ(file.ReadAt(5, got, 8), 3u);
    EXPECT_STREQ(got, "abc");
    EXPECT_EQ(file.Size(), 8);
    EXPECT_TRUE(std::filesystem::is_empty(folder.Bytes("")));
}

TEST_F(FileTest, ManyProcessesAppendWholeRecordsAfterOneHeader) {
    constexpr int kProcesses = 8, kRecords = 50;
    const std::string record(300, 'r');
    for (int i = 0; i < kProcesses; ++i) {
        if (fork() == 0) {
            Code failed = NoError;
            for (int n = 0; n < kRecords; ++n)
                failed |= AppendLocked(folder.Path("log"), "head\n", record + "\n");
            // Leaves the child without unwinding: its copy of the fixture would otherwise delete
            // the folder the other processes still write to.
            _exit(failed != NoError);
        }
    }
    for (int i = 0; i < kProcesses; ++i) {
        // Starts as a failure, so a wait that delivers nothing is noticed too.
        int status = 1;
        wait(&status);
        EXPECT_EQ(status, 0);
    }
    std::string expected = "head\n";
    // All records are equal, so the order of the processes does not matter. A lost or torn record
    // or a second header does change the text.
    for (int i = 0; i < kProcesses * kRecords; ++i) expected += record + "\n";
    EXPECT_EQ(folder.Read("log"), expected);
}
