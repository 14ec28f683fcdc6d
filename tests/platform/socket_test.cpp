/*
 * Takes a client socket through a whole connection to a listener on this machine, then through a
 * refused one, and checks that a bad host name gives no addresses. The steps of the first test
 * build on each other, since each relies on what the server end has just done.
 */
#include "platform/socket.h"
#include "tests/loopback.h"

#include <gtest/gtest.h>

#include <sys/socket.h>
#include <unistd.h>

using namespace platform;

TEST(Socket, TalksToAServerOnThisMachine) {
    const CLoopback loopback;
    std::vector<Address> addresses;
    ASSERT_EQ(ResolveHost("127.0.0.1", loopback.port, Family::Any, addresses), NoError);
    ASSERT_EQ(addresses.size(), 1u);
    EXPECT_EQ(AddressText(addresses[0]), "127.0.0.1");

    Code code;
    bool ended;
    char got[10] = {};
    Socket client = Socket::Connect(addresses[0], code);
    ASSERT_TRUE(client.IsOpen()) << code;
    // One thread is enough: the system completes the connection in the listener's queue before
    // accept is called.
    const int server = accept(loopback.listener, nullptr, nullptr);
    EXPECT_EQ(client.Send("abc", 3, code), 3u);
    EXPECT_EQ(read(server, got, sizeof got), 3);

    EXPECT_EQ(client.Receive(got, sizeof got, 0, ended, code), 0u);
    EXPECT_EQ(code, TimedOut);
    EXPECT_FALSE(ended);
    EXPECT_TRUE(client.IsIdle(code));

    EXPECT_EQ(write(server, "xy", 2), 2);
    EXPECT_EQ(client.Receive(got, sizeof got, 5, ended, code), 2u);
    close(server);
    // Zero bytes with ended set means that the peer closed; the earlier zero came with TimedOut.
    EXPECT_EQ(client.Receive(got, sizeof got, 5, ended, code), 0u);
    EXPECT_TRUE(ended);
    EXPECT_EQ(code, NoError);
    while (client.Send("abc", 3, code) == 3) {
    } // the peer's refusal takes a moment to arrive
    EXPECT_NE(code, NoError);

    close(loopback.listener);
    EXPECT_FALSE(Socket::Connect(addresses[0], code).IsOpen());
    EXPECT_EQ(code, ConnectionRefused);
}

TEST(Socket, UnknownHostsHaveNoAddress) {
    std::vector<Address> addresses;
    EXPECT_NE(ResolveHost("no host", 80, Family::Any, addresses), NoError);
    EXPECT_TRUE(addresses.empty());
}
