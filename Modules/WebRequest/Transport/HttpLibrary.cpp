/*
 * Counts the users of curl, so that the first one starts the library and the last one shuts it
 * down.
 */
#include "Modules/WebRequest/Transport/HttpLibrary.h"

#include "Modules/TLS/quarntls.h"
#include "Modules/WebRequest/Transport/CurlMultiLoop.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Threads/Mutex.h"

extern "C" void Curl_quarntls_set_interface(const quarntls_interface* table); // QuarnTls.c

static Mutex s_Mutex; // guards the count, and the library's start and end
static int s_UserCount;

void AcquireHttpLibrary()
{
    Mutex::AutoLock lock(s_Mutex);
    if (s_UserCount++ > 0)
        return;
    Curl_quarntls_set_interface(quarntls_get_interface());
    // A failure is only logged. The count stays raised, so the caller still owes a release.
    if (curl_global_init(CURL_GLOBAL_SSL) != CURLE_OK)
        LogError("Unable to initialize curl");
}

void ReleaseHttpLibrary()
{
    Mutex::AutoLock lock(s_Mutex);
    if (--s_UserCount > 0)
        return;
    // The loop's thread runs curl, so it has to stop before the library is torn down.
    CurlMultiLoop::Get().Stop();
    curl_global_cleanup();
}
