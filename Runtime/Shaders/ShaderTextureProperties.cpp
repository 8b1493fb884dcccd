// The textures of a property sheet, and the vectors that shaders read beside them.

#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/TextureAssets.h"
#include "Runtime/Graphics/TextureBindingInfo.h"
#include "Runtime/Graphics/TextureDecodeValues.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/PPtrRemapTransfer.h"
#include "Runtime/Serialize/TransferFlags.h"
#include "Runtime/Shaders/Serialize/SerializedShader.h"
#include "Runtime/Shaders/TexturesOfSheet.h"

#include <cmath>
#include <xxhash.h>

namespace
{
constexpr Vector4f kNoScaleOffset(1, 1, 0, 0);

// Used wherever there is no texture, so that the vectors do not keep those of an earlier one. The
// texel size is that of a texture of one by one.
TextureBindingInfo NoTexture()
{
    TextureBindingInfo info;
    info.texelSize = Vector4f(1, 1, 1, 1);
    info.decodeValues = GetTextureDecodeValues(0, 0);
    return info;
}

/// The part of a texture that shaders can sample: one that is kept in tiles only has none.
TextureBindingInfo GetInfo(const Texture* texture, TextureID id)
{
    if (!texture || texture->IsMemoryless() || id == kNoTextureID)
        return NoTexture();
    TextureBindingInfo info;
    FillTextureBindingInfo(info, texture);
    // Set last, so that the caller's ID wins: for a render texture it may be that of another
    // element than its colours.
    info.textureID = id;
    return info;
}

/// The texture with which shaders sample its colours, its depth or its stencil.
TextureBindingInfo GetPartInfo(const RenderTexture* texture, TextureID id)
{
    TextureBindingInfo info = GetInfo(texture, id);
    // Without an ID `texture` may be null, as GetInfo then returned NoTexture().
    if (info.textureID != kNoTextureID)
        info.isMultiSampled = texture->GetBindDepthMS();
    return info;
}

// Copies what depends on the texture, and leaves the declared dimension and the default texture,
// which belong to the property. A mismatch is only logged: a cube texture given to a 2D property
// is still stored, with its own dimension.
void FillBinding(TexturePropertyBinding& binding, const TextureBindingInfo& info, FastPropertyName name)
{
    binding.textureID = info.textureID;
    binding.dimension = info.dimension;
    if ((info.textureID != kNoTextureID || info.dimension != kTexDimNone) && binding.declaredDimension != kTexDimAny &&
        binding.declaredDimension != info.dimension)
        LogError("Error assigning %s texture to %s texture property '%s': Dimensions must match",
                 GetTextureDimensionName(info.dimension), GetTextureDimensionName(binding.declaredDimension),
                 name.GetName());
    binding.vrUsage = info.vrUsage;
    binding.isMultiSampled = info.isMultiSampled;
}

FastPropertyName AppendToName(FastPropertyName name, const char* suffix)
{
    core::string text(name.GetName(), kMemTempAlloc);
    text += suffix;
    return FastPropertyName(text.c_str());
}

/// Makes a material that is tiled almost not at all count as one that is not.
Vector4f Snap(Vector4f scaleOffset)
{
    const auto areClose = [](float a, float b, float to)
    { return std::abs(a - to) <= 1e-6F && std::abs(b - to) <= 1e-6F; };
    // Each pair is snapped only as a whole: a scale of (1.0000005, 1) becomes (1, 1), but
    // (1.0000005, 2) stays as it is.
    if (areClose(scaleOffset.x, scaleOffset.y, 1))
        scaleOffset.x = scaleOffset.y = 1;
    if (areClose(scaleOffset.z, scaleOffset.w, 0))
        scaleOffset.z = scaleOffset.w = 0;
    return scaleOffset;
}
} // namespace

