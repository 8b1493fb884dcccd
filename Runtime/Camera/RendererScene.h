#pragma once

#include "Runtime/BaseClasses/DestructionBan.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Core/HashMap.h"

class OcclusionData;
class PortalStateBuffer;
class Renderer;
struct IndexSlice;

/// All renderers that take part in culling. Each has a node; its index is the renderer's scene handle, and changes when
/// another one leaves.
///
/// Static objects that the baked occlusion data know come first, each at the index that it has there; all others
/// follow. While scripts run in the middle of a cull the scene is locked, and renderers come and go later:
///
///     const RendererSceneLock lock(GetRendererScene());
///     ... call scripts: no node moves ...
///
/// Main thread only. Jobs may read nodes and bounds during a cull.
class RendererScene
{
public:
    RendererScene();
    RendererScene(const RendererScene&) = delete;
    ~RendererScene();

    // --- For renderers. See Renderer::UpdateSceneRegistration. ---

    static constexpr int32_t kNoHandle = -1;
    /// Gives kNoHandle while the scene is locked: the renderer is asked to add itself again afterwards.
    int32_t AddRenderer(Renderer& renderer);
    /// Returns the renderer of the node; null, with an error in the log, when there is no such node.
    BaseRenderer* RemoveRenderer(int32_t handle);
    void CancelPendingAdd(const Renderer& renderer);

    SceneNode& GetNode(int32_t handle) { return m_Nodes[handle]; }
    AABB* GetBoundsArray() { return m_Bounds.data(); } ///< by handle

    // --- For cameras ---

    /// The renderers that the baked occlusion data know; empty without such data.
    SceneNodeList GetStaticNodes() const { return {m_Bounds.data(), m_Nodes.data(), m_StaticNodeCount}; }
    SceneNodeList GetDynamicNodes() const
    {
        return {m_Bounds.data() + m_StaticNodeCount, m_Nodes.data() + m_StaticNodeCount,
                m_Nodes.size() - m_StaticNodeCount};
    }
    /// The draws without a renderer that are meant for all cameras, in this frame.
    IntermediateRenderers& GetIntermediateRenderers() { return m_IntermediateRenderers; }

    void Lock();
    void Unlock();
    bool IsLocked() const { return m_LockCount > 0; }
    /// Called before and after each camera. Does nothing while the scene is locked.
    void ApplyPendingChanges();

    /// Called after a cull, with the indices in both lists. Returns true when no camera saw some of them in the frame
    /// before: then call NotifyVisible.
    bool MarkVisible(const IndexSlice& staticNodes, const IndexSlice& dynamicNodes);
    void NotifyVisible();
    /// Called at the start of each frame that renders. First calls NotifyVisible for renderers that wait for it, then
    /// tells those that no camera saw in the last frame.
    void NotifyInvisible();

    /// Called at the end of the frame.
    void ClearIntermediateRenderers() { m_IntermediateRenderers.Resize(0); }

    // --- Baked occlusion data ---

    /// Returns null when there are none.
    OcclusionData* GetOcclusionData() const { return m_OcclusionData; }
    PortalStateBuffer* GetPortalStates() const { return m_PortalStates; }
    void SetOcclusionPortalOpen(uint32_t portal, bool isOpen);

    /// Call it when occlusion data were loaded, changed or destroyed. They are in use again after the next
    /// BindOcclusionDataIfDirty.
    void MarkOcclusionDirty();
    void BindOcclusionDataIfDirty(); ///< call it before a camera renders
    /// Puts the renderer of each static object to the object's own index, by the renderers' instance IDs. An object
    /// whose renderer is not there gets an empty node.
    void BindStaticObjects(const dynamic_array<int32_t>& rendererIDs);

private:
    enum Visibility : uint8_t
    {
        kSeen = 1,       // in this frame
        kSeenBefore = 2, // in the rendered frame before
        kReported = 4    // the renderer was told that it became visible
    };

    int32_t AddNode(BaseRenderer* renderer, uint32_t layer);
    void SwapNodes(int32_t a, int32_t b);
    void ClearOcclusionBinding();
    void BindPortals(const core::hash_map<uint32_t, int32_t>& objects);
    void RemoveNodeImmediate(int32_t handle);

    IntermediateRenderers m_IntermediateRenderers;
    dynamic_array<Renderer*> m_PendingAddRenderers; // null: cancelled
    dynamic_array<int32_t> m_PendingRemoveHandles;
    // All three have an entry for each node.
    dynamic_array<SceneNode> m_Nodes{kMemRenderer};
    dynamic_array<AABB> m_Bounds{kMemRenderer};
    dynamic_array<uint8_t> m_Visibility{kMemRenderer};
    size_t m_StaticNodeCount = 0;
    uint32_t m_LockCount = 0;
    bool m_OcclusionDirty = false;
    OcclusionData* m_OcclusionData = nullptr; // an asset's
    PortalStateBuffer* m_PortalStates = nullptr;
    dynamic_array<int32_t> m_Portals{kMemRenderer}; // instance IDs of portals that know their number in the data
};

RendererScene& GetRendererScene();

/// Create one on the stack while scripts run that may change renderers or ask for draws. Draws for the camera with that
/// instance ID are refused, too.
class RendererSceneLock
{
public:
    explicit RendererSceneLock(RendererScene& scene, int32_t cameraID = 0) : m_Scene(scene), m_CameraID(cameraID)
    {
        m_Scene.Lock();
        if (m_CameraID != 0)
            CameraDataMap::GetOrCreateIntermediateRenderers(m_CameraID).Lock();
    }
    RendererSceneLock(const RendererSceneLock&) = delete;
    ~RendererSceneLock()
    {
        m_Scene.Unlock();
        if (IntermediateRenderers* draws = CameraDataMap::FindIntermediateRenderers(m_CameraID))
            draws->Unlock(); // else the camera has gone meanwhile
    }

private:
    RendererScene& m_Scene;
    const int32_t m_CameraID;
};

/// Create one on the stack to call scripts during rendering: they may not destroy anything at once, either.
class RenderingCallbackScope
{
public:
    explicit RenderingCallbackScope(RendererScene& scene, int32_t cameraID = 0) : m_Lock(scene, cameraID) {}

private:
    const RendererSceneLock m_Lock;
    const DestructionBan m_Ban;
};
