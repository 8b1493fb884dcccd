#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/GfxDevice/TexturePropertyBinding.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Vector2f.h"

#include <span>

class GraphicsBuffer;
class RenderTexture;
class Texture;
enum BuiltinShaderVector : uint32_t;
enum RenderTextureSubElement : int32_t;
struct SerializedTextureProperty;
struct SphericalHarmonicsL2;
struct TextureBindingInfo;

/// The kinds of values, in the order in which a sheet keeps them.
enum ShaderPropertyType : uint32_t
{
    kShaderPropFloat,
    kShaderPropInt,
    kShaderPropVector,
    kShaderPropMatrix,
    kShaderPropTexture,
    kShaderPropConstantBuffer,
    kShaderPropBuffer,
    kShaderPropTypeCount
};

/// How a value is meant.
enum ShaderPropertyUse : uint32_t
{
    kShaderPropPlain,
    kShaderPropColor ///< a colour as people see it; in linear projects, the sheet keeps it converted
};

/// A part of a buffer as the value of a property.
struct ConstantBufferBinding
{
    GfxBufferID buffer = kNoGfxBufferID;
    uint32_t offset = 0;
    uint32_t size = 0;
};

/// The name of a texture property, and those of the vectors that shaders read beside the texture: how it is tiled, how
/// large it is, and how its colours are decoded. Keep one where a texture is set often: the others are looked up by the
/// first one's text, with "_ST", "_TexelSize" and "_HDR" behind it.
struct TexturePropertyName
{
    TexturePropertyName(FastPropertyName inName) : name(inName) {}

    FastPropertyName name;
    FastPropertyName scaleOffset;
    FastPropertyName texelSize;
    FastPropertyName decodeValues;
};

/// A texture as a sheet keeps it.
struct TexturePropertyValue
{
    TexturePropertyBinding binding;
    // The vectors beside it; none where the sheet has none.
    FastPropertyName scaleOffset;
    FastPropertyName texelSize;
    FastPropertyName decodeValues;
};
static_assert(sizeof(TexturePropertyValue) == 36);

/// A value where it lies in a sheet: valid until the sheet changes.
struct ShaderProperty
{
    const void* data = nullptr; ///< null: the sheet has no such value
    uint32_t count = 0;         ///< of elements
    FastPropertyName name;
    bool isColor = false;
    bool isCompanion = false; ///< a vector that came with a texture

    explicit operator bool() const { return data != nullptr; }

    // These give the values as they were set: colours are converted back.

    float GetFloat() const;
    Vector4f GetVector() const;
};

/// Values of shader properties by their names: of a material, a renderer, or everybody.
///
///     auto* sheet = NewWithLabel<ShaderPropertySheet>(kMemMaterial, kMemMaterial);
///     sheet->SetFloat(s_Cutoff, 0.5F);
///     sheet->SetTexture(s_MainTex, texture);
///     device->SetShaderPropertiesShared(*sheet);
///     sheet->Release();
///
/// The values lie as shaders take them: first all floats, then all integers and so on, each kind in the order of the
/// names. A name may have a value of each kind: setting one leaves the others. Once others hold a reference a sheet
/// must not change, and any thread may read it: call GetWritable before a change.
class ShaderPropertySheet final : public SharedObject
{
public:
    explicit ShaderPropertySheet(MemLabelId label)
        : SharedObject(label), m_Names(label), m_Descriptors(label), m_Values(label)
    {
    }
    ~ShaderPropertySheet() override = default;

    /// The holder's sheet for writing: a new one when it has none, a copy when others have it, too.
    static ShaderPropertySheet& GetWritable(ShaderPropertySheet*& sheet, MemLabelId label);

    void CopyPropertiesFrom(const ShaderPropertySheet& source);
    /// Keeps the memory for the next values.
    void Clear();
    void Reserve(uint32_t propertyCount);
    void ReserveValues(uint32_t count, ShaderPropertyType type);
    bool IsEmpty() const { return m_Names.empty(); }
    uint32_t GetPropertyCount() const { return uint32_t(m_Names.size()); }
    size_t GetMemorySize() const;

