/*
 * Runs HTTP exchanges for scripts through libcurl. Create and SetUp choose the curl options, and
 * Queue hands the transfer to a loop; from then on curl calls OnHeader, OnBody and OnRead on the
 * loop's thread, until End stores the result. The script's thread meets them in two queues of
 * pieces and a list of header lines, all under m_Mutex, and in atomics for status, sizes and
 * codes. SetUp must come before Queue, since a curl handle must not be used by two threads at
 * once.
 */
#include "Modules/Curl/ScriptCurlRequest.h"

#include "Modules/WebRequest/Transport/HttpLibrary.h"

#include <algorithm>
#include <cctype>
#include <cstring>

static Mutex s_RequestsMutex; // guards the list
// Holds plain pointers without references. A request enters in its constructor and leaves in its
// destructor, under the mutex, so AbortAll meets no freed one.
static dynamic_array<ScriptCurlRequest*> s_Requests(kMemNetwork);

static constexpr uint32_t kAbortedCode = 12;

// --- Life ---

ScriptCurlRequest::ScriptCurlRequest() : SharedObject(kMemNetwork)
{
    // Taken before the first curl call and given back after the last one, at the end of the
    // destructor.
    AcquireHttpLibrary();
    m_Handle = curl_easy_init();
    Mutex::AutoLock lock(s_RequestsMutex);
    s_Requests.push_back(this);
}

ScriptCurlRequest::~ScriptCurlRequest()
{
    {
        Mutex::AutoLock lock(s_RequestsMutex);
        erase_swap_back(s_Requests, this);
    }
    curl_easy_cleanup(m_Handle);
    // Pieces that were never sent, or that the script never took, are still here.
    for (const std::deque<Piece>* const pieces : {&m_Received, &m_ToSend})
        for (const Piece& piece : *pieces)
            piece.Free();
    ReleaseHttpLibrary();
}

void ScriptCurlRequest::Piece::Free() const
{
    // Lent bytes belong to the script and are left alone.
    if (isOwned)
        FreeWithLabel(data, kMemNativeArray);
}

ScriptCurlRequest* ScriptCurlRequest::Create(const char* method, const char* url, uint32_t& methodOption)
{
    auto* const request = NewWithLabel<ScriptCurlRequest>(kMemNetwork);
    const auto set = [request](CURLoption option, auto value) { curl_easy_setopt(request->m_Handle, option, value); };
    const auto is = [method](const char* name) { return strcmp(method, name) == 0; };
    // The comparison is exact: "DELETE" matches none of the names, and neither does "get", so both
    // are sent as they are through CURLOPT_CUSTOMREQUEST.
    const CURLoption option = is("GET")    ? CURLOPT_HTTPGET
                              : is("HEAD") ? CURLOPT_NOBODY
                              : is("POST") ? CURLOPT_POST
                              : is("PUT")  ? CURLOPT_UPLOAD
                                           : CURLOPT_CUSTOMREQUEST;
    methodOption = option;
    // This option takes a text, the others a long. curl copies texts, so neither the method nor
    // the URL has to outlive the call.
    if (option == CURLOPT_CUSTOMREQUEST)
        set(option, method);
    else
        set(option, 1L);
    set(CURLOPT_URL, url);
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_USERAGENT, "QuarnEngine");
    set(CURLOPT_PRIVATE, static_cast<CurlTransfer*>(request));
    // A result other than 0 makes curl end the transfer. It is called even while no bytes move, so
    // an abort also reaches a silent exchange. curl calls it only if CURLOPT_NOPROGRESS is 0.
    const auto onProgress = [](void* self, curl_off_t, curl_off_t, curl_off_t, curl_off_t)
    { return static_cast<const ScriptCurlRequest*>(self)->m_IsAborted ? 1 : 0; };
    set(CURLOPT_NOPROGRESS, 0L);
    set(CURLOPT_XFERINFODATA, request);
    set(CURLOPT_XFERINFOFUNCTION, +onProgress);
    return request;
}

void ScriptCurlRequest::Destroy()
{
    // Comes before the pieces are removed: if OnRead then finds the queue empty and pauses,
    // OnRound sees the flag and wakes the transfer to fail.
    Abort();
    {
        Mutex::AutoLock lock(m_Mutex);
        // OnRead copies under the same mutex, so once this is done the loop no longer touches lent
        // bytes.
        std::erase_if(m_ToSend, [](const Piece& piece) { return !piece.isOwned; }); // they are the script's again
    }
    // If the loop still has its reference, the request lives on until End.
    Release();
}

void ScriptCurlRequest::AbortAll()
{
    // Keeps requests from being destroyed during the walk. Abort only sets a flag, so the lock is
    // held briefly.
    Mutex::AutoLock lock(s_RequestsMutex);
    for (ScriptCurlRequest* const request : s_Requests)
        request->Abort();
}

