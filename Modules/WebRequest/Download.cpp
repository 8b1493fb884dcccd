#include "Modules/WebRequest/Download.h"

#include "Runtime/Logging/LogEntry.h"

// Provisional: there are no web requests yet.
IWWWStream* StartDownload(const core::string& address)
{
    LogError("Nothing can be downloaded yet: %s", address.c_str());
    return nullptr;
}
