#include "Runtime/GfxDevice/PropertyValueRef.h"

#include "Runtime/GfxDevice/BuiltinShaderParamNames.h"
#include "Runtime/GfxDevice/BuiltinShaderParams.h"
#include "Runtime/Graphics/BuiltinTextures.h"

#include <algorithm>

/// False when a buffer is missing: then the next source is asked.
static bool HasItsBuffers(const PropertyValueRef& value, ShaderPropertyType type)
{
    if (type == kShaderPropConstantBuffer)
        return static_cast<const ConstantBufferBinding*>(value.data)->buffer != kNoGfxBufferID;
    const auto* buffers = static_cast<const GfxBufferID*>(value.data);
    return type != kShaderPropBuffer ||
           std::find(buffers, buffers + value.count, kNoGfxBufferID) == buffers + value.count;
}

PropertyValueRef PropertyValueSources::Find(FastPropertyName name, ShaderPropertyType type) const
{
    if (builtin && name.IsBuiltinVector())
        return {&builtin->vectors[name.GetBuiltinIndex()],
                BuiltinShaderParamNames::GetVectorArraySize(name.GetBuiltinIndex()), PropertyValueRef::kBuiltin};
    if (builtin && name.IsBuiltinMatrix())
        return {&builtin->matrices[name.GetBuiltinIndex()],
                BuiltinShaderParamNames::GetMatrixArraySize(name.GetBuiltinIndex()), PropertyValueRef::kBuiltin};

    PropertyValueRef value = {};
    for (const ShaderPropertySheet* sheet : {first, second})
    {
        if (sheet && (value.data = sheet->Find(name, type, value.count)) && HasItsBuffers(value, type))
        {
            value.source = sheet == first ? PropertyValueRef::kFirstSheet : PropertyValueRef::kSecondSheet;
            return value;
        }
    }
    static constexpr uint64_t kZero[2] = {};
    value.data = type == kShaderPropMatrix ? static_cast<const void*>(&Matrix4x4f::identity) : kZero;
    value.count = 1;
    value.source = name == FastPropertyName() ? PropertyValueRef::kNoProperty : PropertyValueRef::kNotFound;
    return value;
}

static const TexturePropertyBinding* FindInSheet(const ShaderPropertySheet* sheet, FastPropertyName name)
{
    uint32_t count;
    return sheet ? static_cast<const TexturePropertyBinding*>(sheet->Find(name, kShaderPropTexture, count)) : nullptr;
}

/// Null for names of other things, and when the texture doesn't suit.
static const TexturePropertyBinding* FindBuiltin(const BuiltinShaderParams* builtin, FastPropertyName name,
                                                 TextureDimension dimension)
{
    if (!builtin || !name.IsBuiltinTexEnv())
        return nullptr;
    const TexturePropertyBinding& texture = builtin->texEnvs[name.GetBuiltinIndex()];
    return texture.Suits(dimension) ? &texture : nullptr;
}

const TexturePropertyBinding& PropertyValueSources::FindTexture(FastPropertyName name, TextureDimension dimension,
                                                                bool isMultiSampled) const
{
    if (const TexturePropertyBinding* texture = FindBuiltin(builtin, name, dimension))
        return *texture;
    for (const ShaderPropertySheet* sheet : {first, second})
    {
        const TexturePropertyBinding* const texture = FindInSheet(sheet, name);
        if (!texture)
            continue;
        if (texture->Suits(dimension))
            return *texture;
        if (const TexturePropertyBinding* substitute = FindBuiltin(builtin, texture->defaultTexture, dimension))
            return *substitute;
    }
    return GetDefaultTexEnv(dimension, isMultiSampled);
}

const TexturePropertyBinding* FindMaterialTextureValue(const ShaderPropertySheet& sheet, FastPropertyName name,
                                                       TextureDimension dimension, const BuiltinShaderParams& builtin)
{
    const TexturePropertyBinding* const texture = FindInSheet(&sheet, name);
    if (!texture || texture->Suits(dimension) || !texture->defaultTexture.IsBuiltinTexEnv())
        return texture;
    return FindBuiltin(&builtin, texture->defaultTexture, dimension);
}
