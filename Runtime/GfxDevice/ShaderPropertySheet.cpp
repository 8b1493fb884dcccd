/*
 * Keeps property values in one array of 32-bit words, grouped by kind, beside names and
 * descriptors that share an index. Readers search the sorted names of a kind and reach the value
 * through the start of the kind plus the descriptor's offset. FindOrAdd makes room in the middle
 * of the arrays and shifts what lies behind, so indices and pointers taken before an addition are
 * stale after it. In linear projects, single colours are converted when set and converted back
 * when read. Hashing and flattening take the arrays as raw bytes.
 */
#include "Runtime/GfxDevice/ShaderPropertySheet.h"

#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <algorithm>
#include <cstring>
#include <xxhash.h>

static_assert(sizeof(float) == 4 && sizeof(Vector4f) == 16 && sizeof(Matrix4x4f) == 64);
// In the order of ShaderPropertyType, in words of 4 bytes: a matrix takes 16, a texture 36 / 4 =
// 9. A new kind needs its entry at the matching place.
const uint32_t ShaderPropertySheet::kElementWords[kShaderPropTypeCount] = {
    1, 1, 4, 16, sizeof(TexturePropertyValue) / 4, sizeof(ConstantBufferBinding) / 4, sizeof(GfxBufferID) / 4};

// --- Colours ---

namespace
{
bool AreColorsLinear()
{
    return GetActiveColorSpace() == kLinearColorSpace;
}

// Alpha, in w, passes unconverted.
template <float (*Convert)(float)>
Vector4f ConvertColor(const Vector4f& color)
{
    return Vector4f(Convert(color.x), Convert(color.y), Convert(color.z), color.w);
}
} // namespace

float ShaderProperty::GetFloat() const
{
    const float value = *static_cast<const float*>(data);
    return isColor && AreColorsLinear() ? LinearToGammaSpace(value) : value;
}

Vector4f ShaderProperty::GetVector() const
{
    const Vector4f value = *static_cast<const Vector4f*>(data);
    return isColor && AreColorsLinear() ? ConvertColor<LinearToGammaSpace>(value) : value;
}

// --- The sheet as a whole ---

ShaderPropertySheet& ShaderPropertySheet::GetWritable(ShaderPropertySheet*& sheet, MemLabelId label)
{
    if (sheet && sheet->IsOnlyReference())
        return *sheet;
    auto* own = NewWithLabel<ShaderPropertySheet>(label, label);
    if (sheet)
    {
        // Must come before Release: the other holders may have let go by now, and then the old
        // sheet would end there.
        own->CopyPropertiesFrom(*sheet);
        sheet->Release();
    }
    sheet = own;
    return *own;
}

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
    m_Tables = Tables();
}

void ShaderPropertySheet::Reserve(uint32_t propertyCount)
{
    m_Names.reserve(propertyCount);
    m_Descriptors.reserve(propertyCount);
}

void ShaderPropertySheet::ReserveValues(uint32_t count, ShaderPropertyType type)
{
    // Makes room for `count` elements on top of the present ones: 10 matrices add 160 words.
    m_Values.reserve(m_Values.size() + size_t(count) * kElementWords[type]);
}

size_t ShaderPropertySheet::GetMemorySize() const
{
    return sizeof(*this) + m_Names.capacity() * sizeof(FastPropertyName) +
           m_Descriptors.capacity() * sizeof(Descriptor) + m_Values.capacity() * sizeof(uint32_t);
}

void ShaderPropertySheet::ComputeHashes()
{
    m_Tables.valueHash = m_Tables.layoutHash = 0;
    if (IsEmpty())
        return;
    // Covers the stored words alone, so sheets with different names can share a value hash.
    // Setters leave it as it is until this method runs again.
    m_Tables.valueHash = XXH32(m_Values.data(), m_Values.size() * sizeof(uint32_t), 0);
    // Each hash seeds the next, so the result depends on the names, the descriptors and the
    // borders between kinds. Descriptors can be hashed as bytes because their bit fields fill the
    // whole word and new ones start zeroed.
    uint32_t hash = XXH32(m_Names.data(), m_Names.size() * sizeof(FastPropertyName), 0);
    hash = XXH32(m_Descriptors.data(), m_Descriptors.size() * sizeof(Descriptor), hash);
    m_Tables.layoutHash = XXH32(m_Tables.firstName, sizeof(m_Tables.firstName), hash);
}

// --- Reading ---