void ScriptCurlRequest::SetUp(uint32_t methodOption, curl_slist* headers, uint64_t bodyLength, uint32_t flags)
{
    const auto set = [this](CURLoption option, auto value) { curl_easy_setopt(m_Handle, option, value); };
    m_SendsBody = flags & kSendsBody;
    const bool isPost = methodOption == CURLOPT_POST;
    // CURLOPT_UPLOAD alone would turn the request into a PUT, so a GET with a body keeps its name
    // through CURLOPT_CUSTOMREQUEST. Methods without an option of their own were named that way in
    // Create.
    if (m_SendsBody && !isPost)
    {
        if (methodOption == CURLOPT_HTTPGET)
        {
            set(CURLOPT_HTTPGET, 0L);
            set(CURLOPT_CUSTOMREQUEST, "GET");
        }
        set(CURLOPT_UPLOAD, 1L);
    }
    if (m_SendsBody || isPost || methodOption == CURLOPT_UPLOAD) // otherwise, it would send the player's standard input
    {
        set(CURLOPT_READDATA, this);
        set(
            CURLOPT_READFUNCTION,
            +[](char* buffer, size_t size, size_t count, void* self) {
                return static_cast<ScriptCurlRequest*>(self)->OnRead(reinterpret_cast<uint8_t*>(buffer), size * count);
            });
        // Without a size, curl takes the length as unknown, and an empty piece has to end the
        // body. A POST without kSendsBody is given the size 0; a PUT with 10 bytes is given 10.
        const bool isUnknown = m_SendsBody && bodyLength == 0;
        if (!isUnknown)
            set(isPost ? CURLOPT_POSTFIELDSIZE_LARGE : CURLOPT_INFILESIZE_LARGE,
                curl_off_t(m_SendsBody ? bodyLength : 0));
    }
    if (m_SendsBody)
        m_BodyLength = bodyLength;
    // curl doesn't copy this list, so the script must keep it until the transfer has ended.
    if (headers)
        set(CURLOPT_HTTPHEADER, headers);
    if (flags & kCollectsHeaders)
    {
        set(CURLOPT_HEADERDATA, this);
        set(
            CURLOPT_HEADERFUNCTION, +[](char* line, size_t size, size_t count, void* self)
                                    { return static_cast<ScriptCurlRequest*>(self)->OnHeader(line, size * count); });
    }
    set(CURLOPT_WRITEDATA, this);
    // Even an unwanted body needs a function: curl's default would use CURLOPT_WRITEDATA, here the
    // request, as a FILE. The other function claims to have taken all bytes and drops them.
    if (flags & kCollectsBody)
        set(
            CURLOPT_WRITEFUNCTION,
            +[](char* data, size_t size, size_t count, void* self)
            { return static_cast<ScriptCurlRequest*>(self)->OnBody(reinterpret_cast<uint8_t*>(data), size * count); });
    else
        set(
            CURLOPT_WRITEFUNCTION, +[](char*, size_t size, size_t count, void*) { return size * count; });
    if (flags & kFollowsRedirects)
        set(CURLOPT_FOLLOWLOCATION, 1L);
}

void ScriptCurlRequest::Queue(ScriptCurlMulti& multi)
{
    m_Loop = &multi.loop;
    // The loop's reference is taken before Add, because the loop's thread may reach End before Add
    // returns.
    AddRef();
    // When the loop refuses the request, End runs right here: it marks the request as failed and
    // gives back the reference just taken.
    if (!m_Loop->Add(*this))
        End(CURLE_ABORTED_BY_CALLBACK);
}

void ScriptCurlRequest::Abort()
{
    // Any thread may set this. The callbacks notice it on the loop's thread, and End then reports
    // kAbortedCode.
    m_IsAborted = true;
}

// --- On the loop's thread ---

void ScriptCurlRequest::UpdateResponseCode()
{
    // curl writes a long, so the atomic can't be filled directly.
    long code = 0;
    curl_easy_getinfo(m_Handle, CURLINFO_RESPONSE_CODE, &code);
    m_ResponseCode = uint32_t(code);
}

void ScriptCurlRequest::OnRound()
{
    UpdateResponseCode();
    // Only the first state moves on here, so that a later one set by a callback isn't turned back.
    if (m_Status == kCreated)
        m_Status = kQueued;
    if (!m_WaitsForBody)
        return;
    Mutex::AutoLock lock(m_Mutex);
    // An aborted transfer is resumed even with nothing to send, since a resting one wouldn't call
    // OnRead, which ends it.
    if (m_ToSend.empty() && !m_IsAborted)
        return;
    m_WaitsForBody = false;
    curl_easy_pause(m_Handle, CURLPAUSE_CONT);
}

