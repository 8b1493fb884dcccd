/*
 * The benchmarks come in pairs: a page is downloaded by a QuarnWebRequest and by libcurl alone,
 * and blocks go through a TLS session of the quarntls interface and of Mbed TLS alone. The
 * downloads come from a Server in the same process. The TLS benchmarks run both ends on one thread
 * and join them by two Wires, so the ends have to take turns in the handshake before blocks can be
 * written and read.
 */
#include "Modules/TLS/TlsContext.h"
#include "Modules/WebRequest/Tests/WebRequestSystem.h"
#include "Runtime/Threads/Semaphore.h"
#include "Tests/Support/WebServer/Certificates.h"

#include <benchmark/benchmark.h>
#include <cstring>
#include <curl/curl.h>
#include <mbedtls/ctr_drbg.h>
#include <mbedtls/entropy.h>
#include <mbedtls/threading.h>

// What web requests and TLS sessions cost beyond the libraries that they stand on.

namespace
{
/// Forgets what comes.
struct CountingHandler final : DownloadHandler
{
    explicit CountingHandler(MemLabelId label) : DownloadHandler(label) {}
    size_t OnReceiveData(const uint8_t*, size_t length) override
    {
        m_ReceivedBytes += length;
        return length;
    }
    void OnReceiveContentLength(uint64_t) override {}
    void CompleteContent() override
    {
        m_IsDone = true;
        // m_IsDone is set before the signal, so that whoever wakes up finds the progress at 1.
        done.Signal();
    }
    uint64_t GetDataLength() const override { return m_ReceivedBytes; }
    uint64_t GetCapacity() const override { return m_ReceivedBytes; }
    float GetProgress() const override { return m_IsDone; }

    Semaphore done;
};

/// Answers with as many bytes as a test has for its argument. Above 32 MiB, its memory would cost more than the rest:
/// it comes from the system again for each answer.
struct Server
{
    // body is declared before server, so it exists when answers start and is destroyed after the
    // server. The lambda holds this, so a Server must stay where it was built.
    explicit Server(const benchmark::State& state)
        : body(size_t(state.range(0)), 'x')
        , server([this](const WebServer::Request&) { return WebServer::Answer{.body = body}; })
    {
    }
    std::string body;
    WebServer server;
};
} // namespace

static void DownloadPage(benchmark::State& state)
{
    Server server(state);
    WebRequestSystem system;
    for (auto _ : state)
    {
        const SharedObjectRef<QuarnWebRequest> request = WebRequestSystem::MakeRequest(server.server.GetURL("/"));
        auto* const handler = NewWithLabel<CountingHandler>(kMemWebRequest, kMemWebRequest);
        request->SetDownloadHandler(handler);
        request->Begin();
        handler->done.WaitForSignal();
        // The reference is given up only after the wait, because the semaphore is a member of the
        // handler.
        handler->Release();
        while (!request->IsDone()) // it is about to be
            std::this_thread::yield();
        if (request->GetDownloadedBytes() != server.body.size())
            state.SkipWithError("not complete");
    }
    state.SetBytesProcessed(state.iterations() * state.range(0));
    WebRequestManager::Get().Shutdown();
}
// 16 << 20 is 16 MiB, below the limit named at Server. The CPU time is that of the whole process,
// so the server's share is in it, as it is for the library alone.
BENCHMARK(DownloadPage)->Arg(100)->Arg(16 << 20)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMicrosecond);

static void DownloadPage_LibraryAlone(benchmark::State& state)
{
    Server server(state);
    // One handle serves all rounds, so libcurl can keep its connection to the server open between
    // them.
    CURL* const handle = curl_easy_init();
    const std::string url = server.server.GetURL("/");
    size_t length = 0;
    curl_easy_setopt(handle, CURLOPT_URL, url.c_str());
    curl_easy_setopt(handle, CURLOPT_WRITEDATA, &length);
    // The plus turns the lambda into a plain function pointer, which a variadic function such as
    // curl_easy_setopt needs.
    curl_easy_setopt(
        handle, CURLOPT_WRITEFUNCTION,
        +[](char*, size_t size, size_t count, void* length)
        {
            *static_cast<size_t*>(length) += size * count;
            // Any other number would make libcurl break off the transfer.
            return size * count;
        });
    for (auto _ : state)
    {
        // The callback adds to this counter, so it starts again at 0 for each download. A transfer
        // that breaks off leaves it short, which the check below notices.
        length = 0;
        curl_easy_perform(handle);
        if (length != server.body.size())
            state.SkipWithError("not complete");
    }
    state.SetBytesProcessed(state.iterations() * state.range(0));
    curl_easy_cleanup(handle);
}
BENCHMARK(DownloadPage_LibraryAlone)
    ->Arg(100)
    ->Arg(16 << 20)
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMicrosecond);

