/*
 * Runs real https requests against local servers to check whom the client trusts. Three servers
 * give the same answers and differ only in certificate and key; just one of them should pass by
 * default. Pin stands in for a script's own certificate check, and the last test replaces the
 * server with a bare socket to break handshakes partway.
 */
#include "Modules/WebRequest/Tests/WebRequestSystem.h"
#include "Tests/Support/WebServer/Certificates.h"

#include <gmock/gmock.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

using testing::HasSubstr;

namespace
{
/// Sends requests to a server whose authority this machine trusts.
struct HttpsTest : testing::Test, WebRequestSystem
{
    // folder belongs to a base class and so exists already. The 1 replaces a value that the
    // environment may hold.
    HttpsTest() { setenv("SSL_CERT_FILE", folder.Write("authority.pem", kAuthorityCertificate).c_str(), 1); }
    // TearDown runs before the fixture's members are destroyed, so the connections are gone by the
    // time the servers are.
    void TearDown() override { WebRequestManager::Get().Shutdown(); } // the servers wait for open connections

    static WebServer::Answer Answer(const WebServer::Request& request)
    {
        if (request.path == "/moved")
            return {.status = 307, .headers = {{"Location", "/here"}}};
        // Echoes the request, so that a test can see what arrived. A GET without a body leaves a
        // space at the end, as in "GET /here ".
        return {.body = request.method + " " + request.path + " " + request.body};
    }

    WebServer server{&Answer, kLocalhostCertificate, kLocalhostKey};
    WebServer stranger{&Answer, kStrangerCertificate, kStrangerKey};
    WebServer expired{&Answer, kExpiredCertificate, kExpiredKey};
};

/// Accepts one certificate alone, and counts how often it is asked.
struct Pin final : CertificateHandler
{
    explicit Pin(MemLabelId label, const char* accepted) : CertificateHandler(label, nullptr), accepted(accepted) {}
    // Parses the accepted PEM text at each call and compares the encoded bytes of both
    // certificates, so only the very same certificate passes.
    bool ValidateCertificate(quarntls_x509_ref certificate) override
    {
        count++;
        quarntls_errorstate error = quarntls_errorstate_create();
        quarntls_x509list* const list = quarntls_x509list_create(&error);
        quarntls_x509list_append_pem(list, accepted, strlen(accepted), &error);
        const quarntls_x509_ref expected =
            quarntls_x509list_get_x509(quarntls_x509list_get_ref(list, &error), 0, &error);
        // expected points into list, so the comparison must be finished before the list is freed.
        const bool isAccepted = GetDER(certificate) == GetDER(expected);
        quarntls_x509list_free(list);
        return isAccepted;
    }
    static std::string GetDER(quarntls_x509_ref certificate)
    {
        quarntls_errorstate error = quarntls_errorstate_create();
        // The first call has no buffer and only returns the size; the second fills a string of
        // that size.
        std::string der(quarntls_x509_export_der(certificate, nullptr, 0, &error), '\0');
        quarntls_x509_export_der(certificate, reinterpret_cast<uint8_t*>(der.data()), der.size(), &error);
        return der;
    }
    const char* accepted;
    // Atomic, so that the test can read it whichever thread asks the handler.
    std::atomic<int> count = 0;
};
} // namespace

TEST_F(HttpsTest, DownloadsFromTrustedServers)
{
    for (int i = 0; i < 2; i++) // the second time on the same connection
    {
        const auto request = MakeRequest(server.GetURL("/moved"));
        EXPECT_EQ(Send(*request), kWebErrorNone);
        EXPECT_EQ(GetText(*request), "GET /here ");
    }
    const auto upload = MakeRequest(server.GetURL("/letter"), QuarnWebRequest::kPost);
    auto* const letter = NewWithLabel<UploadHandlerRaw>(kMemWebRequest, kMemWebRequest,
                                                        std::span(reinterpret_cast<const uint8_t*>("dear all"), 8));
    upload->SetUploadHandler(letter);
    // Gives up the reference from creation; the request holds its own until it has sent the text.
    letter->Release();
    EXPECT_EQ(Send(*upload), kWebErrorNone);
    EXPECT_EQ(GetText(*upload), "POST /letter dear all");
}

