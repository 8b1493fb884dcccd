/*
 * Stores typed values under property names in three arrays: sorted names, descriptors with the
 * same indices, and raw bytes. m_Tables says where each kind begins in the names and in the bytes,
 * so a lookup is a binary search within one kind, and an address is the kind's first byte plus the
 * descriptor's offset. Setters overwrite a value in place, or let AddProperty open a gap and shift
 * what lies behind it. Flatten writes tables and arrays in a row, and AttachFlattened points a
 * sheet at such memory.
 */
#include "Runtime/Shaders/ShaderPropertySheet.h"

#include "Runtime/Graphics/Texture.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cstring>

// Indexed by ShaderPropertyType, so the entries must keep the order of that enum.
const uint32_t ShaderPropertySheet::kElementSizes[kShaderPropTypeCount] = {sizeof(float),
                                                                           sizeof(int32_t),
                                                                           sizeof(Vector4f),
                                                                           sizeof(Matrix4x4f),
                                                                           sizeof(TexturePropertyBinding),
                                                                           sizeof(ConstantBufferBinding),
                                                                           sizeof(GfxBufferID)};

void ShaderPropertySheet::CopyPropertiesFrom(const ShaderPropertySheet& source)
{
    m_Names = source.m_Names;
    m_Descriptors = source.m_Descriptors;
    m_Values = source.m_Values;
    m_Tables = source.m_Tables;
}

void ShaderPropertySheet::Clear()
{
    m_Names.clear();
    m_Descriptors.clear();
    m_Values.clear();
    // Reset together with the arrays, since the searches trust these ranges and would otherwise
    // read past the end.
    m_Tables = Tables();
}

void ShaderPropertySheet::Reserve(uint32_t propertyCount)
{
    m_Names.reserve(propertyCount);
    m_Descriptors.reserve(propertyCount);
}

// Finding

uint32_t ShaderPropertySheet::LowerBound(FastPropertyName name, ShaderPropertyType type) const
{
    const FastPropertyName* names = m_Names.begin();
    return uint32_t(std::lower_bound(names + m_Tables.firstName[type], names + m_Tables.firstName[type + 1], name) -
                    names);
}

int32_t ShaderPropertySheet::FindIndex(FastPropertyName name, ShaderPropertyType type) const
{
    const uint32_t index = LowerBound(name, type);
    // Without the range test, a name that is missing here could match the same name at the start
    // of the next kind.
    return index < m_Tables.firstName[type + 1] && m_Names[index] == name ? int32_t(index) : -1;
}

uint8_t* ShaderPropertySheet::GetValue(uint32_t index, ShaderPropertyType type)
{
    return m_Values.data() + m_Tables.firstValue[type] + m_Descriptors[index].offset;
}

const void* ShaderPropertySheet::Find(FastPropertyName name, ShaderPropertyType type, uint32_t& count) const
{
    const int32_t index = FindIndex(name, type);
    // `count` is left alone when nothing is found, so a caller that reads it regardless must set
    // it first.
    if (index < 0)
        return nullptr;
    count = m_Descriptors[index].count;
    return m_Values.data() + m_Tables.firstValue[type] + m_Descriptors[index].offset;
}

// Setting

/// Makes room, and leaves the value open.
uint32_t ShaderPropertySheet::AddProperty(FastPropertyName name, ShaderPropertyType type, uint32_t count)
{
    // Say floats A and C lie at 0 and 4 and a vector at 8, and float B comes between: the index is
    // 1, the offset 4, and the 20 bytes from C on move up by 4. C's offset becomes 8 and the later
    // kinds begin at 12, while the vector's own offset stays 0, since offsets count from the first
    // value of a kind.
    const uint32_t index = LowerBound(name, type);
    const uint32_t size = count * kElementSizes[type];
    uint32_t offset = m_Tables.firstValue[type + 1] - m_Tables.firstValue[type]; // behind the last
    if (index < m_Tables.firstName[type + 1])
        offset = m_Descriptors[index].offset;

    const size_t valuesBefore = m_Values.size();
    m_Values.resize(valuesBefore + size);
    // Taken after the resize, which may move the bytes.
    uint8_t* place = m_Values.data() + m_Tables.firstValue[type] + offset;
    memmove(place + size, place, m_Values.data() + valuesBefore - place);
    m_Names.insert(m_Names.begin() + index, name);
    m_Descriptors.insert(m_Descriptors.begin() + index, {offset, count});

    for (uint32_t later = type + 1; later <= kShaderPropTypeCount; ++later)
    {
        ++m_Tables.firstName[later];
        m_Tables.firstValue[later] += size;
    }
    // firstName already counts the new name here, so the loop reaches the last one of this kind.
    for (uint32_t next = index + 1; next < m_Tables.firstName[type + 1]; ++next)
        m_Descriptors[next].offset += size;
    return index;
}

