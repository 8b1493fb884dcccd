#pragma once

#include "Modules/TLS/Client/TLSClient.h"
#include "Modules/TLS/TlsContext.h"

/// Runs the session of a script's client or server, by its configuration.
class TLSClientAgent
{
public:
    explicit TLSClientAgent(quarntls_client& client);
    TLSClientAgent(const TLSClientAgent&) = delete;
    virtual ~TLSClientAgent();

    /// Makes the context. Returns false without a certificate or key that the configuration names.
    virtual bool Start() = 0;
    virtual TLSClientResult Handshake();

    void AddCipherSuite(uint32_t suite);
    std::span<const uint32_t> GetCipherSuites() const { return m_CipherSuites; }

    template <class... Arguments>
    void Trace(quarntls_tlsctx::TracePoint point, const char* format, Arguments... arguments)
    {
        if (m_Client.context)
            m_Client.context->Trace(point, format, arguments...);
    }

    quarntls_errorstate error = quarntls_errorstate_create();

protected:
    const quarntls_client_config& GetConfig() const { return *m_Client.config; }
    bool LoadAuthorities();
    /// Prepares a new context for either role.
    void SetUpContext(quarntls_tlsctx* context);
    quarntls_tlsctx_callbacks GetTransport();

    quarntls_client& m_Client;
    core::string m_HostName{kMemSecure};
    quarntls_x509list* m_Authorities = nullptr; ///< null: whom this machine trusts

private:
    quarntls_x509verify_result Verify(quarntls_x509list_ref chain, quarntls_errorstate* error);
    size_t Send(const uint8_t* data, size_t length, quarntls_errorstate* error);
    size_t Receive(uint8_t* buffer, size_t capacity, quarntls_errorstate* error);
    size_t FinishTransfer(int32_t result, int32_t wouldBlock, const char* what, quarntls_errorstate* error);

    dynamic_array<uint32_t> m_CipherSuites{kMemSecure};
};

class TLSClientAgentServer final : public TLSClientAgent
{
public:
    using TLSClientAgent::TLSClientAgent;
    bool Start() override;
};

class TLSClientAgentClient final : public TLSClientAgent
{
public:
    using TLSClientAgent::TLSClientAgent;
    bool Start() override;
};
