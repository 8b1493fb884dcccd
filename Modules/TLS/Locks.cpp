#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Threads/Mutex.h"

#include <mbedtls/threading.h>

// The TLS library guards its keys and random numbers with our mutexes, which must be set before it creates any.

static Mutex* GetMutex(mbedtls_threading_mutex_t* slot)
{
    return slot ? static_cast<Mutex*>(slot->mutex) : nullptr;
}

[[maybe_unused]] static const bool s_AreLocksSet = []
{
    mbedtls_threading_set_alt([](mbedtls_threading_mutex_t* slot) { slot->mutex = NewWithLabel<Mutex>(kMemSecure); },
                              [](mbedtls_threading_mutex_t* slot)
                              {
                                  DeleteWithLabel(GetMutex(slot), kMemSecure);
                                  slot->mutex = nullptr;
                              },
                              [](mbedtls_threading_mutex_t* slot)
                              {
                                  Mutex* const mutex = GetMutex(slot);
                                  if (!mutex)
                                      return MBEDTLS_ERR_THREADING_MUTEX_ERROR;
                                  mutex->Lock();
                                  return 0;
                              },
                              [](mbedtls_threading_mutex_t* slot)
                              {
                                  Mutex* const mutex = GetMutex(slot);
                                  if (!mutex)
                                      return MBEDTLS_ERR_THREADING_MUTEX_ERROR;
                                  mutex->Unlock();
                                  return 0;
                              });
    return true;
}();

/// `mbedtls_threading_set_alt` creates a mutex for reading folders at once, which is destroyed here.
static const InitializeCleanupRecord s_Cleanup(nullptr, [](void*) { mbedtls_threading_free_alt(); });
