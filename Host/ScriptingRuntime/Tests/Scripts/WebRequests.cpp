/*
 * Sends web requests to a test server and checks the results, bytes, files and errors that come
 * back. The longer checks are coroutines: a static method puts one into s_Story, and GoOn then
 * moves it by one step per call, so that requests can proceed between the steps. AskBeforeAndAfter
 * does its checks in a single call. Courier is a component instead: it starts its own coroutine
 * and reports through the log. ByteCounter and Pin are handlers that requests call back while they
 * run.
 */
#include "ScriptClasses/WebRequests.h"
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Curl.h"
#include "ScriptClasses/Script.h"

#include <cstring>
#include <filesystem>
#include <thread>

using namespace QuarnEngine;

namespace
{
/// Counts what comes, and has enough after some bytes.
struct ByteCounter : DownloadHandlerScript
{
    using DownloadHandlerScript::DownloadHandlerScript;

    // Returning false ends the request early; ReadBytes expects kConnectionError then. The piece
    // is only the first length bytes of the array, which may be longer.
    bool ReceiveData(Array<uint8_t>* data, int32_t length) override
    {
        largest = std::max(largest, length);
        // Byte n of the whole download is n modulo 256: if count is 1000, the piece has to start
        // with 232. That's why count may grow only after this loop.
        for (int32_t i = 0; i < length; ++i)
            isRight = isRight && (*data)[uintptr_t(i)] == uint8_t(count + i);
        count += length;
        return count < enough;
    }
    void ReceiveContentLengthHeader(uint64_t length) override { announced = int32_t(length); }
    void CompleteContent() override { isComplete = true; }
    // Until a length has been announced there is nothing to divide by, so the progress stays 0.
    float GetProgress() override { return announced ? float(count) / float(announced) : 0; }

