#pragma once

#include "Runtime/Graphics/Renderers/BaseRenderer.h"
#include "Runtime/Transform/TransformChangeDispatch.h"

class Renderer;
class RendererScene;

/// What an update works with. Types that need more derive theirs from it.
struct RendererUpdateRecord
{
    AABB* sceneBounds;   ///< by scene handle; null when the renderer is not in the scene
    uint32_t frameCount; ///< see RendererUpdateManager::GetFrameCount
    uint64_t system;     ///< the type's bit among the changes of a transform
};

/// Keeps the matrices and bounds of renderers in step with their transforms. Each type of renderer says how, when its
/// class is initialised:
///
///     GetRendererUpdateManager().RegisterType(kRendererLine, {.update = &UpdateTransforms});
///
/// Whatever reads many renderers asks for UpdateAll first; single ones are asked one by one. Main thread only; the
/// updates run on job threads, at most one at a time for each renderer.
class RendererUpdateManager
{
public:
    struct TypeCallbacks
    {
        /// Gets the record as user data. Writes the renderers of the changed transforms, and their bounds in the scene.
        TransformChangeCallback update = nullptr;
        /// Before an update: null makes a plain record. `renderer` is null when there may be any number of them. The
        /// manager fills in what all records have.
        RendererUpdateRecord* (*createRecord)(Renderer* renderer) = nullptr;
        /// On the main thread, after `update` was scheduled. Waits for the fence, and frees the record.
        void (*apply)(RendererUpdateRecord* record, JobFence& fence) = nullptr;
        uint64_t interestMask = 0; ///< changes of other systems that count for the type as well
    };

    RendererUpdateManager() = default;
    RendererUpdateManager(const RendererUpdateManager&) = delete;
    ~RendererUpdateManager();

    void RegisterType(RendererType type, const TypeCallbacks& callbacks);
    /// Called before the renderers of each frame are updated.
    using PerFrameCallback = void (*)(RendererScene& scene, uint32_t frameCount);
    void SetPerFrameCallback(RendererType type, PerFrameCallback callback) { m_Types[type].perFrame = callback; }
    void InvokePerFrameCallbacks(RendererScene& scene);

    // When it enters or leaves the scene.
    void AddRenderer(Renderer& renderer);
    void RemoveRenderer(Renderer& renderer);

    /// The renderer's own data changed: it counts as moved.
    void DirtyRenderer(Renderer& renderer);

    /// Whether some renderer has to be updated.
    bool HasChanges() const;
    void UpdateAll(RendererScene& scene);
    void UpdateRenderer(Renderer& renderer, RendererScene& scene);
    void UpdateType(RendererType type, RendererScene& scene);

    /// The systems of all types of renderers, as bits.
    uint64_t GetAllRenderersMask() const { return m_AllRenderersMask; }

    /// By it a renderer knows whether the place that it remembers is that of the frame before.
    void AdvanceFrameCount() { ++m_FrameCount; }
    uint32_t GetFrameCount() const { return m_FrameCount; }

private:
    struct Type
    {
        TypeCallbacks callbacks; // without `update`: not registered
        PerFrameCallback perFrame = nullptr;
        TransformChangeSystemHandle system = -1;
        uint64_t systemMask = 0; // of all changes that count
    };

    RendererUpdateRecord* CreateRecord(const Type& type, Renderer* renderer, RendererScene& scene) const;

    Type m_Types[kRendererTypeCount];
    uint64_t m_AllRenderersMask = 0;
    uint32_t m_FrameCount = 0;
};

RendererUpdateManager& GetRendererUpdateManager();

/// What updates of most types do for each renderer: takes over the matrix, remembers the last one, and moves the bounds
/// along.
void UpdateRendererTransform(Renderer& renderer, const Matrix4x4f& localToWorld, uint8_t transformType,
                             const RendererUpdateRecord& record);
/// The same for those that know their bounds in the world.
void UpdateRendererPlace(Renderer& renderer, const Matrix4x4f& localToWorld, uint8_t transformType,
                         const AABB& worldBounds, const RendererUpdateRecord& record);
