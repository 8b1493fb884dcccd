#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/FastPropertyName.h"

class ShaderState;

/// The work that the graphics device must do for a shader. Code that makes shaders calls the static functions; the work
/// is done at once on the main thread, and waits where a loading thread makes the shader:
///
///     {
///         const ShaderDeviceWorkQueue::Collector collector(m_DeviceWork);
///         BuildRuntimeShader();
///     }
///     ...
///     m_DeviceWork.Flush(); // on the main thread
class ShaderDeviceWorkQueue
{
public:
    /// Makes known that programs have a constant buffer of this name and size.
    static void RegisterConstantBuffer(FastPropertyName name, uint32_t size);
    /// Makes the states with the values that the properties have for everybody.
    static void CreateDeviceStates(ShaderState& state);

    /// While it lives, the calling thread's work goes into the queue.
    class Collector
    {
    public:
        explicit Collector(ShaderDeviceWorkQueue& queue);
        Collector(const Collector&) = delete;
        ~Collector();
    };

    explicit ShaderDeviceWorkQueue(MemLabelId label) : m_ConstantBuffers(label), m_States(label) {}

    /// Does what has been collected. Main thread only.
    void Flush();
    /// Drops work on states that are gone.
    void Clear();

private:
    struct NamedBuffer
    {
        FastPropertyName name;
        uint32_t size;
    };

    dynamic_array<NamedBuffer> m_ConstantBuffers;
    dynamic_array<ShaderState*> m_States;
};
