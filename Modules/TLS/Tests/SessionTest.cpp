#include "Modules/TLS/TlsContext.h"
#include "Tests/Support/WebServer/Certificates.h"

#include <cstring>
#include <deque>
#include <functional>
#include <gtest/gtest.h>
#include <random>
#include <unistd.h>

static const quarntls_interface& s_TLS = *quarntls_get_interface();

namespace
{
/// The bytes that one end has sent, and the other one hasn't taken yet. Datagrams come one at a time.
struct Pipe
{
    std::deque<std::string> pieces;
    bool isDatagram = false;
    std::function<void(std::string&)> damage;
};

/// One end of a connection in memory.
struct End
{
    End(Pipe& in, Pipe& out) : in(in), out(out) {}
    ~End() { s_TLS.tlsctx_free(context); }

    static size_t Read(void* userdata, uint8_t* buffer, size_t capacity, quarntls_errorstate* error)
    {
        Pipe& in = static_cast<End*>(userdata)->in;
        if (in.pieces.empty())
        {
            s_TLS.errorstate_raise_error(error, QUARNTLS_WOULD_BLOCK);
            return 0;
        }
        std::string& piece = in.pieces.front();
        const size_t count = std::min(capacity, piece.size());
        memcpy(buffer, piece.data(), count);
        piece.erase(0, in.isDatagram ? piece.size() : count);
        if (piece.empty())
            in.pieces.pop_front();
        return count;
    }
    static size_t Write(void* userdata, const uint8_t* data, size_t length, quarntls_errorstate*)
    {
        Pipe& out = static_cast<End*>(userdata)->out;
        out.pieces.emplace_back(reinterpret_cast<const char*>(data), length);
        if (out.damage)
            out.damage(out.pieces.back());
        return length;
    }
    quarntls_tlsctx_callbacks GetCallbacks() { return {&Read, &Write, this}; }

    Pipe& in;
    Pipe& out;
    quarntls_tlsctx* context = nullptr;
    quarntls_errorstate error = s_TLS.errorstate_create();
    quarntls_x509verify_result result = QUARNTLS_X509VERIFY_NOT_DONE;
    bool isDone = false;

    void Step()
    {
        if (isDone)
            return;
        error = s_TLS.errorstate_create();
        result = s_TLS.tlsctx_process_handshake(context, &error);
        if (error.code == QUARNTLS_HELLO_VERIFY_REQUIRED)
            quarntls_tlsctx_reset_session(context);
        else
            isDone = error.code != QUARNTLS_WOULD_BLOCK;
    }
    bool IsConnected() const
    {
        return isDone && error.code == QUARNTLS_SUCCESS && result == QUARNTLS_X509VERIFY_SUCCESS;
    }

    /// All that is there. Then there is an error, be it only that nothing else has come.
    std::string Receive()
    {
        std::string all;
        error = s_TLS.errorstate_create();
        while (error.code == QUARNTLS_SUCCESS)
        {
            uint8_t buffer[100];
            all.append(reinterpret_cast<char*>(buffer), s_TLS.tlsctx_read(context, buffer, sizeof(buffer), &error));
        }
        return all;
    }
    size_t Send(const std::string& text)
    {
        error = s_TLS.errorstate_create();
        return s_TLS.tlsctx_write(context, reinterpret_cast<const uint8_t*>(text.data()), text.size(), &error);
    }
};

struct SessionTest : testing::Test
{
    SessionTest()
    {
        authority = Parse(kAuthorityCertificate);
        ownChain = Parse(kLocalhostCertificate);
        key = s_TLS.key_parse_pem(kLocalhostKey, sizeof(kLocalhostKey), nullptr, 0, &error);
        EXPECT_EQ(error.code, QUARNTLS_SUCCESS);
    }
    ~SessionTest() override
    {
        s_TLS.x509list_free(authority);
        s_TLS.x509list_free(ownChain);
        s_TLS.key_free(key);
    }

    quarntls_x509list* Parse(const char* text) { return quarntls_x509list_create_from_pem(text, strlen(text), &error); }

