/*
 * Exercises requests from start to end against a local server, mostly over plain http. The path of
 * a request selects the server's behaviour: a number becomes the status, and a few words stand for
 * special cases. Each request is also noted in heard, where the redirect test reads what really
 * arrived. The server calls Answer from outside the test's thread, so what they share is guarded
 * or atomic.
 */
#include "Modules/WebRequest/Tests/WebRequestSystem.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <random>

using testing::HasSubstr;

namespace
{
/// Tells what has reached it, and sends on from "/302" to "/302/end".
struct QuarnWebRequestTest : testing::Test, WebRequestSystem
{
    void TearDown() override { WebRequestManager::Get().Shutdown(); } // the server waits for open connections

    WebServer::Answer Answer(const WebServer::Request& request)
    {
        const auto header = [&](const char* name)
        { return request.headers.contains(name) ? request.headers.at(name) : std::string("-"); };
        {
            // The lock covers only the note. If it were held further, a request waiting in "/slow"
            // would block every other answer and TakeHeard.
            Mutex::AutoLock lock(mutex);
            heard += request.method + " " + request.path + " " + request.body + " " + header("authorization") + "\n";
        }
        if (request.path == "/slow")
            isGivenUp.wait(false);
        if (request.path == "/large")
            return {.body = std::string(5'000'000, 'x')};
        if (request.path == "/chunks")
            return {.body = "in pieces", .tellsLength = false};
        if (request.path == "/cookie")
            return {.headers = {{"Set-Cookie", "seen=1"}}};
        if (request.path == "/cookies")
            return {.body = header("cookie")};
        if (request.path == "/loop")
            return {.status = 302, .headers = {{"Location", "loop"}}};
        if (request.path == "/file")
            return {.status = 302, .headers = {{"Location", "file:///etc/hostname"}}};
        if (request.path == "/away")
            return {.status = 307, .headers = {{"Location", "http://example.org/"}}};
        if (request.path == "/neighbour")
        {
            std::string url = server.GetURL("/end");
            return {.status = 307, .headers = {{"Location", url.replace(7, 9, "localhost")}}};
        }
        // "/404" gives 404. "/" leaves an empty text, which atoi turns into 0 and the last line
        // into 200. "/302/end" is caught by its ending, or it would redirect again.
        const int status = request.path.ends_with("end") ? 200 : std::atoi(request.path.c_str() + 1);
        // For "/302" the Location is "/302/x/../end", which the client has to shorten to
        // "/302/end" before asking.
        if (status > 300 && status < 309)
            return {.status = status, .body = "moved", .headers = {{"Location", request.path + "/x/../end"}}};
        return {.status = status ? status : 200, .body = "hello", .headers = {{"X-Mood", "good"}}};
    }

    SharedObjectRef<QuarnWebRequest> Make(const std::string& url,
                                          QuarnWebRequest::Method method = QuarnWebRequest::kGet)
    {
        // Only paths are completed with the server's address; whole URLs and the empty one pass
        // unchanged.
        return MakeRequest(url.starts_with("/") ? server.GetURL(url) : url, method);
    }

    std::string TakeHeard()
    {
        Mutex::AutoLock lock(mutex);
        // Empties the record too, so the next case sees only its own requests.
        return std::exchange(heard, {});
    }

    Mutex mutex;
    std::string heard; // guarded
    std::atomic<bool> isGivenUp = false;
    // Declared last, so it is created after the members that Answer uses and destroyed before
    // them.
    WebServer server{[this](const WebServer::Request& request) { return Answer(request); }};
};
} // namespace

TEST_F(QuarnWebRequestTest, BringsWhatTheServerAnswers)
{
    constexpr struct
    {
        const char* path;
        WebError error;
        QuarnWebRequest::State state;
        int64_t status;
        const char* text;
    } kCases[] = {
        {"/", kWebErrorNone, QuarnWebRequest::kDone, 200, "hello"},
        {"/chunks", kWebErrorNone, QuarnWebRequest::kDone, 200, "in pieces"},
        {"/404", kWebErrorHTTP, QuarnWebRequest::kProtocolError, 404, "hello"},
        {"http://127.0.0.1:1/", WebError(8), QuarnWebRequest::kConnectionError, 0, ""},
        {"https://127.0.0.1:1/", WebError(8), QuarnWebRequest::kConnectionError, 0, ""},
        {"gopher://127.0.0.1/", kWebErrorUnknown, QuarnWebRequest::kConnectionError, 0, ""},
        {"", kWebErrorMalformedURL, QuarnWebRequest::kConnectionError, 0, ""},
    };
    for (const auto& [path, error, state, status, text] : kCases)
    {
        const auto request = Make(path);
        EXPECT_EQ(Send(*request), error) << path;
        EXPECT_EQ(request->GetState(), state) << path;
        EXPECT_EQ(request->GetResponseCode(), status) << path;
        EXPECT_EQ(GetText(*request), text) << path;
        // Once sent, a request can be neither changed nor started again, whether it succeeded or
        // failed.
        EXPECT_EQ(request->SetURL("/"), kWebErrorCannotModify);
        EXPECT_EQ(request->Begin(), kWebErrorAlreadySent);
    }
    const auto request = Make("/");
    Send(*request);
    // The server wrote "X-Mood": names are found regardless of case.
    EXPECT_EQ(*request->GetResponseHeaders().Find("x-mood"), "good");
    EXPECT_EQ(request->GetDownloadProgress(), 1);

    const auto head = Make("/");
    // An answer to HEAD ends after its headers, so a client that waited for a body would hang.
    head->SetCustomMethod("HEAD");
    EXPECT_EQ(Send(*head), kWebErrorNone) << "it waits for nothing";
    EXPECT_EQ(*head->GetResponseHeaders().Find("x-mood"), "good");
}

