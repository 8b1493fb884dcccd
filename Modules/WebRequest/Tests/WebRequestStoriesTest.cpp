#include "Modules/WebRequest/Tests/WebRequestSystem.h"
#include "Tests/Support/ToldStory.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <iterator>
#include <thread>

namespace
{
/// How a server treats a request, and what has to come of it.
struct Mood
{
    const char* name;
    std::vector<const char*> pieces; // with a pause before each; then it hangs up
    WebError error;
    int64_t status;
    const char* text; // null: as much as had come by then
};
#define ANSWER "HTTP/1.1 200 OK\r\n"
#define CHUNKS ANSWER "Transfer-Encoding: chunked\r\n\r\n"
#define ERROR_PAGE "HTTP/1.1 404 Not Found\r\n"
#define ELSEWHERE(path) "HTTP/1.1 302 Found\r\nLocation: " path "\r\n"
const Mood kMoods[] = {
    {"answers", {ANSWER "Content-Length: 5\r\n\r\nhello"}, kWebErrorNone, 200, "hello"},
    {"answers slowly",
     {"HTTP/1.", "1 200 OK\r\nContent-Len", "gth: 5\r\n\r\n", "he", "llo"},
     kWebErrorNone,
     200,
     "hello"},
    {"tells no length", {ANSWER "\r\nhe", "llo"}, kWebErrorNone, 200, "hello"},
    {"tells a short length", {ANSWER "Content-Length: 2\r\n\r\nhello"}, kWebErrorNone, 200, "he"},
    {"tells a long length", {ANSWER "Content-Length: 9\r\n\r\nhello"}, kWebErrorUnknown, 200, nullptr},
    {"tells no sane length", {ANSWER "Content-Length: -7\r\n\r\nhello"}, kWebErrorUnknown, 200, nullptr},
    {"stops between two pieces", {CHUNKS "5\r\nhello\r\n"}, kWebErrorUnknown, 200, nullptr},
    {"ends all pieces", {CHUNKS "2\r\nhe\r\n", "3\r\nllo\r\n0\r\n\r\n"}, kWebErrorNone, 200, "hello"},
    {"hangs up after the headers", {ANSWER "Content-Length: 5\r\n\r\n"}, kWebErrorUnknown, 200, ""},
    {"hangs up in the headers", {ANSWER "Content-Le"}, WebError(22), 200, ""},
    {"hangs up at once", {}, kWebErrorNoData, 0, ""},
    {"stammers", {"what is it?\r\n\r\n"}, kWebErrorUnknown, 0, ""},
    {"has nothing", {ERROR_PAGE "Content-Length: 4\r\n\r\ngone"}, kWebErrorHTTP, 404, "gone"},
    {"sends in a circle", {ELSEWHERE("again") "Content-Length: 0\r\n\r\n"}, kWebErrorRedirectLimitExceeded, 302, ""},
    {"sends nowhere", {"HTTP/1.1 302 Found\r\nContent-Length: 0\r\n\r\n"}, kWebErrorInvalidRedirect, 302, ""},
};

/// Speaks without knowing what it says: the first part of the path is the number of its mood.
struct MoodyServer
{
    MoodyServer()
    {
        sockaddr_in address = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof(address);
        bind(listener, reinterpret_cast<sockaddr*>(&address), size);
        listen(listener, 64);
        getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
        url = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/";
        thread = std::jthread([this] { Run(); });
    }
    ~MoodyServer()
    {
        shutdown(listener, SHUT_RDWR);
        thread.join();
        close(listener);
    }

    void Run()
    {
        std::vector<std::jthread> guests;
        for (int guest; (guest = accept(listener, nullptr, nullptr)) >= 0;)
            guests.emplace_back([guest] { Serve(guest); });
    }
    static void Serve(int guest)
    {
        std::string heard;
        char buffer[4096];
        for (ssize_t count; heard.find("\r\n\r\n") == heard.npos && (count = read(guest, buffer, sizeof(buffer))) > 0;)
            heard.append(buffer, size_t(count));
        const size_t path = heard.find('/');
        if (path != heard.npos)
            for (const char* piece : kMoods[std::atoi(&heard[path + 1])].pieces)
            {
                std::this_thread::sleep_for(std::chrono::milliseconds(2));
                send(guest, piece, strlen(piece), MSG_NOSIGNAL);
            }
        shutdown(guest, SHUT_WR);
        while (read(guest, buffer, sizeof(buffer)) > 0) // else the other side may lose what it was sent
        {
        }
        close(guest);
    }

    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    std::string url;
    std::jthread thread;
};

struct WebRequestStoriesTest : testing::Test, WebRequestSystem
{
    void TearDown() override { WebRequestManager::Get().Shutdown(); }

    MoodyServer server;
};
} // namespace

/// Several requests run at a time, and nobody wants some of them any more.
TEST_F(WebRequestStoriesTest, EndWhateverServersDo)
{
    struct Sent
    {
        SharedObjectRef<QuarnWebRequest> request;
        const Mood* mood;
        bool isAborted = false;
    };
    const auto tell = [&](ToldStory& story) -> std::string
    {
        std::vector<Sent> sent;
        while (story.NextStep())
        {
            const int number = story.Pick(int(std::size(kMoods)));
            const int patience = story.Pick(4) ? 0 : 1 + story.Pick(12);
            story.Tell("a server %s%s", kMoods[number].name,
                       patience ? (" and is left after " + std::to_string(patience) + " ms").c_str() : "");
            const Sent& next = sent.emplace_back(MakeRequest(server.url + std::to_string(number) + "/x"),
                                                 &kMoods[number], patience > 0);
            next.request->SetRedirectLimit(3);
            next.request->Begin();
            for (int i = 0; i < patience; ++i)
                RunFrame();
            if (!patience)
                continue;
            next.request->Abort();
            if (story.Toss())
                sent.pop_back(); // forgotten
        }
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
        for (const auto& [request, mood, isAborted] : sent)
        {
            while (!request->IsDone() && std::chrono::steady_clock::now() < end)
                RunFrame();
            const std::string name = std::string("a server ") + mood->name + ": ";
            if (!request->IsDone())
                return name + "hangs";
            if (isAborted && request->GetError() == kWebErrorAborted)
                continue;
            const char* const text = GetWebErrorString(request->GetError());
            if (request->GetError() != mood->error)
                return name + (text ? text : "no error");
            if (request->GetResponseCode() != mood->status)
                return name + "status " + std::to_string(request->GetResponseCode());
            if (mood->text && GetText(*request) != mood->text)
                return name + "\"" + GetText(*request) + "\"";
        }
        log.TakeText();
        return "";
    };
    TellStories({.count = 60, .length = 8}, tell);
}
