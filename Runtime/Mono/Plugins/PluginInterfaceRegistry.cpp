/*
 * Keeps one process-wide map from a 128-bit GUID, held as two 64-bit halves, to an interface
 * pointer, and gives out a table of C functions over it. Both forms of lookup and of registration
 * end in the functions that take halves, which hold the mutex around the map.
 */
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"

#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Threads/Mutex.h"

#include <map>

namespace
{
struct Interfaces
{
    Mutex mutex;
    std::map<InterfaceGUID, void*> byGUID;
};
LazyStaticObject<Interfaces> s_Interfaces(kMemPermanent, "Managers", "PluginInterfaces");

void* GetInterfaceByHalves(uint64_t high, uint64_t low)
{
    Mutex::AutoLock lock(s_Interfaces->mutex);
    const auto found = s_Interfaces->byGUID.find({high, low});
    return found != s_Interfaces->byGUID.end() ? found->second : nullptr;
}

void RegisterInterfaceByHalves(uint64_t high, uint64_t low, void* interface)
{
    Mutex::AutoLock lock(s_Interfaces->mutex);
    // insert leaves an existing entry alone, so the first registration of a GUID wins and later
    // lookups return the same pointer as earlier ones.
    s_Interfaces->byGUID.insert({{high, low}, interface});
}

void* GetInterface(const InterfaceGUID* guid)
{
    return GetInterfaceByHalves(guid->high, guid->low);
}

void RegisterInterface(const InterfaceGUID* guid, void* interface)
{
    RegisterInterfaceByHalves(guid->high, guid->low, interface);
}

PluginInterfaceRegistry s_Table = {&GetInterface, &RegisterInterface, &GetInterfaceByHalves,
                                   &RegisterInterfaceByHalves};
} // namespace

PluginInterfaceRegistry& GetPluginInterfaceTable()
{
    return s_Table;
}

void PluginInterfaceRegistration::Register(void* self)
{
    const auto& registration = *static_cast<PluginInterfaceRegistration*>(self);
    RegisterInterface(&registration.m_GUID, registration.m_Interface);
}
