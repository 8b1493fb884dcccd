#pragma once

#include "Host/Gpu/RenderCommandEncoder.h"
#include "Host/Gpu/Trace.h"

#include <initializer_list>

namespace Host::Gpu
{
/// Reports a wrong use of the GPU layer: see SetFaultHandler.
[[gnu::format(printf, 1, 2)]] void Fault(const char* format, ...);

/// These put arguments into words for a trace. Objects appear by their label.
std::string Describe(double value);
std::string Describe(const char* text);
std::string Describe(const Object* object);
std::string Describe(const Origin& origin);
std::string Describe(const Extent& size);
std::string Describe(Stage stage);
std::string Describe(PrimitiveType type);
std::string Describe(StoreAction action);
std::string Describe(const RenderPassDescriptor& descriptor);
template <class T>
requires std::is_integral_v<T> || std::is_enum_v<T> std::string Describe(T value)
{
    return std::to_string(int64_t(value));
}

/// Writes a call into all traces.
void WriteCall(uint32_t commandBuffer, const char* call, std::initializer_list<std::string> arguments);
extern std::atomic<uint32_t> g_TraceCount;

/// Writes a call. Its arguments are put into words only if somebody reads them.
template <class... Arguments>
void LogCall(uint32_t commandBuffer, const char* call, const Arguments&... arguments)
{
    if (g_TraceCount.load(std::memory_order_relaxed))
        WriteCall(commandBuffer, call, {Describe(arguments)...});
}

/// Gives each command buffer a number: 1, 2, and so on.
uint32_t MakeCommandBufferNumber();
} // namespace Host::Gpu
