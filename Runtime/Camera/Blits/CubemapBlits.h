#pragma once

#include <cstdint>

class RenderTexture;
class Texture;

// These do on the graphics device what reflection probes need of their cubes. Afterwards the back buffer is the target.
// Main thread only.

/// Draws a blend of two cubes into all faces of the target: 0 gives the first, 1 the second. Returns false, with an
/// error in the log, when the game lacks the shader.
bool BlendCubemap(const Texture* first, const Texture* second, float blend, RenderTexture* target);

enum ConvolutionResult
{
    kConvolutionFailed = -1,
    kConvolutionUnfinished,
    kConvolutionDone
};
/// The part of the work that is to be done now.
struct ConvolutionStep
{
    uint32_t faceMask = 0x3F; ///< a bit for each face
    uint32_t firstMip = 1;
    uint32_t lastMip = UINT32_MAX;
    bool skipsSeedCopy = false; ///< the scratch texture has the level before the first from the last step
    bool finishes = false;      ///< brings the levels to what roughness asks of them
};
/// Turns a probe's picture into what surfaces of every roughness mirror: each mip level is a blurred copy of the one
/// above. `scratch` is a cube like the probe's; it may be the same when the levels are not to be finished.
ConvolutionResult ConvolveReflectionCubemap(RenderTexture* probe, RenderTexture* scratch, const ConvolutionStep& step);