ShaderProperty ShaderPropertySheet::GetProperty(uint32_t index, ShaderPropertyType type) const
{
    // From here on the index counts across all kinds.
    index += m_Tables.firstName[type];
    const Descriptor& descriptor = m_Descriptors[index];
    return {descriptor.count > 0 ? GetValue(index, type) : nullptr, descriptor.count, m_Names[index],
            descriptor.isColor != 0, descriptor.isCompanion != 0};
}

bool ShaderPropertySheet::HasLayoutOf(const ShaderPropertySheet& other) const
{
    // 0 stands for a layout without a hash, so two zeros prove nothing. Differing hashes don't
    // decide it either: the arrays are then compared in full.
    if (m_Tables.layoutHash != 0 && m_Tables.layoutHash == other.m_Tables.layoutHash)
        return true;
    const auto isSame = [](const auto& a, const auto& b)
    { return a.size() == b.size() && memcmp(a.data(), b.data(), a.size() * sizeof(a[0])) == 0; };
    return std::ranges::equal(m_Tables.firstName, other.m_Tables.firstName) && isSame(m_Names, other.m_Names) &&
           isSame(m_Descriptors, other.m_Descriptors);
}

bool ShaderPropertySheet::HasSameValue(const ShaderPropertySheet& other, uint32_t index, ShaderPropertyType type) const
{
    index += m_Tables.firstName[type];
    const size_t size = size_t(m_Descriptors[index].count) * kElementWords[type] * sizeof(uint32_t);
    const uint32_t* const value = GetValue(index, type);
    // Compares bytes, not numbers: 0 and -0 differ, and NaNs with the same bits are equal. Without
    // a common layout the counterpart would be some other value.
    return memcmp(value, other.GetCounterpart(*this, value), size) == 0;
}

ShaderProperty ShaderPropertySheet::FindProperty(FastPropertyName name, ShaderPropertyType type) const
{
    const uint32_t index = LowerBound(name, type);
    // The index may be the end of the kind, where a name of the next kind or nothing at all lies.
    // So the end is tested before the name is read.
    if (index == m_Tables.firstName[type + 1] || m_Names[index] != name)
        return {};
    return GetProperty(index - m_Tables.firstName[type], type);
}

bool ShaderPropertySheet::HasProperty(FastPropertyName name) const
{
    for (uint32_t type = 0; type < kShaderPropTypeCount; ++type)
    {
        const uint32_t index = LowerBound(name, ShaderPropertyType(type));
        // The count isn't looked at: a name without elements is found here, although FindProperty
        // gives nothing for it.
        if (index < m_Tables.firstName[type + 1] && m_Names[index] == name)
            return true;
    }
    return false;
}

ColorRGBAf ShaderPropertySheet::GetColor(FastPropertyName name) const
{
    const ShaderProperty property = FindProperty(name, kShaderPropVector);
    const Vector4f color = property ? property.GetVector() : Vector4f(0, 0, 0, 0);
    return ColorRGBAf(color.x, color.y, color.z, color.w);
}

// --- Writing ---

uint32_t ShaderPropertySheet::FindOrAddName(FastPropertyName name, ShaderPropertyType type)
{
    const uint32_t index = LowerBound(name, type);
    const uint32_t end = m_Tables.firstName[type + 1];
    if (index < end && m_Names[index] == name)
        return index;

    Descriptor descriptor = {};
    // A count of 0 takes no words, so the new name can share the offset of the one behind it. With
    // floats a at 0 and c at 1, b gets 1, and c stays at 1 until FindOrAdd gives b its room.
    descriptor.offset =
        index < end ? m_Descriptors[index].offset : m_Tables.firstValue[type + 1] - m_Tables.firstValue[type];
    m_Names.insert(m_Names.begin() + index, name);
    m_Descriptors.insert(m_Descriptors.begin() + index, descriptor);
    for (uint32_t later = type + 1; later <= kShaderPropTypeCount; ++later)
        ++m_Tables.firstName[later];
    m_Tables.layoutHash = 0;
    return index;
}

