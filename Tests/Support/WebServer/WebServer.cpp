/*
 * Runs an httplib server on a free local port and hands its requests to the test's handler.
 * Convert prepares the request, and the lambda in the constructor carries the answer back. The
 * handler runs on the server's threads, so data it shares with the test needs a lock.
 */
#include "Tests/Support/WebServer/WebServer.h"

#include <algorithm>
#include <cctype>
#include <httplib.h>

static WebServer::Request Convert(const httplib::Request& from)
{
    WebServer::Request request{.method = from.method, .path = from.target, .body = from.body, .headers = {}};
    for (const auto& [name, value] : from.headers)
    {
        // Header names ignore case, so handlers look them up in small letters. If a name comes
        // twice, the later value replaces the earlier.
        std::string small = name;
        std::ranges::transform(small, small.begin(), [](unsigned char c) { return char(std::tolower(c)); });
        request.headers[small] = value;
    }
    return request;
}

template <auto kFree>
struct Free
{
    void operator()(auto* object) const { kFree(object); }
};

static std::unique_ptr<httplib::Server> MakeServer(const char* certificateText, const char* keyText)
{
    if (!certificateText)
        return std::make_unique<httplib::Server>();
    // The length -1 means up to the terminating null. The text is read in place, not copied.
    const std::unique_ptr<BIO, Free<&BIO_free>> certificateReader(BIO_new_mem_buf(certificateText, -1));
    const std::unique_ptr<BIO, Free<&BIO_free>> keyReader(BIO_new_mem_buf(keyText, -1));
    const std::unique_ptr<X509, Free<&X509_free>> certificate(
        PEM_read_bio_X509(certificateReader.get(), nullptr, nullptr, nullptr));
    const std::unique_ptr<EVP_PKEY, Free<&EVP_PKEY_free>> key(
        PEM_read_bio_PrivateKey(keyReader.get(), nullptr, nullptr, nullptr));
    return std::make_unique<httplib::SSLServer>(certificate.get(), key.get());
}

WebServer::WebServer(Handler handler, const char* certificate, const char* key) : m_Server(MakeServer(certificate, key))
{
    const auto answer = [handler = std::move(handler)](const httplib::Request& request, httplib::Response& response)
    {
        WebServer::Answer answer = handler(Convert(request));
        response.status = answer.status;
        for (const auto& [name, value] : answer.headers)
            response.set_header(name, value);
        if (answer.tellsLength)
        {
            response.body = std::move(answer.body);
            return;
        }
        // The body goes out in chunks, without a Content-Length. The provider runs after this
        // lambda has returned, so it holds its own copy of the body.
        response.set_chunked_content_provider("text/plain",
                                              [body = answer.body](size_t, httplib::DataSink& sink)
                                              {
                                                  sink.write(body.data(), body.size());
                                                  sink.done();
                                                  return true;
                                              });
    };
    m_Server->Get(".*", answer).Post(".*", answer).Put(".*", answer).Patch(".*", answer).Delete(".*", answer);
    m_Server->set_tcp_nodelay(true);
    // The port is known only once bound, so this comes before the thread that listens.
    m_Address = (certificate ? "https://localhost:" : "http://127.0.0.1:") +
                std::to_string(m_Server->bind_to_any_port("127.0.0.1"));
    m_Thread = std::jthread([this] { m_Server->listen_after_bind(); });
    while (!m_Server->is_running())
        std::this_thread::yield();
}

WebServer::~WebServer()
{
    // This makes listen_after_bind return. m_Thread is declared after m_Server, so it is destroyed
    // and joined first, while the server still exists.
    m_Server->stop();
}

std::string WebServer::GetURL(const std::string& path) const
{
    return m_Address + path;
}
