/*
 * Keeps the constant buffers of instanced draws in step with the size of each chunk. The
 * constructor notes which buffers need blocks, and their declared keys. BeginChunk then binds
 * buffers of a fitting size and gets upload memory, and EndChunk hands that memory to the device
 * together with a fence, so the two must be called in turn.
 */
#include "Runtime/Graphics/Instancing/InstanceBuffers.h"

#include "Runtime/GfxDevice/GfxDevice.h"

#include <algorithm>

static uint64_t GetKey(FastPropertyName name, uint32_t size)
{
    return uint64_t(uintptr_t(GetNamedConstantBuffer(name.index, size)));
}

static ConstantBuffer* const* AsConstantBuffers(const dynamic_array<uint64_t>& keys)
{
    static_assert(sizeof(uint64_t) == sizeof(ConstantBuffer*));
    return reinterpret_cast<ConstantBuffer* const*>(keys.data());
}

InstanceBuffers::InstanceBuffers(GfxDevice& device, const InstancingLayout& layout, uint32_t excludedBuffers)
    : m_Device(device), m_Layout(layout)
{
    m_Blocks.resize(layout.GetBufferCount(), nullptr);
    for (uint32_t i = 0; i < layout.GetBufferCount(); ++i)
    {
        // An excluded buffer keeps its null block, by which WriteAll knows that it must skip it.
        if (excludedBuffers >> i & 1)
            continue;
        const InstancingLayout::Buffer buffer = layout.GetBuffer(i, 1);
        m_Buffers.push_back(i);
        m_DeclaredKeys.push_back(GetKey(buffer.name, buffer.declaredSize));
    }
    m_Sizes.resize(m_Buffers.size(), 0);
    m_BoundKeys = m_DeclaredKeys;
    device.SetConstantBufferRanges(m_DeclaredKeys.size(), m_DeclaredKeys.data()); // others may have taken their places
}

InstanceBuffers::~InstanceBuffers()
{
    // Only layouts of variable size bind other buffers than the declared ones in BeginChunk, so
    // only they need them put back.
    if (m_Layout.HasVariableSize())
        Bind(m_DeclaredKeys, 0);
}

void InstanceBuffers::Bind(const dynamic_array<uint64_t>& keys, uint32_t arraySize)
{
    m_Device.SetConstantBuffers(keys.size(), AsConstantBuffers(m_BoundKeys), keys.data(), arraySize);
    m_BoundKeys = keys;
}

void InstanceBuffers::BeginChunk(uint32_t instanceCount)
{
    m_InstanceCount = std::min(instanceCount, m_Layout.GetMaxInstanceCount());
    dynamic_array<uint64_t> keys(kMemTempAlloc);
    for (size_t i = 0; i < m_Buffers.size(); ++i)
    {
        const InstancingLayout::Buffer buffer = m_Layout.GetBuffer(m_Buffers[i], m_InstanceCount);
        m_Sizes[i] = buffer.dataSize;
        keys.push_back(GetKey(buffer.name, buffer.boundSize));
    }
    if (m_Layout.HasVariableSize())
        Bind(keys, m_Layout.GetArraySize(m_InstanceCount));

    dynamic_array<void*> blocks(m_Buffers.size(), nullptr, kMemTempAlloc);
    m_Device.AllocateBufferUploadMemory(blocks.data(), m_Sizes.data(), blocks.size());
    // The upload arrays are dense, while the blocks go by the layout's numbers: with buffer 1 of
    // three excluded, the second upload block belongs to buffer 2.
    for (size_t i = 0; i < m_Buffers.size(); ++i)
        m_Blocks[m_Buffers[i]] = static_cast<uint8_t*>(blocks[i]);
}

void InstanceBuffers::EndChunk(JobFence fence)
{
    dynamic_array<void*> blocks(kMemTempAlloc);
    for (const uint32_t buffer : m_Buffers)
        blocks.push_back(std::exchange(m_Blocks[buffer], nullptr));
    m_Device.SubmitBufferUploads(fence, blocks.data(), AsConstantBuffers(m_BoundKeys), m_Sizes.data(), blocks.size());
}
