/* mbedTLS' locks are the engine's: see Modules/TLS. */
#ifndef ENGINE_MBEDTLS_THREADING_ALT_H
#define ENGINE_MBEDTLS_THREADING_ALT_H

typedef struct
{
    void* mutex;
} mbedtls_threading_mutex_t;

#endif
