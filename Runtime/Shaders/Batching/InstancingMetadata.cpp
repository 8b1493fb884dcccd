/*
 * Collects the constants of the instancing metadata buffers, reading element type, count and
 * property from each constant's name. Clear starts a new collection, AddConstant is called for the
 * constants of each variant, and Finish sorts them at the end. The layout is guarded by a mutex
 * throughout.
 */
#include "Runtime/Shaders/Batching/InstancingMetadata.h"

#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cstdio>

static FastPropertyName s_Buffers[InstancingMetadata::kBufferCount] = {
    FastPropertyName("QuarnWELDInstancing_BuiltinPropertyMetadata"),
    FastPropertyName("QuarnWELDInstancing_MaterialPropertyMetadata"),
    FastPropertyName("QuarnWELDInstancing_UserPropertyMetadata")};

auto InstancingMetadata::GetBufferKind(FastPropertyName constantBuffer) -> BufferKind
{
    const auto* const found = std::ranges::find(s_Buffers, constantBuffer);
    return found == std::end(s_Buffers) ? kNoBuffer : BufferKind(found - s_Buffers);
}

void InstancingMetadata::Clear()
{
    const Mutex::AutoLock lock(m_Mutex);
    m_Layout = Layout();
}

static InstancingMetadata::ElementType GetElementType(char letter)
{
    switch (letter)
    {
    case 'F':
        return InstancingMetadata::kFloat;
    case 'H':
        return InstancingMetadata::kHalf;
    case 'I':
        return InstancingMetadata::kInt;
    case 'U':
        return InstancingMetadata::kUnsigned;
    default:
        return InstancingMetadata::kOther;
    }
}

void InstancingMetadata::AddConstant(const GpuProgramParameters::ConstantBufferParameter& buffer, FastPropertyName name,
                                     int32_t offset)
{
    const BufferKind kind = GetBufferKind(buffer.name);
    if (kind == kNoBuffer)
        return;
    char letter = 0, property[256] = "";
    int count = 0;
    // "quarn_WELDInstancingF16_Metadata_Color" gives the letter F, the count 16 and the property
    // "_Color". The limit of 255 leaves room for the closing zero in the array.
    if (sscanf(name.GetName(), "quarn_WELDInstancing%c%d_Metadata%255s", &letter, &count, property) < 3 || count < 1)
    {
        LogWarning("WELD instancing metadata constant \"%s\" does not match expected format, ignoring.",
                   name.GetName());
        return;
    }
    const Mutex::AutoLock lock(m_Mutex);
    // Zero means that no size is known yet; the first buffer of a kind sets it.
    if (m_Layout.bufferSizes[kind] == 0)
        m_Layout.bufferSizes[kind] = int32_t(buffer.size);
    // Variants repeat the same constants, so each name is recorded once, as first met.
    if (std::ranges::find(m_Layout.constants, name, &InstancingMetadataRecord::name) == m_Layout.constants.end())
        m_Layout.constants.push_back({name, FastPropertyName(property), kind, offset, count, GetElementType(letter)});
}

void InstancingMetadata::Finish()
{
    const Mutex::AutoLock lock(m_Mutex);
    // Being stable, the sort keeps constants of the same property in the order they were added.
    std::ranges::stable_sort(m_Layout.constants, {},
                             [](const InstancingMetadataRecord& constant) { return int32_t(constant.property.index); });
}

auto InstancingMetadata::GetLayout() const -> Layout
{
    const Mutex::AutoLock lock(m_Mutex);
    // The copy is made under the lock, so the caller can read it while the original changes.
    return m_Layout;
}
