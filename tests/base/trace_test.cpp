/*
 * Checks what CTracer passes to its output and how CObject counts references. Listener puts an
 * output into the one global tracer, so a test sees the messages of Trace as well as those about
 * wrong counts, and takes it out again when its scope ends. The test with several processes writes
 * a file instead and leaves the inspection to a Python script.
 */
#include "base/object.h"
#include "base/trace.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

using namespace BSE;

namespace {

// Collects messages while it lives.
class Listener {
public:
    Listener() { CTracer::Get().SetOutput(std::make_unique<Output>(messages)); }
    // Output holds a reference to messages, so it must leave the tracer before the vector is
    // destroyed; the destructor's body runs before the members go.
    ~Listener() { CTracer::Get().SetOutput(nullptr); }

    std::vector<std::string> messages;

private:
    class Output : public CTraceOutput {
    public:
        explicit Output(std::vector<std::string>& messages) : m_messages(messages) {}
        bool IsOpen() const override { return true; }
        bool Write(std::uint32_t, std::uint32_t, TraceSeverity, std::string_view, std::string_view,
                   std::string_view message) override {
            m_messages.emplace_back(message);
            // Spoils errno, so that LeavesErrnoAlone can tell whether Trace restores it.
            errno = EIO;
            return true;
        }

    private:
        std::vector<std::string>& m_messages;
    };
};

class CCounted : public CObject {
public:
    explicit CCounted(bool& isAlive) : m_isAlive(isAlive) { m_isAlive = true; }
    ~CCounted() override { m_isAlive = false; }

private:
    bool& m_isAlive;
};

} // namespace

TEST(Trace, CutsLongMessagesBetweenCharacters) {
    Listener listener;
    Trace(TraceSeverity::Detail, "Test", "%s", std::string(2000, 'x'));
    Trace(TraceSeverity::Detail, "Test", "x%S", std::u16string(2000, u'\u00E9'));
    ASSERT_EQ(listener.messages.size(), 2u);
    EXPECT_EQ(listener.messages[0], std::string(1023, 'x'));
    EXPECT_EQ(listener.messages[1].size(), 1023u);
    // With the x, 1 + 511 * 2 bytes filled all 1023. Without it, 511 characters make 1022; the
    // next would need 1024, and half a character must not be passed on.
    Trace(TraceSeverity::Detail, "Test", "%S", std::u16string(2000, u'\u00E9'));
    EXPECT_EQ(listener.messages[2].size(), 1022u);
}

TEST(Trace, LeavesErrnoAlone) {
    Listener listener;
    errno = ENOENT;
    Trace(TraceSeverity::Detail, "Test", "text");
    EXPECT_EQ(errno, ENOENT);
}

TEST(Trace, SeveralProcessesShareOneFile) {
    const std::filesystem::path folder = testing::TempDir() + "trace" + std::to_string(getpid());
    std::filesystem::create_directories(folder);
    std::vector<pid_t> children;
    // Only the parent goes on looping; a child writes its 100 records and leaves by _exit, so it
    // runs neither the remaining tests nor the exit handlers it inherited.
    for (int i = 0; i < 8; ++i) {
        const pid_t child = fork();
        if (child != 0) {
            children.push_back(child);
            continue;
        }
        CTracer::Get().SetOutput((folder / "%s.csv").c_str());
        CTracer::Get().SetProduct("a \"b\", c");
        bool isWritten = true;
        for (int n = 0; n < 100; ++n)
            isWritten &= Trace(TraceSeverity::Detail, "Test", "record %d, \"%s\"\n", n, "caf\xC3\xA9 \xFF");
        _exit(isWritten ? 0 : 1);
    }
    for (const pid_t child : children) {
        int status = 1;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    }
    // The temporary stream closes at the end of the statement, so the script is complete before
    // Python starts. It wants one file with one header and 800 whole rows, each process's records
    // in order; decoding would fail if the byte FF had been written raw.
    std::ofstream(folder / "check.py") << R"(
import csv, glob, re, sys
[name] = glob.glob(sys.argv[1] + '/*.csv')
assert re.search(r'/\d{4}-\d\d-\d\d\.csv$', name), name
header, *rows = csv.reader(open(name, newline='', encoding='utf-8'))
assert header == 'Time,Process,Thread,Severity,Product,Component,Message'.split(','), header
assert len(rows) == 800, len(rows)
by_process = {}
for time, process, thread, *rest, message in rows:
    assert re.fullmatch(r'\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3}(Z|[+-]\d\d:\d\d)', time), time
    assert rest == ['D', 'a "b", c', 'Test'], rest
    by_process.setdefault(process, []).append(message)
assert len(by_process) == 8
for messages in by_process.values():
    for n, message in enumerate(messages):
        assert message.startswith(f'record {n}, "caf\u00e9 ') and message.endswith('"'), message
)";
    const std::string command = "python3 " + (folder / "check.py").string() + " " + folder.string();
    EXPECT_EQ(std::system(command.c_str()), 0);
    std::filesystem::remove_all(folder);
}

TEST(Object, DiesWithItsLastPointer) {
    Listener listener;
    bool isAlive = false;
    auto first = MakeObject<CCounted>(isAlive);
    CObjectPtr<CObject> second = first;
    const auto& same = first;
    // Self-assignment must leave the count at 2; one reference lost would end the object at the
    // next Reset, while second still points to it.
    first = same;
    first.Reset();
    EXPECT_TRUE(isAlive);
    second.Reset();
    EXPECT_FALSE(isAlive);
    EXPECT_TRUE(listener.messages.empty());
}

TEST(Object, TracesWrongCounts) {
    Listener listener;
    bool isAlive = false;
    auto* object = new CCounted(isAlive);
    // A new object starts with count 0, so this Release makes it -1, which is traced and doesn't
    // destroy the object. Three AddRef calls bring it to 2, and deleting it with references left
    // is traced too.
    EXPECT_EQ(object->Release(), -1);
    EXPECT_TRUE(isAlive);
    object->AddRef();
    object->AddRef();
    object->AddRef();
    delete object;
    EXPECT_EQ(listener.messages, (std::vector<std::string>{"m_nRefCount == -1", "m_nRefCount == 2"}));
}
