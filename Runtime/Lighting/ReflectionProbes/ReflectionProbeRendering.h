#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Graphics/RenderTextures/RenderTextureDesc.h"

class Camera;
class ReflectionProbe;
class RenderTexture;

/// Where a probe is drawn and blurred before anybody sees it. Probes of the same size and kind use the same pair of
/// textures, one after the other. See ReflectionProbes, which lends it to them; main thread only.
struct ReflectionProbeRenderContext
{
    /// Draws what the probe sees, on the sides of the mask. Scripts run meanwhile, and may destroy the probe.
    void RenderProbe(const ReflectionProbe& probe, Camera& camera, uint32_t faceMask);
    /// Fills the smaller mip levels with what rough surfaces reflect: in two parts, so that a frame need not do it all.
    void Convolve(int part);
    void CopyTo(RenderTexture& target) const;

    RenderTextureDesc desc; ///< of both textures
    PPtr<RenderTexture> faces;
    PPtr<RenderTexture> scratch;
    bool isFree = false;
};

/// Describes the texture that the probe is to be rendered into: like the one that was asked for, or as the probe's
/// settings say.
RenderTextureDesc GetReflectionProbeTextureDesc(const ReflectionProbe& probe);
/// The log tells when the probe's size isn't possible.
RenderTexture* CreateReflectionProbeTexture(const ReflectionProbe& probe);

/// Returns true while cameras draw the sides of a cube. Skies have no sun then: lights are no part of reflections.
bool IsCapturingReflections();
