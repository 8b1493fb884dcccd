/* What the engine changes of mbedTLS' own configuration. */
#ifndef ENGINE_MBEDTLS_CONFIG_H
#define ENGINE_MBEDTLS_CONFIG_H

/* Modules/TLS brings the locks. Without them every handshake fails. */
#define MBEDTLS_THREADING_C
#define MBEDTLS_THREADING_ALT

#define MBEDTLS_PSK_MAX_LEN 64

/* Nobody uses its second interface to ciphers, which is a quarter of the library. */
#undef MBEDTLS_PSA_CRYPTO_C
#undef MBEDTLS_PSA_CRYPTO_STORAGE_C
#undef MBEDTLS_PSA_ITS_FILE_C
#undef MBEDTLS_SELF_TEST

#endif