    // --- Reading ---

    /// The first of `count` elements as shaders take them, or null.
    const void* Find(FastPropertyName name, ShaderPropertyType type, uint32_t& count) const
    {
        const uint32_t index = LowerBound(name, type);
        if (index == m_Tables.firstName[type + 1] || m_Names[index] != name || m_Descriptors[index].count == 0)
            return nullptr;
        count = m_Descriptors[index].count;
        return GetValue(index, type);
    }
    /// Gives the value in this sheet that lies where `value` lies in the other sheet, which has the same layout.
    const void* GetCounterpart(const ShaderPropertySheet& other, const void* value) const
    {
        const auto offset =
            static_cast<const uint8_t*>(value) - reinterpret_cast<const uint8_t*>(other.m_Values.data());
        return reinterpret_cast<const uint8_t*>(m_Values.data()) + offset;
    }
    /// Whether the other sheet has the same names, with as many elements each.
    bool HasLayoutOf(const ShaderPropertySheet& other) const;
    ShaderProperty FindProperty(FastPropertyName name, ShaderPropertyType type) const;
    /// Finds properties of any type.
    bool HasProperty(FastPropertyName name) const;
    /// The properties of a type lie from 0 to GetPropertyCount(type), in the order of their names.
    ShaderProperty GetProperty(uint32_t index, ShaderPropertyType type) const;
    /// Whether a sheet with the same layout has the same value there.
    bool HasSameValue(const ShaderPropertySheet& other, uint32_t index, ShaderPropertyType type) const;
    uint32_t GetPropertyCount(ShaderPropertyType type) const
    {
        return m_Tables.firstName[type + 1] - m_Tables.firstName[type];
    }

    /// Black and clear when there is none.
    ColorRGBAf GetColor(FastPropertyName name) const;
    Texture* GetTexture(FastPropertyName name) const;
    // The numbers as they are stored; empty when there are none.
    std::span<const float> GetFloatArray(FastPropertyName name) const
    {
        return GetArray<float>(name, kShaderPropFloat);
    }
    std::span<const Vector4f> GetVectorArray(FastPropertyName name) const
    {
        return GetArray<Vector4f>(name, kShaderPropVector);
    }
    std::span<const Matrix4x4f> GetMatrixArray(FastPropertyName name) const
    {
        return GetArray<Matrix4x4f>(name, kShaderPropMatrix);
    }

    // --- Writing. A value that was once set as a colour stays one. Of an array, these set the first element. ---

    void SetFloat(FastPropertyName name, float value, ShaderPropertyUse use = kShaderPropPlain);
    void SetInt(FastPropertyName name, int32_t value) { SetValue(name, kShaderPropInt, &value); }
    void SetVector(FastPropertyName name, const Vector4f& value, ShaderPropertyUse use = kShaderPropPlain);
    /// The other components stay, or are those of `missing` when the vector is new.
    void SetVectorComponent(FastPropertyName name, uint32_t component, float value, const Vector4f& missing,
                            ShaderPropertyUse use = kShaderPropPlain);
    void SetMatrix(FastPropertyName name, const Matrix4x4f& value) { SetValue(name, kShaderPropMatrix, &value); }
    void SetBuffer(FastPropertyName name, GfxBufferID value) { SetValue(name, kShaderPropBuffer, &value); }
    void SetBuffer(FastPropertyName name, const GraphicsBuffer* buffer);
    /// Warns and does nothing when the device can't draw with it.
    void SetConstantBuffer(FastPropertyName name, const ConstantBufferBinding& value);
    void SetConstantBuffer(FastPropertyName name, const GraphicsBuffer* buffer, uint32_t offset, uint32_t size);

    /// Takes a value of the other sheet as it is stored there.
    void CopyProperty(const ShaderPropertySheet& source, FastPropertyName name, ShaderPropertyType type);
    /// Takes all floats and vectors that `a` has, mixed with those of `b`. What `b` lacks counts as 0.
    void LerpProperties(const ShaderPropertySheet& a, const ShaderPropertySheet& b, float t);

