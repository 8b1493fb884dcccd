#include "Modules/TLS/ErrorState.h"

quarntls_errorstate quarntls_errorstate_create()
{
    return {QUARNTLS_ERRORSTATE_MAGIC, QUARNTLS_SUCCESS, 0};
}

void quarntls_errorstate_raise_error(quarntls_errorstate* error, uint32_t code)
{
    RaiseError(error, code, 0);
}

static constexpr quarntls_interface kInterface = {
    QUARNTLS_INVALID_HANDLE,
    {QUARNTLS_TLS_1_0, QUARNTLS_TLS_1_2},
    &quarntls_errorstate_create,
    &quarntls_errorstate_raise_error,
    &quarntls_key_get_ref,
    &quarntls_key_parse_der,
    &quarntls_key_parse_pem,
    &quarntls_key_free,
    &quarntls_x509_export_der,
    &quarntls_x509list_get_ref,
    &quarntls_x509list_get_x509,
    &quarntls_x509list_create,
    &quarntls_x509list_append,
    &quarntls_x509list_append_der,
    &quarntls_x509list_append_pem,
    &quarntls_x509list_free,
    &quarntls_x509verify_default_ca,
    &quarntls_x509verify_explicit_ca,
    &quarntls_tlsctx_create_server,
    &quarntls_tlsctx_create_client,
    &quarntls_tlsctx_server_request_client_authentication,
    &quarntls_tlsctx_set_certificate_callback,
    &quarntls_tlsctx_set_trace_callback,
    &quarntls_tlsctx_set_x509verify_callback,
    &quarntls_tlsctx_set_supported_ciphersuites,
    &quarntls_tlsctx_get_ciphersuite,
    &quarntls_tlsctx_get_protocol,
    &quarntls_tlsctx_process_handshake,
    &quarntls_tlsctx_read,
    &quarntls_tlsctx_write,
    &quarntls_tlsctx_notify_close,
    &quarntls_tlsctx_free,
    &quarntls_random_generate_bytes,
    &quarntls_x509verify_result_to_string,
    &quarntls_tlsctx_set_trace_level,
};

const quarntls_interface* quarntls_get_interface()
{
    static constexpr quarntls_interface s_Interface = kInterface;
    return &s_Interface;
}

const quarntls_interface* quarntls_get_scripting_interface()
{
    static constexpr quarntls_interface s_Interface = kInterface;
    return &s_Interface;
}
