#pragma once

#include "Host/Gpu/Shaders/CompiledShader.h"

namespace Host::Gpu
{
/// Tells which element of a buffer is read: one number for each way to step through it.
struct ElementNumbers
{
    uint32_t& operator[](StepFunction step) { return m_Numbers[size_t(step)]; }
    uint32_t operator[](StepFunction step) const { return m_Numbers[size_t(step)]; }

    uint32_t baseInstance = 0; ///< added to that of an instance

private:
    std::array<uint32_t, 9> m_Numbers = {};
};

/// Reads what a function wants from the buffers that a pipeline describes.
class AttributeFetcher
{
public:
    AttributeFetcher(const VertexDescriptor& descriptor, const CompiledFunction& function, const Bindings& bindings)
        : m_Descriptor(descriptor), m_Function(function), m_Bindings(bindings)
    {
    }

    /// Reads either the attributes of control points, or all others.
    void Fetch(const ElementNumbers& elements, bool isControlPoint, AttributeValues& values);

private:
    const VertexDescriptor& m_Descriptor;
    const CompiledFunction& m_Function;
    const Bindings& m_Bindings;
    bool m_HasMissed = false; // an element: said once
};

/// 0 beyond the buffer's end.
uint32_t ReadIndex(const SoftwareBuffer& buffer, uint64_t offset, IndexType type);
} // namespace Host::Gpu
