#pragma once

#include "Modules/Video/VideoMediaInfo.h"
#include "Runtime/BaseClasses/PPtr.h"

#include <span>

class Material;
class RenderTexture;
class Shader;
class Texture;

// The engine's own shaders for films. Games bring them along when their settings say so, or clips and players that need
// them. Main thread only.

enum VideoDecodePass : uint32_t
{
    kYCbCrToRGB,
    kYCbCrAToRGBAFull,
    kYCbCrAToRGBA, ///< transparency goes from 16 to 235
    kFlipRGBA,
    kFlipRGBASplit, ///< the right half is the transparency
    // Reads textures whose places are pixels. It exists on OpenGL only.
    kFlipRGBARect,
    kFlipRGBASplitRect,
    kVideoDecodePassCount
};

/// Looks for all shaders. Called by a player that begins. It only tells of missing ones when the game should have them.
void InitializeVideoShaders();
/// Called after all players are gone.
void ReleaseVideoShaders();
/// Shaders of a clip or a player go before others of their names. Only the first list counts.
void SetVideoShaderList(std::span<const PPtr<Shader>> shaders);
/// Whether films can be drawn. If not, the log says once why. A game that draws nothing doesn't need shaders.
bool VideoShadersAvailable();
/// The material that draws films into a camera's view. Null when the shader is missing.
Material* GetCompositeMaterial();

/// Brings pictures of films to the graphics device's colours:
///
///     video_YUV420_convert::Blit(kYCbCrToRGB, {luma, u, v}, target, true, kVideoBT601);
namespace video_YUV420_convert
{
struct Planes
{
    const Texture* main; ///< the luma, or all colours
    const Texture* second = nullptr;
    const Texture* third = nullptr;
};
/// Fills the target. With `toLinear` its colours are linear. An unknown standard is the usual one for the planes' size.
/// Returns false, with an error the first time, when there is no shader.
bool Blit(VideoDecodePass pass, const Planes& planes, RenderTexture& target, bool toLinear,
          VideoColorStandard standard = kVideoColorStandardUnknown);

struct Quad
{
    float x0, y0, x1, y1, z;
    float s0, t0, s1, t1; ///< in the texture
};
/// Draws the texture over the present target, by the device's matrices.
bool Composite(const Texture* source, const Quad& quad);
} // namespace video_YUV420_convert
