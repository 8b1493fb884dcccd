#pragma once

#include "ScriptClasses/Renderers.h"
#include "ScriptClasses/Textures.h"

namespace QuarnEngine
{

struct SecondarySpriteTexture
{
    System::String* name = nullptr;
    Texture2D* texture = nullptr;
};

struct SpriteBone
{
    System::String* name = nullptr;
    System::String* guid = nullptr;
    Vector3 position;
    Quaternion rotation;
    float length = 0;
    int32_t parentId = 0;
    Color32 color;
};

enum class SpriteMeshType : int32_t
{
    kFullRect,
    kTight, ///< follows the pixels that are seen
};

/// A picture that is a part of a texture. Its origin is the pivot.
///
///     auto* hero = Sprite::Create(texture, {0, 0, 64, 64}, {0.5F, 0});
///     gameObject->AddComponent<SpriteRenderer>()->SetSprite(hero);
struct Sprite : Object
{
    Sprite() {}

    /// Makes a sprite from a part of a texture. The rectangle is in pixels, and the pivot is a fraction of it. Returns
    /// null without a texture.
    static Sprite* Create(Texture2D* texture, const Rect& rect, const Vector2& pivot, float pixelsPerUnit = 100,
                          uint32_t extrude = 0, SpriteMeshType meshType = SpriteMeshType::kTight,
                          const Vector4& border = {}, bool generatesPhysicsShape = false,
                          Array<SecondarySpriteTexture>* secondaryTextures = nullptr)
    {
        return CallEngine<"QuarnEngine.Sprite::CreateSprite_Injected", Sprite*>(
            texture, rect, pivot, pixelsPerUnit, extrude, meshType, border, generatesPhysicsShape, secondaryTextures);
    }
    /// Makes a sprite, of one colour if there is no texture. It has no shape until it is given one.
    static Sprite* Create(const Rect& rect, const Vector2& pivot, float pixelsPerUnit, Texture2D* texture = nullptr)
    {
        return CallEngine<"QuarnEngine.Sprite::CreateSpriteWithoutTextureScripting_Injected", Sprite*>(
            rect, pivot, pixelsPerUnit, texture);
    }

    Texture2D* GetTexture() { return CallEngine<"QuarnEngine.Sprite::get_texture", Texture2D*>(this); }
    Rect GetRect() { return CallEngine<"QuarnEngine.Sprite::get_rect_Injected", Rect>(this); }
    Vector2 GetPivot() { return CallEngine<"QuarnEngine.Sprite::get_pivot_Injected", Vector2>(this); } ///< in pixels
    Bounds GetBounds() { return CallEngine<"QuarnEngine.Sprite::get_bounds_Injected", Bounds>(this); }
    float GetPixelsPerUnit() { return CallEngine<"QuarnEngine.Sprite::get_pixelsPerUnit", float>(this); }
    /// Returns whether its texture is a page of an atlas.
    bool IsPacked() { return CallEngine<"QuarnEngine.Sprite::GetPacked", bool>(this); }

    // Its triangles. Vertices are in units around the pivot, but in pixels of the rectangle when they are set.
    Array<Vector2>* GetVertices() { return CallEngine<"QuarnEngine.Sprite::get_vertices", Array<Vector2>*>(this); }
    Array<Vector2>* GetUVs() { return CallEngine<"QuarnEngine.Sprite::get_uv", Array<Vector2>*>(this); }
    Array<uint16_t>* GetTriangles() { return CallEngine<"QuarnEngine.Sprite::get_triangles", Array<uint16_t>*>(this); }
    void OverrideGeometry(Array<Vector2>* vertices, Array<uint16_t>* triangles)
    {
        CallEngine<"QuarnEngine.Sprite::OverrideGeometry">(this, vertices, triangles);
    }

    // What collides: closed paths, with the same units.
    int32_t GetPhysicsShapeCount() { return CallEngine<"QuarnEngine.Sprite::GetPhysicsShapeCount", int32_t>(this); }
    void GetPhysicsShape(int32_t index, List<Vector2>* points)
    {
        CallEngine<"QuarnEngine.Sprite::GetPhysicsShapeImpl">(this, index, points);
    }
    void SetPhysicsShapeCount(int32_t count)
    {
        CallEngine<"QuarnEngine.Sprite::OverridePhysicsShapeCount">(this, count);
    }
    void SetPhysicsShape(int32_t index, Array<Vector2>* points)
    {
        CallEngine<"QuarnEngine.Sprite::OverridePhysicsShape">(this, points, index);
    }
};

enum class SpriteDrawMode : int32_t
{
    kSimple,
    kSliced, ///< the borders keep their width
    kTiled,
};

enum class SpriteMaskInteraction : int32_t
{
    kNone,
    kVisibleInsideMask,
    kVisibleOutsideMask,
};

/// Draws a sprite where its game object is. A new one has the material that the project's graphics settings name for
/// sprites.
struct SpriteRenderer : Renderer
{
    SpriteRenderer() {}