    // --- Arrays. They keep the length that they are first given. Colours are not converted. ---

    /// Values beyond the array's end are left out, with a warning. Without data the elements become 0.
    void SetArray(FastPropertyName name, ShaderPropertyType type, const void* data, uint32_t count);
    /// Gives the elements for writing them where they lie. New ones are 0. `count` becomes the array's own.
    void* FindOrAddArray(FastPropertyName name, ShaderPropertyType type, uint32_t& count);

    /// An array whose elements are members in an array of structures.
    struct InterleavedArray
    {
        FastPropertyName name;
        ShaderPropertyType type;
        uint32_t offset; ///< in a structure, in bytes
    };
    /// Takes the arrays out of `count` structures of `stride` bytes. An array that exists already, and is shorter, is
    /// left out.
    void SetArraysInterleaved(std::span<const InterleavedArray> arrays, const void* source, size_t stride,
                              uint32_t count);

    // These copy light probes of many instances into the engine's own arrays from `destStart` on. An array that is
    // missing gets `count` elements; what would lie behind an array's end is left out.

    void CopySHCoefficientArraysFrom(const SphericalHarmonicsL2* probes, uint32_t destStart, uint32_t count);
    void CopyProbeOcclusionArrayFrom(const Vector4f* occlusion, uint32_t destStart, uint32_t count);

    // --- Textures. Null for none. Vectors beside the texture follow it. ---

    void SetTexture(const TexturePropertyName& name, const Texture* texture);
    /// Binds the device's texture `id` instead, which has the properties of `texture`.
    void SetTextureWithID(const TexturePropertyName& name, const Texture* texture, TextureID id);
    void SetRenderTexture(const TexturePropertyName& name, const RenderTexture* texture,
                          RenderTextureSubElement element);
    /// Sets the depth of a render texture that has colours as well.
    void SetSecondaryTexture(const TexturePropertyName& name, const RenderTexture* texture);
    void SetTextureFromInfo(const TexturePropertyName& name, const TextureBindingInfo& info);
    /// Sets a flat texture, by nothing but its number.
    void SetTextureIDAndSize(const TexturePropertyName& name, TextureID id, int32_t width, int32_t height,
                             float texelWidth, float texelHeight);

    // These do the same for sheets that only replace some of a material's properties: a new texture is tiled as the
    // material says.

    void SetTextureObject(const TexturePropertyName& name, const Texture* texture);
    void SetRenderTextureObject(const TexturePropertyName& name, const RenderTexture* texture,
                                RenderTextureSubElement element);

    /// Sets the texture without the vectors beside it.
    void SetTextureBinding(FastPropertyName name, TextureID id, TextureDimension dimension, uint32_t vrUsage = 0);
    void CopyTextureBinding(const TexturePropertyName& name, const TexturePropertyBinding& binding);
    /// Copies the texture with the vectors beside it. The source must have it.
    void CopyTextureFrom(FastPropertyName name, const ShaderPropertySheet& source);
    /// Adds a texture that a shader declares, with the default from there until it is given one.
    void AddTextureFromDeclaration(const TexturePropertyName& name, const SerializedTextureProperty* declaration);

    void SetTextureScaleOffset(const TexturePropertyName& name, const Vector2f& scale, const Vector2f& offset);
    void SetTextureAndScaleOffset(const TexturePropertyName& name, const Texture* texture, const Vector2f& scale,
                                  const Vector2f& offset);
    /// Components 0 and 1 are the scale, 2 and 3 the offset.
    void SetTextureScaleOffsetComponent(const TexturePropertyName& name, uint32_t component, float value);

    /// Call it when the device no longer has a texture: nobody may draw with it.
    void ClearTextureID(TextureID id);

    // --- Hashes, by which holders see whether a sheet has changed ---

    /// Call it before others get to see the sheet.
    void ComputeHashes();
    uint32_t GetValueHash() const { return m_Tables.valueHash; }
    /// A hash of the names and of where their values lie. 0 once these have changed.
    uint32_t GetLayoutHash() const { return m_Tables.layoutHash; }

