/*
 * Keeps a copy of each constant buffer in memory and brings it to the GPU when a program needs it.
 * Buffers are found by a key of name and size, and from then on by index. Writes change the copy
 * and mark it dirty; UpdateConstantBuffers uploads what is dirty and binds it, so it has to run
 * after the last write and before the draw that reads it.
 */
#include "Platform/OpenGL/Device/ConstantBuffersGLES.h"

#include "Platform/OpenGL/State/DataBufferGLES.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GfxDevice.h"

#include <cstring>

struct ConstantBuffersGLES::Record
{
    bool IsBound() const { return bindIndex >= 0 && !isOverridden; }
    uint32_t GetSize() const { return uint32_t(key >> 32); }
    void Write(uint32_t offset, const void* bytes, size_t size, uint32_t newUsedSize);

    // The upper 32 bits are the size in bytes, so buffers with the same name but different sizes
    // are separate records.
    uint64_t key;
    // Records are allocated one by one, so these pointers survive when m_Buffers grows.
    Record* variants[2] = {}; ///< of the left and the right eye
    dynamic_array<uint8_t> data{kMemGfxDevice};
    uint32_t usedSize = 0; ///< so many bytes count. A few instances don't fill their array.
    uint32_t uploadedSize = 0;
    DataBufferGLES* buffer = nullptr;
    int32_t bindIndex = -1;
    // True from the start and cleared only after an upload, so a record that isn't dirty has a GPU
    // buffer.
    bool isDirty = true;
    // While this is set, writes are dropped and the record isn't bound, until ResetBindings or a
    // forced binding clears it.
    bool isOverridden = false;
};

ConstantBuffersGLES::ConstantBuffersGLES(GLApi& api) : m_Api(api) {}

ConstantBuffersGLES::~ConstantBuffersGLES()
{
    for (Record* record : m_Buffers)
    {
        if (record->buffer)
            record->buffer->Release();
        DeleteWithLabel(record, kMemGfxDevice);
    }
}

int32_t ConstantBuffersGLES::GetConstantBufferIndex(uint64_t key) const
{
    for (size_t i = 0; i < m_Buffers.size(); ++i)
        if (m_Buffers[i]->key == key)
            return int32_t(i);
    return -1;
}

int32_t ConstantBuffersGLES::CreateConstantBuffer(uint64_t key, const void* data, size_t size)
{
    int32_t index = GetConstantBufferIndex(key);
    if (index < 0)
    {
        // No method here removes a record, so an index stays valid as long as the object lives.
        index = int32_t(m_Buffers.size());
        Record* const record = m_Buffers.emplace_back(NewWithLabel<Record>(kMemGfxDevice));
        record->key = key;
        record->usedSize = record->GetSize();
        record->data.resize(record->usedSize, 0);
    }
    // Only the given bytes count afterwards: 64 bytes for a buffer of 256 set usedSize to 64.
    if (data)
        m_Buffers[index]->Write(0, data, size, uint32_t(size));
    return index;
}

void ConstantBuffersGLES::MarkConstantBufferOverridden(uint64_t key)
{
    const int32_t index = GetConstantBufferIndex(key);
    if (index >= 0)
        m_Buffers[index]->isOverridden = true;
}

void ConstantBuffersGLES::MarkBindingOverridden(int32_t bindIndex)
{
    for (Record* record : m_Buffers)
        record->isOverridden |= record->bindIndex == bindIndex;
}

void ConstantBuffersGLES::SetConstantBufferBinding(int32_t index, int32_t bindIndex, bool force)
{
    if (index < 0 || bindIndex < 0)
        return;
    Record& record = *m_Buffers[index];
    if (force)
        record.isOverridden = false;
    if (!record.isOverridden)
        record.bindIndex = bindIndex;
}

void ConstantBuffersGLES::Record::Write(uint32_t offset, const void* bytes, size_t size, uint32_t newUsedSize)
{
    if (isOverridden || offset > data.size() || size > data.size() - offset)
        return; // the last two: a shader whose own data do not fit together
    usedSize = newUsedSize;
    // Equal bytes may still be missing on the GPU: after an upload of 64 bytes, a used size of 256
    // makes the record dirty even if the comparison below finds no change.
    isDirty |= usedSize > uploadedSize;
    uint8_t* const place = data.data() + offset;
    if (memcmp(place, bytes, size) == 0)
        return;
    memcpy(place, bytes, size);
    isDirty = true;
}

void ConstantBuffersGLES::SetConstantBufferData(int32_t index, uint32_t offset, const void* data, size_t size)
{
    // The whole size counts again, even if CreateConstantBuffer had set a smaller one.
    if (index >= 0)
        m_Buffers[index]->Write(offset, data, size, m_Buffers[index]->GetSize());
}

void ConstantBuffersGLES::MoveBinding(uint64_t from, uint64_t to)
{
    const int32_t old = from == to ? -1 : GetConstantBufferIndex(from);
    if (old < 0)
        return;
    const int32_t replacement = CreateConstantBuffer(to, nullptr, 0);
    m_Buffers[replacement]->bindIndex = std::exchange(m_Buffers[old]->bindIndex, -1);
}

void ConstantBuffersGLES::ResetBindings()
{
    for (Record* record : m_Buffers)
    {
        record->bindIndex = -1;
        record->isOverridden = false;
    }
}

void ConstantBuffersGLES::LinkConstantBufferVariants(uint32_t left, uint32_t right, uint32_t target, uint32_t size)
{
    const auto find = [&](uint32_t nameID) -> Record*
    {
        const int32_t index = GetConstantBufferIndex(MakeKey(nameID, size));
        return index < 0 ? nullptr : m_Buffers[index];
    };
    if (Record* const record = find(target))
    {
        // A name that isn't found gives null, and the target then uses its own data for that eye.
        record->variants[0] = find(left);
        record->variants[1] = find(right);
    }
}

void ConstantBuffersGLES::UpdateConstantBuffers(uint32_t eye, bool skipUnchanged)
{
    for (Record* const record : m_Buffers)
    {
        // The source gives the bytes and the record the bind point. They are the same unless there
        // is a variant for this eye.
        Record* source = record;
        if (eye < std::size(record->variants) && record->variants[eye])
        {
            if (skipUnchanged && record->variants[0] == record->variants[1])
                continue;
            source = record->variants[eye];
        }
        if (!record->IsBound() && source == record)
            continue; // it can wait until a program reads it
        if (source->isDirty)
        {
            // A buffer in use is given back, not overwritten. The new one needs none of its bytes,
            // as everything up to usedSize is uploaded again.
            if (source->buffer && source->buffer->IsInUse())
                std::exchange(source->buffer, nullptr)->Release();
            if (!source->buffer)
                source->buffer = GetDataBufferPool().AcquireDataBuffer(source->GetSize(), kDataBufferConstantDynamic);
            source->buffer->Upload(0, source->usedSize, source->data.data());
            source->uploadedSize = source->usedSize;
            source->isDirty = false;
        }
        if (record->IsBound())
            m_Api.BindUniformBufferBase(uint32_t(record->bindIndex), source->buffer->GetName());
    }
}

void ConstantBuffersGLES::RecordUse()
{
    for (const Record* record : m_Buffers)
        if (record->buffer && record->IsBound())
            record->buffer->RecordUse();
}
