#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashSet.h"
#include "Runtime/Threads/SimpleLock.h"

#include <atomic>
#include <cstdint>

/// The kinds of objects that drawing code keeps data of.
enum RenderResourceKind
{
    kRenderResourceMesh,
    kRenderResourceMaterial,
    kRenderResourceKindCount
};

/// Instance IDs by kind. An ID that was released and made again is in both sets.
struct RenderResourceChanges
{
    core::hash_set<int32_t> released[kRenderResourceKindCount];
    core::hash_set<int32_t> changed[kRenderResourceKindCount];
};

/// Tells those who keep data of meshes and materials what has changed since they asked last.
///
///     const uint32_t id = registry.Register();
///     ...
///     registry.TakeChanges(id, changes);      // once a frame
///
/// Any thread may call it. While nobody is registered, a report costs next to nothing.
class BatchRendererGroupChangeRegistry
{
public:
    BatchRendererGroupChangeRegistry() = default;
    BatchRendererGroupChangeRegistry(const BatchRendererGroupChangeRegistry&) = delete;
    ~BatchRendererGroupChangeRegistry();

    uint32_t Register(); ///< numbers of those who left are used again
    void Unregister(uint32_t id);
    /// Replaces the contents of `changes`.
    void TakeChanges(uint32_t id, RenderResourceChanges& changes);

    void NotifyChanged(RenderResourceKind kind, int32_t instanceID);
    void NotifyReleased(RenderResourceKind kind, int32_t instanceID);

private:
    SimpleLock m_Lock;                             // guards what follows
    dynamic_array<RenderResourceChanges*> m_Lists; // by number; null: free
    std::atomic<uint32_t> m_RegisteredCount{0};
};

BatchRendererGroupChangeRegistry& GetBatchRendererGroupChangeRegistry();
