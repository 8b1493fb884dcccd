/*
 * Keeps one 64-bit number per thread in a pthread key, whose pointer holds the number itself.
 * Alloc must come before the other calls, and Free ends the slot for all threads.
 */
#include "Stavlex/ThreadLocalStorage.h"

#include <cstdlib>
#include <pthread.h>

Stavlex_TLS_Handle Stavlex_TLS_Alloc()
{
    pthread_key_t key;
    if (pthread_key_create(&key, nullptr) != 0)
        abort();
    return key;
}

void Stavlex_TLS_Free(Stavlex_TLS_Handle slot)
{
    pthread_key_delete(pthread_key_t(slot));
}

void Stavlex_TLS_Set(Stavlex_TLS_Handle slot, uint64_t value)
{
    pthread_setspecific(pthread_key_t(slot), reinterpret_cast<void*>(value));
}

uint64_t Stavlex_TLS_Get(Stavlex_TLS_Handle slot)
{
    return reinterpret_cast<uint64_t>(pthread_getspecific(pthread_key_t(slot)));
}
