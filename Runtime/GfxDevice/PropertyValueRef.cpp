/*
 * Looks up shader properties for a draw across the engine's own parameters and two property
 * sheets. Names that belong to the engine are answered from its parameters; others go through the
 * sheets in order, passing over destroyed resources. When nothing is found, a constant value or a
 * default texture stands in, so lookups for draws always give something to read. The lookup for a
 * single material may return null instead.
 */
#include "Runtime/GfxDevice/PropertyValueRef.h"

#include "Runtime/GfxDevice/BuiltinShaderParamNames.h"
#include "Runtime/GfxDevice/BuiltinShaderParams.h"
#include "Runtime/GfxDevice/GfxThreadableDevice.h"
#include "Runtime/GfxDevice/ResourceIDTable.h"
#include "Runtime/Graphics/BuiltinTextures.h"

#include <algorithm>

bool PropertyValueSources::IsDestroyed(TextureID texture) const
{
    // A freed ID still counts as alive while the given device has the texture. Without a device,
    // freed means destroyed.
    return IsFreedTextureID(texture) && !(device && device->HasTexture(texture));
}

bool PropertyValueSources::IsDestroyed(GfxBufferID buffer) const
{
    return IsFreedGfxResourceID(buffer) && !(device && device->HasBuffer(buffer));
}

/// Returns false when a buffer is missing: then the next source is asked.
static bool HasItsBuffers(const PropertyValueSources& sources, const PropertyValueRef& value, ShaderPropertyType type)
{
    const auto isThere = [&](GfxBufferID buffer) { return buffer != kNoGfxBufferID && !sources.IsDestroyed(buffer); };
    if (type == kShaderPropConstantBuffer)
        return isThere(static_cast<const ConstantBufferBinding*>(value.data)->buffer);
    const auto* buffers = static_cast<const GfxBufferID*>(value.data);
    // The type is tested first, so data of other types is never read as buffer IDs. One missing
    // buffer rejects the whole array.
    return type != kShaderPropBuffer || std::all_of(buffers, buffers + value.count, isThere);
}

PropertyValueRef PropertyValueSources::Find(FastPropertyName name, ShaderPropertyType type) const
{
    // Engine names skip the sheets entirely, and the requested type is not compared.
    if (builtin && name.IsBuiltinVector())
        return {&builtin->vectors[name.GetBuiltinIndex()],
                BuiltinShaderParamNames::GetVectorArraySize(name.GetBuiltinIndex()), PropertyValueRef::kBuiltin};
    if (builtin && name.IsBuiltinMatrix())
        return {&builtin->matrices[name.GetBuiltinIndex()],
                BuiltinShaderParamNames::GetMatrixArraySize(name.GetBuiltinIndex()), PropertyValueRef::kBuiltin};

    PropertyValueRef value = {};
    for (const ShaderPropertySheet* sheet : {first, second})
    {
        // Each try overwrites both data and count, even if the buffers are then found missing.
        if (sheet && (value.data = sheet->Find(name, type, value.count)) && HasItsBuffers(*this, value, type))
        {
            value.source = sheet == first ? PropertyValueRef::kFirstSheet : PropertyValueRef::kSecondSheet;
            return value;
        }
    }
    // Static, since the caller keeps a pointer to it. Its 16 bytes cover a vector of four floats.
    static constexpr uint64_t kZero[2] = {};
    value.data = type == kShaderPropMatrix ? static_cast<const void*>(&Matrix4x4f::identity) : kZero;
    // Replaces a count left by a rejected sheet.
    value.count = 1;
    value.source = name == FastPropertyName() ? PropertyValueRef::kNoProperty : PropertyValueRef::kNotFound;
    return value;
}

static const TexturePropertyBinding* FindInSheet(const ShaderPropertySheet* sheet, FastPropertyName name)
{
    // Required by the call, but unused: a single binding is read.
    uint32_t count;
    return sheet ? static_cast<const TexturePropertyBinding*>(sheet->Find(name, kShaderPropTexture, count)) : nullptr;
}

/// Returns null for names of other things, and when the texture doesn't suit.
static const TexturePropertyBinding* FindBuiltin(const PropertyValueSources& sources, FastPropertyName name,
                                                 TextureDimension dimension)
{
    if (!sources.builtin || !name.IsBuiltinTexEnv())
        return nullptr;
    const TexturePropertyBinding& texture = sources.builtin->texEnvs[name.GetBuiltinIndex()];
    return texture.Suits(dimension) && !sources.IsDestroyed(texture.textureID) ? &texture : nullptr;
}

const TexturePropertyBinding& PropertyValueSources::FindTexture(FastPropertyName name, TextureDimension dimension,
                                                                bool isMultiSampled) const
{
    // An engine texture that is destroyed or of another dimension doesn't end the search; the
    // sheets are asked next.
    if (const TexturePropertyBinding* texture = FindBuiltin(*this, name, dimension))
        return *texture;
    for (const ShaderPropertySheet* sheet : {first, second})
    {
        const TexturePropertyBinding* const texture = FindInSheet(sheet, name);
        if (!texture)
            continue;
        if (texture->Suits(dimension) && !IsDestroyed(texture->textureID))
            return *texture;
        // This sheet's own default is tried before the next sheet. If the material's texture is
        // destroyed but its default suits, a global texture of the same name is not considered.
        if (const TexturePropertyBinding* substitute = FindBuiltin(*this, texture->defaultTexture, dimension))
            return *substitute;
    }
    return GetDefaultTexEnv(dimension, isMultiSampled);
}

const TexturePropertyBinding* FindMaterialTextureValue(const ShaderPropertySheet& sheet, FastPropertyName name,
                                                       TextureDimension dimension, const BuiltinShaderParams& builtin)
{
    // No second sheet and no device, so a freed texture counts as destroyed at once.
    const PropertyValueSources sources = {&sheet, nullptr, &builtin};
    const TexturePropertyBinding* const texture = FindInSheet(&sheet, name);
    // Without an engine default there is nothing to substitute, so the binding is returned
    // unchecked.
    if (!texture || !texture->defaultTexture.IsBuiltinTexEnv())
        return texture;
    const bool isThere = texture->Suits(dimension) && !sources.IsDestroyed(texture->textureID);
    return isThere ? texture : FindBuiltin(sources, texture->defaultTexture, dimension);
}
