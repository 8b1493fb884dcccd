#include "Runtime/Lighting/Environment/SkyboxCapture.h"

#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Math/SphericalHarmonicsL2.h"

#include <cmath>
#include <cstring>
#include <numbers>

// Provisional: skies are not drawn into textures.
bool ComputeSkyboxAmbientProbe(Material* material, SphericalHarmonicsL2& probe)
{
    probe.SetZero();
    return false;
}

static ColorRGBAf ReadColor(const uint8_t* pixel, GraphicsFormat format)
{
    ColorRGBAf color;
    if (format == kFormatRGBA32_SFloat)
        std::memcpy(color.GetPtr(), pixel, sizeof(color));
    else
        color = ColorRGBAf(pixel[0] / 255.0F, pixel[1] / 255.0F, pixel[2] / 255.0F, 1);
    return color;
}

void AddCubeFace(const ImageReference& image, CubeFace face, bool isGamma, SphericalHarmonicsL2& probe)
{
    const GraphicsFormat format = image.GetFormat();
    if (!image.IsValidImage() || (format != kFormatRGBA32_SFloat && format != kFormatRGBA8_UNorm))
        return;
    const CubeFaceAxes& axes = kCubeFaceAxes[face];
    const int size = image.GetWidth();
    const int pixelSize = format == kFormatRGBA32_SFloat ? 16 : 4;
    SphericalHarmonicsL2 light;
    float sum = 0;
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x)
        {
            // From -1 to 1, in the middle of the pixel.
            const float u = (float(2 * x) + 1) / float(size) - 1;
            const float v = (float(2 * y) + 1) / float(size) - 1;
            const float squaredDistance = 1 + u * u + v * v;
            const float weight = 4 / (squaredDistance * std::sqrt(squaredDistance)); // how large it looks
            ColorRGBAf color = ReadColor(image.GetRowPtr(y) + ptrdiff_t(x) * pixelSize, format);
            if (isGamma)
                color = GammaToLinearSpace(color);
            light.AddRadiance(Normalize(axes.columns * u + axes.rows * v - axes.back), color * weight);
            sum += weight;
        }
    constexpr float kFaceSize = 4 * std::numbers::pi_v<float> / float(kCubeFaceCount);
    probe.AddWeighted(light, kFaceSize / sum);
}
