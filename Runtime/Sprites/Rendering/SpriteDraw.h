#pragma once

#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Sprites/SpriteMaskInteraction.h"

class GfxDevice;
class ShaderPropertySheet;
class SpriteRenderData;
class Texture2D;

/// What the node of a sprite renderer draws. Colour and flips go into the vertices that are made for the draw, so that
/// sprites need nothing else in common than their texture to be drawn together.
struct SpriteDraw
{
    /// In the memory of a node queue. Null when there is nothing to draw. `last` may be null, or another draw of the
    /// queue, whose mesh does for both if they are the same.
    static SpriteDraw* Create(const SpriteRenderData& data, const ShaderPropertySheet* secondaryTextures,
                              const SpriteDraw* last, RenderNodeMemory& memory);
    void AttachTo(RenderNode& node); ///< which has its place in the world
    /// Null for a node that is no sprite's.
    static const SpriteDraw* Find(const RenderNode& node);

    const DrawMeshData* mesh = nullptr;
    const void* deformedVertices = nullptr;                 ///< in place of the first stream; lies in the node's queue
    const ShaderPropertySheet* secondaryTextures = nullptr; ///< may be null
    ColorRGBAf color = ColorRGBAf(1, 1, 1, 1);
    SpriteMaskInteraction maskInteraction = kSpriteIgnoresMasks;
    bool flipX = false;
    bool flipY = false;
    bool isMirrored = false;   ///< by its place in the world
    bool hasOwnColors = false; ///< in its vertices, which the device has
};

/// For many that are drawn by one node, like the tiles of a map: those that a script has scaled flat face forward.
void RestoreDepthOfSprites(RenderNode& node);
/// With the properties and the place in the world that are set.
void DrawSprite(GfxDevice& device, const SpriteDraw& draw, uint32_t channels);
/// For shaders that would colour and flip what DrawSprite has coloured and flipped already.
void SetNeutralSpriteProperties(GfxDevice& device);

/// "_MainTex" and its size.
void SetSpriteTexture(ShaderPropertySheet& properties, const Texture2D* texture);
/// Replaces all in the sheet.
void SetSecondarySpriteTextures(ShaderPropertySheet& properties, const SpriteRenderData& data);
