#pragma once

#include "Runtime/Graphics/Renderers/RendererTypeRecord.h"

/// The data of an update. Types that need more derive theirs from it.
struct RendererUpdateRecord
{
    AABB* sceneBounds;   ///< by scene handle; null when the renderer is not in the scene
    uint32_t frameCount; ///< see RendererUpdateManager::GetFrameCount
    uint64_t system;     ///< the type's bit among the changes of a transform
};

/// Keeps the matrices and bounds of renderers in step with their transforms. Each type of renderer says how: see
/// RendererTypeRecord::update.
///
/// Whatever reads many renderers asks for UpdateAll first; single ones are asked one by one. Main thread only; the
/// updates run on job threads, at most one at a time for each renderer.
class RendererUpdateManager
{
public:
    RendererUpdateManager() = default;
    RendererUpdateManager(const RendererUpdateManager&) = delete;
    ~RendererUpdateManager();

    /// Called by RegisterRendererType.
    void WatchTransforms(RendererType type);
    /// Called before the renderers of each frame are updated.
    void BeginFrame(RendererScene& scene);

    // These are called when a renderer enters or leaves the scene.
    void AddRenderer(Renderer& renderer);
    void RemoveRenderer(Renderer& renderer);

    /// Called when the renderer's own data have changed: it counts as moved.
    void DirtyRenderer(Renderer& renderer);

    /// Call it when a mesh or sprite that the renderer shows is gone. If a script has only unloaded it, the next frame
    /// loads it again.
    void AssetWasLost(const Renderer& renderer);

    /// Whether some renderer has to be updated.
    bool HasChanges() const;
    void UpdateAll(RendererScene& scene);
    void UpdateRenderer(Renderer& renderer, RendererScene& scene);
    void UpdateType(RendererType type, RendererScene& scene);

    /// The systems of all types of renderers, as bits.
    uint64_t GetAllRenderersMask() const { return m_AllRenderersMask; }

    /// By this count, a renderer knows whether the place that it remembers is that of the frame before.
    void AdvanceFrameCount() { m_FrameCount = (m_FrameCount + 1) & 0x7FFFFFFF; } // renderers need the last bit
    uint32_t GetFrameCount() const { return m_FrameCount; }

private:
    struct Type
    {
        bool IsWatching() const { return system >= 0; }

        TransformChangeSystemHandle system = -1;
        uint64_t systemMask = 0; // of all changes that count
    };

    void FindLostAssets();
    RendererUpdateRecord* CreateRecord(RendererType type, Renderer* renderer, RendererScene& scene) const;

    Type m_Types[kRendererTypeCount];
    dynamic_array<int32_t> m_WithoutAssets{kMemRenderer}; // their instance IDs
    uint64_t m_AllRenderersMask = 0;
    uint32_t m_FrameCount = 0;
};

RendererUpdateManager& GetRendererUpdateManager();

/// Whether the renderer, before its update, was updated in this frame already.
bool IsUpdatedInFrame(const RendererData& data, const RendererUpdateRecord& record);

/// Does what the updates of most types need for each renderer: takes over the matrix, remembers the last one, and moves
/// the bounds along.
void UpdateRendererTransform(Renderer& renderer, const Matrix4x4f& localToWorld, uint8_t transformType,
                             const RendererUpdateRecord& record);
/// Does the same for renderers that know their bounds in the world.
void UpdateRendererPlace(Renderer& renderer, const Matrix4x4f& localToWorld, uint8_t transformType,
                         const AABB& worldBounds, const RendererUpdateRecord& record);
