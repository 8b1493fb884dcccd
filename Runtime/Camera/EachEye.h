#pragma once

#include "Runtime/GfxDevice/GfxDevice.h"

/// For things that look different to each eye, while the device draws both at once: calls `draw(StereoEye)` for one eye
/// after the other.
template <class Draw>
void DrawEachEye(GfxDevice& device, const Draw& draw)
{
    const uint32_t activeEyes = device.GetStereoActiveEye();
    for (const StereoEye eye : {kStereoEyeLeft, kStereoEyeRight})
    {
        device.SetStereoActiveEye(1U << eye);
        draw(eye);
    }
    device.SetStereoActiveEye(activeEyes);
}

/// For shaders that show each eye something else, while the device draws one eye after the other. When it draws both at
/// once, StereoVertex.glsl tells them.
inline void TellShadersWhichEye(GfxDevice& device, StereoEye eye)
{
    device.GetBuiltinParams().SetVector(kShaderVecStereoEyeIndex, Vector4f(eye == kStereoEyeRight, 0, 0, 0));
}
