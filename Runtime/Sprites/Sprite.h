#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Core/GUID.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Sprites/SpriteRenderData.h"

class ShaderPropertySheet;
class SpriteAtlas;

/// A part of the skeleton that moves a sprite's vertices.
struct SpriteBone
{
    core::string name;
    core::string guid;
    Vector3f position = Vector3f::kZero; ///< from the parent on
    Quaternionf rotation = Quaternionf(0, 0, 0, 0);
    float length = 0;
    int32_t parentId = 0;
    ColorRGBA32 color = ColorRGBA32(0, 0, 0, 0);

    static const char* GetTypeString() { return "SpriteBone"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(name, "name");
        transfer.Transfer(guid, "guid");
        transfer.Transfer(position, "position");
        transfer.Transfer(rotation, "rotation");
        transfer.Transfer(length, "length");
        transfer.Transfer(parentId, "parentId");
        transfer.Transfer(color, "color");
    }
};

/// The base of everything that draws a sprite. It hears of the sprite's changes, in the order of joining: see
/// Sprite::AddListener.
class SpriteListener
{
public:
    /// Called when the sprite is gone.
    virtual void OnSpriteDestroyed() = 0;
    /// Called when the sprite has another texture, or lies elsewhere in it.
    virtual void OnSpriteChanged() = 0;

protected:
    ~SpriteListener() = default;
    void LeaveSprite() { m_SpriteNode.Unlink(); }

private:
    friend class Sprite;
    ListNode<SpriteListener> m_SpriteNode{this};
};

/// The settings from which Sprite::Initialize makes a sprite. Lengths are in pixels of the texture.
struct SpriteDescription
{
    PPtr<Texture2D> texture;
    Rectf rect = Rectf(0, 0, 0, 0);
    Vector2f pivot = Vector2f(0.5F, 0.5F); ///< a fraction of the rectangle
    float pixelsToUnits = 100;
    uint32_t extrude = 0;
    bool hasTightMesh = false; ///< follows what the pixels show
    Vector4f border = Vector4f(0, 0, 0, 0);
    bool isPolygon = false;
    const PathList2D* outline = nullptr;       ///< of the mesh, around the rectangle's centre
    const PathList2D* physicsShapes = nullptr; ///< around the rectangle's centre
    bool generatesPhysicsShape = false;        ///< if there are no such shapes
    const dynamic_array<SecondarySpriteTexture>* secondaryTextures = nullptr;
    float detail = -1; ///< see SpriteRenderData::TightMeshOptions
};