    Sprite* GetSprite() { return CallEngine<"QuarnEngine.SpriteRenderer::get_sprite", Sprite*>(this); }
    void SetSprite(Sprite* sprite) { CallEngine<"QuarnEngine.SpriteRenderer::set_sprite">(this, sprite); }
    Color GetColor() { return CallEngine<"QuarnEngine.SpriteRenderer::get_color_Injected", Color>(this); }
    void SetColor(const Color& color) { CallEngine<"QuarnEngine.SpriteRenderer::set_color_Injected">(this, color); }
    bool GetFlipX() { return CallEngine<"QuarnEngine.SpriteRenderer::get_flipX", bool>(this); }
    void SetFlipX(bool flip) { CallEngine<"QuarnEngine.SpriteRenderer::set_flipX">(this, flip); }
    bool GetFlipY() { return CallEngine<"QuarnEngine.SpriteRenderer::get_flipY", bool>(this); }
    void SetFlipY(bool flip) { CallEngine<"QuarnEngine.SpriteRenderer::set_flipY">(this, flip); }
    void SetMaskInteraction(SpriteMaskInteraction interaction)
    {
        CallEngine<"QuarnEngine.SpriteRenderer::set_maskInteraction">(this, interaction);
    }

    /// Sorts the sprite by its pivot, such as a guest's feet, or else by its middle.
    void SetSortsByPivot(bool byPivot)
    {
        CallEngine<"QuarnEngine.SpriteRenderer::set_spriteSortPoint">(this, int32_t(byPivot));
    }

    SpriteDrawMode GetDrawMode()
    {
        return CallEngine<"QuarnEngine.SpriteRenderer::get_drawMode", SpriteDrawMode>(this);
    }
    void SetDrawMode(SpriteDrawMode mode) { CallEngine<"QuarnEngine.SpriteRenderer::set_drawMode">(this, mode); }
    /// The size of sliced and tiled sprites, in units.
    Vector2 GetSize() { return CallEngine<"QuarnEngine.SpriteRenderer::get_size_Injected", Vector2>(this); }
    void SetSize(const Vector2& size) { CallEngine<"QuarnEngine.SpriteRenderer::set_size_Injected">(this, size); }

    /// Called when the renderer has got another sprite, or its sprite another picture.
    void (*onSpriteChanged)(SpriteRenderer* renderer) = nullptr;
};

/// Sprites show only inside of it, or only outside: see SpriteRenderer::SetMaskInteraction.
struct SpriteMask : Renderer
{
    SpriteMask() {}

    Sprite* GetSprite() { return CallEngine<"QuarnEngine.SpriteMask::get_sprite", Sprite*>(this); }
    void SetSprite(Sprite* sprite) { CallEngine<"QuarnEngine.SpriteMask::set_sprite">(this, sprite); }
    /// Places that are more transparent do not belong to the mask.
    float GetAlphaCutoff() { return CallEngine<"QuarnEngine.SpriteMask::get_alphaCutoff", float>(this); }
    void SetAlphaCutoff(float alpha) { CallEngine<"QuarnEngine.SpriteMask::set_alphaCutoff">(this, alpha); }
};

/// The renderers on its game object and below are sorted among others as one.
struct SortingGroup : Behaviour
{
    SortingGroup() {}

    int32_t GetSortingOrder()
    {
        return CallEngine<"QuarnEngine.Rendering.SortingGroup::get_sortingOrder", int32_t>(this);
    }
    void SetSortingOrder(int32_t order)
    {
        CallEngine<"QuarnEngine.Rendering.SortingGroup::set_sortingOrder">(this, order);
    }
    /// Happens by itself before each frame is drawn.
    static void UpdateAll() { CallEngine<"QuarnEngine.Rendering.SortingGroup::UpdateAllSortingGroups">(); }
};

/// Many sprites on common textures.
struct SpriteAtlas : Object
{
    SpriteAtlas() {}

    std::string GetTag() { return CallEngine<"QuarnEngine.Q2D.SpriteAtlas::get_tag", std::string>(this); }
    int32_t GetSpriteCount() { return CallEngine<"QuarnEngine.Q2D.SpriteAtlas::get_spriteCount", int32_t>(this); }
    /// A new one each time. Null when there is none of that name.
    Sprite* GetSprite(std::string_view name)
    {
        return CallEngine<"QuarnEngine.Q2D.SpriteAtlas::GetSprite", Sprite*>(this, name);
    }
    /// Fills the array, as far as there is room. Returns how many sprites were written.
    int32_t GetSprites(Array<Sprite*>* sprites)
    {
        return CallEngine<"QuarnEngine.Q2D.SpriteAtlas::GetSpritesScripting", int32_t>(this, sprites);
    }
};

/// Sprites may come without the atlas that has their picture. Listeners are asked for it by its tag, and register it at
/// once or later.
///
///     SpriteAtlasManager::atlasRequested = [](const std::string& tag)
///     { SpriteAtlasManager::Register(bundle->LoadAsset<SpriteAtlas>(tag)); };
struct SpriteAtlasManager
{
    static void Register(SpriteAtlas* atlas) { CallEngine<"QuarnEngine.Q2D.SpriteAtlasManager::Register">(atlas); }

    static inline void (*atlasRequested)(const std::string& tag) = nullptr;
    static inline void (*atlasRegistered)(SpriteAtlas* atlas) = nullptr;
    static inline void (*s_TellTilemaps)(SpriteAtlas* atlas) = nullptr; ///< see TilemapRenderer
};

} // namespace QuarnEngine