// Translates curl's results to the numbers that scripts get. Several results may share one number.
// End calls it for failures only: CURLE_OK has no case and would come out as -1.
static uint32_t ToErrorCode(CURLcode result)
{
    switch (int(result))
    {
    case CURLE_URL_MALFORMAT:
        return 2;
    case CURLE_COULDNT_RESOLVE_PROXY:
        return 4;
    case CURLE_COULDNT_RESOLVE_HOST:
        return 5;
    case CURLE_COULDNT_CONNECT:
    case CURLE_INTERFACE_FAILED:
        return 6;
    case CURLE_WEIRD_SERVER_REPLY:
        return 7;
    case CURLE_REMOTE_ACCESS_DENIED:
    case CURLE_LOGIN_DENIED:
        return 8;
    case CURLE_PARTIAL_FILE:
    case CURLE_WRITE_ERROR:
    case CURLE_GOT_NOTHING:
    case CURLE_RECV_ERROR:
    case CURLE_BAD_CONTENT_ENCODING:
    case 75: // an old code: a conversion failed
        return 9;
    case CURLE_UPLOAD_FAILED:
    case CURLE_READ_ERROR:
    case CURLE_RANGE_ERROR:
    case CURLE_HTTP_POST_ERROR:
    case CURLE_SEND_ERROR:
    case CURLE_SEND_FAIL_REWIND:
        return 10;
    case CURLE_OPERATION_TIMEDOUT:
        return 11;
    case CURLE_ABORTED_BY_CALLBACK:
        return kAbortedCode;
    case CURLE_TOO_MANY_REDIRECTS:
        return 13;
    case CURLE_SSL_CONNECT_ERROR:
        return 14;
    case CURLE_PEER_FAILED_VERIFICATION:
        return 15;
    case CURLE_SSL_SHUTDOWN_FAILED:
        return 16;
    case CURLE_SSL_CIPHER:
        return 17;
    case CURLE_SSL_ISSUER_ERROR:
        return 18;
    case CURLE_SSL_PINNEDPUBKEYNOTMATCH:
        return 19;
    case CURLE_SSL_INVALIDCERTSTATUS:
        return 20;
    case CURLE_SSL_ENGINE_NOTFOUND:
    case CURLE_SSL_ENGINE_SETFAILED:
    case CURLE_SSL_CERTPROBLEM:
    case CURLE_SSL_ENGINE_INITFAILED:
    case CURLE_SSL_CACERT_BADFILE:
    case CURLE_SSL_CRL_BADFILE:
        // Wraps to 4294967294, which a script that reads a signed number sees as -2.
        return uint32_t(-2);
    default:
        return uint32_t(-1);
    }
}

void ScriptCurlRequest::End(CURLcode result)
{
    // Wins even over a success, so an exchange aborted just before its end counts as failed.
    if (m_IsAborted)
        result = CURLE_ABORTED_BY_CALLBACK;
    if (result != CURLE_OK)
        m_ErrorCode = ToErrorCode(result);
    UpdateResponseCode();
    // Stored after both codes, so a script that sees kDone or kFailed also reads their final
    // values.
    m_Status = result == CURLE_OK ? kDone : kFailed;
    // May destroy the request, so nothing may touch it afterwards.
    Release();
}

size_t ScriptCurlRequest::OnHeader(const char* line, size_t length)
{
    // Any count other than the given length makes curl end the transfer.
    if (m_IsAborted)
        return 0;
    m_Status = kReceivingHeaders;
    // Skips the blank line that ends the headers, and lines that begin with a space to continue
    // the one before.
    if (length == 0 || isspace(static_cast<unsigned char>(line[0])))
        return length;
    Mutex::AutoLock lock(m_Mutex);
    // If a redirection left 3 lines, the next status line sets this to 3, and the script's index 0
    // means that line. The old lines stay, since the script may hold pointers to them.
    if (core::string_ref(line, length).starts_with("HTTP/")) // earlier answers were redirections
        m_FirstHeader = m_Headers.size();
    m_Headers.emplace_back(kMemNetwork).assign(line, length);
    return length;
}

