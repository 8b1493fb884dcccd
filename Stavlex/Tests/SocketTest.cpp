/*
 * Checks the text form of network addresses, then drives both ends of TCP and UDP connections over
 * loopback from a single thread. That works because the calls do not block: a test starts an
 * operation, lets Poll wait for the event, and goes on. Receivers bind port 0 and read back the
 * port they were given, which the other end needs as its target.
 */
#include "Stavlex/Socket.h"

#include <gtest/gtest.h>

#include <string>

// Starts from an address whose first byte is 1, so a text such as ::1 shows whether that byte gets
// overwritten. A family of 0 marks a refused text and must go together with an error.
static Stavlex_NetworkAddress Encode(uint32_t family, const char* text, uint16_t port = 0)
{
    Stavlex_ErrorState error = {};
    Stavlex_NetworkAddress address = {{1}};
    Stavlex_NetworkAddress_Encode(&address, family, text, port, &error);
    EXPECT_EQ(bool(error), address.family == 0) << text;
    return address;
}

TEST(StavlexNetworkAddress, ReadsAndWritesText)
{
    const Stavlex_NetworkAddress address = Encode(1, "192.168.0.1", 80);
    // The length is given because the text holds zeros. Bytes 0-15 are the address, 16-17 the port
    // with its high byte first (80 is 0x00 0x50), and the family starts at 18.
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(&address), 24),
              std::string("\xC0\xA8\x00\x01\0\0\0\0\0\0\0\0\0\0\0\0\x00\x50\x01\0\0\0\0\0", 24));

    const std::pair<const char*, const char*> cases[] = {
        {"::1", "::1"},
        {"::", "::"},
        {"fe80::", "fe80::"},
        {"::FFFF:10.0.0.1", "::ffff:10.0.0.1"},
        {"::1.2.3.4", "::102:304"},
        {"1:0:2:3:4:5:6:7", "1:0:2:3:4:5:6:7"},
        {"1:0:0:2:0:0:0:3", "1:0:0:2::3"},
        {"10:0:0:2:3:0:0:30", "10::2:3:0:0:30"},
        {"1:2:3:4:5:6:7::", "1:2:3:4:5:6:7:0"},
    };
    for (const auto& [text, expected] : cases)
    {
        const Stavlex_NetworkAddress encoded = Encode(2, text);
        char decoded[64] = "";
        Stavlex_ErrorState error = {};
        Stavlex_NetworkAddress_Decode(&encoded, nullptr, decoded, sizeof(decoded), nullptr, &error);
        EXPECT_STREQ(decoded, expected);
    }
    for (const char* text : {"192.168.00.1", "256.1.1.1", "1.2.3", "1.2.3.4.", "", "::1"})
        EXPECT_EQ(Encode(1, text).family, 0) << text;
    for (const char* text :
         {"1:2:3:4:5:6:7:8::", "1:2:3:4:5:6:7", "12345::", "::1::", ":1:2:3:4:5:6:7", "1.2.3.4", "::%1"})
        EXPECT_EQ(Encode(2, text).family, 0) << text;

    char narrow[4] = "xyz";
    uint32_t family = 0;
    uint16_t port = 0;
    Stavlex_ErrorState error = {};
    // The text needs 12 bytes with its final zero. Family and port are handed out even though it
    // does not fit.
    Stavlex_NetworkAddress_Decode(&address, &family, narrow, 4, &port, &error);
    EXPECT_EQ(error.code, Stavlex_ErrorCode::InvalidBufferSize);
    EXPECT_EQ(family, 1u);
    EXPECT_EQ(port, 80);
}

static uint32_t Poll(Stavlex_Socket_Handle socket, uint32_t events, Stavlex_ErrorState& socketError)
{
    Stavlex_ErrorState error = {};
    // An error state keeps its first error, so one left from an earlier call would hide the new
    // one. The local error is for the polling itself, this one for the socket.
    socketError = {};
    Stavlex_Socket_PollFd polled = {socket, events, 0, &socketError};
    Stavlex_Socket_Poll(&polled, 1, 1000, &error);
    EXPECT_FALSE(error);
    return polled.resultEvents;
}

