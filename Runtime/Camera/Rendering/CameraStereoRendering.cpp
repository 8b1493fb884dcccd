#include "Runtime/Camera/Camera.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Keywords/BuiltinKeywords.h"

static BuiltinKeyword GetStereoKeyword(uint32_t flags)
{
    return flags & kRenderFlagStereoInstancing  ? kBuiltinKeywordStereoInstancingOn
           : flags & kRenderFlagStereoMultiview ? kBuiltinKeywordStereoMultiviewOn
                                                : kBuiltinKeywordSinglePassStereo;
}

void Camera::EnableSinglePassStereo(GlobalShaderProperties& shaderContext, uint32_t flags)
{
    constexpr uint32_t kBothEyesAtOnce =
        kRenderFlagStereoSideBySide | kRenderFlagStereoInstancing | kRenderFlagStereoMultiview;
    if (!(flags & kBothEyesAtOnce))
        return;
    GfxDevice& device = *GetGfxDevice();
    const auto preferred = SinglePassStereo(GetGraphicsCaps().m_MultiviewKind);
    device.SetSinglePassStereo(flags & kRenderFlagStereoInstancing ? kSinglePassStereoInstancing : preferred);
    shaderContext.keywords.Enable(GetStereoKeyword(flags));
    SetStereoDeviceMatrices(device, device.GetSinglePassStereo(), false);
}

void Camera::DisableSinglePassStereo(GlobalShaderProperties& shaderContext, uint32_t flags)
{
    GfxDevice& device = *GetGfxDevice();
    if (device.GetSinglePassStereo() == kSinglePassStereoNone)
        return;
    device.SetSinglePassStereo(kSinglePassStereoNone);
    shaderContext.keywords.Disable(GetStereoKeyword(flags));
}

void Camera::RenderStereo(uint32_t) {}