    int32_t count = 0;
    int32_t largest = 0;
    int32_t announced = 0;
    // With this default ReceiveData doesn't stop a download; ReadBytes lowers it to 10 to break
    // one off.
    int32_t enough = INT32_MAX;
    bool isRight = true;
    bool isComplete = false;
};
const auto s_Counter = Class<ByteCounter, DownloadHandlerScript>("Game.ByteCounter");

std::string GetServer()
{
    // The variable has to be set, since a std::string can't be made from a null pointer.
    return getenv("TEST_SERVER");
}

// The coroutine that GoOn moves. It's null until one of the starting methods has run, and starting
// another one replaces it.
IEnumerator* s_Story;

/// The server has "/bytes", 3,000,000 of them, each one above the last.
IEnumerator* ReadBytes()
{
    constexpr int32_t kCount = 3'000'000;
    // 0 stands for a handler without an array of its own. The other sizes are one far smaller than
    // the download and one just above a mebibyte.
    for (const int32_t arraySize : {0, 1000, (1 << 20) + 1})
    {
        ByteCounter* counter =
            arraySize ? New<ByteCounter>(Array<uint8_t>::New(uintptr_t(arraySize))) : New<ByteCounter>();
        auto* request = New<QuarnWebRequest>(GetServer() + "/bytes", QuarnWebRequest::kGet, counter);
        AsyncOperation* operation = request->Send();
        while (!operation->IsDone())
            co_yield nullptr;
        Expect(request->GetResult() == QuarnWebRequest::kSuccess && counter->IsDone() && counter->isComplete);
        Expect(counter->count == kCount && counter->announced == kCount && counter->isRight);
        // Only the array of 1,048,577 bytes sets a limit here: its pieces have to be smaller than
        // the array. The sizes 0 and 1000 pass whatever came.
        Expect(arraySize == 0 || counter->largest < arraySize || arraySize == 1000);
        Expect(request->GetDownloadedBytes() == kCount);
    }

    auto* counter = New<ByteCounter>();
    // The first piece that brings the count to 10 or more makes ReceiveData return false, so the
    // request has to fail long before all 3,000,000 bytes are there.
    counter->enough = 10;
    auto* request = New<QuarnWebRequest>(GetServer() + "/bytes", QuarnWebRequest::kGet, counter);
    request->Send();
    while (request->GetResult() == QuarnWebRequest::kInProgress)
        co_yield nullptr;
    Expect(request->GetResult() == QuarnWebRequest::kConnectionError && counter->count < kCount);

    counter = New<ByteCounter>();
    request = New<QuarnWebRequest>(GetServer() + "/bytes", QuarnWebRequest::kGet, counter);
    AsyncOperation* operation = request->Send();
    // Disposing of a running request still has to finish its operation, or the loop below would go
    // on forever. The handler mustn't be told that its content is complete.
    request->Dispose();
    while (!operation->IsDone())
        co_yield nullptr;
    Expect(!counter->isComplete);
}

IEnumerator* WriteFile()
{
    // The folder has to exist already: the constructor throws and doesn't create it.
    ExpectThrows<System::ArgumentException>([] { New<DownloadHandlerFile>("missing/folder/file"); });
    for (const char* path : {"/bytes", "/missing"})
    {
        auto* file = New<DownloadHandlerFile>("file");
        // Matters for "/missing", where no file may be left, not even the one that the pass before
        // it wrote under the same name.
        file->SetRemovesFileOnAbort(true);
        auto* request = New<QuarnWebRequest>(GetServer() + path, QuarnWebRequest::kGet, file);
        request->Send();
        while (request->GetResult() == QuarnWebRequest::kInProgress)
            co_yield nullptr;
        // The bytes went to the file, so the handler has no text to give.
        Expect(file->GetText().empty());
        const bool isThere = access("file", F_OK) == 0;
        Expect(isThere == (request->GetResult() == QuarnWebRequest::kSuccess));
        request->Dispose();
        file->Dispose(); // before the file system goes
    }

    // What says that there is no more doesn't belong to a download that goes on.
    uintmax_t size = 0;
    for (const char* path : {"/bytes", "/missing"})
    {
        // The second argument makes the handler append to the file instead of starting it anew, so
        // the second pass finds the bytes of the first.
        auto* file = New<DownloadHandlerFile>("grown", true);
        auto* request = New<QuarnWebRequest>(GetServer() + path, QuarnWebRequest::kGet, file);
        request->Send();
        while (request->GetResult() == QuarnWebRequest::kInProgress)
            co_yield nullptr;
        request->Dispose();
        file->Dispose();
        // Looks at the size only after the file handler is disposed of. In the first pass oldSize
        // is 0 and any size above 0 will do; in the second, "/missing" mustn't have changed the
        // size.
        const uintmax_t oldSize = std::exchange(size, std::filesystem::file_size("grown"));
        Expect(size > 0 && (oldSize == 0 || size == oldSize));
    }

    std::filesystem::rename("grown", "100% grown");
    const std::string folder = "file://" + std::filesystem::current_path().string();
    // Both names have to lead to the same file. In the first, "% g" is no valid escape and has to
    // be taken as it stands; in the second, %25 and %20 become the percent sign and the space.
    for (const char* name : {"/100% grown", "/100%25%20grown"})
    {
        QuarnWebRequest* request = QuarnWebRequest::Get(folder + name);
        request->Send();
        while (request->GetResult() == QuarnWebRequest::kInProgress)
            co_yield nullptr;
        Expect(request->GetDownloadHandler()->GetData()->Length() == size);
    }
    std::filesystem::remove("100% grown");
}

/// The server answers with what it hears: "POST text/plain good news".
IEnumerator* SendData()
{
    ExpectThrows<System::ArgumentException>([] { New<UploadHandlerFile>("missing"); });
    // Makes a request that uploads a file. The files "letter", with the text "dear all", and
    // "empty" have to be in the current folder before SendData runs.
    const auto makeFile = [](QuarnWebRequest::Method method, std::string_view path)
    {
        auto* request = New<QuarnWebRequest>(GetServer() + "/echo", method, New<DownloadHandlerBuffer>());
        auto* file = New<UploadHandlerFile>(path);
        request->SetUploadHandler(file);
        file->Dispose(); // the request has it
        return request;
    };
    QuarnWebRequest* chunked = QuarnWebRequest::Post(GetServer() + "/echo", "a b", "text/b");
    chunked->SetChunked(true);
    QuarnWebRequest* patch = QuarnWebRequest::Put(GetServer() + "/echo", "half");
    // Put sets up the body, and only the method's name is replaced, so the content type stays the
    // default one.
    patch->SetCustomMethod("PATCH");
    // The server's answer is the method, the content type and the body, with a space between them.
    // Where no type is given, application/octet-stream is expected, even for an empty body.
    const struct
    {
        QuarnWebRequest* request;
        std::string_view expected;
        uint64_t size;
    } cases[] = {{QuarnWebRequest::Post(GetServer() + "/echo", "good news", "text/a"), "POST text/a good news", 9},
                 {chunked, "POST text/b a b", 3},
                 {QuarnWebRequest::Put(GetServer() + "/echo", ""), "PUT application/octet-stream ", 0},
                 {QuarnWebRequest::Post(GetServer() + "/echo", "", ""), "POST application/octet-stream ", 0},
                 {patch, "PATCH application/octet-stream half", 4},
                 {makeFile(QuarnWebRequest::kPut, "letter"), "PUT application/octet-stream dear all", 8},
                 {makeFile(QuarnWebRequest::kPost, "empty"), "POST application/octet-stream ", 0}};
    for (const auto& [request, expected, size] : cases)
    {
        request->Send();
        while (request->GetResult() == QuarnWebRequest::kInProgress)
            co_yield nullptr;
        Expect(request->GetDownloadHandler()->GetText() == expected);
        // The progress has to be 1 at the end even if there were 0 bytes to send.
        Expect(request->GetUploadedBytes() == size && request->GetUploadProgress() == 1);
        request->Dispose();
    }

    // Nobody has to wait before the data go.
    auto* data = Array<uint8_t>::New(1'000'000);
    auto* handler = New<UploadHandlerRaw>(data);
    auto* request = New<QuarnWebRequest>(GetServer() + "/echo", QuarnWebRequest::kPut, New<DownloadHandlerBuffer>());
    request->SetUploadHandler(handler);
    // The handler has the array already, but what is written before Send still has to be sent.
    std::fill(data->begin(), data->end(), 'x');
    request->Send();
    handler->Dispose();
    // From here on neither the handler nor the array may matter to the running request: a single
    // 'y' in the answer would show that it still reads the array.
    std::fill(data->begin(), data->end(), 'y');
    while (request->GetResult() == QuarnWebRequest::kInProgress)
        co_yield nullptr;
    Expect(request->GetDownloadHandler()->GetText() ==
           "PUT application/octet-stream " + std::string(data->Length(), 'x'));
    // Aborting a request that has ended mustn't turn its success into an error.
    request->Abort(); // too late
    Expect(request->GetError().empty());
}

/// Sends "one two three" in pieces, while a request that nobody feeds waits.
IEnumerator* TalkByCurl()
{
    using namespace Quarn::Curl;
    constexpr uint32_t kAll = QuarnCurl::kCollectsHeaders | QuarnCurl::kCollectsBody | QuarnCurl::kFollowsRedirects;
    uint32_t post = 0;
    uint32_t custom = 0;
    void* multi = QuarnCurl::CreateMultiHandle();
    // A header with nothing after the colon makes curl leave it out, so it doesn't ask the server
    // for consent before it sends a body. Both hungry and fed use this list, so it has to outlive
    // them.
    void* headers = QuarnCurl::AppendHeader(QuarnCurl::AppendHeader(nullptr, "Content-Type: text/c"), "Expect:");
    void* hungry = QuarnCurl::CreateEasyHandle("PATCH", (GetServer() + "/echo").c_str(), &custom);
    QuarnCurl::SetupEasyHandle(hungry, custom, headers, 0, QuarnCurl::kSendsBody);
    QuarnCurl::QueueRequest(multi, hungry);
    void* fed = QuarnCurl::CreateEasyHandle("POST", (GetServer() + "/echo").c_str(), &post);
    // CreateEasyHandle writes a number for the method through its last argument, and
    // SetupEasyHandle takes it back: 47 for POST, 10036 for PATCH.
    Expect(post == 47 && custom == 10036);
    // 13 is the length of the whole body: 4 + 4 + 5 bytes in the three pieces below.
    QuarnCurl::SetupEasyHandle(fed, post, headers, 13, kAll | QuarnCurl::kSendsBody);
    QuarnCurl::QueueRequest(multi, fed);
    for (const char* piece : {"one ", "two ", "three"})
    {
        QuarnCurl::SendMoreBody(fed, piece, uint32_t(strlen(piece)), piece[1] == 'w' ? 2 : 0);
        // Gives the request time between the pieces, so that the body really goes out bit by bit.
        co_yield nullptr;
    }
    QuarnCurl::SendMoreBody(fed, nullptr, 0, 0);
    while (QuarnCurl::GetRequestStatus(fed) < QuarnCurl::kDone)
        co_yield nullptr;
    Expect(QuarnCurl::GetRequestStatus(fed) == QuarnCurl::kDone && QuarnCurl::GetRequestStatusCode(fed) == 200);

    uint32_t length = 0;
    // The caller owns the returned buffer and has to free it. Taking it also empties the store:
    // the next call returns null and sets the length to 0.
    uint8_t* body = QuarnCurl::GetMoreBody(fed, &length);
    Expect(std::string_view(reinterpret_cast<char*>(body), length) == "POST text/c one two three");
    CallEngine<"Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::Free">(body, 4);
    Expect(!QuarnCurl::GetMoreBody(fed, &length) && length == 0);
    uint64_t downloaded = 0;
    uint64_t expected = 0;
    // "POST text/c " has 12 characters and the body 13, which makes 25. Taking the body out before
    // doesn't lower the number.
    Expect(QuarnCurl::GetDownloadSize(fed, &downloaded, &expected) == 25 && downloaded == 25);
    uint32_t count = 0;
    Expect(std::string_view(QuarnCurl::GetResponseHeader(fed, 0, &length)).starts_with("HTTP/1.1 200"));
    // Index 0 is the status line. The first index past the end gives null and sets the length to
    // 0, which ends the count.
    while (QuarnCurl::GetResponseHeader(fed, count, &length))
        ++count;
    Expect(count > 1 && length == 0);

    // Its body was never sent nor ended, so it has to be at this stage still, though fed has come
    // and gone on the same multi handle.
    Expect(QuarnCurl::GetRequestStatus(hungry) == QuarnCurl::kSendingBody);
    QuarnCurl::AbortRequest(hungry);
    // The states are in order and kFailed isn't below kDone, so this loop ends for failed requests
    // too.
    while (QuarnCurl::GetRequestStatus(hungry) < QuarnCurl::kDone)
        co_yield nullptr;
    Expect(QuarnCurl::GetRequestStatus(hungry) == QuarnCurl::kFailed && QuarnCurl::GetRequestErrorCode(hungry) == 12);

    uint32_t put = 0;
    void* bare = QuarnCurl::CreateEasyHandle("PUT", (GetServer() + "/moved").c_str(), &put);
    QuarnCurl::SetupEasyHandle(bare, put, nullptr, 0, kAll);
    QuarnCurl::QueueRequest(multi, bare);
    while (QuarnCurl::GetRequestStatus(bare) < QuarnCurl::kDone)
        co_yield nullptr;
    // kAll has curl follow the redirect, and the headers have to be those of the last answer.
    Expect(std::string_view(QuarnCurl::GetResponseHeader(bare, 0, &length)).starts_with("HTTP/1.1 404")); // not 302

    void* dropped = QuarnCurl::CreateEasyHandle("GET", (GetServer() + "/bytes").c_str(), &custom);
    QuarnCurl::SetupEasyHandle(dropped, custom, nullptr, 0, kAll);
    QuarnCurl::QueueRequest(multi, dropped);
    // dropped has only just been queued, so this also destroys a request that is under way. The
    // multi handle goes after its requests, and the header list last, as two of them were set up
    // with it.
    for (void* request : {hungry, fed, bare, dropped})
        QuarnCurl::DestroyEasyHandle(request);
    QuarnCurl::DestroyMultiHandle(multi); // whatever it still does
    QuarnCurl::FreeHeaderList(headers);
}

/// Sends many requests and never disposes of them, as some games do.
IEnumerator* SendMany()
{
    for (int i = 0; i < 100; ++i)
    {
        // Every third request, 34 of the 100, goes to "/moved" and has to end with a protocol
        // error; the other 66 get their text echoed.
        auto* request = i % 3 ? QuarnWebRequest::Post(GetServer() + "/echo", "good news", "text/a")
                              : QuarnWebRequest::Get(GetServer() + "/moved");
        AsyncOperation* operation = request->Send();
        while (!operation->IsDone())
            co_yield nullptr;
        Expect(request->GetResult() == (i % 3 ? QuarnWebRequest::kSuccess : QuarnWebRequest::kProtocolError));
        // Those with an odd number are disposed of, so 50 are left as they are, mixed with the
        // others.
        if (i % 2)
            request->Dispose();
    }
}

void AskBeforeAndAfter()
{
    // Blanks and line ends around the address are dropped, and an address without a path gets a
    // slash, before the query if there is one.
    Expect(QuarnWebRequest::Get(" " + GetServer() + "\r\n")->GetURL() == GetServer() + "/");
    Expect(QuarnWebRequest::Get(GetServer() + "?q=a b")->GetURL() == GetServer() + "/?q=a%20b");

    auto* request = QuarnWebRequest::Get(GetServer() + "/text");
    // A request that hasn't been sent says kInProgress too, so a loop that waits for another
    // result needs a Send before it.
    Expect(request->GetResult() == QuarnWebRequest::kInProgress && request->GetResponseCode() == 0);
    Expect(request->GetDownloadProgress() == 0 && request->GetError().empty());
    Expect(request->GetDownloadHandler()->GetData()->Length() == 0);
    ExpectThrows<System::InvalidOperationException>([=] { request->SetRequestHeader("bad name", "1"); });
    ExpectThrows<System::ArgumentException>([=] { request->SetRedirectLimit(129); });
    // 129 is too much and throws, but a negative limit is accepted.
    request->SetRedirectLimit(-7);

    request->Send();
    // Once sent, a request can't be sent again, and its address and redirect limit are fixed.
    ExpectThrows<System::InvalidOperationException>([=] { request->Send(); });
    ExpectThrows<System::InvalidOperationException>([=] { request->SetURL("elsewhere"); });
    ExpectThrows<System::InvalidOperationException>([=] { request->SetRedirectLimit(1); });

    auto* aborted = QuarnWebRequest::Get(GetServer() + "/text");
    aborted->Abort();
    // Send returns null for a request aborted before it, so there is no operation to wait for.
    Expect(!aborted->Send() && aborted->GetError() == "Request aborted");
}

// The starting methods have to come before GoOn, which returns false once the story has ended.
const auto s_WebRequests = Class<void>("Game.WebRequests")
                               .StaticMethod("ReadBytes", [] { s_Story = ReadBytes(); })
                               .StaticMethod("WriteFile", [] { s_Story = WriteFile(); })
                               .StaticMethod("SendData", [] { s_Story = SendData(); })
                               .StaticMethod("TalkByCurl", [] { s_Story = TalkByCurl(); })
                               .StaticMethod("SendMany", [] { s_Story = SendMany(); })
                               .StaticMethod("GoOn", [] { return s_Story->MoveNext(); })
                               .StaticMethod("AskBeforeAndAfter", &AskBeforeAndAfter);

/// Knows its server.
struct Pin : CertificateHandler
{
    bool ValidateCertificate(Array<uint8_t>* certificate) override
    {
        // The certificate comes as raw bytes, zeros included, so the string is made from the whole
        // range and then searched for the host name.
        const std::string text(certificate->begin(), certificate->end());
        return text.find("localhost") != text.npos;
    }
};
const auto s_Pin = Class<Pin, CertificateHandler>("Game.Pin");

/// Fetches a text, a picture, a sound and an asset bundle, says what they are, and quits.
struct Courier : MonoBehaviour
{
    void Start() { StartCoroutine(Fetch()); }