    /// The client trusts the tests' authority.
    void Open(quarntls_tlsctx_protocolrange protocols = {0, 2}, const char* name = "localhost",
              uint32_t transport = kTransportStream)
    {
        toClient = toServer = {{}, transport == kTransportDatagram, {}};
        server = std::make_unique<End>(toServer, toClient);
        client = std::make_unique<End>(toClient, toServer);
        server->context =
            quarntls_tlsctx_create_server_ex({0, 2}, transport, s_TLS.x509list_get_ref(ownChain, &error),
                                             s_TLS.key_get_ref(key, &error), &error, server->GetCallbacks());
        client->context = quarntls_tlsctx_create_client_ex(protocols, transport, nullptr, nullptr, nullptr, name,
                                                           &error, client->GetCallbacks(), strlen(name));
        static const char* s_Name;
        s_Name = name;
        const auto verify = [](void* trusted, quarntls_x509list_ref chain, quarntls_errorstate* error)
        {
            return s_TLS.x509verify_explicit_ca(chain,
                                                s_TLS.x509list_get_ref(static_cast<quarntls_x509list*>(trusted), error),
                                                s_Name, strlen(s_Name), nullptr, nullptr, error);
        };
        s_TLS.tlsctx_set_x509verify_callback(client->context, verify, authority, &error);
        ASSERT_EQ(error.code, QUARNTLS_SUCCESS);
    }
    void Shake()
    {
        for (int i = 0; i < 100 && !(client->isDone && server->isDone); i++)
        {
            client->Step();
            server->Step();
        }
    }
    void ExpectTalk()
    {
        EXPECT_EQ(client->Send("question"), 8u);
        EXPECT_EQ(server->Receive(), "question");
        EXPECT_EQ(server->Send("answer"), 6u);
        EXPECT_EQ(client->Receive(), "answer");
    }

    quarntls_errorstate error = s_TLS.errorstate_create();
    quarntls_x509list* authority;
    quarntls_x509list* ownChain;
    quarntls_key* key;
    Pipe toClient;
    Pipe toServer;
    std::unique_ptr<End> server;
    std::unique_ptr<End> client;
};
} // namespace

TEST_F(SessionTest, BothEndsTalkUntilOneCloses)
{
    for (const quarntls_protocol protocol : {QUARNTLS_TLS_1_0, QUARNTLS_TLS_1_1, QUARNTLS_TLS_1_2})
    {
        SCOPED_TRACE(protocol);
        Open({protocol, protocol});
        EXPECT_EQ(client->Receive(), "");
        EXPECT_EQ(client->error.code, QUARNTLS_INVALID_STATE);

        client->Step();
        EXPECT_EQ(client->result, QUARNTLS_X509VERIFY_NOT_DONE);
        EXPECT_EQ(client->error.code, QUARNTLS_WOULD_BLOCK);
        EXPECT_EQ(int64_t(client->error.reserved), MBEDTLS_ERR_SSL_WANT_READ);
        Shake();
        ASSERT_TRUE(client->IsConnected() && server->IsConnected());
        EXPECT_EQ(s_TLS.tlsctx_get_protocol(client->context, &error), protocol);
        EXPECT_EQ(s_TLS.tlsctx_get_ciphersuite(client->context, &error),
                  s_TLS.tlsctx_get_ciphersuite(server->context, &error));
        EXPECT_EQ(client->Receive(), "");
        EXPECT_EQ(client->error.code, QUARNTLS_WOULD_BLOCK);
        ExpectTalk();

        const std::string large(150, 'x');
        EXPECT_EQ(server->Send(large), 150u);
        EXPECT_EQ(client->Receive(), large);

        server->error = s_TLS.errorstate_create();
        s_TLS.tlsctx_notify_close(server->context, &server->error);
        for (int i = 0; i < 2; i++)
        {
            EXPECT_EQ(client->Receive(), "");
            EXPECT_EQ(client->error.code, QUARNTLS_STREAM_CLOSED);
        }
        EXPECT_EQ(server->Send("more"), 0u);
        EXPECT_EQ(server->error.code, QUARNTLS_STREAM_CLOSED);
    }
    EXPECT_EQ(error.code, QUARNTLS_SUCCESS);
}

