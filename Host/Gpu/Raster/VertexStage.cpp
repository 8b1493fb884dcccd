#include "Host/Gpu/Raster/VertexStage.h"

#include "Host/Gpu/Commands/CallLog.h"

#include <cstring>

namespace Host::Gpu
{
static PixelCodec MakeCodec(PixelCodec::Kind kind, uint8_t bits, uint8_t count)
{
    PixelCodec codec = {PixelFormat::Invalid, kind, uint8_t(bits * count / 8)};
    for (int i = 0; i < count; ++i)
    {
        codec.channels[i] = "RGBA"[i];
        codec.bits[i] = bits;
    }
    return codec;
}

/// Attributes are read like pixels.
static const PixelCodec& GetCodec(VertexFormat format)
{
    static const auto s_Codecs = []
    {
        using enum VertexFormat;
        using enum PixelCodec::Kind;
        struct Group
        {
            VertexFormat first; // with two components, unless there is only one
            PixelCodec::Kind kind;
            uint8_t bits;
            uint8_t firstCount = 2;
        };
        constexpr Group kGroups[] = {
            {UChar2, kUint, 8},
            {Char2, kSint, 8},
            {UChar2Normalized, kUnorm, 8},
            {Char2Normalized, kSnorm, 8},
            {UShort2, kUint, 16},
            {Short2, kSint, 16},
            {UShort2Normalized, kUnorm, 16},
            {Short2Normalized, kSnorm, 16},
            {Half2, kFloat, 16},
            {Float, kFloat, 32, 1},
            {Int, kSint, 32, 1},
            {UInt, kUint, 32, 1},
        };
        std::array<PixelCodec, 64> codecs = {};
        for (const Group& group : kGroups)
            for (uint8_t count = group.firstCount; count <= 4; ++count)
                codecs[size_t(group.first) + count - group.firstCount] = MakeCodec(group.kind, group.bits, count);
        codecs[size_t(UChar)] = MakeCodec(kUint, 8, 1);
        codecs[size_t(Char)] = MakeCodec(kSint, 8, 1);
        codecs[size_t(UShort)] = MakeCodec(kUint, 16, 1);
        codecs[size_t(Short)] = MakeCodec(kSint, 16, 1);
        codecs[size_t(Half)] = MakeCodec(kFloat, 16, 1);
        return codecs;
    }();
    return s_Codecs[size_t(format) % s_Codecs.size()];
}

VertexStage::VertexStage(GpuState& gpu, const DrawCall& call)
    : m_Call(call)
    , m_Pipeline(gpu.renderPipeline->GetDescriptor())
    , m_Function(static_cast<const SoftwareFunction&>(*m_Pipeline.vertexFunction).compiled)
{
    m_Invocation.bindings = &gpu.bindings[size_t(Stage::Vertex)];
    m_Invocation.baseVertex = call.indices.buffer ? call.baseVertex : call.first;
    m_Invocation.baseInstance = call.firstInstance;
}

void VertexStage::BeginInstance(uint32_t instance)
{
    m_Shaded.clear();
    m_Invocation.instanceID = m_Call.firstInstance + instance;
}

uint32_t VertexStage::FindVertex(uint32_t number) const
{
    const IndexPlace& indices = m_Call.indices;
    if (!indices.buffer)
        return m_Call.first + number;
    const uint32_t size = GetIndexSize(indices.type);
    const uint64_t offset = indices.offset + uint64_t(m_Call.first + number) * size;
    uint32_t index = 0;
    if (indices.buffer->Contains(offset, size))
        memcpy(&index, indices.buffer->GetGpuData() + offset, size);
    return index + m_Call.baseVertex;
}

void VertexStage::FetchAttributes(uint32_t vertex)
{
    for (const CompiledAttribute& used : m_Function.attributes)
    {
        const VertexAttribute& attribute = m_Pipeline.vertexDescriptor.attributes[used.index];
        const VertexBufferLayout& layout = m_Pipeline.vertexDescriptor.layouts[attribute.bufferIndex];
        const Bindings::BufferPlace& place = m_Invocation.bindings->buffers[attribute.bufferIndex];
        uint64_t element = 0;
        if (layout.stepFunction == StepFunction::PerVertex)
            element = vertex;
        else if (layout.stepFunction == StepFunction::PerInstance)
            element =
                m_Call.firstInstance + (m_Invocation.instanceID - m_Call.firstInstance) / std::max(layout.stepRate, 1u);
        const PixelCodec& codec = GetCodec(attribute.format);
        const uint64_t offset = place.offset + element * layout.stride + attribute.offset;
        const bool isThere = place.buffer && place.buffer->Contains(offset, codec.bytes);
        if (!isThere && !std::exchange(m_HasMissed, true))
            Fault("the vertex buffer \"%s\" at %u has no vertex %u for the pipeline \"%s\"",
                  Describe(place.buffer).c_str(), attribute.bufferIndex, vertex, m_Pipeline.label.c_str());
        m_Invocation.attributes[used.index] =
            isThere ? codec.Decode(place.buffer->GetGpuData() + offset) : Color{0, 0, 0, 1};
    }
}

const ShadedVertex& VertexStage::Get(uint32_t number)
{
    const uint32_t vertex = FindVertex(number);
    const auto [place, isNew] = m_Shaded.try_emplace(vertex);
    if (isNew)
    {
        FetchAttributes(vertex);
        m_Invocation.vertexID = vertex;
        m_Invocation.pointSize = 1;
        m_Invocation.layer = 0;
        Invocation::t_Current = &m_Invocation;
        m_Function.run(m_Invocation);
        place->second = {m_Invocation.position, m_Invocation.varyings, m_Invocation.pointSize, m_Invocation.layer};
    }
    return place->second;
}
} // namespace Host::Gpu