    // --- A sheet in one piece of memory, on its way to the render thread ---

    size_t GetFlattenedSize() const;
    void Flatten(void* destination) const;
    /// Reads the values where they lie. The sheet must not change then, and must end before the memory does.
    void AttachFlattened(const void* source);

private:
    static constexpr uint32_t kMostElements = 0xFFFFF;
    static const uint32_t kElementWords[kShaderPropTypeCount];

    /// Where an array's elements lie, in words from the first value of its kind, and how many there are.
    struct Descriptor
    {
        uint32_t offset;
        uint32_t count : 20; ///< 0: a name without room for a value, which readers take for missing
        uint32_t isColor : 1;
        uint32_t isCompanion : 1;
        uint32_t unused : 10;
    };
    static_assert(sizeof(Descriptor) == 8);
    struct Tables
    {
        uint32_t firstName[kShaderPropTypeCount + 1] = {}; // by kind; the last is the end
        uint32_t firstValue[kShaderPropTypeCount + 1] = {};
        uint32_t valueHash = 0;
        uint32_t layoutHash = 0;
    };

    enum TextureCompanions : uint32_t
    {
        kNoCompanions = 0,
        kScaleOffset = 1,
        kTexelSize = 2,
        kDecodeValues = 4,
        kFromTexture = kTexelSize | kDecodeValues,
        kAllCompanions = kScaleOffset | kFromTexture
    };

    uint32_t LowerBound(FastPropertyName name, ShaderPropertyType type) const
    {
        uint32_t first = m_Tables.firstName[type];
        uint32_t count = m_Tables.firstName[type + 1] - first;
        const FastPropertyName* const names = m_Names.data();
        while (count > 0) // without branches: which half it is cannot be foretold
        {
            const uint32_t half = count / 2;
            const bool isBehind = names[first + half] < name;
            first += isBehind ? half + 1 : 0;
            count = isBehind ? count - half - 1 : half;
        }
        return first;
    }
    const uint32_t* GetValue(uint32_t index, ShaderPropertyType type) const
    {
        return m_Values.data() + m_Tables.firstValue[type] + m_Descriptors[index].offset;
    }
    uint32_t* GetValue(uint32_t index, ShaderPropertyType type)
    {
        return const_cast<uint32_t*>(static_cast<const ShaderPropertySheet*>(this)->GetValue(index, type));
    }
    template <class T>
    std::span<const T> GetArray(FastPropertyName name, ShaderPropertyType type) const
    {
        uint32_t count = 0;
        const void* data = Find(name, type, count);
        return {static_cast<const T*>(data), count};
    }

    uint32_t FindOrAdd(FastPropertyName name, ShaderPropertyType type, uint32_t count);
    uint32_t FindOrAddName(FastPropertyName name, ShaderPropertyType type);
    void SetValue(FastPropertyName name, ShaderPropertyType type, const void* value);
    template <uint32_t kArrayCount, class Convert>
    void WriteVectorArrays(BuiltinShaderVector first, uint32_t destStart, uint32_t count, Convert convert);

    TexturePropertyValue FindOrAddTexture(const TexturePropertyName& name, uint32_t companions,
                                          uint32_t companionsOfNew);
    void BindTexture(const TexturePropertyName& name, const TextureBindingInfo& info,
                     uint32_t companionsOfNew = kAllCompanions);
    void SetScaleOffset(const TexturePropertyName& name, Vector4f scaleOffset);

    dynamic_array<FastPropertyName> m_Names;
    dynamic_array<Descriptor> m_Descriptors;
    dynamic_array<uint32_t> m_Values;
    Tables m_Tables;
};

/// A hash of all that a sheet would keep of the texture. 0 without one.
uint32_t ComputeTextureValueHash(const Texture* texture);

/// Gives the light probe of a renderer's sheet, as shaders have it: see SphericalHarmonicsL2. It is dark if the sheet,
/// which may be null, says nothing.
void GetSHConstantsFromPropertySheet(const ShaderPropertySheet* sheet, Vector4f (&out)[7]);
