/*
 * Turns the vertex numbers of a draw into shaded vertices. BeginInstance must come before the Get
 * calls of each instance; Get resolves a number to a vertex, fetches its attributes into the one
 * shared invocation, runs the function and keeps the results for later uses in the same instance.
 */
#include "Host/Gpu/Raster/VertexStage.h"

namespace Host::Gpu
{
VertexStage::VertexStage(GpuState& gpu, const DrawCall& call)
    : m_Call(call)
    , m_Pipeline(gpu.renderPipeline->GetDescriptor())
    , m_Function(static_cast<const SoftwareFunction&>(*m_Pipeline.vertexFunction).compiled)
    , m_Attributes(m_Pipeline.vertexDescriptor, m_Function, gpu.bindings[size_t(Stage::Vertex)])
{
    m_Elements.baseInstance = call.firstInstance;
    m_Invocation.bindings = &gpu.bindings[size_t(Stage::Vertex)];
    m_Invocation.baseVertex = call.indices.buffer ? call.baseVertex : call.first;
    m_Invocation.baseInstance = call.firstInstance;
}

void VertexStage::BeginInstance(uint32_t instance)
{
    m_Shaded.clear();
    m_Elements[StepFunction::PerInstance] = instance;
    m_Invocation.instanceID = m_Call.firstInstance + instance;
}

uint32_t VertexStage::FindVertex(uint32_t number) const
{
    const IndexPlace& indices = m_Call.indices;
    if (!indices.buffer)
        return m_Call.first + number;
    const uint64_t offset = uint64_t(m_Call.first + number) * GetIndexSize(indices.type);
    // The index is read first and the base added after: index 5 with base 100 gives vertex 105.
    return ReadIndex(*indices.buffer, indices.offset + offset, indices.type) + m_Call.baseVertex;
}

const ShadedVertex& VertexStage::Get(uint32_t number)
{
    const uint32_t vertex = FindVertex(number);
    // The key is the resolved vertex, so triangles that share an index share one run. References
    // into the map survive later insertions, until BeginInstance clears it.
    const auto [place, isNew] = m_Shaded.try_emplace(vertex);
    if (isNew)
    {
        m_Elements[StepFunction::PerVertex] = vertex;
        m_Attributes.Fetch(m_Elements, false, m_Invocation.attributes);
        m_Invocation.vertexID = vertex;
        // The invocation is reused, so a function that sets neither value would otherwise pass on
        // those of the vertex before.
        m_Invocation.pointSize = 1;
        m_Invocation.layer = 0;
        Invocation::t_Current = &m_Invocation;
        m_Function.run(m_Invocation);
        place->second = {m_Invocation.position, m_Invocation.varyings, m_Invocation.pointSize, m_Invocation.layer};
    }
    return place->second;
}
} // namespace Host::Gpu
