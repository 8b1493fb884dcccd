#pragma once

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Math/Rectf.h"

enum StereoRenderingPath : int32_t;

// Functions that cameras, blits and command buffers share.

namespace GraphicsHelper
{
/// Clears the active targets, as far as the viewport reaches. `clearFlags` are GfxClearFlags.
void Clear(uint32_t clearFlags, const ColorRGBAf& color, float depth, uint32_t stencil);
} // namespace GraphicsHelper

// A quad for a whole target, from (0, 0) to (1, 1), with a part of a texture on it:
//
//     const uint32_t channels = material->SetPass(0);
//     if (FillScreenQuad(device, false, Rectf(0, 0, 1, 1)))
//         DrawScreenQuad(device, channels);

/// Returns false when there is no room. `flip` turns the texture upside down.
bool FillScreenQuad(GfxDevice& device, bool flip, const Rectf& textureRect);
/// `channels` are the ShaderChannel bits that the pass reads.
void DrawScreenQuad(GfxDevice& device, uint32_t channels);

/// Surfaces that only live within a render pass are neither loaded nor stored. Logs once when somebody asks for it.
void ResolveMemorylessActions(RenderTargetSetup& setup);

/// How a camera draws both eyes at once, by the way of rendering that the display's settings ask for.
SinglePassStereo GetSinglePassStereoModeForRenderingPath(StereoRenderingPath path);
