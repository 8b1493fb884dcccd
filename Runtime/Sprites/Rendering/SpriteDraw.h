#pragma once

#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Sprites/SpriteMaskInteraction.h"

class GfxDevice;
class ShaderPropertySheet;
class SpriteRenderData;
class Texture2D;

/// The draw data of a sprite renderer's node. Colour and flips go into the vertices that are made for the draw, so that
/// sprites need nothing else in common than their texture to be drawn together.
struct SpriteDraw
{
    /// Makes the draw in the memory of a node queue. Returns null when there is nothing to draw. `last` is null, or
    /// another draw of the queue, which shares its mesh if both would have the same.
    static SpriteDraw* Create(const SpriteRenderData& data, const ShaderPropertySheet* secondaryTextures,
                              const SpriteDraw* last, RenderNodeMemory& memory);
    void AttachTo(RenderNode& node); ///< the node has its place in the world already
    /// Returns null for a node that is no sprite's.
    static const SpriteDraw* Find(const RenderNode& node);

    const DrawMeshData* mesh = nullptr;
    const void* deformedVertices = nullptr;                 ///< in place of the first stream; lies in the node's queue
    const ShaderPropertySheet* secondaryTextures = nullptr; ///< may be null
    ColorRGBAf color = ColorRGBAf(1, 1, 1, 1);
    float pixelsPerUnit = 0;
    SpriteMaskInteraction maskInteraction = kSpriteIgnoresMasks;
    bool flipX = false;
    bool flipY = false;
    bool isMirrored = false;   ///< by its place in the world
    bool hasOwnColors = false; ///< in its vertices, which the device has
};

/// Lets sprites face forward that a script has scaled flat. For nodes that draw many of them, like the tiles of a map.
void RestoreDepthOfSprites(RenderNode& node);
/// Has a node sorted by its pivot, which becomes the centre of its bounds. These grow, so that all still lies in them:
/// lamps and what overlaps are found by them.
void CenterOnPivot(RenderNode& node);
/// Draws with the properties and the place in the world that are set.
void DrawSprite(GfxDevice& device, const SpriteDraw& draw, uint32_t channels);
/// Shaders would colour and flip what DrawSprite has coloured and flipped already: this keeps them from it.
void SetNeutralSpriteProperties(GfxDevice& device);

/// Sets "_MainTex" and its size.
void SetSpriteTexture(ShaderPropertySheet& properties, const Texture2D* texture);
/// Replaces all in the sheet.
void SetSecondarySpriteTextures(ShaderPropertySheet& properties, const SpriteRenderData& data);
