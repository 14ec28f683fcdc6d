#include "base/errorcodes.h"
#include "base/net/http.h"
#include "base/net/inputstream.h"
#include "base/trace.h"
#include "base/unicode.h"
#include "platform/path.h"
#include "tests/errorrecorder.h"
#include "tests/loopback.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>

using namespace BSE;

namespace {

std::string ReadBody(const CByteStreamPtr& stream) {
    std::vector<unsigned char> bytes;
    if (stream.IsValid()) stream->ReadToEnd(bytes);
    return {bytes.begin(), bytes.end()};
}

CByteStreamPtr Open(const std::string& url, IErrorContext* context = nullptr) {
    return OpenInputStream(platform::PathText(url), context);
}

} // namespace

TEST(Http, ReadsWholeRepliesOnly) {
    const std::string ok = "HTTP/1.1 200 OK\r\n", chunked = ok + "Transfer-Encoding: chunked\r\n\r\n";
    const std::uint32_t broken = BSE_E_TCP_RESP, refused = BSE_E_HTTP_RESP;
    const struct {
        std::string reply, body;
        std::uint32_t error;
    } cases[] = {
        {ok + "content-LENGTH:  5 \r\nX: \xFF\r\n\r\nhello", "hello", 0},
        {ok + "X: " + std::string(9000, 'x') + "\r\nContent-Length: 5\r\n\r\nhello", "hello", 0},
        {"HTTP/1.1 200\r\nContent-Length: 5\r\n\r\nhello and more", "hello", 0},
        {chunked + "5;note=x\r\nhello\r\nA\r\n, chunked!\r\n0\r\nTrailer: x\r\n\r\n", "hello, chunked!", 0},
        {ok + "Content-Length: 6\r\n\r\nhello", "", broken},
        {ok + "Content-Length: 99999999999\r\n\r\nhello", "", broken},
        {ok + "Content-Length: 18446744073709551617\r\n\r\nh", "", broken},
        {ok + "Content-Length: 5\r\n", "", broken},
        {chunked + "5\r\nhello\r\n", "", broken},
        {chunked + "5\r\nhel", "", broken},
        {chunked + "5\r\nhello\r\nworld\r\n0\r\n\r\n", "", broken},
        {chunked + "FFFFFFFFFFFFFFFFF\r\nhello", "", broken},
        {"", "", broken},
        {"SSH-2.0-x\r\n\r\n", "", broken},
        {ok + "\r\nhello", "", refused},
        {"HTTP/1.1 301 Moved\r\nLocation: /x\r\nContent-Length: 5\r\n\r\nhello", "", refused},
        {"HTTP/1.1 404\r\nContent-Length: 5\r\n\r\nhello", "", refused},
        {"HTTP/1.1 404 Not Found\r\nContent-Length: 6\r\n\r\nhello", "", refused},
        {"HTTP/1.1 404 Not Found\r\nContent-Le", "", refused},
    };
    for (const auto& test : cases) {
        Server server(test.reply);
        CErrorRecorder handler;
        const auto stream = Open("http://" + server.GetHost() + "/a.pdf", &handler);
        EXPECT_EQ(stream.IsValid(), test.error == 0) << test.reply.substr(0, 200);
        EXPECT_EQ(ReadBody(stream), test.body);
        EXPECT_EQ(handler.GetLastCode(), test.error) << test.reply.substr(0, 200);
        if (stream.IsValid()) {
            EXPECT_EQ(stream->GetLength(), static_cast<std::int64_t>(test.body.size()));
            EXPECT_EQ(stream->GetName(), ToUtf16("http://" + server.GetHost() + "/a.pdf"));
        }
    }
}

TEST(Http, NoReplyIsLongerThanItMayBe) {
    const std::string ok = "HTTP/1.1 200 OK\r\n";
    for (const std::string& reply :
         {ok + "Content-Length: 9\r\n\r\nvery long",
          ok + "Transfer-Encoding: chunked\r\n\r\n4\r\nvery\r\n5\r\n long\r\n0\r\n\r\n"}) {
        for (const std::uint64_t largest : {9, 8}) {
            const Server server(reply);
            const CURL url("http://" + server.GetHost());
            CHTTP client;
            int status = 0;
            ASSERT_TRUE(client.Connect(url.GetHost(), url.GetPort()) && client.SendRequest("/"));
            EXPECT_EQ(client.ReadResponse(status, largest).IsValid(), largest == 9);
            EXPECT_EQ(status, largest == 9 ? 200 : 0);
        }
    }
}