void ShaderPropertySheet::SetValue(FastPropertyName name, ShaderPropertyType type, const void* value)
{
    // Of an existing array only the first element is written. `value` must not point into this
    // sheet, as adding a property may move its bytes.
    const int32_t index = FindIndex(name, type);
    memcpy(GetValue(index >= 0 ? index : AddProperty(name, type, 1), type), value, kElementSizes[type]);
}

void ShaderPropertySheet::SetTexture(FastPropertyName name, const Texture* texture)
{
    TexturePropertyBinding binding;
    if (texture)
    {
        binding.textureID = texture->GetTextureID();
        binding.dimension = texture->GetDimension();
    }
    SetTextureBinding(name, binding);
}

void ShaderPropertySheet::SetArray(FastPropertyName name, ShaderPropertyType type, const void* data, uint32_t count)
{
    if (count == 0)
        return;
    if (count > kMostElements)
    {
        LogWarning("Property (%s) exceeds maximum allowed array size (%d). Cap to (%d).", name.GetName(), count,
                   kMostElements);
        count = kMostElements;
    }
    // Once an array has 4 elements, 6 are cut to 4, and 2 overwrite the first two while the count
    // stays 4.
    int32_t index = FindIndex(name, type);
    if (index < 0)
        index = int32_t(AddProperty(name, type, count));
    else if (count > m_Descriptors[index].count)
    {
        LogWarning("Property (%s) exceeds previous array size (%d vs %d). Cap to previous size. Restart Quarn to "
                   "recreate the arrays.",
                   name.GetName(), count, m_Descriptors[index].count);
        count = m_Descriptors[index].count;
    }
    if (data)
        memcpy(GetValue(index, type), data, count * kElementSizes[type]);
    else
        memset(GetValue(index, type), 0, count * kElementSizes[type]);
}

// In one piece: the tables, then the three arrays

size_t ShaderPropertySheet::GetFlattenedSize() const
{
    return sizeof(Tables) + m_Names.size() * (sizeof(FastPropertyName) + sizeof(Descriptor)) + m_Values.size();
}

void ShaderPropertySheet::Flatten(void* destination) const
{
    auto* place = static_cast<uint8_t*>(destination);
    const auto write = [&](const void* data, size_t size)
    {
        memcpy(place, data, size);
        place += size;
    };
    write(&m_Tables, sizeof(m_Tables));
    write(m_Names.data(), m_Names.size() * sizeof(FastPropertyName));
    write(m_Descriptors.data(), m_Descriptors.size() * sizeof(Descriptor));
    write(m_Values.data(), m_Values.size());
}

void ShaderPropertySheet::AttachFlattened(const void* source)
{
    auto* place = static_cast<uint8_t*>(const_cast<void*>(source)); // only read
    // Read in the order in which Flatten wrote them; the last entries of the tables tell how long
    // the arrays are.
    memcpy(&m_Tables, place, sizeof(m_Tables));
    place += sizeof(m_Tables);
    const uint32_t count = m_Tables.firstName[kShaderPropTypeCount];
    m_Names.assign_external(reinterpret_cast<FastPropertyName*>(place), count);
    place += count * sizeof(FastPropertyName);
    m_Descriptors.assign_external(reinterpret_cast<Descriptor*>(place), count);
    place += count * sizeof(Descriptor);
    m_Values.assign_external(place, m_Tables.firstValue[kShaderPropTypeCount]);
}
