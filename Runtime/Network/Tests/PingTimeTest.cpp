#include "Runtime/Network/PingTime.h"
#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>

#include <string>
#include <sys/socket.h>
#include <unistd.h>

static int s_Host; // the other end of the last ping's socket

static int OpenPair(const sockaddr*, uint32_t)
{
    int pair[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_DGRAM, 0, pair), 0);
    EXPECT_EQ(write(pair[1], "answer", 6), 6);
    s_Host = pair[1];
    return pair[0];
}

TEST(PingTime, SendsAnEchoRequest)
{
    SetPingSocketOpener(&OpenPair);
    PingTime* ping = PingTime::Create("127.0.0.1");
    EXPECT_EQ(ping->GetTime(), -1);
    ping->Retain();
    PingJob(ping);
    EXPECT_TRUE(ping->IsDone());
    EXPECT_GE(ping->GetTime(), 0);
    ping->Release();

    // The sum 0x0800 + 27 * 0x5858 + 0x5800 is 0x9B148: with the carry 0xB151, and its complement is 0x4EAE.
    char request[100];
    ASSERT_EQ(read(s_Host, request, sizeof(request)), 64);
    EXPECT_EQ(std::string(request, 64),
              std::string("\x08\0\x4E\xAE\0\0\0\0", 8) + std::string(55, 'X') + std::string(1, '\0'));
    close(s_Host);
    SetPingSocketOpener(nullptr);
}

TEST(PingTime, EndsWithoutATimeUnlessTheAddressNeverWorks)
{
    const struct
    {
        const char* ip;
        bool isDone;
        const char* error;
    } cases[] = {
        {"1.2.3.4.5:6", true, "Incorrectly formatted IP address.\n"},
        {"", false, "No IP present in PingTime structure.\n"},
        {"::ffff:1.2.3.4", false, "Ping address is IPv4 mapped to IPv6, but we do not handle mapped addresses.\n"},
    };
    for (const auto& [ip, isDone, error] : cases)
    {
        SCOPED_TRACE(ip);
        CapturedLog log;
        PingTime* ping = PingTime::Create(ip);
        ping->Retain();
        PingJob(ping);
        EXPECT_EQ(ping->IsDone(), isDone);
        EXPECT_EQ(ping->GetTime(), -1);
        EXPECT_EQ(log.TakeText(), error);
        ping->Release();
    }
}