/// The texture as the sheet has it, or as a new one is. The vectors that are asked for are there afterwards.
TexturePropertyValue ShaderPropertySheet::FindOrAddTexture(const TexturePropertyName& name, uint32_t companions,
                                                           uint32_t companionsOfNew)
{
    // A copy, because adding a vector below moves the textures, which lie behind the vectors. A
    // present texture gets what `companions` asks for, a new one what `companionsOfNew` does, not
    // both.
    TexturePropertyValue value;
    if (const ShaderProperty present = FindProperty(name.name, kShaderPropTexture))
        value = *static_cast<const TexturePropertyValue*>(present.data);
    else
        companions = companionsOfNew;

    const auto add = [&](uint32_t companion, FastPropertyName& place, FastPropertyName known, const char* suffix,
                         const Vector4f& first)
    {
        if (!(companions & companion) || place != FastPropertyName())
            return;
        // Without a name from the caller one is built from the texture's: "_MainTex" gives
        // "_MainTex_ST". `place` lies in `value`, so the name reaches the sheet with the last
        // SetValue.
        place = known != FastPropertyName() ? known : AppendToName(name.name, suffix);
        SetValue(place, kShaderPropVector, &first);
        m_Descriptors[LowerBound(place, kShaderPropVector)].isCompanion = true;
    };
    const TextureBindingInfo none = NoTexture();
    add(kScaleOffset, value.scaleOffset, name.scaleOffset, "_ST", kNoScaleOffset);
    add(kTexelSize, value.texelSize, name.texelSize, "_TexelSize", none.texelSize);
    add(kDecodeValues, value.decodeValues, name.decodeValues, "_HDR", none.decodeValues);
    // Stores the names of the added vectors, and creates the property itself if it is new.
    SetValue(name.name, kShaderPropTexture, &value);
    return value;
}

// Replaces the binding and the two vectors that come from the texture, and leaves a present scale
// and offset. Both vectors are written without a test, so `companionsOfNew` has to include them;
// otherwise a new property would write to an empty name.
void ShaderPropertySheet::BindTexture(const TexturePropertyName& name, const TextureBindingInfo& info,
                                      uint32_t companionsOfNew)
{
    TexturePropertyValue value = FindOrAddTexture(name, kFromTexture, companionsOfNew);
    FillBinding(value.binding, info, name.name);
    SetValue(name.name, kShaderPropTexture, &value);
    SetValue(value.texelSize, kShaderPropVector, &info.texelSize);
    SetValue(value.decodeValues, kShaderPropVector, &info.decodeValues);
}

void ShaderPropertySheet::SetTexture(const TexturePropertyName& name, const Texture* texture)
{
    SetTextureWithID(name, texture, kNoTextureID);
}

// No ID means the texture's own. An ID without a texture counts for nothing, since GetInfo then
// returns NoTexture().
void ShaderPropertySheet::SetTextureWithID(const TexturePropertyName& name, const Texture* texture, TextureID id)
{
    BindTexture(name, GetInfo(texture, texture && id == kNoTextureID ? texture->GetTextureID() : id));
}

void ShaderPropertySheet::SetRenderTexture(const TexturePropertyName& name, const RenderTexture* texture,
                                           RenderTextureSubElement element)
{
    BindTexture(name, GetPartInfo(texture, texture ? texture->GetTextureIDForElement(element) : kNoTextureID));
}

void ShaderPropertySheet::SetSecondaryTexture(const TexturePropertyName& name, const RenderTexture* texture)
{
    BindTexture(name, GetPartInfo(texture, texture ? texture->GetSecondaryTextureID() : kNoTextureID));
}

void ShaderPropertySheet::SetTextureFromInfo(const TexturePropertyName& name, const TextureBindingInfo& info)
{
    BindTexture(name, info.textureID != kNoTextureID ? info : NoTexture());
}

void ShaderPropertySheet::SetTextureIDAndSize(const TexturePropertyName& name, TextureID id, int32_t width,
                                              int32_t height, float texelWidth, float texelHeight)
{
    TextureBindingInfo info = NoTexture();
    info.textureID = id;
    info.dimension = kTexDim2D;
    // The size of one texel comes first, then that of the texture: 256 by 128 with matching texels
    // gives (0.00390625, 0.0078125, 256, 128).
    info.texelSize = Vector4f(texelWidth, texelHeight, float(width), float(height));
    SetTextureFromInfo(name, info);
}