TEST(StavlexSocket, ConnectsSendsAndNoticesTheEnd)
{
    Stavlex_ErrorState error = {}, socketError;
    const Stavlex_Socket_Handle server = Stavlex_Socket_Create(1, kStavlex_Socket_TCP, &error);
    Stavlex_NetworkAddress address = Encode(1, "127.0.0.1");
    Stavlex_Socket_Bind(server, &address, 1, &error);
    Stavlex_Socket_TCP_Listen(server, &error);
    Stavlex_Socket_GetAddress(server, &address, &error);
    EXPECT_EQ(Stavlex_Socket_TCP_Accept(server, &error), kStavlex_Socket_Invalid);
    ASSERT_FALSE(error);

    const Stavlex_Socket_Handle client = Stavlex_Socket_Create(1, kStavlex_Socket_TCP, &error);
    Stavlex_Socket_TCP_Connect(client, &address, 0, &error);
    EXPECT_EQ(Poll(client, kStavlex_Socket_Connected, socketError), kStavlex_Socket_Connected);
    EXPECT_EQ(Poll(server, kStavlex_Socket_Readable, socketError), kStavlex_Socket_Readable);
    const Stavlex_Socket_Handle peer = Stavlex_Socket_TCP_Accept(server, &error);

    char bytes[8];
    // Zero without an error means that nothing has come yet. The zero further down, after the
    // client has closed, comes with Disconnected.
    EXPECT_EQ(Stavlex_Socket_TCP_Recv(peer, bytes, 8, &error), 0u);
    EXPECT_EQ(Stavlex_Socket_TCP_Send(client, "abc", 3, &error), 3u);
    EXPECT_EQ(Poll(peer, 3, socketError), 3u);
    EXPECT_EQ(Stavlex_Socket_TCP_Recv(peer, bytes, 8, &error), 3u);
    ASSERT_FALSE(error);
    Stavlex_Socket_Close(client);
    // The end of a connection also counts as readable; the Recv that follows tells it from data.
    EXPECT_EQ(Poll(peer, kStavlex_Socket_Readable, socketError), kStavlex_Socket_Readable);
    EXPECT_EQ(Stavlex_Socket_TCP_Recv(peer, bytes, 8, &error), 0u);
    EXPECT_EQ(error.code, Stavlex_ErrorCode::Disconnected);
    Stavlex_Socket_Close(peer);
    Stavlex_Socket_Close(server);

    // Nobody listens any more.
    error = {};
    const Stavlex_Socket_Handle late = Stavlex_Socket_Create(1, kStavlex_Socket_TCP, &error);
    Stavlex_Socket_TCP_Connect(late, &address, 0, &error);
    EXPECT_EQ(Poll(late, kStavlex_Socket_Connected, socketError), 0u);
    EXPECT_EQ(socketError.code, Stavlex_ErrorCode::AddressUnreachable);
    // 5 joins the bits 1 and 4, which Poll refuses, though it accepted 3 above.
    Stavlex_Socket_PollFd both = {late, 5, 0, &socketError};
    Stavlex_Socket_Poll(&both, 1, 0, &error);
    EXPECT_EQ(error.code, Stavlex_ErrorCode::InvalidArgument);
    Stavlex_Socket_Close(late);
}

TEST(StavlexSocket, CarriesDatagrams)
{
    Stavlex_ErrorState error = {}, socketError;
    const Stavlex_Socket_Handle one = Stavlex_Socket_Create(1, kStavlex_Socket_UDP, &error);
    const Stavlex_Socket_Handle two = Stavlex_Socket_Create(1, kStavlex_Socket_UDP, &error);
    Stavlex_NetworkAddress addressOfTwo = Encode(1, "127.0.0.1"), sender = {};
    Stavlex_Socket_GetAddress(two, &sender, &error);
    EXPECT_EQ(error.code, Stavlex_ErrorCode::InvalidArgument); // not bound yet
    error = {};
    Stavlex_Socket_Bind(two, &addressOfTwo, 0, &error);
    Stavlex_Socket_GetAddress(two, &addressOfTwo, &error);

    char text[] = "abc", buffer[2][8];
    const Stavlex_Socket_Message out[] = {{&addressOfTwo, text, 3}, {&addressOfTwo, text, 0}, {nullptr, text, 3}};
    // Sending stops at the message without an address. The two before it have gone out already, so
    // the count and the error have to be read together.
    EXPECT_EQ(Stavlex_Socket_UDP_Send(one, out, 3, &error), 2u);
    EXPECT_EQ(error.code, Stavlex_ErrorCode::InvalidArgument);
    error = {};
    Poll(two, kStavlex_Socket_Readable, socketError);
    // An empty datagram counts as a message of length 0. The third entry has no buffer, which must
    // not matter, as only two datagrams are there.
    Stavlex_Socket_Message in[] = {{&sender, buffer[0], 8}, {nullptr, buffer[1], 8}, {nullptr, nullptr, 8}};
    EXPECT_EQ(Stavlex_Socket_UDP_Recv(two, in, 3, &error), 2u);
    EXPECT_FALSE(error);
    EXPECT_EQ(in[0].length, 3u);
    EXPECT_EQ(in[1].length, 0u);
    EXPECT_EQ(sender.family, 1);
    Stavlex_Socket_Close(one);
    Stavlex_Socket_Close(two);
}
