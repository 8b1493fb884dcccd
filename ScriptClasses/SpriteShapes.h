#pragma once

#include "ScriptClasses/Meshes.h"
#include "ScriptClasses/Sprites.h"

namespace QuarnEngine
{

/// Says how a line becomes a shape.
struct ShapeGenerationSettings
{
    Matrix4x4 transform; ///< places the fill texture
    Texture2D* fillTexture = nullptr;
    uint32_t fillPixelsPerUnit = 100;
    uint32_t splineDetail = 16;
    float cornerAngleThreshold = 30; ///< how far a corner may differ from 90 degrees
    float fillOffset = 0;
    float bevelAngleLimit = 0;
    float bevelFraction = 0;
    bool isClosed = true; ///< a closed line has an inside
    bool noCorners = false;
    bool stretchTiles = false;
    bool useSpriteBorders = false;
    bool unused = false;
};

/// Tangents lead from the position to the handles of its curves.
struct ShapePoint
{
    Vector3 position;
    Vector3 leftTangent;
    Vector3 rightTangent;
    int32_t mode = 0; ///< 0: lines are straight
};

struct ShapePointMetaData
{
    float height = 1;
    float bevelAngleLimit = 0;
    float bevelFraction = 0;
    uint32_t spriteVariant = 0;
    bool isCorner = false;
};

/// Chooses the sprites for lines that run in certain directions, in degrees: 0 is to the right, 90 is down. A closed
/// shape whose points go round clockwise has its upper edge at 0.
struct ShapeAngleRange
{
    float start = 0;
    float end = 0;
    uint32_t order = 0;
    Array<int32_t>* sprites = nullptr; ///< the numbers of the sprites
};

/// Draws a hill, a road or a lake: see SpriteShapeUtility.
struct SpriteShapeRenderer : Renderer
{
    SpriteShapeRenderer() {}

    Color GetColor() { return CallEngine<"QuarnEngine.Q2D.SpriteShapeRenderer::get_color_Injected", Color>(this); }
    void SetColor(const Color& color)
    {
        CallEngine<"QuarnEngine.Q2D.SpriteShapeRenderer::set_color_Injected">(this, color);
    }
};

/// Makes shapes: a sprite at each edge, and up to 8 corner sprites.
struct SpriteShapeUtility
{
    /// Makes the mesh. Returns which sprite each part of it shows.
    static Array<int32_t>* Generate(Mesh* mesh, const ShapeGenerationSettings& settings, Array<ShapePoint>* points,
                                    Array<ShapePointMetaData>* metaData, Array<ShapeAngleRange>* angleRanges,
                                    Array<Sprite*>* sprites, Array<Sprite*>* corners)
    {
        return CallEngine<"QuarnEngine.Q2D.SpriteShapeUtility::Generate_Injected", Array<int32_t>*>(
            mesh, settings, points, metaData, angleRanges, sprites, corners);
    }
    static void GenerateSpriteShape(SpriteShapeRenderer* renderer, const ShapeGenerationSettings& settings,
                                    Array<ShapePoint>* points, Array<ShapePointMetaData>* metaData,
                                    Array<ShapeAngleRange>* angleRanges, Array<Sprite*>* sprites,
                                    Array<Sprite*>* corners)
    {
        CallEngine<"QuarnEngine.Q2D.SpriteShapeUtility::GenerateSpriteShape_Injected">(
            renderer, settings, points, metaData, angleRanges, sprites, corners);
    }
};

} // namespace QuarnEngine
