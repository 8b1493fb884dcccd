/*
 * Turns a rectangle into the matrix that takes GUI coordinates into the clip texture, and leaves
 * it in the device's built-in shader parameters until the next call replaces it.
 */
#include "Modules/IMGUI/GUIClipRect.h"

#include "Runtime/Camera/Blits/GUITexture.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"

#include <limits>

void SetGUIClipRect(const Rectf& rect)
{
    // The shaders look into a texture of 16 × 16 whose outermost texels are clear: the rectangle covers the rest.
    constexpr float kBorder = 1.0F / 16.0F;
    // 14 of the 16 texels, or 0.875 of the texture.
    constexpr float kInner = 1.0F - 2.0F * kBorder;
    const Rectf aligned = GUIAlignRectToDevicePixel(rect);
    const auto getScale = [](float size)
    { return size > 0.0F ? kInner / size : std::numeric_limits<float>::infinity(); };
    const float scaleX = getScale(aligned.width);
    const float scaleY = getScale(aligned.height);
    // Maps the rectangle's edges to 1/16 and 15/16. For x = 10 and a width of 140, the scale is
    // 0.00625 and the offset 0, so 10 becomes 0.0625 and 150 becomes 0.9375.
    const Matrix4x4f toTexture(scaleX, 0.0F, 0.0F, kBorder - scaleX * aligned.x, //
                               0.0F, scaleY, 0.0F, kBorder - scaleY * aligned.y, //
                               0.0F, 0.0F, 0.0F, 1.0F,                           //
                               0.0F, 0.0F, 0.0F, 1.0F);
    GetGfxDevice()->GetBuiltinParams().SetMatrix(kShaderMatGUIClipTextureMatrix, toTexture);
}
