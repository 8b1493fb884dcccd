/*
 * Looks up what a draw needs for a property name: built-in names in the built-in values, then the
 * object's sheet, then everybody's. A source without a usable value passes the question on, and in
 * the end Find gives zeros or the identity matrix, and FindTexture gives no texture. What Find
 * returns points into its source, so it is good only as long as that source isn't changed.
 */
#include "Runtime/Shaders/PropertyValueRef.h"

#include "Runtime/GfxDevice/BuiltinShaderParamNames.h"
#include "Runtime/GfxDevice/BuiltinShaderParams.h"

#include <algorithm>

/// False when a buffer is missing: then the next source is asked.
static bool HasItsBuffers(const PropertyValueRef& value, ShaderPropertyType type)
{
    if (type == kShaderPropConstantBuffer)
        return static_cast<const ConstantBufferBinding*>(value.data)->buffer != kNoGfxBufferID;
    const auto* buffers = static_cast<const GfxBufferID*>(value.data);
    // One missing buffer rejects the whole array: with two buffers set and a third missing, the
    // next sheet is asked.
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
    // Sixteen bytes, enough for one Vector4f, and static because the returned pointer outlives the
    // call.
    static constexpr uint64_t kZero[2] = {};
    value.data = type == kShaderPropMatrix ? static_cast<const void*>(&Matrix4x4f::identity) : kZero;
    // A sheet whose buffers were refused may have left its own count here, so it is set anew.
    value.count = 1;
    value.source = PropertyValueRef::kNotFound;
    return value;
}

PropertyValueSources::Texture PropertyValueSources::FindTexture(FastPropertyName name, TextureDimension dimension) const
{
    const auto fits = [dimension](const Texture& texture) {
        return texture.texture != kNoTextureID && (dimension == kTexDimAny || uint32_t(dimension) == texture.dimension);
    };
    const auto getBuiltin = [this](FastPropertyName texEnv) -> Texture
    {
        if (!builtin || !texEnv.IsBuiltinTexEnv())
            return {};
        const BuiltinTexEnv& texture = builtin->texEnvs[texEnv.GetBuiltinIndex()];
        return {TextureID(texture.textureID), texture.dimension};
    };

    if (const Texture texture = getBuiltin(name); fits(texture))
        return texture;
    for (const ShaderPropertySheet* sheet : {first, second})
    {
        uint32_t count;
        const void* value = sheet ? sheet->Find(name, kShaderPropTexture, count) : nullptr;
        if (!value)
            continue;
        const auto& binding = *static_cast<const TexturePropertyBinding*>(value);
        const Texture texture = {binding.textureID, uint32_t(binding.dimension)};
        if (fits(texture))
            return texture;
        // The substitute of the first sheet comes before a real texture in the second. An empty
        // slot with a white default therefore shows white if the dimension fits, even when
        // everybody's sheet has a texture of that name.
        if (const Texture substitute = getBuiltin(binding.defaultTexture); fits(substitute))
            return substitute;
    }
    // Provisional: there are no textures yet that stand in for missing ones.
    return {kNoTextureID, uint32_t(dimension)};
}
