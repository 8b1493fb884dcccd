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

/// What is drawn next is hidden so. Renderers that ignore masks keep the state of their shader's pass: so that it is
/// applied anew for them, the interaction is part of a node's geometryFlags.
void SetMaskInteractionStencilState(GfxDevice& device, SpriteMaskInteraction interaction);
