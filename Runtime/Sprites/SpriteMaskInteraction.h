#pragma once

#include <cstdint>

class GfxDevice;

/// Whether sprite masks hide a renderer.
enum SpriteMaskInteraction : int32_t
{
    kSpriteIgnoresMasks,
    kSpriteVisibleInsideMask,
    kSpriteVisibleOutsideMask
};

/// Hides what is drawn next as the interaction says. Renderers that ignore masks keep the state of their shader's pass.
/// That state must be applied again for them, and so the interaction is part of a node's geometryFlags.
void SetMaskInteractionStencilState(GfxDevice& device, SpriteMaskInteraction interaction);
