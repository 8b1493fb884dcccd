/*
 * Runs TLS handshakes between a client and a server in one process, with queues of byte blocks in
 * place of a network. Each end appends what it sends to its own queue, and its receive callback
 * takes from the other end's queue. The fixture gives both ends their certificates, and Shake
 * steps them in turn until one fails or both are connected. The tests adjust the configurations,
 * then compare results, error states and the data that arrives.
 */
#include "Modules/TLS/Client/TLSClient.h"
#include "Modules/TLS/TlsContext.h"
#include "Tests/Support/WebServer/Certificates.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <gtest/gtest.h>

namespace
{
/// A script's client or server. What it sends, the other one takes from it.
struct Peer
{
    // The client gets the address of config before the body below has filled it in, so only the
    // address means anything at this point. The callbacks get this as their userdata, so a Peer
    // has to stay where it was built.
    Peer(TLSClientRole role, Peer* other) : client(quarntls_client_create(role, &config)), other(other)
    {
        quarntls_client_init_config(&config);
        config.send = [](void* self, const uint8_t* data, size_t length, uint64_t)
        {
            static_cast<Peer*>(self)->sent.emplace_back(data, data + length);
            return int32_t(length);
        };
        config.receive = [](void* self, uint8_t* buffer, size_t capacity, uint64_t)
        {
            // An empty queue must read as "would block" and not as 0 bytes, or the handshake could
            // not wait for the other end's next step.
            std::deque<std::vector<uint8_t>>& sent = static_cast<Peer*>(self)->other->sent;
            if (sent.empty())
                return int32_t(MBEDTLS_ERR_SSL_WANT_READ);
            const size_t count = std::min(capacity, sent.front().size());
            std::copy_n(sent.front().begin(), count, buffer);
            sent.front().erase(sent.front().begin(), sent.front().begin() + ptrdiff_t(count));
            // A stream keeps what did not fit, a datagram loses it. From a block of 100 bytes, a
            // read of 40 leaves 60 for the next read on a stream, but drops them on datagrams.
            if (sent.front().empty() || static_cast<Peer*>(self)->config.transport == kTransportDatagram)
                sent.pop_front();
            return int32_t(count);
        };
        config.transportUserdata = this;
        // Both ends append to the same static string and nothing clears it, so it holds the
        // messages of all tests run so far.
        config.trace = [](uint32_t, const char*, size_t, uint64_t, const char* message, size_t)
        { s_Trace += std::string(message) + '\n'; };
    }
    ~Peer() { quarntls_client_destroy(client); }

    TLSClientResult Step()
    {
        // A connected end is not asked to shake hands again. It goes on reporting success while
        // the other one catches up.
        return client->state == kTLSClientConnected ? kTLSSuccess : quarntls_client_handshake(client);
    }
    uint32_t GetError(uint64_t* reserved = nullptr)
    {
        uint64_t unused;
        return quarntls_client_get_errorsState(client, reserved ? reserved : &unused);
    }

    static inline std::string s_Trace;
    quarntls_client_config config;
    quarntls_client* client;
    Peer* other;
    std::deque<std::vector<uint8_t>> sent;
};

struct TLSClientTest : testing::Test
{
    static quarntls_client_config::Text ToText(const char* text) { return {text, strlen(text)}; }

    TLSClientTest()
    {
        server.config.certificate = ToText(kLocalhostCertificate);
        server.config.key = ToText(kLocalhostKey);
        client.config.authorities = server.config.authorities = ToText(kAuthorityCertificate);
        client.config.hostName = "localhost";
    }

    /// Returns the last results, the client's first.
    std::pair<TLSClientResult, TLSClientResult> Shake()
    {
        EXPECT_EQ(quarntls_client_init(server.client), kTLSSuccess);
        EXPECT_EQ(quarntls_client_init(client.client), kTLSSuccess);
        std::pair<TLSClientResult, TLSClientResult> results;
        // The limit ends a handshake that stalls. Shake then returns the last results, and the
        // caller's comparison fails instead of the test hanging.
        for (int i = 0; i < 200; i++)
        {
            // Braces evaluate from left to right, so the server can already read what the client
            // has sent in the same round.
            results = {client.Step(), server.Step()};
            steps.push_back(results.second);
            if (results.first == kTLSFailure || results.second == kTLSFailure ||
                results == std::pair(kTLSSuccess, kTLSSuccess))
                break;
        }
        return results;
    }

    // The server takes the client's address before the client is constructed. That works because
    // Peer only stores the pointer until a receive.
    Peer server{kTLSRoleServer, &client};
    Peer client{kTLSRoleClient, &server};
    std::vector<TLSClientResult> steps; // the server's results
};
} // namespace

