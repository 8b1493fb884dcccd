#include "Runtime/Lighting/Culling/LightScissor.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/StereoGlobalsState.h"
#include "Runtime/Lighting/Culling/ActiveLight.h"

#include <algorithm>
#include <cmath>

LightScissor::LightScissor(GfxDevice& device, const Rectf& viewport)
    : m_Device(device)
    , m_Viewport(viewport)
    , m_HadScissor(device.IsScissorEnabled())
    , m_OldScissor(device.GetScissorRect())
{
}

/// All pixels of which the light reaches a part.
static RectInt ToPixels(const Rectf& viewport, const Rectf& part)
{
    const int32_t left = int32_t(std::floor(viewport.x + part.x * viewport.width));
    const int32_t bottom = int32_t(std::floor(viewport.y + part.y * viewport.height));
    const int32_t right = int32_t(std::ceil(viewport.x + part.GetRight() * viewport.width));
    const int32_t top = int32_t(std::ceil(viewport.y + part.GetBottom() * viewport.height));
    return {left, bottom, right - left, top - bottom};
}

static Rectf Unite(const Rectf& a, const Rectf& b)
{
    const float x = std::min(a.x, b.x), y = std::min(a.y, b.y);
    return {x, y, std::max(a.GetRight(), b.GetRight()) - x, std::max(a.GetBottom(), b.GetBottom()) - y};
}

void LightScissor::Set(const ActiveLight& light)
{
    if (light.type == kLightDirectional)
        return Restore();
    const SinglePassStereo mode = m_Device.GetSinglePassStereo();
    if (mode == kSinglePassStereoNone || !light.hasSecondRect)
    {
        const bool isRight = light.hasSecondRect && m_Device.GetStereoActiveEye() == 1 << kStereoEyeRight;
        return m_Device.SetScissorRect(ToPixels(m_Viewport, light.screenRects[isRight]));
    }
    // Side by side, each eye has a half of the target, and the viewport may be all of it.
    const int32_t shift = mode == kSinglePassStereoSideBySide ? int32_t(m_Device.GetCurrentTargetWidth() / 2) : 0;
    Rectf eye = m_Viewport;
    if (shift != 0)
        eye.width = std::min(eye.width, float(shift));
    const RectInt left = ToPixels(eye, Unite(light.screenRects[0], light.screenRects[1]));
    m_Device.SetStereoScissor({left, {left.x + shift, left.y, left.width, left.height}});
}

void LightScissor::Restore()
{
    if (m_HadScissor)
        m_Device.SetScissorRect(m_OldScissor);
    else
        m_Device.DisableScissor();
}