TEST_F(QuarnWebRequestTest, FollowsRedirects)
{
    using enum QuarnWebRequest::Method;
    constexpr struct
    {
        QuarnWebRequest::Method method;
        const char* path;
        // What the server hears after the redirect: method, path, body, authorization. No body is
        // sent, hence the two spaces. 302 and 303 turn the method into GET, 301 and 307 keep it,
        // and the move to another host name drops the authorization.
        const char* last;
    } kCases[] = {{kPost, "/302", "GET /302/end  secret\n"},
                  {kCustom, "/303", "GET /303/end  secret\n"},
                  {kPost, "/301", "POST /301/end  secret\n"},
                  {kPost, "/307", "POST /307/end  secret\n"},
                  {kGet, "/neighbour", "GET /end  -\n"}};
    for (const auto& [method, path, last] : kCases)
    {
        const auto request = Make(path, method);
        if (method == kCustom)
            request->SetCustomMethod("PATCH");
        request->SetHeader("Authorization", "secret");
        EXPECT_EQ(Send(*request), kWebErrorNone) << path;
        EXPECT_EQ(GetText(*request), "hello") << path;
        const std::string all = TakeHeard();
        // Cuts off the first line, the original request, and leaves the ones that followed.
        EXPECT_EQ(all.substr(all.find('\n') + 1), last);
    }

    // Three redirects that must not be followed to the end: one that leads back to itself, one
    // from http to a local file, and one to an unencrypted address elsewhere.
    for (const auto& [path, error] : {std::pair("/loop", kWebErrorRedirectLimitExceeded),
                                      {"/file", kWebErrorUnknown},
                                      {"/away", kWebErrorInsecureConnection}})
    {
        const auto request = Make(path);
        request->SetRedirectLimit(3);
        EXPECT_EQ(Send(*request), error) << path;
    }
    TakeHeard();
}

TEST_F(QuarnWebRequestTest, RemembersCookies)
{
    Send(*Make("/cookie"));
    // A different request from the one that received the cookie, so cookies are shared between
    // requests.
    const auto request = Make("/cookies");
    Send(*request);
    EXPECT_EQ(GetText(*request), "seen=1");
}

TEST_F(QuarnWebRequestTest, ReadsLocalFiles)
{
    const std::string path = std::filesystem::absolute(folder.Write("story", std::string(100'000, 'x')));
    for (const char* const host : {"", "LocalHost"})
    {
        const auto request = Make("file://" + (host + path));
        EXPECT_EQ(Send(*request), kWebErrorNone);
        EXPECT_EQ(GetText(*request), std::string(100'000, 'x'));
    }
    EXPECT_EQ(Send(*Make("file:///missing")), kWebErrorHTTP);
    EXPECT_EQ(Send(*Make("file://" + path, QuarnWebRequest::kPost)), kWebErrorInvalidMethod);
}

TEST_F(QuarnWebRequestTest, EndsAtOnceWhenAborted)
{
    const auto never = Make("/");
    // Aborted before it begins, the request must refuse to start and still end in an error state.
    never->Abort();
    EXPECT_EQ(never->Begin(), kWebErrorAborted);
    EXPECT_EQ(never->GetState(), QuarnWebRequest::kConnectionError);

    const auto late = Make("/slow");
    late->SetTimeoutMsec(50);
    EXPECT_EQ(Send(*late), WebError(14));
    // Lets the server's waiting answer go, without which TearDown or the server's end could hang.
    isGivenUp = true;
    isGivenUp.notify_all();

    // A fixed seed gives the same delays in each run, from 0 to 7999 microseconds, so that aborts
    // hit the requests at many different stages.
    std::mt19937 random(1);
    for (int round = 0; round < 20; ++round)
    {
        std::vector<SharedObjectRef<QuarnWebRequest>> requests;
        for (const char* const path : {"/large", "/302", "/", "/large", "/chunks"})
        {
            requests.push_back(Make(path));
            requests.back()->Begin();
        }
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 8000));
        // All are aborted before any is waited for, so the aborts overlap. A request may have
        // finished just before its abort, so no error is as good an end as kWebErrorAborted.
        for (const auto& request : requests)
            request->Abort();
        for (const auto& request : requests)
        {
            Finish(*request);
            EXPECT_THAT(request->GetError(), testing::AnyOf(kWebErrorAborted, kWebErrorNone));
        }
    }
}