// --- TLS: blocks go from a server to its client, in memory ---

namespace
{
// A TLS record carries at most 16,384 bytes of plain text, so a block just fits into one.
constexpr size_t kBlockSize = 16384;

/// What is on its way.
struct Wire
{
    std::vector<uint8_t> data;
    size_t taken = 0;

    size_t Put(const uint8_t* bytes, size_t length)
    {
        data.insert(data.end(), bytes, bytes + length);
        return length;
    }
    /// Returns 0 when there is nothing.
    size_t Take(uint8_t* buffer, size_t capacity)
    {
        // With 100 bytes stored, taking 5 sets taken to 5, and asking for 200 then gives the 95
        // that are left.
        const size_t count = std::min(capacity, data.size() - taken);
        memcpy(buffer, data.data() + taken, count);
        taken += count;
        // Starting over once everything is taken keeps the buffer from growing with each block,
        // and clear() keeps its memory for the next one.
        if (taken == data.size())
        {
            data.clear();
            taken = 0;
        }
        return count;
    }
};

// One side's view of the two wires: what is out for the client is in for the server.
struct Wires
{
    Wire* in;
    Wire* out;
};
} // namespace

static void SendThroughTLS(benchmark::State& state)
{
    const quarntls_interface& tls = *quarntls_get_interface();
    quarntls_errorstate error = tls.errorstate_create();
    quarntls_x509list* const chain =
        quarntls_x509list_create_from_pem(kLocalhostCertificate, sizeof(kLocalhostCertificate), &error);
    quarntls_key* const key = tls.key_parse_pem(kLocalhostKey, sizeof(kLocalhostKey), nullptr, 0, &error);
    Wire toClient;
    Wire toServer;
    Wires client = {&toClient, &toServer};
    Wires server = {&toServer, &toClient};
    const auto read = [](void* wires, uint8_t* buffer, size_t capacity, quarntls_errorstate* error)
    {
        const size_t count = static_cast<Wires*>(wires)->in->Take(buffer, capacity);
        // An empty wire isn't the end of the session. The other side runs later on this same
        // thread, so waiting for it here would never end.
        if (count == 0)
            quarntls_errorstate_raise_error(error, QUARNTLS_WOULD_BLOCK);
        return count;
    };
    const auto write = [](void* wires, const uint8_t* data, size_t length, quarntls_errorstate*)
    { return static_cast<Wires*>(wires)->out->Put(data, length); };
    // The client takes whatever certificate comes, so no list of known issuers is needed.
    const auto accept = [](void*, quarntls_x509list_ref, quarntls_errorstate*) { return QUARNTLS_X509VERIFY_SUCCESS; };
    quarntls_tlsctx* const contexts[] = {
        tls.tlsctx_create_client(tls.defaultProtocols, {read, write, &client}, "localhost", 9, &error),
        tls.tlsctx_create_server(tls.defaultProtocols, {read, write, &server}, tls.x509list_get_ref(chain, &error),
                                 tls.key_get_ref(key, &error), &error)};
    tls.tlsctx_set_x509verify_callback(contexts[0], accept, nullptr, &error);
    for (int i = 0; i < 10; ++i)
        for (quarntls_tlsctx* const context : contexts)
        {
            // A side without input raises QUARNTLS_WOULD_BLOCK, which is normal during the
            // handshake. A state of its own for the step keeps that out of error, where the check
            // after the loop would take it for a failure.
            quarntls_errorstate stepError = tls.errorstate_create();
            tls.tlsctx_process_handshake(context, &stepError);
        }
    std::vector<uint8_t> block(kBlockSize);
    for (auto _ : state)
    {
        tls.tlsctx_write(contexts[1], block.data(), kBlockSize, &error);
        tls.tlsctx_read(contexts[0], block.data(), kBlockSize, &error);
    }
    if (error.code != QUARNTLS_SUCCESS)
        state.SkipWithError("not sent");
    state.SetBytesProcessed(state.iterations() * kBlockSize);
    // The server's context was given references to the chain and the key, so the contexts are
    // freed before them.
    for (quarntls_tlsctx* const context : contexts)
        tls.tlsctx_free(context);
    tls.x509list_free(chain);
    tls.key_free(key);
}
BENCHMARK(SendThroughTLS);

