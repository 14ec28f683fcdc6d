// Servers on this machine, at a free port.
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <netinet/in.h>
#include <string>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <utility>

struct CLoopback {
    int listener = socket(AF_INET, SOCK_STREAM, 0); // the caller closes it
    std::uint16_t port = 0;

    CLoopback() {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        EXPECT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), size), 0);
        EXPECT_EQ(listen(listener, 1), 0);
        getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
        port = ntohs(address.sin_port);
    }
};

// Takes one connection, answers with fixed bytes and hangs up.
class Server {
public:
    explicit Server(std::string reply) : m_thread([this, reply = std::move(reply)] { Serve(reply); }) {}
    ~Server() { GetRequest(); }

    std::string GetHost() const { return "127.0.0.1:" + std::to_string(m_loopback.port); }
    // Waits until the client has gone; empty when none came.
    const std::string& GetRequest() {
        // False after the first join, so later calls, the destructor's among them, do not close
        // the listener twice.
        if (m_thread.joinable()) {
            // Wakes an accept that still waits and would block the join; a connection already
            // accepted is a separate socket and goes on.
            shutdown(m_loopback.listener, SHUT_RDWR);
            m_thread.join();
            close(m_loopback.listener);
        }
        return m_request;
    }

private:
    void Serve(const std::string& reply) {
        const int client = accept(m_loopback.listener, nullptr, nullptr);
        if (client < 0) return;
        char block[2048];
        // The blank line ends the header; body bytes are kept only if they arrive along with it.
        while (m_request.find("\r\n\r\n") == m_request.npos) {
            const ssize_t got = read(client, block, sizeof block);
            if (got <= 0) break;
            m_request.append(block, got);
        }
        for (std::size_t at = 0; at < reply.size();) {
            // MSG_NOSIGNAL makes a vanished client an error return instead of a SIGPIPE that would
            // end the test program.
            const ssize_t sent = send(client, reply.data() + at, reply.size() - at, MSG_NOSIGNAL);
            if (sent <= 0) break;
            at += sent;
        }
        close(client);
    }

    const CLoopback m_loopback;
    std::string m_request;
    std::thread m_thread; // last, for it uses the others
};