TEST_F(SessionTest, UntrustedServersAreRefused)
{
    Open({0, 2}, "example.org");
    Shake();
    EXPECT_EQ(client->result, QUARNTLS_X509VERIFY_NAME_MISMATCH);
    EXPECT_EQ(client->error.code, QUARNTLS_INTERNAL_ERROR);
    EXPECT_FALSE(server->IsConnected());
    EXPECT_EQ(client->Send("secret"), 0u);

    Open();
    client->context->verifyCallback = nullptr; // this machine doesn't know the tests' authority
    Shake();
    EXPECT_EQ(client->result, QUARNTLS_X509VERIFY_NOT_TRUSTED);
    EXPECT_FALSE(client->IsConnected());
}

TEST_F(SessionTest, ServersAskForCertificates)
{
    const auto give = [](void* userdata, quarntls_tlsctx*, const char*, size_t, uint64_t, uint64_t,
                         quarntls_x509_ref* certificate, quarntls_key_ref* key, quarntls_errorstate* error)
    {
        auto& [list, ownKey] = *static_cast<std::pair<quarntls_x509list*, quarntls_key*>*>(userdata);
        if (list)
            *certificate = s_TLS.x509list_get_x509(s_TLS.x509list_get_ref(list, error), 0, error);
        if (ownKey)
            *key = s_TLS.key_get_ref(ownKey, error);
    };
    quarntls_x509list* const player = Parse(kPlayerCertificate);
    quarntls_x509list* const stranger = Parse(kStrangerCertificate);
    quarntls_key* const playerKey = s_TLS.key_parse_pem(kPlayerKey, sizeof(kPlayerKey), nullptr, 0, &error);
    quarntls_key* const strangerKey = s_TLS.key_parse_pem(kStrangerKey, sizeof(kStrangerKey), nullptr, 0, &error);
    const struct
    {
        std::pair<quarntls_x509list*, quarntls_key*> own;
        uint32_t mode;
        quarntls_x509verify_result result; // of the server
    } cases[] = {
        {{player, playerKey}, 2, QUARNTLS_X509VERIFY_SUCCESS},
        {{player, playerKey}, 0, QUARNTLS_X509VERIFY_SUCCESS},
        {{stranger, strangerKey}, 1, QUARNTLS_X509VERIFY_NOT_TRUSTED},
        {{nullptr, nullptr}, 1, QUARNTLS_X509VERIFY_NOT_DONE},
    };
    for (auto [own, mode, result] : cases)
    {
        Open();
        s_TLS.tlsctx_set_certificate_callback(client->context, give, &own, &error);
        quarntls_tlsctx_server_set_client_authmode(server->context, s_TLS.x509list_get_ref(authority, &error), mode,
                                                   &error);
        Shake();
        EXPECT_TRUE(client->IsConnected());
        EXPECT_EQ(server->result, result);
        EXPECT_EQ(server->error.code, QUARNTLS_SUCCESS);
    }

    for (auto own : {std::pair(stranger, strangerKey), std::pair<quarntls_x509list*, quarntls_key*>(player, nullptr)})
    {
        Open();
        s_TLS.tlsctx_set_certificate_callback(client->context, give, &own, &error);
        quarntls_tlsctx_server_set_client_authmode(server->context, s_TLS.x509list_get_ref(authority, &error), 2,
                                                   &error);
        Shake();
        EXPECT_FALSE(server->IsConnected());
        if (own.second)
            continue;
        EXPECT_EQ(client->result, QUARNTLS_X509VERIFY_FATAL_ERROR);
        EXPECT_EQ(client->error.code, QUARNTLS_INTERNAL_ERROR);
    }
    EXPECT_EQ(error.code, QUARNTLS_SUCCESS);
    s_TLS.x509list_free(player);
    s_TLS.x509list_free(stranger);
    s_TLS.key_free(playerKey);
    s_TLS.key_free(strangerKey);
}