static void SendThroughTLS_LibraryAlone(benchmark::State& state)
{
    // The locks have to be set before the init functions below, which make mutexes with them. They
    // can do nothing because one thread drives both sessions. The static variable makes this
    // happen once, even if the benchmark function is called again.
    static const bool s_AreLocksSet = []
    {
        const auto ignore = [](mbedtls_threading_mutex_t*) {};
        const auto succeed = [](mbedtls_threading_mutex_t*) { return 0; };
        mbedtls_threading_set_alt(ignore, ignore, succeed, succeed);
        return true;
    }();
    benchmark::DoNotOptimize(s_AreLocksSet);
    mbedtls_entropy_context entropy;
    mbedtls_ctr_drbg_context random;
    mbedtls_x509_crt chain;
    mbedtls_pk_context key;
    mbedtls_entropy_init(&entropy);
    mbedtls_ctr_drbg_init(&random);
    mbedtls_x509_crt_init(&chain);
    mbedtls_pk_init(&key);
    mbedtls_ctr_drbg_seed(&random, mbedtls_entropy_func, &entropy, nullptr, 0);
    const auto toBytes = [](const char* text) { return reinterpret_cast<const uint8_t*>(text); };
    // Mbed TLS wants the terminating zero of PEM text counted in the length, and sizeof does so
    // for a char array.
    mbedtls_x509_crt_parse(&chain, toBytes(kLocalhostCertificate), sizeof(kLocalhostCertificate));
    mbedtls_pk_parse_key(&key, toBytes(kLocalhostKey), sizeof(kLocalhostKey), nullptr, 0);

    Wire toClient;
    Wire toServer;
    Wires wires[] = {{&toClient, &toServer}, {&toServer, &toClient}};
    mbedtls_ssl_context sessions[2];
    mbedtls_ssl_config configurations[2];
    for (int i = 0; i < 2; ++i)
    {
        mbedtls_ssl_init(&sessions[i]);
        mbedtls_ssl_config_init(&configurations[i]);
        mbedtls_ssl_config_defaults(&configurations[i], i == 0 ? MBEDTLS_SSL_IS_CLIENT : MBEDTLS_SSL_IS_SERVER,
                                    MBEDTLS_SSL_TRANSPORT_STREAM, MBEDTLS_SSL_PRESET_DEFAULT);
        mbedtls_ssl_conf_rng(&configurations[i], mbedtls_ctr_drbg_random, &random);
        mbedtls_ssl_conf_authmode(&configurations[i], MBEDTLS_SSL_VERIFY_NONE);
        mbedtls_ssl_conf_own_cert(&configurations[i], &chain, &key);
        mbedtls_ssl_setup(&sessions[i], &configurations[i]);
        // The function for sending comes first here. An empty wire has to give WANT_READ, as 0
        // would tell the library that the connection was closed.
        mbedtls_ssl_set_bio(
            &sessions[i], &wires[i],
            [](void* wires, const uint8_t* data, size_t length)
            { return int(static_cast<Wires*>(wires)->out->Put(data, length)); },
            [](void* wires, uint8_t* buffer, size_t capacity)
            {
                const size_t count = static_cast<Wires*>(wires)->in->Take(buffer, capacity);
                return count == 0 ? MBEDTLS_ERR_SSL_WANT_READ : int(count);
            },
            nullptr);
    }
    // Client and server take turns, five each. The results are not looked at, since a side that
    // waits for the other returns MBEDTLS_ERR_SSL_WANT_READ.
    for (int i = 0; i < 10; ++i)
        mbedtls_ssl_handshake(&sessions[i % 2]);
    std::vector<uint8_t> block(kBlockSize);
    int result = 0;
    for (auto _ : state)
    {
        mbedtls_ssl_write(&sessions[1], block.data(), kBlockSize);
        result = mbedtls_ssl_read(&sessions[0], block.data(), kBlockSize);
    }
    // Error codes are negative and short reads are smaller, so both differ from 16384. The result
    // is that of the last round.
    if (result != int(kBlockSize))
        state.SkipWithError("not sent");
    state.SetBytesProcessed(state.iterations() * kBlockSize);
    // Sessions point to their configurations, and those to the chain, the key and the random
    // generator, so what uses is freed before what is used.
    for (int i = 0; i < 2; ++i)
    {
        mbedtls_ssl_free(&sessions[i]);
        mbedtls_ssl_config_free(&configurations[i]);
    }
    mbedtls_x509_crt_free(&chain);
    mbedtls_pk_free(&key);
    mbedtls_ctr_drbg_free(&random);
    mbedtls_entropy_free(&entropy);
}
BENCHMARK(SendThroughTLS_LibraryAlone);
