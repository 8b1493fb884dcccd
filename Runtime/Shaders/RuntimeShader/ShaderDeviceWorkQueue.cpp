/*
 * Does the device work of new shaders at once or puts it off, depending on whether the calling
 * thread has a live Collector, which a thread-local pointer records. Flush replays the lists
 * through the same static functions, so its thread must have no Collector then: the work would
 * otherwise be pushed onto the very lists that are being walked.
 */
#include "Runtime/Shaders/RuntimeShader/ShaderDeviceWorkQueue.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/PropertyValueRef.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/RuntimeShader/ShaderState.h"

static ProfilerMarker s_Flush("ApplyDeferredShaderLoadActions", kProfilerLoading);

static thread_local ShaderDeviceWorkQueue* t_Queue; // of the shader that this thread is making

ShaderDeviceWorkQueue::Collector::Collector(ShaderDeviceWorkQueue& queue)
{
    t_Queue = &queue;
}

ShaderDeviceWorkQueue::Collector::~Collector()
{
    // Collectors don't nest: after an inner one ends, the thread's work goes straight to the
    // device.
    t_Queue = nullptr;
}

void ShaderDeviceWorkQueue::RegisterConstantBuffer(FastPropertyName name, uint32_t size)
{
    if (t_Queue)
        t_Queue->m_ConstantBuffers.push_back({name, size});
    else
        GetGfxDevice()->UpdateConstantBuffer(GetNamedConstantBuffer(name.index, size), nullptr, 0);
}

void ShaderDeviceWorkQueue::CreateDeviceStates(ShaderState& state)
{
    if (t_Queue)
    {
        // Only the pointer is kept, so the state must live until Flush or Clear.
        t_Queue->m_States.push_back(&state);
        return;
    }
    const ShaderPropertySheet& everybodys = GetGlobalShaderProperties().sheet;
    state.CreateDeviceStates(0, {&everybodys, &everybodys, &GetGfxDevice()->GetBuiltinParams()});
}

void ShaderDeviceWorkQueue::Flush()
{
    const ProfilerMarker::AutoSample sample(s_Flush);
    for (const NamedBuffer& buffer : m_ConstantBuffers)
        RegisterConstantBuffer(buffer.name, buffer.size);
    for (ShaderState* state : m_States)
        CreateDeviceStates(*state);
    Clear();
}

void ShaderDeviceWorkQueue::Clear()
{
    m_ConstantBuffers.clear_dealloc();
    m_States.clear_dealloc();
}