/// A picture that is a part of a texture, or of a page of an atlas, with all that it takes to draw it and to collide
/// with it. The pivot is the origin of its own space, and a unit has as many pixels as the sprite says.
///
///     auto* sprite = CreateEngineObject<Sprite>();
///     sprite->Initialize({.texture = texture, .rect = Rectf(0, 0, 64, 64)});
///     if (sprite->RefreshRenderData(Sprite::kUploadBuffers)) // before anybody draws it
///         Draw(sprite->GetRenderData().GetDrawData());
///
/// Main thread only.
class Sprite : public NamedObject
{
    DECLARE_NATIVE_CLASS(Sprite, NamedObject, 213)
    DECLARE_OBJECT_TRANSFER()

public:
    Sprite(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;

    void Initialize(const SpriteDescription& description);
    /// Makes a sprite of one colour, unless there is a texture. Scripts give it a shape.
    void InitializeWithoutTexture(const Rectf& rect, const Vector2f& pivot, PPtr<Texture2D> texture,
                                  float pixelsToUnits);

    // --- What it shows. Pixels are those of the texture. ---

    const Rectf& GetRect() const { return m_Rect; }
    const Vector2f& GetPivot() const { return m_Pivot; } ///< a fraction of the rectangle
    Vector2f GetPivotInPixels() const { return Scale(m_Rect.GetSize(), m_Pivot); }
    const Vector2f& GetOffset() const { return m_Offset; } ///< in pixels, from the rectangle's centre to the pivot
    const Vector4f& GetBorder() const { return m_Border; } ///< in pixels: left, bottom, right, top
    float GetPixelsToUnits() const { return m_PixelsToUnits; }
    Vector2f GetSizeInUnits() const { return m_Rect.GetSize() / m_PixelsToUnits; }

    /// The box lies around the pivot, in units. The flip-independent one is large enough for all flips.
    AABB GetBounds(bool flipX = false, bool flipY = false, bool flipIndependent = false) const;
    /// The distance between the rectangle and what the mesh covers, in pixels: left, bottom, right, top.
    Vector4f GetPadding() const;
    // These are texture coordinates of two corners: of all that is covered, and of what lies inside the borders.
    // Scripts draw with them: see GetUVInset.
    Vector4f GetOuterUVs() const;
    Vector4f GetInnerUVs() const;

    // --- Its triangles ---

    const SpriteRenderData& GetRenderData() const { return m_RD; }
    SpriteRenderData& GetRenderDataForWriting() { return m_RD; }
    /// Call it before the triangles are drawn or read: it brings texture coordinates up to date, and what the device
    /// has, if asked for. Returns false when there is nothing to draw with.
    bool RefreshRenderData(bool uploadBuffers = false);
    static constexpr bool kUploadBuffers = true;
    bool IsRenderDataUpToDate() const { return m_RD.IsUpToDate(); }
    void SetRenderDataDirty() { m_RD.SetDirty(); }

    /// Positions are in pixels from the rectangle's corner on. Wrong ones are logged, and change nothing.
    bool OverrideGeometry(const Vector2f* vertices, size_t vertexCount, const uint16_t* indices, size_t indexCount);

    const dynamic_array<SpriteBone>& GetBones() const { return m_Bones; }
    void SetBones(const dynamic_array<SpriteBone>& bones) { m_Bones = bones; }

    // --- Its physics shape: closed paths in units, around the pivot ---

    const PathList2D& GetPhysicsShapes() const { return m_PhysicsShape; }
    // How shapes are made of pixels where nobody asks for something else
    static constexpr uint8_t kPhysicsAlphaTolerance = 200;
    static constexpr float kPhysicsDetail = 0.25F;

    /// Makes a shape of what the pixels show, whatever shape is stored. A negative extrusion means the sprite's own.
    void GeneratePhysicsShape(uint8_t alphaTolerance, bool holeDetection, PathList2D& shapes, int32_t extrude,
                              float detail) const;
    /// Returns 0, with an error in the log, when there is no such shape.
    uint32_t GetPhysicsShapePointCount(int32_t index) const;
    void SetPhysicsShapeCount(int32_t count);
    /// Points are in pixels from the rectangle's corner on.
    void SetPhysicsShape(const Vector2f* points, size_t count, int32_t index);

    // --- Its atlas ---

    using RenderDataKey = std::pair<GUID, int64_t>;
    const RenderDataKey& GetRenderDataKey() const { return m_RenderDataKey; } ///< in atlases
    const dynamic_array<core::string>& GetAtlasTags() const { return m_AtlasTags; }
    PPtr<SpriteAtlas> GetAtlas() const { return m_SpriteAtlas; }
    /// Has the sprite show its picture in the atlas. Listeners hear of it.
    void SetAtlas(PPtr<SpriteAtlas> atlas);

    /// The listener leaves the sprite that it listened to before.
    void AddListener(SpriteListener& listener) { m_Listeners.PushBack(listener.m_SpriteNode); }
    /// Listeners may do anything, also with this sprite.
    void NotifyListeners();

    /// Shares properties among those who show the sprite: equal ones get the same sheet, which nobody may change. Their
    /// hashes must be up to date.
    ShaderPropertySheet& ShareProperties(const ShaderPropertySheet& properties);

    /// How many sprites were destroyed since the start. If you keep triangles of many sprites, look for destroyed ones
    /// whenever this has grown.
    static uint32_t GetDestroyedCount();

    /// Nodes with the same ID are drawn with the same triangles. IDs begin at 1.
    uint32_t GetSpriteID() const { return m_SpriteID; }

private:
    ~Sprite() override;

    void SetPlace(const Rectf& rect, const Vector2f& pivot, float pixelsToUnits);
    void RefreshAtlasRenderData(bool searchesByTags);

    Rectf m_Rect = Rectf(0, 0, 0, 0);
    Vector2f m_Offset = Vector2f::kZero;
    Vector4f m_Border = Vector4f(0, 0, 0, 0);
    Vector2f m_Pivot = Vector2f::kZero;
    SpriteRenderData m_RD;
    float m_PixelsToUnits = 100;
    uint32_t m_Extrude = 0;
    bool m_IsPolygon = false; // the mesh was made of a given outline
    IntrusiveList<SpriteListener> m_Listeners;
    IntrusiveList<SpriteListener> m_UntoldListeners; // while the others are told of a change
    RenderDataKey m_RenderDataKey = {GUID(), 0};
    dynamic_array<core::string> m_AtlasTags{kMemSprites};
    PPtr<SpriteAtlas> m_SpriteAtlas;
    PathList2D m_PhysicsShape{kMemSprites};
    dynamic_array<SpriteBone> m_Bones{kMemSprites};
    uint32_t m_SpriteID = 0;
    SharedObjectRef<ShaderPropertySheet> m_SharedProperties; // the last ones
};
