#include "Modules/XR/XRPreInit.h"

#include "Runtime/Core/BootConfigData.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Mono/Plugins/NativePluginLoader.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"
#include "Runtime/Mono/Plugins/PluginPath.h"

static constexpr char kLibraryKey[] = "xrsdk-pre-init-library";

/// The interface for plug-ins.
struct PreInitInterfaceTable
{
    void (*RegisterPreInitProvider)(const XRPreInitProvider* provider);
};

static void RegisterPreInitProvider(const XRPreInitProvider* provider)
{
    auto* const preInit = static_cast<XRPreInit*>(GetXRPreInitInterface());
    if (provider && preInit)
        preInit->SetProvider(*provider);
}

static void RunPreInit()
{
    static PreInitInterfaceTable s_Table = {&RegisterPreInitProvider};
    GetPluginInterfaceTable().registerInterfaceByHalves(0x4e5eb567159f4848, 0x9969601f505a455e, &s_Table);

    const char* const name = BootConfig::GetGlobalData()->GetValue(kLibraryKey);
    if (!name)
        return;
    void* const library = OpenPluginLibrary(FindPluginPath(name).c_str(), true);
    using PreInitFunction = void (*)(PluginInterfaceRegistry*);
    if (const auto preInit =
            library ? reinterpret_cast<PreInitFunction>(LookupPluginSymbol(library, "XRSDKPreInit")) : nullptr)
        preInit(&GetPluginInterfaceTable());
}

XRPreInit::XRPreInit()
{
    GlobalCallbacks::Get().gfxDeviceStarting.Register(&RunPreInit);
    SetXRPreInitInterface(this);
}

XRPreInit::~XRPreInit()
{
    SetXRPreInitInterface(nullptr);
    GlobalCallbacks::Get().gfxDeviceStarting.Unregister(&RunPreInit);
}

void XRPreInit::SetProvider(const XRPreInitProvider& provider)
{
    Mutex::AutoLock lock(m_Mutex);
    m_Provider = provider;
}

bool XRPreInit::GetPreInitFlags(uint64_t* flags)
{
    Mutex::AutoLock lock(m_Mutex);
    if (m_Provider.GetFlags)
        return m_Provider.GetFlags(m_Provider.userData, flags);
    *flags = 0;
    return true;
}

uint32_t XRPreInit::QueryPreInitValue(uint32_t selector, uint64_t argument, uint64_t* value)
{
    Mutex::AutoLock lock(m_Mutex);
    if (m_Provider.QueryValue)
        return m_Provider.QueryValue(m_Provider.userData, selector, argument, value);
    *value = 0;
    return 0;
}

bool XRPreInit::Query(QueryText XRPreInitProvider::*query, uint32_t capacity, uint32_t* count, char* buffer)
{
    Mutex::AutoLock lock(m_Mutex);
    if (m_Provider.*query)
        return (m_Provider.*query)(m_Provider.userData, capacity, count, buffer);
    const bool hasRoom = capacity > 0 && buffer;
    if (hasRoom)
        *buffer = '\0';
    if (count)
        *count = hasRoom ? 1 : 0;
    return true;
}

bool XRPreInit::QueryPreInitText1(uint32_t capacity, uint32_t* count, char* buffer)
{
    return Query(&XRPreInitProvider::QueryText1, capacity, count, buffer);
}

bool XRPreInit::QueryPreInitText2(uint32_t capacity, uint32_t* count, char* buffer)
{
    return Query(&XRPreInitProvider::QueryText2, capacity, count, buffer);
}

bool XRPreInit::HasPreInitLibrary()
{
    return BootConfig::GetGlobalData()->HasKey(kLibraryKey);
}
