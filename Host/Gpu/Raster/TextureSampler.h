#pragma once

#include "Host/Gpu/Memory/SoftwareTexture.h"
#include "Host/Gpu/PipelineState.h"

namespace Host::Gpu
{
struct SamplerSettings
{
    SamplerFilter minFilter = SamplerFilter::Nearest;
    SamplerFilter magFilter = SamplerFilter::Nearest;
    SamplerMipFilter mipFilter = SamplerMipFilter::NotMipmapped;
    SamplerAddressMode addressModes[3] = {}; ///< across, down, and through
    CompareFunction compareFunction = CompareFunction::Never;
    bool isNormalized = true; ///< coordinates go from 0 to 1, not by pixels

    static SamplerSettings Of(const SamplerState* state);
};

/// A place in a texture, and the level to read there: 0 is the largest.
struct TexturePoint
{
    float coordinates[3];
    uint32_t slice = 0;
    float level = 0;
};

/// A missing texture is black, without alpha.
Color SampleTexture(const SoftwareTexture* texture, const SamplerSettings& sampler, const TexturePoint& point);
/// The part of it that passes the comparison with the reference value.
float CompareTexture(const SoftwareTexture* texture, const SamplerSettings& sampler, const TexturePoint& point,
                     float reference);
/// Finds the face of a cube that a direction meets, and the place on it.
TexturePoint FindCubePoint(const float (&direction)[3]);

Color ReadPixel(const SoftwareTexture* texture, const Origin& pixel, uint32_t slice, uint32_t level);
/// Pixels that there are not are left alone.
void WritePixel(SoftwareTexture* texture, const Origin& pixel, uint32_t slice, uint32_t level, const Color& color);

bool Compare(CompareFunction function, double left, double right);
} // namespace Host::Gpu