size_t ScriptCurlRequest::OnBody(const uint8_t* data, size_t length)
{
    constexpr uint64_t kLargestPiece = 65536;
    if (m_IsAborted)
        return 0;
    // curl tells -1 when the server gave no length; that is kept as 0.
    if (m_Status != kReceivingBody)
    {
        curl_off_t expected = -1;
        curl_easy_getinfo(m_Handle, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &expected);
        m_ExpectedSize = uint64_t(std::max<curl_off_t>(expected, 0));
        m_Status = kReceivingBody;
    }
    Mutex::AutoLock lock(m_Mutex);
    for (size_t left = length; left > 0;)
    {
        // Fills the newest piece before making another. For an expected 100000 bytes that the
        // script hasn't begun to take, the first piece has room for 65536 and the second for the
        // remaining 34464.
        if (m_Received.empty() || m_Received.back().length == m_Received.back().capacity)
        {
            // With 10 expected, 8 stored and 5 left, 10 < 13, so the size counts as unknown from
            // here on. This also keeps the subtraction below from giving 0 or wrapping.
            if (m_ExpectedSize < m_DownloadedSize + left)
                m_ExpectedSize = 0; // the server was wrong, or hasn't told
            const uint64_t capacity =
                m_ExpectedSize == 0 ? kLargestPiece : std::min(m_ExpectedSize - m_DownloadedSize, kLargestPiece);
            m_Received.push_back({.data = static_cast<uint8_t*>(AllocateWithLabel(capacity, 16, kMemNativeArray)),
                                  .length = 0,
                                  .capacity = uint32_t(capacity)});
        }
        Piece& piece = m_Received.back();
        const auto count = uint32_t(std::min<size_t>(left, piece.capacity - piece.length));
        std::copy_n(data + (length - left), count, piece.data + piece.length);
        piece.length += count;
        m_DownloadedSize += count;
        left -= count;
    }
    return length;
}

size_t ScriptCurlRequest::OnRead(uint8_t* buffer, size_t capacity)
{
    if (m_IsAborted)
        return CURL_READFUNC_ABORT;
    m_Status = kSendingBody;
    // 0 tells curl that the body has ended.
    if (!m_SendsBody)
        return 0;
    // Never sends more than was announced: with 8 of 10 bytes sent, 2 remain. After the last byte
    // this is 0, which ends the body below.
    if (m_BodyLength != 0)
        capacity = size_t(std::min<uint64_t>(capacity, m_BodyLength - m_SentSize));
    size_t count = 0;
    Mutex::AutoLock lock(m_Mutex);
    while (count < capacity && !m_ToSend.empty() && m_ToSend.front().length != 0) // an empty piece stays: the end
    {
        Piece& piece = m_ToSend.front();
        // A piece may take several calls: 100 bytes into a buffer of 60 give 60 now and 40 next
        // time, and only then is the piece freed.
        const auto taken = uint32_t(std::min<size_t>(capacity - count, piece.length - piece.sentLength));
        std::copy_n(piece.data + piece.sentLength, taken, buffer + count);
        piece.sentLength += taken;
        count += taken;
        if (piece.sentLength == piece.length)
        {
            piece.Free();
            m_ToSend.pop_front();
        }
    }
    m_SentSize += count;
    // Returns 0, and so ends the body, when the announced length is reached or an empty piece is
    // in front. With an empty queue and bytes still due, the transfer rests until OnRound resumes
    // it.
    if (count > 0 || capacity == 0 || !m_ToSend.empty())
        return count;
    m_WaitsForBody = true; // others go on meanwhile
    return CURL_READFUNC_PAUSE;
}

// --- For the script ---

void ScriptCurlRequest::SendMoreBody(const uint8_t* data, uint32_t length, uint32_t mode)
{
    if (m_IsAborted)
        return;
    auto* bytes = const_cast<uint8_t*>(data); // the script's bytes are only read
    if (mode == kCopied)
    {
        // At least one byte, so that the empty piece that ends the body also has memory of its
        // own.
        bytes = static_cast<uint8_t*>(AllocateWithLabel(std::max(length, 1U), 16, kMemNativeArray));
        std::copy_n(data, length, bytes);
    }
    {
        Mutex::AutoLock lock(m_Mutex);
        // True for kCopied and kHandedOver, false for kLent; the order of the enum matters here.
        m_ToSend.push_back({.data = bytes, .length = length, .capacity = length, .isOwned = mode <= kHandedOver});
    }
    // Woken after the piece is queued, so that OnRound finds it. Before Queue there is no loop,
    // and the pieces simply wait.
    if (m_Loop)
        m_Loop->WakeUp();
}

uint8_t* ScriptCurlRequest::GetMoreBody(uint32_t& length)
{
    Mutex::AutoLock lock(m_Mutex);
    length = 0;
    if (m_Received.empty())
        return nullptr;
    // May be only partly filled. Once it is out of the queue, OnBody starts a new piece and no
    // longer writes to this one, so the script owns it alone.
    const Piece piece = m_Received.front();
    m_Received.pop_front();
    length = piece.length;
    return piece.data;
}

const char* ScriptCurlRequest::GetResponseHeader(uint32_t index, uint32_t& length)
{
    Mutex::AutoLock lock(m_Mutex);
    length = 0;
    // m_FirstHeader never exceeds the size, so this can't wrap.
    if (index >= m_Headers.size() - m_FirstHeader)
        return nullptr;
    const core::string& line = m_Headers[m_FirstHeader + index];
    length = uint32_t(line.size());
    // Stays valid after the lock is gone, because stored lines are neither changed nor removed.
    return line.c_str();
}
