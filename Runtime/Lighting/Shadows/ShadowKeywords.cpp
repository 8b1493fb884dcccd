/*
 * Answers whether shadows can be drawn at all, and turns one light's settings into the keywords
 * that choose shader variants. SetShadowKeywords sets or clears each keyword it handles, so
 * nothing is left from the light before. DisableShadowKeywords also clears the one for a single
 * cascade, which SetShadowKeywords doesn't touch.
 */
#include "Runtime/Lighting/Shadows/ShadowKeywords.h"

#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Shaders/Keywords/BuiltinKeywords.h"
#include "Runtime/Shaders/Keywords/GlobalKeywordSpace.h"

bool AreShadowsEnabled()
{
    const QualitySetting& quality = GetQualitySettings().GetCurrent();
    return GetBuildSettings().hasShadows && GetGraphicsCaps().m_HasShadows && quality.shadows != 0 &&
           quality.shadowDistance > 0;
}

bool AreSoftShadowsEnabled()
{
    constexpr int32_t kHardAndSoft = 2;
    return AreShadowsEnabled() && GetBuildSettings().hasSoftShadows &&
           GetQualitySettings().GetCurrent().shadows == kHardAndSoft;
}

void SetShadowKeywords(const LightState& light, ShadowSource source, bool allowsSoft, GlobalKeywordState& keywords)
{
    constexpr int32_t kStableFit = 1;
    const bool isFromScreen = source == kShadowsFromScreen;
    const bool isPoint = light.m_Type == kLightPoint;
    keywords.Set(kBuiltinKeywordShadowsSoft, allowsSoft && light.m_Shadows.m_Type == kShadowSoft);
    // ShadowMap fits its cascades to spheres under the same quality value, so both tests must
    // change together.
    keywords.Set(kBuiltinKeywordShadowsSplitSpheres,
                 light.m_Type == kLightDirectional && light.m_Shadows.m_Type != kShadowNone &&
                     GetQualitySettings().GetCurrent().shadowProjection == kStableFit);
    // Exactly one of these three is on: a point light that is read from the screen gets the screen
    // keyword, not the cube one.
    keywords.Set(kBuiltinKeywordShadowsScreen, isFromScreen);
    keywords.Set(kBuiltinKeywordShadowsCube, !isFromScreen && isPoint);
    keywords.Set(kBuiltinKeywordShadowsDepth, !isFromScreen && !isPoint);
}

void DisableShadowKeywords(GlobalKeywordState& keywords)
{
    for (const uint32_t keyword :
         {kBuiltinKeywordShadowsDepth, kBuiltinKeywordShadowsScreen, kBuiltinKeywordShadowsCube,
          kBuiltinKeywordShadowsSoft, kBuiltinKeywordShadowsSplitSpheres, kBuiltinKeywordShadowsSingleCascade})
        keywords.Disable(keyword);
}