/// A new value has `count` elements, all 0.
uint32_t ShaderPropertySheet::FindOrAdd(FastPropertyName name, ShaderPropertyType type, uint32_t count)
{
    const uint32_t index = FindOrAddName(name, type);
    Descriptor& descriptor = m_Descriptors[index];
    if (descriptor.count > 0)
        return index;

    descriptor.count = count;
    const uint32_t size = count * kElementWords[type];
    m_Values.insert(m_Values.begin() + m_Tables.firstValue[type] + descriptor.offset, size, 0U);
    // Offsets count from the start of their kind, so only later names of the same kind need new
    // ones; for later kinds, moving the start is enough. If a new vector goes in at offset 4, the
    // vector that was there moves to 8, and the matrices start 4 words later.
    for (uint32_t next = index + 1; next < m_Tables.firstName[type + 1]; ++next)
        m_Descriptors[next].offset += size;
    for (uint32_t later = type + 1; later <= kShaderPropTypeCount; ++later)
        m_Tables.firstValue[later] += size;
    m_Tables.layoutHash = 0;
    return index;
}

void ShaderPropertySheet::SetValue(FastPropertyName name, ShaderPropertyType type, const void* value)
{
    const uint32_t index = FindOrAdd(name, type, 1);
    memcpy(GetValue(index, type), value, kElementWords[type] * sizeof(uint32_t));
}

void ShaderPropertySheet::SetFloat(FastPropertyName name, float value, ShaderPropertyUse use)
{
    const uint32_t index = FindOrAdd(name, kShaderPropFloat, 1);
    Descriptor& descriptor = m_Descriptors[index];
    // The flag decides below, not `use`: a plain value for a property that was once a colour must
    // be converted too, since GetFloat will convert it back.
    descriptor.isColor |= use == kShaderPropColor;
    if (descriptor.isColor && AreColorsLinear())
        value = SignedGammaToLinearSpace(value);
    memcpy(GetValue(index, kShaderPropFloat), &value, sizeof(value));
}

void ShaderPropertySheet::SetVector(FastPropertyName name, const Vector4f& value, ShaderPropertyUse use)
{
    const uint32_t index = FindOrAdd(name, kShaderPropVector, 1);
    Descriptor& descriptor = m_Descriptors[index];
    descriptor.isColor |= use == kShaderPropColor;
    const bool isConverted = descriptor.isColor && AreColorsLinear();
    const Vector4f stored = isConverted ? ConvertColor<SignedGammaToLinearSpace>(value) : value;
    memcpy(GetValue(index, kShaderPropVector), &stored, sizeof(stored));
}

void ShaderPropertySheet::SetVectorComponent(FastPropertyName name, uint32_t component, float value,
                                             const Vector4f& missing, ShaderPropertyUse use)
{
    // Adds the whole vector first, so that the components not set here are already in their stored
    // form.
    if (!FindProperty(name, kShaderPropVector))
        SetVector(name, missing, use);
    const uint32_t index = FindOrAdd(name, kShaderPropVector, 1);
    Descriptor& descriptor = m_Descriptors[index];
    descriptor.isColor |= use == kShaderPropColor;
    if (component < 3 && descriptor.isColor && AreColorsLinear())
        value = SignedGammaToLinearSpace(value);
    memcpy(GetValue(index, kShaderPropVector) + component, &value, sizeof(value));
}

void ShaderPropertySheet::SetBuffer(FastPropertyName name, const GraphicsBuffer* buffer)
{
    SetBuffer(name, GetBufferID(buffer));
}

void ShaderPropertySheet::SetConstantBuffer(FastPropertyName name, const ConstantBufferBinding& value)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    // An alignment of 0 permits only offset 0, and is ruled out before the remainder is taken.
    // With an alignment of 256, offset 512 passes, while 300 leaves 44 and is refused. After a
    // refusal the earlier value stays.
    const uint32_t alignment = caps.m_MinConstantBufferOffsetAlignment;
    if (!caps.m_HasSetConstantBuffer)
        LogWarning("SetConstantBuffer: The current renderer does not support constant buffers. This call will have no "
                   "effect.");
    else if (value.offset != 0 && alignment == 0)
        LogWarning("SetConstantBuffer: The current renderer does not support binding constant buffers with non-zero "
                   "offset. This call will have no effect.");
    else if (value.offset != 0 && value.offset % alignment != 0)
        LogWarning("SetConstantBuffer: The offset must be a multiple of SystemInfo.minConstantBufferOffsetAlignment. "
                   "This call will have no effect.");
    else
        SetValue(name, kShaderPropConstantBuffer, &value);
}

void ShaderPropertySheet::SetConstantBuffer(FastPropertyName name, const GraphicsBuffer* buffer, uint32_t offset,
                                            uint32_t size)
{
    SetConstantBuffer(name, {GetBufferID(buffer), offset, size});
}