TEST_F(HttpsTest, RefusesOtherServersUnlessAHandlerAcceptsThem)
{
    for (const auto& [url, message] :
         {std::pair(stranger.GetURL("/"), "Certificate is not correctly signed by a trusted CA"),
          {expired.GetURL("/"), "Certificate has expired"}})
    {
        const auto request = MakeRequest(url);
        EXPECT_EQ(Send(*request), WebError(25));
        EXPECT_EQ(GetText(*request), "");
        // Taking the text also empties the log, so each message is matched against its own
        // request.
        EXPECT_THAT(log.TakeText(), HasSubstr(message));
    }

    auto* const pin = NewWithLabel<Pin>(kMemWebRequest, kMemWebRequest, kStrangerCertificate);
    // The pinned request to this server below must fail nonetheless: it may not slip through on a
    // connection that was opened without the pin.
    EXPECT_EQ(Send(*MakeRequest(server.GetURL("/"))), kWebErrorNone); // leaves a connection
    for (const auto& [url, error] : {std::pair(stranger.GetURL("/"), kWebErrorNone),
                                     {stranger.GetURL("/moved"), kWebErrorNone},
                                     {server.GetURL("/"), WebError(25)}})
    {
        const auto request = MakeRequest(url);
        request->SetCertificateHandler(pin);
        EXPECT_EQ(Send(*request), error);
    }
    // One for "/" on stranger, two for "/moved" and the "/here" it leads to, and one for the
    // refused server.
    EXPECT_EQ(pin->count, 4);
    pin->Release();
    EXPECT_EQ(Send(*MakeRequest(stranger.GetURL("/"))), WebError(25)) << "what one request accepts, others don't";
    log.TakeText();
}

/// Whatever it sends after the first bytes, a server that doesn't go on holds up nobody else.
TEST_F(HttpsTest, BrokenHandshakesEndAlone)
{
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    socklen_t size = sizeof(address);
    bind(listener, reinterpret_cast<sockaddr*>(&address), size);
    listen(listener, 5);
    // Binding to port 0 let the system choose a free port; this reads back which.
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    const std::string url = "https://localhost:" + std::to_string(ntohs(address.sin_port));

    const auto silent = MakeRequest(url);
    silent->Begin();
    // Returns once the client has connected, so the request is surely under way.
    const int connection = accept(listener, nullptr, nullptr);
    const uint8_t kBegin[] = {22, 3, 3, 0, 90, 2, 0}; // of a ServerHello
    EXPECT_EQ(send(connection, kBegin, sizeof(kBegin), 0), ssize_t(sizeof(kBegin)));
    // These would hang if the unfinished handshake blocked the work of the other requests.
    for (int i = 0; i < 3; i++)
        EXPECT_EQ(Send(*MakeRequest(server.GetURL("/"))), kWebErrorNone);
    EXPECT_FALSE(silent->IsDone());
    close(connection);
    Finish(*silent);
    EXPECT_EQ(silent->GetError(), WebError(16));

    const auto plain = MakeRequest(url);
    plain->Begin();
    const int other = accept(listener, nullptr, nullptr);
    constexpr char kAnswer[] = "HTTP/1.1 400 Bad Request\r\n\r\n";
    // The size includes the string's closing zero, so 29 bytes go out, not 28.
    EXPECT_EQ(send(other, kAnswer, sizeof(kAnswer), 0), ssize_t(sizeof(kAnswer)));
    // The socket is still open here, so it is the plain text that must end the request, not a
    // closed connection.
    Finish(*plain);
    EXPECT_EQ(plain->GetError(), WebError(16));
    close(other);
    close(listener);
}
