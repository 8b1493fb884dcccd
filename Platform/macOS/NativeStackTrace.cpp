#include "Platform/macOS/NativeStackTrace.h"

// Provisional: no frames. The names of native stack frames are missing in Host.
core::string GetNativeStackTrace(uint32_t)
{
    return core::string();
}