void ShaderPropertySheet::SetTextureObject(const TexturePropertyName& name, const Texture* texture)
{
    RememberTextureAsset(texture);
    BindTexture(name, GetInfo(texture, texture ? texture->GetTextureID() : kNoTextureID), kFromTexture);
}

void ShaderPropertySheet::SetRenderTextureObject(const TexturePropertyName& name, const RenderTexture* texture,
                                                 RenderTextureSubElement element)
{
    BindTexture(name, GetPartInfo(texture, texture ? texture->GetTextureIDForElement(element) : kNoTextureID),
                kFromTexture);
}

// Takes no size or decode values, so no vectors are added, and those that the property already has
// keep their values. The dimension is still checked against the declared one.
void ShaderPropertySheet::SetTextureBinding(FastPropertyName name, TextureID id, TextureDimension dimension,
                                            uint32_t vrUsage)
{
    TexturePropertyValue value = FindOrAddTexture(name, kNoCompanions, kNoCompanions);
    TextureBindingInfo info;
    info.textureID = id;
    info.dimension = dimension;
    info.vrUsage = vrUsage;
    FillBinding(value.binding, info, name);
    SetValue(name, kShaderPropTexture, &value);
}

void ShaderPropertySheet::CopyTextureBinding(const TexturePropertyName& name, const TexturePropertyBinding& binding)
{
    // A new property gets all vectors with their first values; of a present one only the binding
    // is replaced.
    TexturePropertyValue value = FindOrAddTexture(name, kNoCompanions, kAllCompanions);
    const TexturePropertyBinding present = value.binding;
    value.binding = binding;
    // The declaration outlives the copy, so that a binding from a sheet with another one cannot
    // change what this property expects.
    if (present.defaultTexture != FastPropertyName()) // it is declared
    {
        value.binding.defaultTexture = present.defaultTexture;
        value.binding.declaredDimension = present.declaredDimension;
    }
    SetValue(name.name, kShaderPropTexture, &value);
}

// `source` must have the texture, as its data is read without a test, and must be another sheet,
// because `value` refers into its memory while this one changes.
void ShaderPropertySheet::CopyTextureFrom(FastPropertyName name, const ShaderPropertySheet& source)
{
    const auto& value = *static_cast<const TexturePropertyValue*>(source.FindProperty(name, kShaderPropTexture).data);
    // The binding goes first: for a new texture it sets the vectors to their first values, over
    // which the source's are then written. The other way round they would be lost.
    CopyTextureBinding(name, value.binding);
    for (const FastPropertyName companion : {value.scaleOffset, value.texelSize, value.decodeValues})
        if (companion != FastPropertyName())
            CopyProperty(source, companion, kShaderPropVector);
}

void ShaderPropertySheet::AddTextureFromDeclaration(const TexturePropertyName& name,
                                                    const SerializedTextureProperty* declaration)
{
    TexturePropertyValue value = FindOrAddTexture(name, kAllCompanions, kAllCompanions);
    // Without a declaration it is enough that the property and its vectors exist; a texture that
    // is already there stays.
    if (!declaration)
        return;
    // Drops a texture that was set before, but not the names of the vectors, which lie beside the
    // binding.
    value.binding = TexturePropertyBinding();
    value.binding.dimension = kTexDimUnknown; // until it is given a texture
    value.binding.declaredDimension = TextureDimension(declaration->m_TexDim);
    value.binding.defaultTexture.SetName(declaration->m_DefaultName.c_str());
    SetValue(name.name, kShaderPropTexture, &value);
}

void ShaderPropertySheet::SetScaleOffset(const TexturePropertyName& name, Vector4f scaleOffset)
{
    const TexturePropertyValue value = FindOrAddTexture(name, kScaleOffset, kAllCompanions);
    scaleOffset = Snap(scaleOffset);
    SetValue(value.scaleOffset, kShaderPropVector, &scaleOffset);
}

