// New files that take the place of old ones, and what stays when they can't.
#include "base/streams/outputfile.h"
#include "tests/platform/testfolder.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/single_threaded.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

static int syncError = 0;
static bool canNameFilesLater = true;

// In place of the system's own for the whole program.
extern "C" int access(const char* path, int mode) noexcept {
    return canNameFilesLater ? faccessat(AT_FDCWD, path, mode, 0) : -1;
}
extern "C" int fsync(int) {
    errno = syncError;
    return syncError == 0 ? 0 : -1;
}

using namespace BSE;

namespace {

const std::string kNew(5000, 'n');

bool Write(COutputFile& file) {
    return file.GetStream()->WriteAll(reinterpret_cast<const unsigned char*>(kNew.data()), kNew.size());
}

class OutputFile : public testing::Test {
protected:
    void SetUp() override {
        folder.Write("old", "old");
        chmod(folder.Bytes("old").c_str(), 0640);
    }

    // The files of the folder, nothing forgotten there.
    [[nodiscard]] std::string List() const {
        std::string names;
        for (const auto& entry : std::filesystem::directory_iterator(folder.Bytes("")))
            names += entry.path().filename().native() + ' ';
        return names;
    }

    TestFolder folder;
};

} // namespace

TEST_F(OutputFile, TakesTheOldOnesPlaceOnlyWhenItIsComplete) {
    std::filesystem::create_symlink("old", folder.Bytes("link"));
    for (const bool isCommitted : {false, true}) {
        COutputFile file(folder.Path("link"));
        ASSERT_TRUE(Write(file));
        EXPECT_EQ(folder.Read("old"), "old");
        EXPECT_EQ(isCommitted && file.Commit(), isCommitted);
    }
    EXPECT_EQ(folder.Read("old"), kNew);
    EXPECT_TRUE(std::filesystem::is_symlink(folder.Bytes("link")));
    struct stat status;
    stat(folder.Bytes("old").c_str(), &status);
    EXPECT_EQ(status.st_mode & 0777, 0640u);

    std::filesystem::remove(folder.Bytes("old"));
    COutputFile file(folder.Path("link"));
    EXPECT_TRUE(Write(file) && file.Commit());
    EXPECT_EQ(folder.Read("old"), kNew) << "a link may lead to where nothing is yet";
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.Bytes("")), {}), 2);
}

TEST_F(OutputFile, IsRefusedBeforeAnythingIsWritten) {
    const CFileStream input(folder.Path("old"), FileMode::Read, nullptr);
    for (const std::u16string& path :
         {folder.Path("old"), folder.Path(""), folder.Path("none/new"), std::u16string()})
        EXPECT_FALSE(COutputFile(path).IsValid());
    EXPECT_EQ(List(), "old ");
    EXPECT_EQ(folder.Read("old"), "old");
}

// Disks that are full or broken may tell so only when they are asked whether everything has arrived.
TEST_F(OutputFile, LeavesTheOldOneWhenTheDiskHasLostTheData) {
    for (const int error : {EIO, ENOSPC}) {
        COutputFile file(folder.Path("old"));
        EXPECT_TRUE(Write(file));
        syncError = error;
        EXPECT_FALSE(file.Commit());
        syncError = 0;
        EXPECT_EQ(folder.Read("old"), "old");
    }
    EXPECT_EQ(List(), "old ");
}

// Some disks have no files without a name. Whoever stops the program there finds the folder as it was.
TEST_F(OutputFile, LeavesNothingBehindWhenTheProcessIsStopped) {
    canNameFilesLater = false;
    __libc_single_threaded = true; // whatever threads other tests have had
    for (const int stop : {SIGHUP, SIGINT, SIGTERM}) {
        const pid_t child = fork();
        if (child == 0) {
            COutputFile file(folder.Path("old"));
            const bool isBesideIt = Write(file) && List() != "old ";
            _exit(isBesideIt ? raise(stop) : 1);
        }
        int status = 0;
        waitpid(child, &status, 0);
        EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == stop) << status;
        EXPECT_EQ(List(), "old ");
    }
    COutputFile file(folder.Path("old"));
    EXPECT_TRUE(Write(file) && file.Commit());
    EXPECT_EQ(folder.Read("old"), kNew);
    EXPECT_EQ(signal(SIGINT, SIG_DFL), SIG_DFL) << "the host's signals are as before";
    __libc_single_threaded = false;
    const COutputFile other(folder.Path("old"));
    EXPECT_EQ(signal(SIGINT, SIG_DFL), SIG_DFL) << "another thread may set them at any moment";
    canNameFilesLater = true;
}

// Signals that nobody handles don't end the first process of a container.
TEST_F(OutputFile, IsCompletedWhereTheProcessOutlivesItsStop) {
    constexpr int kNoContainer = 77;
    const pid_t child = fork();
    if (child == 0) {
        if (unshare(CLONE_NEWPID) != 0 && unshare(CLONE_NEWUSER | CLONE_NEWPID) != 0) _exit(kNoContainer);
        const pid_t first = fork();
        if (first == 0) {
            canNameFilesLater = false;
            __libc_single_threaded = true;
            COutputFile file(folder.Path("new"));
            const bool isBesideIt = Write(file) && List() != "old ";
            for (const int stop : {SIGHUP, SIGINT, SIGTERM}) raise(stop);
            _exit(isBesideIt && file.Commit() ? 0 : 1);
        }
        int status = 0;
        _exit(first > 0 && waitpid(first, &status, 0) == first && status == 0 ? 0 : 1);
    }
    int status = 0;
    waitpid(child, &status, 0);
    if (WIFEXITED(status) && WEXITSTATUS(status) == kNoContainer) GTEST_SKIP() << "no rights to make one";
    EXPECT_EQ(status, 0);
    EXPECT_EQ(folder.Read("new"), kNew);
}

// Root may write everywhere, so the test goes on as somebody else then.
TEST_F(OutputFile, IsCopiedIntoTheOldOneWhereTheFolderTakesNoNewFile) {
    const uid_t nobody = 65534;
    const bool isRoot = geteuid() == 0;
    chmod(folder.Bytes("").c_str(), 0555);
    ASSERT_TRUE(!isRoot || (chown(folder.Bytes("old").c_str(), nobody, nobody) == 0 && seteuid(nobody) == 0));
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    for (const rlim_t room : {rlim_t{1000}, before.rlim_cur}) {
        COutputFile file(folder.Path("old"));
        EXPECT_TRUE(Write(file));
        const rlimit limit{room, before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
        const bool isDone = file.Commit();
        setrlimit(RLIMIT_FSIZE, &before);
        EXPECT_EQ(isDone, room > 1000);
        EXPECT_EQ(folder.Read("old"), isDone ? kNew : "old");
    }
    EXPECT_TRUE(!isRoot || seteuid(0) == 0);
    chmod(folder.Bytes("").c_str(), 0755);
}

TEST_F(OutputFile, OfAPipeIsWrittenStraight) {
    const std::string pipe = folder.Bytes("pipe");
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    const int reader = open(pipe.c_str(), O_RDONLY | O_NONBLOCK);
    {
        COutputFile file(folder.Path("pipe"));
        EXPECT_FALSE(file.GetStream()->IsSeekable());
        EXPECT_TRUE(Write(file) && file.Commit());
    }
    std::string got(2 * kNew.size(), '\0');
    EXPECT_EQ(read(reader, got.data(), got.size()), static_cast<ssize_t>(kNew.size()));
    close(reader);
    EXPECT_TRUE(std::filesystem::is_fifo(pipe));
}