void ShaderPropertySheet::CopyProperty(const ShaderPropertySheet& source, FastPropertyName name,
                                       ShaderPropertyType type)
{
    const ShaderProperty property = source.FindProperty(name, type);
    if (!property)
        return;
    // Copies the stored words, so a colour isn't converted twice. If this sheet has a shorter
    // array by that name, the surplus is dropped with a warning.
    SetArray(name, type, property.data, property.count);
    // Searched only now, because SetArray may have added the name and moved the indices.
    Descriptor& descriptor = m_Descriptors[LowerBound(name, type)];
    descriptor.isColor |= property.isColor;
    descriptor.isCompanion |= property.isCompanion;
}

/// Whether the vector tells how large one of the sheet's textures is, or how its colours are decoded.
static bool TellsOfTexture(const ShaderPropertySheet& sheet, FastPropertyName vector)
{
    for (uint32_t i = 0; i < sheet.GetPropertyCount(kShaderPropTexture); ++i)
        if (const void* const data = sheet.GetProperty(i, kShaderPropTexture).data)
            if (const auto& texture = *static_cast<const TexturePropertyValue*>(data);
                texture.texelSize == vector || texture.decodeValues == vector)
                return true;
    return false;
}

void ShaderPropertySheet::LerpProperties(const ShaderPropertySheet& a, const ShaderPropertySheet& b, float t)
{
    // Colours are mixed as they are stored, linear.
    for (uint32_t i = 0; i < a.GetPropertyCount(kShaderPropFloat); ++i)
    {
        const ShaderProperty from = a.GetProperty(i, kShaderPropFloat);
        if (!from)
            continue;
        const ShaderProperty to = b.FindProperty(from.name, kShaderPropFloat);
        // With 2 in `a`, 6 in `b` and t = 0.25 this gives 1.5 + 1.5 = 3, or 1.5 if `b` has no
        // value. Of an array, only the first element is mixed.
        float value = *static_cast<const float*>(from.data) * (1 - t);
        if (to)
            value += *static_cast<const float*>(to.data) * t;
        // SetFloat expects a colour before conversion, so GetFloat converts the linear mixture
        // back first. The pointer to `value` is good for this round only.
        ShaderProperty mixed = from;
        mixed.data = &value;
        SetFloat(from.name, mixed.GetFloat(), from.isColor ? kShaderPropColor : kShaderPropPlain);
    }
    for (uint32_t i = 0; i < a.GetPropertyCount(kShaderPropVector); ++i)
    {
        const ShaderProperty from = a.GetProperty(i, kShaderPropVector);
        // Size and decoding vectors belong to the texture that this sheet holds, so a mixture must
        // not replace them. Tiling vectors are mixed like others.
        if (!from || (from.isCompanion && TellsOfTexture(*this, from.name)))
            continue;
        const ShaderProperty to = b.FindProperty(from.name, kShaderPropVector);
        Vector4f value = *static_cast<const Vector4f*>(from.data) * (1 - t);
        if (to)
            value += *static_cast<const Vector4f*>(to.data) * t;
        ShaderProperty mixed = from;
        mixed.data = &value;
        SetVector(from.name, mixed.GetVector(), from.isColor ? kShaderPropColor : kShaderPropPlain);
    }
}

// --- Arrays ---

static void CapArraySize(FastPropertyName name, uint32_t most, uint32_t& count)
{
    if (count <= most)
        return;
    LogWarning("Property (%s) exceeds maximum allowed array size (%d). Cap to (%d).", name.GetName(), count, most);
    count = most;
}

void* ShaderPropertySheet::FindOrAddArray(FastPropertyName name, ShaderPropertyType type, uint32_t& count)
{
    if (count == 0)
        return nullptr;
    // An existing array ignores the requested length and reports its own, so the cap matters only
    // for a new one.
    if (!FindProperty(name, type))
        CapArraySize(name, kMostElements, count);
    const uint32_t index = FindOrAdd(name, type, count);
    count = m_Descriptors[index].count;
    return GetValue(index, type);
}

void ShaderPropertySheet::SetArray(FastPropertyName name, ShaderPropertyType type, const void* data, uint32_t count)
{
    // The limit, 0xFFFFF = 1048575, is the most that the 20 bits of Descriptor::count can hold.
    CapArraySize(name, kMostElements, count);
    // Becomes the array's own length. In an array of 8, setting 3 leaves elements 3 to 7 alone;
    // setting 10 warns and writes 8.
    uint32_t room = count;
    void* const elements = FindOrAddArray(name, type, room);
    if (!elements)
        return;
    if (count > room)
    {
        LogWarning("Property (%s) exceeds previous array size (%d vs %d). Cap to previous size. Restart Quarn to "
                   "recreate the arrays.",
                   name.GetName(), count, room);
        count = room;
    }
    const size_t size = size_t(count) * kElementWords[type] * sizeof(uint32_t);
    if (data)
        memcpy(elements, data, size);
    else
        memset(elements, 0, size);
}

