#pragma once

#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Sprites/SpriteMaskInteraction.h"

class ShaderPropertySheet;

/// What the node of a sprite renderer draws, with a reference to each. Colour and flips go into the vertices that are
/// made for the draw, so that sprites need nothing else in common than their texture to be drawn together.
struct SpriteDraw : DrawMeshData
{
    const void* deformedVertices = nullptr;                 ///< in place of the first stream; lies in the node's queue
    const ShaderPropertySheet* secondaryTextures = nullptr; ///< may be null
    ColorRGBAf color = ColorRGBAf(1, 1, 1, 1);
    SpriteMaskInteraction maskInteraction = kSpriteIgnoresMasks;
    bool flipX = false;
    bool flipY = false;
};

// For RenderNode::draw and the functions beside it.

void DrawSpriteNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels);
/// With as few draws as possible.
void DrawSpriteNodes(const RenderNodeQueue& queue, const RenderBatch& batch, uint32_t channels);
void ReleaseSpriteNode(RenderNode& node);
