#include "Runtime/Serialize/CacheReaderBase.h"

#include "Runtime/Logging/LogEntry.h"

uint8_t* CacheReaderBase::GetAddressOfMemory()
{
    LogError("GetAddressOfMemory called on CacheReaderBase which does not support it");
    return nullptr;
}

uint8_t* CacheWriterBase::GetAddressOfMemory()
{
    LogError("GetAddressOfMemory called on CacheWriterBase which does not support it");
    return nullptr;
}