void ShaderPropertySheet::SetTextureScaleOffset(const TexturePropertyName& name, const Vector2f& scale,
                                                const Vector2f& offset)
{
    SetScaleOffset(name, Vector4f(scale.x, scale.y, offset.x, offset.y));
}

void ShaderPropertySheet::SetTextureAndScaleOffset(const TexturePropertyName& name, const Texture* texture,
                                                   const Vector2f& scale, const Vector2f& offset)
{
    SetTexture(name, texture);
    SetTextureScaleOffset(name, scale, offset);
}

void ShaderPropertySheet::SetTextureScaleOffsetComponent(const TexturePropertyName& name, uint32_t component,
                                                         float value)
{
    // Ensures that the vector exists before it is read. Components 0 and 1 are the scale, 2 and 3
    // the offset: 0.5 for component 2 turns (1, 1, 0, 0) into (1, 1, 0.5, 0).
    const TexturePropertyValue texture = FindOrAddTexture(name, kScaleOffset, kAllCompanions);
    Vector4f scaleOffset = GetVectorArray(texture.scaleOffset)[0];
    scaleOffset[int(component)] = value;
    SetScaleOffset(name, scaleOffset);
}

Texture* ShaderPropertySheet::GetTexture(FastPropertyName name) const
{
    const ShaderProperty property = FindProperty(name, kShaderPropTexture);
    // FindOrAddTexture reads the same bytes as a TexturePropertyValue, so the binding has to stay
    // at its start.
    const auto* binding = static_cast<const TexturePropertyBinding*>(property.data);
    return binding && binding->textureID != kNoTextureID ? Texture::FindTextureByID(binding->textureID) : nullptr;
}

// A texture that several properties share is appended once for each.
void AppendTextures(const ShaderPropertySheet& sheet, dynamic_array<int32_t>& instanceIDs)
{
    for (uint32_t i = 0; i < sheet.GetPropertyCount(kShaderPropTexture); ++i)
        if (const Texture* texture = sheet.GetTexture(sheet.GetProperty(i, kShaderPropTexture).name))
            instanceIDs.push_back(texture->GetInstanceID());
}

// Reports the textures that the sheet holds only by ID, and does nothing for transfers without the
// flag. What the transfer returns is dropped, so the sheet does not change.
void TransferUsedTextures(const ShaderPropertySheet* sheet, PPtrRemapTransfer& transfer)
{
    if (!sheet || !transfer.HasFlag(kTransferForUnusedAssets))
        return;
    dynamic_array<int32_t> instanceIDs(kMemTempAlloc);
    AppendTextures(*sheet, instanceIDs);
    for (int32_t instanceID : instanceIDs)
        transfer.RemapReference(instanceID);
}

// Forgets an ID in place, in all properties that have it, so that GetTexture then gives null for
// them. Their dimension and vectors stay.
void ShaderPropertySheet::ClearTextureID(TextureID id)
{
    for (uint32_t i = 0; i < GetPropertyCount(kShaderPropTexture); ++i)
    {
        const ShaderProperty property = GetProperty(i, kShaderPropTexture);
        auto* binding = static_cast<TexturePropertyBinding*>(const_cast<void*>(property.data));
        if (binding && binding->textureID == id)
            binding->textureID = kNoTextureID;
    }
}

uint32_t ComputeTextureValueHash(const Texture* texture)
{
    if (!texture || texture->IsMemoryless())
        return 0;
    TexturePropertyBinding binding;
    const TextureBindingInfo info = GetInfo(texture, texture->GetTextureID());
    FillBinding(binding, info, FastPropertyName());
    // Each hash is the seed of the next, so all three parts count. The binding goes in byte by
    // byte and so must have no padding, whose content could differ between equal textures.
    uint32_t hash = XXH32(&binding, sizeof(binding), 0x8F37154B);
    hash = XXH32(&info.texelSize, sizeof(info.texelSize), hash);
    return XXH32(&info.decodeValues, sizeof(info.decodeValues), hash);
}
