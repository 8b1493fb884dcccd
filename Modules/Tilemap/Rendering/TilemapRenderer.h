#pragma once

#include "Modules/Tilemap/Rendering/TilemapChunk.h"
#include "Modules/Tilemap/TilemapMessages.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Math/Plane.h"
#include "Runtime/Sprites/SpriteMaskInteraction.h"

class SpriteAtlas;
struct CullingViewInfo;
struct RenderNodeQueuePrepareContext;
struct TilemapDraw;

/// How a map is drawn. Data and scripts know these by number. All other numbers mean the same as the second.
enum TilemapRendererMode : int32_t
{
    kTilemapDrawsChunks = 0, ///< quick, but the map is sorted among other renderers as a whole
    kTilemapDrawsTiles = 1   ///< each tile is sorted by itself, as sprites are
};

struct TilemapRendererSettings
{
    int3_storage chunkSize = {32, 32, 32};         ///< in cells. All layers of a cell lie in the same chunk.
    Vector3f chunkCullingBounds = Vector3f::kZero; ///< by which tiles may be larger than their cells
    uint32_t maxChunkCount = 16;                   ///< that are kept though nobody sees them
    uint32_t maxFrameAge = 16;                     ///< frames for which more than these are kept
    TilemapSortOrder sortOrder = kTilesFromBottomLeft;
    TilemapRendererMode mode = kTilemapDrawsChunks;
    int32_t detectChunkCullingBounds = 0; ///< 0: found by the sprites of the tiles
    SpriteMaskInteraction maskInteraction = kSpriteIgnoresMasks;
};

/// Draws the Tilemap beside it.
///
/// The map's tiles become triangles in chunks: when a camera first sees them, and again after changes.
///
/// Main thread only, but for what jobs read: see BaseRenderer.
class TilemapRenderer final : public Renderer
{
    DECLARE_NATIVE_CLASS(TilemapRenderer, Renderer, 483693784)
    DECLARE_OBJECT_TRANSFER()

public:
    using Settings = TilemapRendererSettings;

    TilemapRenderer(MemLabelId label, ObjectCreationMode mode);
    static void InitializeClass();

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void ResetFromComponents() override;
    void ResetLocalBounds() override;
    int32_t AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args) override;

    const TilemapRendererSettings& GetSettings() const { return m_Settings; }
    /// Chunks get whole cells, and an even number of them if the cells are hexagons.
    void SetSettings(const TilemapRendererSettings& settings);

    /// Called when the map's sprites may have got other textures.
    void OnSpriteAtlasRegistered(SpriteAtlas* atlas);

    /// Returns how many chunks are built, seen or not.
    size_t GetBuiltChunkCount() const;

protected:
    void RegisterProbeAnchor() override;
    void UnregisterProbeAnchor() override;

private:
    const Tilemap* GetTilemap() const;
    TilemapChunkLayout GetLayout(const Tilemap& tilemap) const;
    void TilemapChanged(int32_t changes);
    void TileChanged(const TileChangeRecord& record);
    void LimitSettings();
    void UpdateLocalBounds();
    void UpdateMaskProperty();
    void DetectChunkCullingBounds(const Tilemap& tilemap);

    // Chunks
    static void OnVisible(BaseRenderer* const* renderers, size_t count, const CullingViewInfo& view);
    void PrepareChunks(const Tilemap& tilemap, const Matrix4x4f& worldToClip);
    void ForgetDestroyedSprites(const Tilemap& tilemap);
    void FindChunks(const Tilemap& tilemap);
    void BuildChunks(const Tilemap& tilemap);
    void DropOldChunks();
    template <class Function>
    void ForEachSeenChunk(Function function) const;

    // Nodes
    template <bool kOnJob>
    static void BuildNodes(RenderNodeQueuePrepareContext& context);
    static uint32_t CountNodes(const BaseRenderer& renderer);
    TilemapDraw* MakeDraw(RenderNodeMemory& memory) const;
    void BuildTileNodes(RenderNodeQueuePrepareContext& context, uint32_t lodFade, uint8_t lodMask);

    struct View
    {
        bool Shows(const AABB& box) const { return IntersectAABBPlaneBounds(box, planes, 6); }
        Plane planes[6];
    };

    TilemapRendererSettings m_Settings;
    CellMap<TilemapChunk> m_Chunks{kMemTilemap}; // all chunks that have tiles
    TilemapChunkLayout m_Layout = {};            // the layout by which chunks were found
    bool m_AreChunksDirty = true;                // all chunks have to be rebuilt
    bool m_AreBoundsDirty = true;                // larger tiles than cells have to be measured again
    uint32_t m_DestroyedCount = 0;            // sprites and textures destroyed when the map was last searched for them
    uint32_t m_SpriteSum = 0;                 // made of the sprites that could be drawn when chunks were built last
    dynamic_array<View> m_Views{kMemTilemap}; // cameras that have shown the map in this frame
    int32_t m_FrameOfViews = -1;
};