void ShaderPropertySheet::SetArraysInterleaved(std::span<const InterleavedArray> arrays, const void* source,
                                               size_t stride, uint32_t count)
{
    // All are added before any is written, since each one may move the others.
    for (const InterleavedArray& array : arrays)
    {
        uint32_t room = count;
        // Null means that `count` is 0. The name is then added without room, and a later call with
        // elements can still choose the length.
        if (!FindOrAddArray(array.name, array.type, room))
            FindOrAddName(array.name, array.type);
    }
    if (count == 0)
        return;

    struct Target
    {
        uint32_t* destination;
        const uint8_t* source;
        size_t size;
    };
    dynamic_array<Target> targets(kMemTempAlloc);
    targets.reserve(arrays.size());
    for (const InterleavedArray& array : arrays)
    {
        // Searched anew, since the additions above may have moved everything. Nothing is added
        // from here on, so the pointers in `targets` hold until the copying ends.
        const uint32_t index = LowerBound(array.name, array.type);
        if (m_Descriptors[index].count < count)
            LogWarning("Property (%s) exceeds previous array size (%d vs %d). Skipping property. Restart Quarn to "
                       "recreate the arrays.",
                       array.name.GetName(), count, m_Descriptors[index].count);
        else
            targets.push_back({GetValue(index, array.type), static_cast<const uint8_t*>(source) + array.offset,
                               kElementWords[array.type] * sizeof(uint32_t)});
    }
    // One pass over the structures serves all arrays. For a vector at byte 16 of structures of 80
    // bytes, element 2 comes from byte 16 + 2 * 80 = 176 and goes to word 8 of its array.
    for (uint32_t element = 0; element < count; ++element)
    {
        for (Target& target : targets)
        {
            memcpy(target.destination, target.source, target.size);
            target.destination += target.size / sizeof(uint32_t);
            target.source += stride;
        }
    }
}

// --- In one piece: the tables, then the three arrays ---

size_t ShaderPropertySheet::GetFlattenedSize() const
{
    // Must agree with what Flatten writes. One float and one vector take 18 words of tables, two
    // names, two descriptors of 8 bytes and 5 words of values.
    return sizeof(Tables) + m_Names.size() * (sizeof(FastPropertyName) + sizeof(Descriptor)) +
           m_Values.size() * sizeof(uint32_t);
}

void ShaderPropertySheet::Flatten(void* destination) const
{
    auto* place = static_cast<uint8_t*>(destination);
    const auto write = [&place](const void* data, size_t size)
    {
        // An empty array may have a null pointer, which memcpy must not get even for 0 bytes.
        if (size > 0)
            memcpy(place, data, size);
        place += size;
    };
    // AttachFlattened reads in the same order. The tables come first because they tell how long
    // the rest is.
    write(&m_Tables, sizeof(m_Tables));
    write(m_Names.data(), m_Names.size() * sizeof(FastPropertyName));
    write(m_Descriptors.data(), m_Descriptors.size() * sizeof(Descriptor));
    write(m_Values.data(), m_Values.size() * sizeof(uint32_t));
}

void ShaderPropertySheet::AttachFlattened(const void* source)
{
    auto* place = static_cast<uint8_t*>(const_cast<void*>(source)); // only read
    // The tables are copied, hashes included, while the three arrays point into `source`, which
    // must therefore be aligned for their elements.
    memcpy(&m_Tables, place, sizeof(m_Tables));
    place += sizeof(m_Tables);
    // The last entry is the end of the last kind, and so the number of all names; firstValue gives
    // the number of words likewise.
    const uint32_t count = m_Tables.firstName[kShaderPropTypeCount];
    m_Names.assign_external(reinterpret_cast<FastPropertyName*>(place), count);
    place += count * sizeof(FastPropertyName);
    m_Descriptors.assign_external(reinterpret_cast<Descriptor*>(place), count);
    place += count * sizeof(Descriptor);
    m_Values.assign_external(reinterpret_cast<uint32_t*>(place), m_Tables.firstValue[kShaderPropTypeCount]);
}
