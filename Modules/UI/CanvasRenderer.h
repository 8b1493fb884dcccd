#pragma once

#include "Modules/UI/CanvasBatchData.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/Component.h"

class Canvas;
class Material;
class Mesh;
class Texture;
struct TransformAccess;

/// The part of a user interface that is seen: a mesh, which scripts make, on the nearest canvas above.
///
///     renderer.SetMaterialCount(1);
///     renderer.SetMaterial(Canvas::GetDefaultMaterial(), 0);
///     renderer.SetTexture(picture);
///     renderer.SetMesh(quad);
///
/// Nothing of this happens at once: the canvas asks for the changes before it is drawn next. A pop instruction draws
/// the mesh once more behind all that lies below the game object, for masks that end there.
///
/// Main thread only.
class CanvasRenderer : public Component
{
    DECLARE_NATIVE_CLASS(CanvasRenderer, Component, 222)
    DECLARE_OBJECT_TRANSFER()

public:
    using Component::Component;

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void WillDestroyComponent() override;
    void Deactivate(DeactivateOperation operation) override;

    // --- What is drawn ---

    /// Sets the mesh that is drawn, or none for null. It must be readable, and is drawn as it is now.
    void SetMesh(Mesh* mesh);
    /// A mesh of the renderer's own that shows the same, until the next SetMesh. Null without a mesh.
    Mesh* GetMesh();
    const ColorRGBAf& GetColor() const { return m_Color; }
    void SetColor(const ColorRGBAf& color);
    void SetTexture(Texture* texture); ///< instead of the material's. Null: none.
    void SetAlphaTexture(Texture* texture);
    /// Forgets materials and textures.
    void Clear();

    enum List
    {
        kMaterials,
        kPopMaterials,
        kListCount
    };
    int32_t GetMaterialCount(List list = kMaterials) const { return int32_t(m_Materials[list].size()); }
    void SetMaterialCount(int32_t count, List list = kMaterials);
    PPtr<Material> GetMaterial(int32_t index, List list = kMaterials) const; ///< none for an index out of range
    void SetMaterial(PPtr<Material> material, int32_t index, List list = kMaterials);

    bool GetHasPopInstruction() const { return m_HasPopInstruction; }
    void SetHasPopInstruction(bool hasPopInstruction);

    // --- What hides it ---

    bool GetCull() const { return m_Cull; }
    void SetCull(bool isCulled);
    bool GetCullTransparentMesh() const { return m_CullTransparentMesh; } ///< when all its vertices are transparent
    void SetCullTransparentMesh(bool culls);
    bool GetHasRectClipping() const { return m_HasRectClipping; }
    void EnableRectClipping(const Rectf& rect); ///< in the root canvas
    void DisableRectClipping();
    const Vector2f& GetClippingSoftness() const { return m_ClippingSoftness; }
    void SetClippingSoftness(const Vector2f& softness);
    /// The alpha that the canvas groups above leave to the renderer.
    float GetInheritedAlpha() const;

    // --- Its place ---

    Canvas* GetCanvas() const { return m_Canvas; } ///< may be null
    // Both are -1 while the renderer is in no canvas.
    int32_t GetAbsoluteDepth() const { return m_Push.absoluteDepth; } ///< among all of the sorting root
    int32_t GetRelativeDepth() const { return m_Push.relativeDepth; } ///< in its canvas
    bool HasMoved();                                                  ///< since the canvas was drawn last

    // --- For its canvas ---

    /// The changes that its instructions must still hear of.
    enum Dirty : uint16_t
    {
        kDirtyCanvasBox = 0x1,
        kDirtyTransform = 0x2,
        kDirtyLocalBox = 0x4,
        kDirtyMaterials = 0x8,
        kDirtyClipping = 0x10,
        kDirtyGeometry = 0x20,
        kDirtyColor = 0x40,
        kDirtyInheritedAlpha = 0x80,
        kDirtyInstruction = 0x100,
        kDirtyCulling = 0x200,
        kDirtyWhileInactive = 0x400, ///< tell it also while the game object is not active
        kDirtyBatches = 0x800,
        kDirtyPlace = kDirtyCanvasBox | kDirtyTransform | kDirtyBatches
    };

    /// Adds the renderer's place to the handles that the canvas collects for a rebuild. With `isPop`, it is the place
    /// behind everything below the renderer.
    void AddHandle(Canvas& canvas, bool isPop, dynamic_array<CanvasRendererHandle*>& handles);
    /// Writes what has changed into its instructions.
    void SyncDirtyState();
    Matrix4x4f GetToCanvas() const; ///< to the root canvas, wherever that is

    // These concern all renderers that were moved, or changed their order, since the last call.
    static void ProcessTransformChanges();
    static void ProcessSiblingOrderChanges();

    static void InitializeClass();
    static void CleanupClass();

private:
    friend class Canvas;

    ~CanvasRenderer() override = default;

    void MarkDirty(uint32_t changes);
    void MarkInstructionsForRebuild();
    bool ShowInstructions();
    Canvas* FindCanvas() const;
    void ChangeCanvas(Canvas* canvas);
    bool UpdateOwningCanvas();
    void OnCanvasGroupChanged() { MarkDirty(kDirtyInheritedAlpha | kDirtyBatches); }
    void OnCanvasHierarchyChanged();
    static void OnParentHierarchyChanged(const TransformAccess* transforms, uint32_t count);
    void SetTransformInterests(bool isInterested);
    void ForgetCachedMesh();

    void UpdateGeometryTotals();
    void SyncInstruction(CanvasRenderInstruction& instruction, const dynamic_array<int32_t>& materials);
    void SyncCanvasBox(CanvasRenderInstruction& instruction) const;
    void SyncMaterials(CanvasRenderInstruction& instruction, const dynamic_array<int32_t>& materials);
    void TakeTexture(const Texture* texture);
    void TakeAlphaTexture(const Texture* texture);
    void RestoreTextures();

    ColorRGBAf m_Color = ColorRGBAf(1, 1, 1, 1);
    SharedObjectRef<const SharedMeshData> m_MeshData;
    MinMaxAABB m_LocalBounds;
    dynamic_array<int32_t> m_Materials[kListCount]; // instance IDs
    TextureID m_MainTexture = kNoTextureID;
    TextureID m_AlphaTexture = kNoTextureID;
    int32_t m_MainTextureAsset = 0; // instance IDs
    int32_t m_AlphaTextureAsset = 0;
    bool m_TextureSampleAdd = false; // the texture has nothing but alpha
    bool m_Cull = false;
    bool m_CullTransparentMesh = true;
    bool m_HasRectClipping = false;
    bool m_HasPopInstruction = false;
    bool m_IsWatchingTransform = false;
    bool m_MustRetell = false; // as CanvasBatchData::kRetell, for this one alone
    uint16_t m_DirtyFlags = 0;
    int32_t m_DirtyIndex = -1; // among the canvas's changed renderers
    Rectf m_ClipRect = Rectf(0, 0, 0, 0);
    Vector2f m_ClippingSoftness = Vector2f(0, 0);

    Canvas* m_Canvas = nullptr;
    // The renderer's share in the totals of the canvas
    uint32_t m_VertexContribution = 0;
    uint32_t m_IndexContribution = 0;
    CanvasRendererHandle m_Push;
    CanvasRendererHandle m_Pop;
    int32_t m_CachedMesh = 0; // instance ID
};
