#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/BuiltinShaderParams.h"
#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/TextureDimension.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Shaders/FastPropertyName.h"

class Texture;
struct SphericalHarmonicsL2;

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

/// A texture as the value of a property.
struct TexturePropertyBinding
{
    TextureID textureID = kNoTextureID;
    TextureDimension dimension = kTexDimNone;
    TextureDimension declaredDimension = kTexDimAny; ///< what the shader expects
    uint32_t vrUsage = 0;
    uint32_t isMultiSampled = 0;
    FastPropertyName defaultTexture; ///< what to take while there is none
};
static_assert(sizeof(TexturePropertyBinding) == 24);

/// A part of a buffer as the value of a property.
struct ConstantBufferBinding
{
    GfxBufferID buffer = kNoGfxBufferID;
    uint32_t offset = 0;
    uint32_t size = 0;
};

/// Values of shader properties by their names: of a material, a renderer, or everybody.
///
///     auto* sheet = NewWithLabel<ShaderPropertySheet>(kMemMaterial, kMemMaterial);
///     sheet->SetFloat(s_Cutoff, 0.5F);
///     device->SetShaderPropertiesShared(*sheet);
///     sheet->Release();
///
/// The values lie as shaders take them: first all floats, then all integers and so on, each kind in the order of the
/// names. Setting one kind leaves the others of that name. Once others hold a reference a sheet must not change; any
/// thread may then read it.
// Provisional: colours are not converted, and textures have no tiling, size and decode vectors beside them.
class ShaderPropertySheet final : public SharedObject
{
public:
    explicit ShaderPropertySheet(MemLabelId label)
        : SharedObject(label), m_Names(label), m_Descriptors(label), m_Values(label)
    {
    }
    ~ShaderPropertySheet() override = default;

    void CopyPropertiesFrom(const ShaderPropertySheet& source);
    void Clear();
    void Reserve(uint32_t propertyCount);
    bool IsEmpty() const { return m_Names.empty(); }
    uint32_t GetPropertyCount() const { return uint32_t(m_Names.size()); }

    void SetFloat(FastPropertyName name, float value) { SetValue(name, kShaderPropFloat, &value); }
    void SetInt(FastPropertyName name, int32_t value) { SetValue(name, kShaderPropInt, &value); }
    void SetVector(FastPropertyName name, const Vector4f& value) { SetValue(name, kShaderPropVector, &value); }
    void SetMatrix(FastPropertyName name, const Matrix4x4f& value) { SetValue(name, kShaderPropMatrix, &value); }
    /// Null for none.
    void SetTexture(FastPropertyName name, const Texture* texture);
    void SetTextureBinding(FastPropertyName name, const TexturePropertyBinding& value)
    {
        SetValue(name, kShaderPropTexture, &value);
    }
    void SetConstantBuffer(FastPropertyName name, const ConstantBufferBinding& value)
    {
        SetValue(name, kShaderPropConstantBuffer, &value);
    }
    void SetBuffer(FastPropertyName name, GfxBufferID value) { SetValue(name, kShaderPropBuffer, &value); }
    /// An array keeps the length that it is first given: a longer one is cut, a shorter one leaves the rest. Without
    /// data the elements become 0.
    void SetArray(FastPropertyName name, ShaderPropertyType type, const void* data, uint32_t count);

    // Light probes of many instances, into the engine's own arrays from `destStart` on. An array that is missing gets
    // `count` elements; what would lie behind an array's end is left out.

    void CopySHCoefficientArraysFrom(const SphericalHarmonicsL2* probes, uint32_t destStart, uint32_t count);
    void CopyProbeOcclusionArrayFrom(const Vector4f* occlusion, uint32_t destStart, uint32_t count);

    /// The first of `count` elements, or null.
    const void* Find(FastPropertyName name, ShaderPropertyType type, uint32_t& count) const;

    // A sheet in one piece of memory, on its way to the render thread.

    size_t GetFlattenedSize() const;
    void Flatten(void* destination) const;
    /// Reads the values where they lie. The sheet must not change then, and must end before the memory does.
    void AttachFlattened(const void* source);

private:
    static constexpr uint32_t kMostElements = 0xFFFFF;
    static const uint32_t kElementSizes[kShaderPropTypeCount];

    /// Where an array's elements lie, in bytes from the first value of its kind, and how many there are.
    struct Descriptor
    {
        uint32_t offset;
        uint32_t count;
    };
    struct Tables
    {
        uint32_t firstName[kShaderPropTypeCount + 1] = {}; // by kind; the last is the end
        uint32_t firstValue[kShaderPropTypeCount + 1] = {};
    };

    uint32_t LowerBound(FastPropertyName name, ShaderPropertyType type) const;
    int32_t FindIndex(FastPropertyName name, ShaderPropertyType type) const;
    uint32_t AddProperty(FastPropertyName name, ShaderPropertyType type, uint32_t count);
    uint8_t* GetValue(uint32_t index, ShaderPropertyType type);
    void SetValue(FastPropertyName name, ShaderPropertyType type, const void* value);
    template <uint32_t kArrayCount, class Convert>
    void WriteVectorArrays(BuiltinShaderVector first, uint32_t destStart, uint32_t count, Convert convert);

    dynamic_array<FastPropertyName> m_Names;
    dynamic_array<Descriptor> m_Descriptors;
    dynamic_array<uint8_t> m_Values;
    Tables m_Tables;
};

/// The light probe of a renderer's sheet, as shaders have it: see SphericalHarmonicsL2. Darkness where the sheet, which
/// may be null, says nothing.
void GetSHConstantsFromPropertySheet(const ShaderPropertySheet* sheet, Vector4f (&out)[7]);