    static QuarnWebRequest* Get(std::string_view path, DownloadHandler* handler)
    {
        return New<QuarnWebRequest>(GetServer() + std::string(path), QuarnWebRequest::kGet, handler);
    }

    IEnumerator* Fetch()
    {
        auto* text = QuarnWebRequest::Get(GetServer() + "/text");
        // Yielding the operation makes the coroutine go on only when the request is done.
        co_yield text->Send();
        Debug::Log("text: " + text->GetDownloadHandler()->GetText() + ", " +
                   text->GetDownloadHandler()->GetContentType());

        // The same address is asked with no handler, with the plain base class and with Pin, so
        // the three lines in the log show what the handler changes.
        CertificateHandler* const handlers[] = {nullptr, New<CertificateHandler>(), New<Pin>()};
        for (CertificateHandler* handler : handlers)
        {
            auto* stranger = QuarnWebRequest::Get(getenv("TEST_STRANGER"));
            stranger->SetCertificateHandler(handler);
            co_yield stranger->Send();
            // Error and text are written one after the other, so the line tells of a failure as
            // well as of an answer.
            Debug::Log("stranger: " + stranger->GetError() + stranger->GetDownloadHandler()->GetText());
        }

        auto* picture = New<DownloadHandlerTexture>();
        co_yield Get("/my picture", picture)->Send();
        Texture2D* texture = picture->GetTexture();
        Debug::Log("picture: " + std::to_string(texture->GetWidth()) + " x " + std::to_string(texture->GetHeight()));
        auto* damaged = New<DownloadHandlerTexture>();
        QuarnWebRequest* request = Get("/text", damaged);
        co_yield request->Send();
        // The text arrives but is no picture: the request reports a processing error, and the
        // reason is in the handler.
        Expect(request->GetResult() == QuarnWebRequest::kDataProcessingError && !damaged->GetTexture());
        Debug::Log("damaged: " + damaged->GetError());

        auto* sound = New<DownloadHandlerAudioClip>(GetServer() + "/sound.wav");
        request = Get("/sound.wav", sound);
        // Before the download is done there is no clip to give, and asking throws.
        ExpectThrows<System::InvalidOperationException>([=] { sound->GetAudioClip(); });
        co_yield request->Send();
        Debug::Log("sound: " + std::to_string(sound->GetAudioClip()->GetLength()));

        for (const char* how : {"by itself", "when asked", "from the cache"})
        {
            auto* handler = New<DownloadHandlerAssetBundle>(GetServer() + "/bundle", "street", Hash128{1, 2});
            // Only the first pass loads the bundle as part of the request; in the other two
            // GetAssetBundle has to do it. All three use the same name and hash, so a later pass
            // can find the bundle in the cache.
            handler->SetLoadsAutomatically(how == std::string("by itself"));
            request = Get("/bundle", handler);
            co_yield request->Send();
            Expect(request->GetResult() == QuarnWebRequest::kSuccess && handler->IsDownloadComplete());
            ExpectThrows<System::InvalidOperationException>([=] { handler->SetLoadsAutomatically(false); });
            AssetBundle* bundle = handler->GetAssetBundle();
            Debug::Log("bundle " + std::string(how) + ": " + bundle->LoadAsset<TextAsset>("rules")->GetText());
            // The same bundle can't be loaded twice at once, so it has to go before the next pass.
            // The count of loaded bundles further down relies on this as well.
            bundle->Unload(true);
        }
        auto* unwanted = New<DownloadHandlerAssetBundle>(GetServer() + "/unwanted");
        unwanted->SetLoadsAutomatically(true);
        request = Get("/unwanted", unwanted);
        AsyncOperation* operation = request->Send();
        while (!unwanted->IsDownloadComplete())
            std::this_thread::yield(); // so that it is still being loaded
        // Disposes of the request between the end of the download and the end of the loading. The
        // operation has to finish all the same, and the bundle mustn't stay loaded.
        request->Dispose();
        while (!operation->IsDone())
            co_yield nullptr;
        // Gives the unloading up to 100 frames. A bundle that stays then shows as a number in the
        // log instead of blocking the test.
        for (int frames = 0; frames < 100 && AssetBundle::GetAllLoadedAssetBundles()->Length() > 0; ++frames)
            co_yield nullptr;
        Debug::Log("unwanted bundles: " + std::to_string(AssetBundle::GetAllLoadedAssetBundles()->Length()));

        for (const char* path : {"/text", "/nothing", "/missing"})
        {
            auto* handler = New<DownloadHandlerAssetBundle>(GetServer() + path);
            request = Get(path, handler);
            co_yield request->Send();
            // Without a bundle the result is null and no exception. The request and the handler
            // each have an error of their own, so both are logged.
            Expect(!handler->GetAssetBundle());
            Debug::Log("no bundle: " + request->GetError() + "; " + handler->GetError());
        }
        QuarnWebRequest::Get(GetServer() + "/slow")->Send(); // nobody waits for it
        Application::Quit(7);
    }
};
const auto s_Courier = Class<Courier, MonoBehaviour>("Game.Courier");
} // namespace
