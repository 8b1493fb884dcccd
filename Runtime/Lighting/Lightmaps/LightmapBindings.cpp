/*
 * Turns lightmap indices and a light's baking output into shader state: keywords, texture slots,
 * the selector of the mask channel and the decode values. Textures are looked up only for indices
 * that name a real lightmap. SetupLightShadowMask first runs SetupLightOcclusionMask and then
 * narrows its shadow mask keyword, so the order of these two matters. Results go to the context,
 * keyword state or property sheet that the caller passes in.
 */
#include "Runtime/Lighting/Lightmaps/LightmapBindings.h"

#include "Runtime/GfxDevice/BuiltinShaderParams.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Keywords/BuiltinKeywords.h"

// Indices from kFirstSpecial on stand for no texture and must not be used to look one up.
static bool HasLightmap(const LightmapIndices& indices, LightmapKind kind)
{
    return indices[kind] < LightmapIndexShift::kFirstSpecial;
}

void SetLightmapKeywords(const LightmapState& lightmaps, const LightmapIndices& indices, GlobalKeywordState& keywords)
{
    const bool isBaked = HasLightmap(indices, kStaticLightmap), isRealtime = HasLightmap(indices, kDynamicLightmap);
    keywords.Set(kBuiltinKeywordLightmapOn, isBaked);
    keywords.Set(kBuiltinKeywordDynamicLightmapOn, isRealtime);
    // The mode applies to all lightmaps, so it counts only if this object has at least one. All
    // three keywords are set either way, which clears what an earlier object left on.
    keywords.Set(kBuiltinKeywordDirLightmapCombined,
                 (isBaked || isRealtime) && lightmaps.mode == kLightmapsDirectional);
}

static void SetTexture(BuiltinShaderTexEnv slot, TextureID texture, BuiltinShaderParams& constants)
{
    constants.texEnvs[slot].textureID = texture;
    constants.texEnvs[slot].dimension = kTexDim2D;
    constants.changed = true;
}

void SetupLightmaps(const LightmapState& lightmaps, const LightmapIndices& indices, const LightShaderContext& context)
{
    SetLightmapKeywords(lightmaps, indices, context.properties.keywords);
    // Without a lightmap, the slots keep their former textures; the keyword set above is off in
    // that case.
    if (HasLightmap(indices, kStaticLightmap))
    {
        const LightmapTextureIDs lightmap = lightmaps.GetLightmap(indices[kStaticLightmap]);
        SetTexture(kShaderTexEnvLightmap, lightmap.color, context.constants);
        SetTexture(kShaderTexEnvLightmapInd, lightmap.directional, context.constants);
    }
    if (HasLightmap(indices, kDynamicLightmap))
    {
        const LightmapTextureIDs lightmap = lightmaps.GetRealtimeLightmap(indices[kDynamicLightmap]);
        SetTexture(kShaderTexEnvDynamicLightmap, lightmap.color, context.constants);
        // The baked directional texture is bound in every mode, this one only in modes other than
        // non-directional.
        if (lightmaps.mode != kLightmapsNonDirectional)
            SetTexture(kShaderTexEnvDynamicDirectionality, lightmap.directional, context.constants);
    }
}

/// Lightmaps without a mask have a black one, which would be a shadow on everything.
static TextureID GetMaskOrWhite(TextureID mask)
{
    // While there is no white texture, the mask is handed back as it came.
    const Texture2D* const white = GetBuiltinWhiteTexture();
    const bool isMissing = mask == kNoTextureID || mask == GetTextureIDOrBlack(nullptr);
    return isMissing && white ? white->GetTextureID() : mask;
}

TextureID GetShadowMaskTexture(const LightmapState& lightmaps, const LightmapIndices& indices)
{
    return GetMaskOrWhite(HasLightmap(indices, kStaticLightmap)
                              ? lightmaps.GetLightmap(indices[kStaticLightmap]).shadowMask
                              : kNoTextureID);
}

void SetupLightOcclusionMask(const LightState* light, bool isPlain, const LightShaderContext& context)
{
    GlobalKeywordState& keywords = context.properties.keywords;
    // Without a light only this keyword is switched off; the selector and the mixing keyword keep
    // their values.
    if (!light)
    {
        keywords.Disable(kBuiltinKeywordShadowsShadowmask);
        return;
    }
    Vector4f selector(0, 0, 0, 0);
    const int32_t channel = light->m_BakingOutput.occlusionMaskChannel;
    // Channel 2 gives (0, 0, 1, 0). A channel outside 0 to 3, such as -1, falls back to the first
    // and gives (1, 0, 0, 0).
    selector[channel >= 0 && channel < 4 ? channel : 0] = 1;
    context.constants.SetVector(kShaderVecOcclusionMaskSelector, selector);

    const bool hasMask = HasShadowMask(*light);
    // For a light with a mask the caller decides through isPlain. Without one, mixing is on for
    // each role but the real-time one.
    keywords.Set(kBuiltinKeywordLightmapShadowMixing,
                 hasMask ? isPlain : GetLightRuntimeRole(*light) != kLightRoleRealtime);
    keywords.Set(kBuiltinKeywordShadowsShadowmask, hasMask);
}

void SetupLightShadowMask(const LightState* light, bool isPlain, const LightmapState& lightmaps,
                          const LightmapIndices& indices, const LightShaderContext& context)
{
    SetupLightOcclusionMask(light, isPlain, context);
    if (!light)
        return;
    // The call above looked at the light alone. The mask lies with the baked lightmap, so an
    // object without one has the keyword switched off again.
    const bool isMasked = HasShadowMask(*light) && HasLightmap(indices, kStaticLightmap);
    context.properties.keywords.Set(kBuiltinKeywordShadowsShadowmask, isMasked);
    // White is bound even when nothing is masked, so that no mask of an earlier object stays in
    // the slot.
    SetTexture(kShaderTexEnvShadowMask,
               isMasked ? GetShadowMaskTexture(lightmaps, indices) : GetMaskOrWhite(kNoTextureID), context.constants);
}

// Binds the texture only; the keywords and the channel selector must be set separately.
void SetupShadowMaskTexture(const LightmapState& lightmaps, const LightmapIndices& indices,
                            const LightShaderContext& context)
{
    SetTexture(kShaderTexEnvShadowMask, GetShadowMaskTexture(lightmaps, indices), context.constants);
}

void SetLightmapDecodeValues(const LightmapState& lightmaps, ShaderPropertySheet& properties)
{
    // The names are created once, at the first call. The baked values come from the given state,
    // the real-time ones take nothing from it.
    static const FastPropertyName s_Baked("quarn_Lightmap_HDR"), s_Realtime("quarn_DynamicLightmap_HDR");
    properties.SetVector(s_Baked, lightmaps.decodeValues);
    properties.SetVector(s_Realtime, GetRealtimeLightmapDecodeValues());
}
