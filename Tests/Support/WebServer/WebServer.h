#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <thread>
#include <utility>

namespace httplib
{
class Server;
}

/// A web server on this machine, with a port and threads of its own. It answers as the test says:
///
///     WebServer server([](const WebServer::Request& request) { return WebServer::Answer{.body = "Hello"}; });
///     request->SetURL(server.GetURL("/greeting"));
class WebServer
{
public:
    struct Request
    {
        std::string method;
        std::string path; ///< with what stands behind a question mark
        std::string body;
        std::map<std::string, std::string> headers; ///< with small letters
    };
    struct Answer
    {
        int status = 200;
        std::string body = {};
        std::multimap<std::string, std::string> headers = {};
        bool tellsLength = true;
    };
    using Handler = std::function<Answer(const Request&)>;

    explicit WebServer(Handler handler) : WebServer(std::move(handler), nullptr, nullptr) {}
    /// Speaks https, as "localhost". Certificate and key are PEM texts: see Certificates.h.
    WebServer(Handler handler, const char* certificate, const char* key);
    ~WebServer(); ///< waits until all is answered

    std::string GetURL(const std::string& path) const;

private:
    std::unique_ptr<httplib::Server> m_Server;
    std::string m_Address;
    std::jthread m_Thread;
};
