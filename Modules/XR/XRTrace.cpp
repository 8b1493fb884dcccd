#include "Modules/XR/XRProviderServices.h"

#include "Runtime/Logging/Console.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"

#include <cstdio>

/// The interface for plug-ins.
struct XRTraceInterface
{
    void (*Trace)(uint32_t level, const char* format, ...);
};

__attribute__((format(printf, 2, 3))) static void Trace(uint32_t, const char* format, ...)
{
    char text[1024] = {};
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    PrintfConsole("[XR] %s", text);
}

void RegisterXRTrace()
{
    static XRTraceInterface s_Interface = {&Trace};
    GetPluginInterfaceTable().registerInterfaceByHalves(0xC633A7C9398B4A95, 0xC225399ED5A2328F, &s_Interface);
}