/// The server asks the client to say hello twice, and lost datagrams are sent again.
TEST_F(SessionTest, DatagramsMayGetLost)
{
    Open({0, 2}, "localhost", kTransportDatagram);
    for (End* const end : {client.get(), server.get()})
    {
        quarntls_tlsctx_enable_timers(end->context);
        quarntls_tlsctx_set_handshake_timeout(end->context, 5, 1000);
    }
    int count = 0;
    toClient.damage = [&](std::string& datagram)
    {
        if (++count % 3 == 0)
            datagram.clear();
    };
    for (int i = 0; i < 1000 && !(client->isDone && server->isDone); i++)
    {
        for (Pipe* const pipe : {&toClient, &toServer})
            std::erase(pipe->pieces, "");
        for (End* const end : {client.get(), server.get()})
            if (end->isDone)
                end->Receive(); // the other one may have missed the last datagram
            else
                end->Step();
        usleep(1000);
    }
    toClient.damage = nullptr;
    ASSERT_TRUE(client->isDone && server->isDone);
    EXPECT_EQ(client->result, QUARNTLS_X509VERIFY_SUCCESS);
    ExpectTalk();
}

TEST_F(SessionTest, BadArgumentsAreRaised)
{
    End end(toServer, toClient);
    const quarntls_tlsctx_callbacks callbacks = end.GetCallbacks();
    const struct
    {
        quarntls_tlsctx_protocolrange protocols;
        quarntls_tlsctx_callbacks callbacks;
        const char* name;
        uint64_t reserved;
    } cases[] = {
        {{2, 1}, callbacks, "", 0},
        {{0, 3}, callbacks, "", 3},
        {{0, 2}, {nullptr, callbacks.write, nullptr}, "", 0},
        {{0, 2}, callbacks, nullptr, 7},
    };
    for (const auto& [protocols, given, name, reserved] : cases)
    {
        error = s_TLS.errorstate_create();
        EXPECT_EQ(s_TLS.tlsctx_create_client(protocols, given, name, 0, &error), nullptr);
        EXPECT_EQ(error.code, QUARNTLS_INVALID_ARGUMENT);
        EXPECT_EQ(error.reserved, reserved);
    }

    error = s_TLS.errorstate_create();
    Open();
    const quarntls_ciphersuite suites[] = {0xC02B, QUARNTLS_INVALID_CIPHERSUITE};
    EXPECT_EQ(s_TLS.tlsctx_set_supported_ciphersuites(client->context, suites, 2, &error), 1u);
    EXPECT_EQ(error.code, QUARNTLS_INVALID_ARGUMENT);
    error = s_TLS.errorstate_create();
    s_TLS.tlsctx_set_supported_ciphersuites(client->context, suites, 1, &error);
    Shake();
    EXPECT_EQ(s_TLS.tlsctx_get_ciphersuite(client->context, &error), suites[0]);
}

/// A client believes it is connected only when every byte that matters was the server's.
TEST_F(SessionTest, DamagedHandshakesFail)
{
    std::mt19937 random(1);
    int hitCount = 0;
    int connectedCount = 0;
    for (int i = 0; i < 300; i++)
    {
        Open();
        bool isHit = false;
        size_t left = random() % 900; // some more come from the server
        toClient.damage = [&](std::string& piece)
        {
            if (!isHit && left < piece.size())
            {
                piece[left] ^= char(1 << random() % 8);
                isHit = true;
            }
            left -= std::min(left, piece.size());
        };
        Shake();
        toClient.damage = nullptr;
        hitCount += isHit;
        if (client->IsConnected())
        {
            connectedCount += isHit;
            ExpectTalk();
        }
        else
            EXPECT_EQ(client->Send("secret"), 0u);
    }
    EXPECT_GT(hitCount, 200);
    EXPECT_LT(connectedCount, hitCount / 50); // the version in front of each record hardly matters
}
