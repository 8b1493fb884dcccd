/*
 * Puts the calls of encoders into words for the traces and reports wrong uses of the GPU layer. A
 * Trace enters itself into a shared list when it is made and leaves it when it is destroyed;
 * WriteCall adds a line to those that began before the command buffer got its number. The Describe
 * overloads build the parts of such a line. One mutex guards the list, the lines and the fault
 * handler, so calls may come from several threads.
 */
#include "Host/Gpu/Commands/CallLog.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <mutex>

namespace Host::Gpu
{
namespace
{
std::mutex s_Mutex; // guards the traces, their lines, and the fault handler
std::vector<Trace*> s_Traces;
std::function<void(const std::string&)> s_FaultHandler;
std::atomic<uint32_t> s_LastNumber = 0;
} // namespace

// Mirrors the size of s_Traces, so that LogCall can see without the lock that nobody listens and
// skip the formatting.
std::atomic<uint32_t> g_TraceCount = 0;

void SetFaultHandler(std::function<void(const std::string&)> handler)
{
    const std::lock_guard lock(s_Mutex);
    s_FaultHandler = std::move(handler);
}

void Fault(const char* format, ...)
{
    // Longer messages are cut off after 999 characters.
    char text[1000];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    const std::lock_guard lock(s_Mutex);
    // The handler runs with the mutex held. It must not call Fault, SetFaultHandler or anything on
    // a Trace that locks, since the mutex can't be taken twice by one thread.
    if (s_FaultHandler)
        s_FaultHandler(text);
    else
        fprintf(stderr, "GPU: %s\n", text);
}

uint32_t MakeCommandBufferNumber()
{
    return ++s_LastNumber;
}

// Remembers the last number given out, so that command buffers made earlier are left out and later
// ones count from 1.
Trace::Trace() : m_NumberBefore(s_LastNumber)
{
    const std::lock_guard lock(s_Mutex);
    // The list keeps the address, so a Trace must stay where it is until its destructor runs.
    s_Traces.push_back(this);
    ++g_TraceCount;
}

Trace::~Trace()
{
    const std::lock_guard lock(s_Mutex);
    std::erase(s_Traces, this);
    --g_TraceCount;
}

std::vector<std::string> Trace::Take()
{
    const std::lock_guard lock(s_Mutex);
    // Leaves the trace empty but running: the next call returns only the lines written since.
    return std::exchange(m_Lines, {});
}

void WriteCall(uint32_t commandBuffer, const char* call, std::initializer_list<std::string> arguments)
{
    std::string text = std::string(" ") + call;
    // Empty arguments add no blank, so an encoder without a label ends as "1 EndEncoding".
    for (const std::string& argument : arguments)
        text += argument.empty() ? "" : " " + argument;
    const std::lock_guard lock(s_Mutex);
    // If 40 buffers had been numbered when the trace began, number 41 appears as 1, as in "1 Copy
    // a 0 b 16 64", and number 40 doesn't appear.
    for (Trace* trace : s_Traces)
        if (commandBuffer > trace->m_NumberBefore)
            trace->m_Lines.push_back(std::to_string(commandBuffer - trace->m_NumberBefore) + text);
}

std::string Describe(double value)
{
    char text[32];
    snprintf(text, sizeof text, "%g", value);
    return text;
}

std::string Describe(const char* text)
{
    return text;
}

std::string Describe(const Object* object)
{
    return !object ? "null" : object->label.empty() ? "?" : object->label;
}

static std::string Describe(uint32_t a, uint32_t b, uint32_t c)
{
    return "(" + std::to_string(a) + " " + std::to_string(b) + " " + std::to_string(c) + ")";
}

std::string Describe(const Origin& origin)
{
    return Describe(origin.x, origin.y, origin.z);
}

std::string Describe(const Extent& size)
{
    return Describe(size.width, size.height, size.depth);
}

std::string Describe(Stage stage)
{
    // Indexed by the value of the enum, so the names must keep its order. The same holds for the
    // other tables of names here.
    constexpr const char* kNames[] = {"Compute", "Vertex", "Fragment"};
    return kNames[size_t(stage)];
}

std::string Describe(PrimitiveType type)
{
    constexpr const char* kNames[] = {"Point", "Line", "LineStrip", "Triangle", "TriangleStrip"};
    return kNames[size_t(type)];
}

std::string Describe(StoreAction action)
{
    constexpr const char* kNames[] = {"DontCare", "Store", "MultisampleResolve", "StoreAndMultisampleResolve",
                                      "Unknown"};
    return kNames[size_t(action)];
}

// Gives, for example, "shadow(1 0 0) Clear(1) Store" for level 1 of a texture. The numbers in
// brackets are level, slice and depth plane, and are left out if all three are 0.
static std::string Describe(const RenderPassAttachment& attachment, const std::string& clearValue)
{
    std::string text = Describe(attachment.texture.Get());
    if (attachment.level || attachment.slice || attachment.depthPlane)
        text += Describe(attachment.level, attachment.slice, attachment.depthPlane);
    constexpr const char* kNames[] = {"DontCare", "Load", "Clear"};
    text += std::string(" ") + kNames[size_t(attachment.loadAction)];
    if (attachment.loadAction == LoadAction::Clear)
        text += clearValue;
    text += " " + Describe(attachment.storeAction);
    return attachment.resolveTexture ? text + " into " + Describe(attachment.resolveTexture.Get()) : text;
}

std::string Describe(const RenderPassDescriptor& descriptor)
{
    std::string text;
    for (uint32_t i = 0; i < kMaxColorAttachments; ++i)
    {
        const ColorAttachment& color = descriptor.colorAttachments[i];
        const auto& clear = color.clearColor;
        if (color.texture)
            text += "color" + std::to_string(i) + " " +
                    Describe(color, "(" + Describe(clear[0]) + " " + Describe(clear[1]) + " " + Describe(clear[2]) +
                                        " " + Describe(clear[3]) + ")") +
                    ", ";
    }
    if (const DepthAttachment& depth = descriptor.depthAttachment; depth.texture)
        text += "depth " + Describe(depth, "(" + Describe(depth.clearDepth) + ")") + ", ";
    if (const StencilAttachment& stencil = descriptor.stencilAttachment; stencil.texture)
        text += "stencil " + Describe(stencil, "(" + std::to_string(stencil.clearStencil) + ")") + ", ";
    // Cuts off the last ", ". A pass without attachments has an empty text, for which the minimum
    // keeps the subtraction from going below 0.
    return text.substr(0, text.size() - std::min<size_t>(text.size(), 2));
}
} // namespace Host::Gpu