TEST(Http, ASilentServerIsGivenUp) {
    const CLoopback server; // the system connects, nobody answers
    CHTTP client;
    int status = 200;
    EXPECT_TRUE(client.Connect("127.0.0.1", server.port, 0));
    EXPECT_TRUE(client.SendRequest("/"));
    EXPECT_FALSE(client.ReadResponse(status));
    EXPECT_EQ(status, 0);
    EXPECT_EQ(client.GetError(), platform::TimedOut);
    close(server.listener);
}

TEST(Tcp, NobodyWaitsTwiceForTheSameReply) {
    const CLoopback server;
    CTCPStream stream("127.0.0.1", server.port, 0);
    const int peer = accept(server.listener, nullptr, nullptr);
    unsigned char byte = 'x';
    EXPECT_EQ(stream.Read(&byte, 1), 0u);
    ASSERT_EQ(send(peer, "late", 4, 0), 4);
    EXPECT_EQ(stream.Read(&byte, 1), 0u);
    EXPECT_EQ(stream.GetError(), platform::TimedOut);
    stream.SetTimeout(-1);
    EXPECT_EQ(stream.Write(&byte, 1), 1u);
    EXPECT_EQ(stream.Read(&byte, 1), 1u);
    close(peer);
    close(server.listener);
}