TEST_F(TLSClientTest, ScriptsSpeakOverDatagrams)
{
    client.config.certificate = ToText(kPlayerCertificate);
    client.config.key = ToText(kPlayerKey);
    server.config.clientAuthentication = 2;
    EXPECT_EQ(Shake(), std::pair(kTLSSuccess, kTLSSuccess));
    // The server answers the first hello with a cookie, and the client has to repeat its hello
    // with it. More than one such result would mean that a returned cookie was refused.
    EXPECT_EQ(std::ranges::count(steps, kTLSHelloVerifyRequired), 1);
    EXPECT_GT(std::ranges::count(steps, kTLSReturnedOnStep), 5);
    EXPECT_EQ(quarntls_client_get_handshake_state(client.client), 16u);

    uint8_t buffer[10] = {};
    // Starts at 1, so that the 0 expected below proves that the read has written it.
    size_t length = 1;
    EXPECT_EQ(quarntls_client_set_cookie_info(server.client, buffer, 4), 1u);
    EXPECT_EQ(quarntls_client_read_data(server.client, buffer, 10, &length), kTLSWouldBlock);
    EXPECT_EQ(length, 0u);
    EXPECT_EQ(quarntls_client_send_data(client.client, reinterpret_cast<const uint8_t*>("hello"), 5), kTLSSuccess);
    EXPECT_EQ(quarntls_client_read_data(server.client, buffer, 10, &length), kTLSSuccess);
    EXPECT_EQ(std::string(buffer, buffer + length), "hello");

    // The callback is replaced while connected and takes effect at the next send. Its result comes
    // back as the error, so -1024 reads as 4294966272 when unsigned.
    client.config.send = [](void*, const uint8_t*, size_t, uint64_t) { return -1024; };
    for (int i = 0; i < 2; i++) // the error stays
    {
        EXPECT_EQ(quarntls_client_send_data(client.client, buffer, 5), kTLSWriteFailed);
        EXPECT_EQ(client.GetError(), uint32_t(-1024));
    }
}

TEST_F(TLSClientTest, SharedKeysStandForCertificates)
{
    server.config.sharedKey = client.config.sharedKey = ToText("0123456789012345678901234567890123456789");
    server.config.sharedKeyIdentity = ToText("player 1");
    for (const bool isKnown : {true, false})
    {
        SCOPED_TRACE(isKnown);
        client.config.sharedKeyIdentity = ToText(isKnown ? "player 1" : "player 2");
        client.config.transport = server.config.transport = kTransportStream;
        // A result of kTLSReturnedOnStep would end the loop below and be taken for the outcome, so
        // stepping is off.
        client.config.returnsOnStep = server.config.returnsOnStep = 0;
        EXPECT_EQ(quarntls_client_init(server.client), kTLSSuccess);
        EXPECT_EQ(quarntls_client_init(client.client), kTLSSuccess);
        // The second pass uses the same two peers again. Bytes left from the first connection
        // would otherwise be read as part of the new handshake.
        server.sent.clear();
        client.sent.clear();
        // This has to follow init, as a suite added earlier is not kept. The next test checks
        // that.
        quarntls_client_add_ciphersuite(client.client, 0xA8); // with a shared key alone
        TLSClientResult result = kTLSWouldBlock;
        for (int i = 0; i < 20 && result == kTLSWouldBlock; i++)
        {
            result = client.Step();
            server.Step();
        }
        EXPECT_EQ(result, isKnown ? kTLSSuccess : kTLSFailure);
    }
}

TEST_F(TLSClientTest, FailuresAreTold)
{
    uint8_t buffer[10];
    size_t length = 1;
    // Until init has run, each call has to fail in its own way and leave the client usable.
    quarntls_client_add_ciphersuite(server.client, 1); // before it has begun
    EXPECT_EQ(quarntls_client_get_ciphersuite_cnt(server.client), 0u);
    EXPECT_EQ(quarntls_client_handshake(server.client), kTLSFailure);
    EXPECT_EQ(quarntls_client_send_data(server.client, buffer, 1), kTLSWriteFailed);
    EXPECT_EQ(quarntls_client_read_data(server.client, buffer, 10, &length), kTLSReadFailed);
    EXPECT_EQ(length, 0u);
    EXPECT_EQ(quarntls_client_set_cookie_info(server.client, buffer, 4), 0u);
    EXPECT_EQ(server.GetError(), uint32_t(kTLSNoClient));

    // The server's certificate is for localhost, so verification fails on the client's side over
    // the name.
    client.config.hostName = "example.org";
    EXPECT_EQ(Shake().first, kTLSFailure);
    EXPECT_EQ(quarntls_client_get_state(client.client), kTLSClientFailed);
    EXPECT_NE(Peer::s_Trace.find("handshake failed on verify error: 0x00000004 (4)"), std::string::npos);
    EXPECT_EQ(quarntls_client_read_data(client.client, buffer, 10, &length), kTLSReadFailed);

    server.config.key = ToText("damaged");
    // Init reports success even with a damaged key. The error state shows the problem, and the
    // next handshake call fails.
    EXPECT_EQ(quarntls_client_init(server.client), kTLSSuccess);
    EXPECT_EQ(server.GetError(), 2u);
    EXPECT_EQ(quarntls_client_handshake(server.client), kTLSFailure);
    uint64_t reserved = 0;
    EXPECT_EQ(server.GetError(&reserved), 1u);
    EXPECT_EQ(reserved, 0xFFFFFFFFu);
    EXPECT_EQ(quarntls_client_get_errorsState(nullptr, &reserved), kTLSNoClient);

    // Ten suites fit and the eleventh is dropped. Index 9 therefore holds suite 10, and index 10
    // is past the end and gives 0.
    for (uint32_t i = 1; i <= 11; i++)
        quarntls_client_add_ciphersuite(client.client, i);
    EXPECT_EQ(quarntls_client_get_ciphersuite_cnt(client.client), 10u);
    EXPECT_EQ(quarntls_client_get_ciphersuite(client.client, 9), 10u);
    EXPECT_EQ(quarntls_client_get_ciphersuite(client.client, 10), 0u);
    EXPECT_EQ(quarntls_client_set_cookie_info(client.client, buffer, 4), 0u);
    EXPECT_EQ(quarntls_client_set_cookie_info(server.client, buffer, 4), 0u) << "there is no session";
}
