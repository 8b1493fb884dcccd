#include "Runtime/Network/ServerSocket.h"
#include "Runtime/Network/SocketStream.h"
#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>

#include <netinet/in.h>
#include <string>
#include <sys/resource.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

TEST(SocketStream, CarriesMoreThanTheSystemBuffers)
{
    ServerSocket server(AF_INET, SOCK_STREAM, IPPROTO_TCP);
    ASSERT_EQ(server.StartListening("127.0.0.1", 0, true), ServerSocket::kListening);
    CapturedLog log;
    EXPECT_EQ(server.StartListening("127.0.0.1", 0, true), ServerSocket::kAlreadyListening);
    EXPECT_EQ(log.TakeText(), "already listening\n");

    std::string data(4 << 20, 'x'), received(data.size(), '?');
    data.back() = 'y';
    const auto send = [&]
    {
        SocketStream stream(Socket::Connect("127.0.0.1", server.GetPort(), 1000), false);
        EXPECT_TRUE(stream.SendAll(data.data(), data.size() / 2, 1000));
        EXPECT_TRUE(stream.SendAll(&data[data.size() / 2], data.size() / 2)); // without a time-out
    };
    std::thread sender(send);
    SocketStream stream(server.Accept(), false);
    EXPECT_TRUE(stream.RecvAll(received.data(), received.size(), 1000));
    EXPECT_TRUE(received == data);
    sender.join();

    EXPECT_EQ(stream.GetPollResult(true, 0), SocketStream::kClosedByPeer);
    char byte;
    EXPECT_TRUE(stream.IsConnected());
    EXPECT_EQ(stream.Recv(&byte, 1), 0);
    EXPECT_FALSE(stream.IsConnected());
    EXPECT_FALSE(stream.RecvAll(&byte, 1));
}

TEST(Socket, SaysWhyItCannotConnect)
{
    int port;
    {
        ServerSocket server(AF_INET, SOCK_STREAM, IPPROTO_TCP);
        server.StartListening("127.0.0.1", 0, false);
        port = server.GetPort();
    }
    CapturedLog log;
    EXPECT_EQ(Socket::Connect("127.0.0.1", port, 1000), -1);
    EXPECT_EQ(log.TakeText(), "Socket: connect failed, error: Connection refused(111)\n");
    EXPECT_EQ(Socket::Connect("127.0.0.1", port, 1000, true), -1);
    EXPECT_EQ(log.TakeText(), "");
}

// The player raises the limit of open files: descriptors may be larger than a select set.
TEST(SocketStream, WaitsOnLargeDescriptors)
{
    rlimit limit;
    getrlimit(RLIMIT_NOFILE, &limit);
    limit.rlim_cur = std::min<rlim_t>(limit.rlim_max, 4096);
    setrlimit(RLIMIT_NOFILE, &limit);
    int pair[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, pair), 0);
    ASSERT_EQ(dup2(pair[0], 2000), 2000);
    SocketStream stream(2000, false);
    EXPECT_EQ(stream.GetPollResult(true, 1), SocketStream::kNotReady);
    EXPECT_EQ(write(pair[1], "x", 1), 1);
    EXPECT_EQ(stream.GetPollResult(true, 1), SocketStream::kReady);
    close(pair[0]);
    close(pair[1]);
}