TEST(Http, LargeBodiesComeWhole) {
    std::string body(0xA00000 + 5, '\0');
    for (std::size_t i = 0; i < body.size(); ++i) body[i] = static_cast<char>(i >> 8 ^ i);
    Server server("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body);
    EXPECT_TRUE(ReadBody(Open("http://" + server.GetHost())) == body);
}

TEST(Http, UrlsCannotAddToTheRequest) {
    const struct {
        std::string before, after, line;
    } cases[] = {
        {"", "", "GET / HTTP/1.1"},
        {"", "?a=b@c#part", "GET /?a=b@c HTTP/1.1"},
        {"", "/a b\xC3\xA9%20?x HTTP/1.1#part", "GET /a%20b%C3%A9%20?x%20HTTP/1.1 HTTP/1.1"},
        {"", "/a\r\nX: y", ""},
        {"", "/a\nX: y", ""},
        {"", "/" + std::string(1024, 'a'), ""},
    };
    for (const auto& test : cases) {
        Server server("HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\nx");
        CErrorRecorder handler;
        const auto stream = Open("http://" + test.before + server.GetHost() + test.after, &handler);
        EXPECT_EQ(stream.IsValid(), !test.line.empty()) << test.after;
        const std::string expected =
            test.line.empty()
                ? ""
                : test.line + "\r\nUser-Agent: Ostaro(TM) Library\r\nHost: " + server.GetHost() + "\r\n\r\n";
        EXPECT_EQ(server.GetRequest(), expected);
        if (test.line.empty()) {
            EXPECT_EQ(handler.codes, (std::vector<std::uint32_t>{BSE_E_HTTP_REQ, BSE_E_HTTP_RESP}));
        }
    }
    EXPECT_FALSE(CHTTP().SetHeader("X", "a\r\nY: b"));
    EXPECT_FALSE(CURL("http://h:70000/").IsValid());
    EXPECT_EQ(CURL("http://[::1]:81/x").GetHost(), "[::1]");
    EXPECT_EQ(CURL("http://[::1]:81/x").GetPort(), 81);
    EXPECT_EQ(CURL("http://me:pw@h:80/x").GetURL(), "http://h/x");
}

// Whatever happens to a request, only the server gets to see them.
TEST(Http, CredentialsAreNeverShown) {
    static std::string shown;
    class Output : public CTraceOutput {
        bool IsOpen() const override { return true; }
        bool Write(std::uint32_t, std::uint32_t, TraceSeverity, std::string_view, std::string_view,
                   std::string_view message) override {
            shown += std::string(message) + '\n';
            return true;
        }
    };
    CTracer::Get().SetOutput(std::make_unique<Output>());
    for (const std::string reply :
         {"HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\nx", "HTTP/1.1 401 No\r\n\r\n", ""}) {
        Server server(reply);
        CErrorRecorder handler;
        const auto stream = Open("http://anna:s%65cret@word@" + server.GetHost() + "/a", &handler);
        shown += ReadBody(stream) + platform::PathBytes(stream->GetName()) + '\n';
        for (const CErrorPtr& error : handler.errors) {
            shown += platform::PathBytes(error->GetMessage()) + '\n';
            for (const auto& property : error->GetProperties().GetAll())
                shown += platform::PathBytes(property.GetText()) + '\n';
        }
        EXPECT_NE(server.GetRequest().find("\r\nAuthorization: Basic YW5uYTpzZWNyZXRAd29yZA==\r\n"),
                  std::string::npos);
    }
    for (const char* url : {"http://anna:s%65cret@word@127.0.0.1:1/", "http://anna:s%65cret@word@/",
                            "http:anna:secret@word@127.0.0.1:1", "https://anna:s%65cret@word@127.0.0.1/",
                            "http://anna:s%65cret@word@\r\n/x"}) {
        CErrorRecorder handler;
        const auto stream = Open(url, &handler);
        EXPECT_FALSE(stream.IsValid());
        shown += platform::PathBytes(stream->GetName()) + '\n';
        for (const CErrorPtr& error : handler.errors)
            shown += platform::PathBytes(error->GetMessage()) + '\n';
    }
    CTracer::Get().SetOutput(nullptr);
    for (const char* secret : {"anna", "secret", "65cret", "word", "YW5u"})
        EXPECT_EQ(shown.find(secret), std::string::npos) << shown;
    EXPECT_NE(shown.find("127.0.0.1"), std::string::npos);
}

TEST(Http, FetchesFromAForeignServer) {
    const std::filesystem::path folder = testing::TempDir() + "http" + std::to_string(getpid());
    std::filesystem::create_directories(folder);
    std::string document = "%PDF-1.4\n";
    for (int i = 0; i < 100000; ++i) document += static_cast<char>(i * 31 >> 3);
    std::ofstream(folder / "a b.pdf", std::ios::binary) << document;
    const std::string command = "cd '" + folder.string() + R"(' && exec timeout 60 python3 -uc '
import http.server
server = http.server.HTTPServer(("127.0.0.1", 0), http.server.SimpleHTTPRequestHandler)
print(server.server_port)
server.handle_request()
' 2>/dev/null)";
    FILE* server = popen(command.c_str(), "r");
    int port = 0;
    ASSERT_EQ(std::fscanf(server, "%d", &port), 1);
    EXPECT_TRUE(ReadBody(Open("http://localhost:" + std::to_string(port) + "/a b.pdf")) == document);
    pclose(server);
    std::filesystem::remove_all(folder);
}

// The plug-in lies beside the program; the one built here reads a fixed text.
TEST(InputStream, OtherUrlsNeedThePlugin) {
    CErrorRecorder handler;
    EXPECT_FALSE(Open("https://h/x", &handler).IsValid());
    EXPECT_TRUE(handler.errors.empty());

    const std::filesystem::path folder =
        std::filesystem::path(platform::PathBytes(platform::ExecutablePath())).parent_path();
    const std::filesystem::path source = testing::TempDir() + "inet" + std::to_string(getpid()) + ".c";
    std::ofstream(source) << R"(
#include <string.h>
static const char text[] = "hello"; static int position;
void* INetOpen(const unsigned short* url) { return url[0] == 'f' ? &position : 0; }
void INetClose(void* resource) { position = 0; }
int INetRead(void* resource, void* to, unsigned count) {
    if (position == 5) return -1;
    if (count > 5 - position) count = 5 - position;
    memcpy(to, text + position, count); position += count; return count;
}
unsigned INetGetFilePointer(void* resource, int origin) { return origin == 2 ? 5 : 0xFFFFFFFF; }
unsigned INetSetFilePointer(void* resource, long long offset, int origin) {
    return position = origin ? position + offset : offset;
}
)";
    const std::string build =
        "cc -shared -fPIC -o '" + (folder / "inet.so").string() + "' '" + source.string() + "'";
    ASSERT_EQ(std::system(build.c_str()), 0);
    const auto stream = Open("ftp://me:pw@h/x");
    std::filesystem::remove(folder / "inet.so");
    std::filesystem::remove(source);
    ASSERT_TRUE(stream.IsValid());
    EXPECT_EQ(stream->GetLength(), 5);
    EXPECT_EQ(stream->GetName(), u"ftp://h/x");
    EXPECT_EQ(ReadBody(stream), "hello");
    EXPECT_TRUE(stream->SetPos(3));
    EXPECT_EQ(ReadBody(stream), "lo");
    EXPECT_FALSE(Open("https://h/x").IsValid());
}

TEST(InputStream, EverythingElseIsAFile) {
    const std::string path = testing::TempDir() + "HTTP:" + std::to_string(getpid());
    std::ofstream(path) << "text";
    EXPECT_EQ(ReadBody(Open(path)), "text");
    std::filesystem::remove(path);
    CErrorRecorder handler;
    EXPECT_FALSE(Open(path, &handler).IsValid());
    EXPECT_EQ(handler.GetLastCode(), 2u);
    EXPECT_FALSE(Open("").IsValid());
    EXPECT_TRUE(IsHttpUrl(u"https://x"));
    EXPECT_FALSE(IsHttpUrl(u"HTTP://x"));
}
