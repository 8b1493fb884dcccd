/*
 * Keeps a node for each registered renderer in three parallel arrays, so that culling runs over
 * plain arrays and a scene handle is an index. Adding and removing happen at once, or are queued
 * while the scene is locked until ApplyPendingChanges works them off. After a cull, OnSceneCulled
 * marks what was seen and has newly seen renderers told; NotifyInvisible reports those no longer
 * seen and ages the marks. Binding baked occlusion data sorts static objects to the front, each at
 * its baked index.
 */
#include "Runtime/Camera/RendererScene.h"

#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/Culling/OcclusionCullingInterface.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/StaticObject.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Lighting/Occlusion/OcclusionCullingData.h"
#include "Runtime/Lighting/Occlusion/OcclusionCullingSettings.h"
#include "Runtime/Lighting/Occlusion/OcclusionPortal.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Threads/CurrentThread.h"

#include <algorithm>
#include <utility>

// It ends before the memory of what it owns.
static StaticObject<RendererScene> s_Scene(kMemRenderer, 2);

RendererScene& GetRendererScene()
{
    return *s_Scene;
}

// Waits for the readers and calls scripts only when MarkVisible found something new, so most of
// the cost falls on such culls.
static void OnSceneCulled(void* userData, CullResults& cull)
{
    auto& scene = *static_cast<RendererScene*>(userData);
    const dynamic_array<IndexList>& lists = cull.visibleLists.lists;
    if (!scene.MarkVisible(lists[kStaticNodes], lists[kDynamicNodes]))
        return;
    cull.SyncSceneReaders(); // scripts change what they read
    scene.NotifyVisible();
}

RendererScene::RendererScene()
{
    GlobalCallbacks::Get().sceneCullingFinished.Register(&OnSceneCulled, this);
}

RendererScene::~RendererScene()
{
    GlobalCallbacks::Get().sceneCullingFinished.Unregister(&OnSceneCulled, this);
    m_Nodes.clear(); // the renderers are gone already
    ClearOcclusionBinding();
}

void RendererScene::Lock()
{
    // Counted, so that locks can nest. Unlock applies nothing itself; queued changes wait for
    // ApplyPendingChanges.
    ++m_LockCount;
    m_IntermediateRenderers.Lock();
}

void RendererScene::Unlock()
{
    --m_LockCount;
    m_IntermediateRenderers.Unlock();
}

// --- Coming and going ---

int32_t RendererScene::AddNode(BaseRenderer* renderer, uint32_t layer)
{
    m_Nodes.emplace_back(renderer, layer);
    m_Bounds.push_back(AABB::kZero);
    m_Visibility.push_back(0);
    return int32_t(m_Nodes.size()) - 1;
}

int32_t RendererScene::AddRenderer(Renderer& renderer)
{
    AssertMainThread();
    if (IsLocked())
    {
        if (!contains(m_PendingAddRenderers, &renderer))
            m_PendingAddRenderers.push_back(&renderer);
        return kNoHandle;
    }
    CancelPendingAdd(renderer); // it is added at once
    // A renderer that left during a lock may still own a node that waits for removal. It has to go
    // first, or the renderer would have two. With its queued entry cancelled above,
    // ApplyPendingChanges doesn't add it as well.
    const BaseRenderer* added = &renderer;
    if (std::any_of(m_PendingRemoveHandles.begin(), m_PendingRemoveHandles.end(),
                    [&](int32_t handle) { return m_Nodes[handle].renderer == added; }))
        ApplyPendingChanges();
    return AddNode(&renderer, renderer.GetLayer());
}

BaseRenderer* RendererScene::RemoveRenderer(int32_t handle)
{
    AssertMainThread();
    if (handle < 0 || size_t(handle) >= m_Nodes.size())
    {
        LogError("Invalid SceneHandle");
        return nullptr;
    }
    SceneNode& node = m_Nodes[handle];
    BaseRenderer* renderer = node.renderer;
    // Removing a node can move the last one, which would make queued handles point to the wrong
    // node. So once some are queued, this one joins them and ApplyPendingChanges picks the order.
    if (!IsLocked() && m_PendingRemoveHandles.empty())
    {
        RemoveNodeImmediate(handle);
        return renderer;
    }
    // A handle queued twice would also remove the node that had filled the gap.
    if (!node.isRemovalPending)
        m_PendingRemoveHandles.push_back(handle);
    node.isRemovalPending = 1;
    ApplyPendingChanges();
    return renderer;
}

void RendererScene::RemoveNodeImmediate(int32_t handle)
{
    if (size_t(handle) < m_StaticNodeCount)
    {
        m_Nodes[handle].renderer = nullptr; // the index stays that of the static object
        m_Nodes[handle].isRemovalPending = 0;
        m_Visibility[handle] = 0;
        return;
    }
    // The last node fills the gap. With 10 nodes, removing 4 moves node 9 there and tells its
    // renderer the new handle; removing 9 moves nothing.
    if (size_t(handle) != m_Nodes.size() - 1)
    {
        m_Nodes[handle] = m_Nodes.back();
        m_Bounds[handle] = m_Bounds.back();
        m_Visibility[handle] = m_Visibility.back();
        if (BaseRenderer* moved = m_Nodes[handle].renderer)
            static_cast<Renderer*>(moved)->SetSceneHandle(handle);
    }
    m_Nodes.pop_back();
    m_Bounds.pop_back();
    m_Visibility.pop_back();
}

void RendererScene::ApplyPendingChanges()
{
    if (IsLocked())
        return;
    // From the back: what fills a gap is then never itself about to go.
    std::sort(m_PendingRemoveHandles.begin(), m_PendingRemoveHandles.end());
    // With 10 nodes and 4 and 9 queued, 9 is dropped first and node 8 then fills 4. In the other
    // order node 9 would move to 4, and handle 9 would be past the end.
    for (size_t i = m_PendingRemoveHandles.size(); i-- > 0;)
        RemoveNodeImmediate(m_PendingRemoveHandles[i]);
    m_PendingRemoveHandles.clear_dealloc();

    // Taken out of the member first, because a renderer that registers again comes back through
    // AddRenderer, which searches that list.
    const dynamic_array<Renderer*> added = std::move(m_PendingAddRenderers);
    for (Renderer* renderer : added)
        if (renderer)
            renderer->UpdateSceneRegistration(false);
}

void RendererScene::CancelPendingAdd(const Renderer& renderer)
{
    Renderer** entry = std::find(m_PendingAddRenderers.begin(), m_PendingAddRenderers.end(), &renderer);
    if (entry != m_PendingAddRenderers.end())
        *entry = nullptr;
}

// --- Being seen ---

bool RendererScene::MarkVisible(const IndexSlice& staticNodes, const IndexSlice& dynamicNodes)
{
    bool isAnyNew = false;
    const auto mark = [&](const IndexSlice& nodes, uint8_t* visibility)
    {
        for (uint32_t i = 0; i < nodes.size; ++i)
        {
            // Only a value of exactly kSeen is news: 0 becomes 1 and counts, while 2 becomes 3 and
            // 5 stays 5, and neither counts.
            uint8_t& seen = visibility[nodes.indices[i]];
            seen |= kSeen;
            isAnyNew |= seen == kSeen;
        }
    };
    mark(staticNodes, m_Visibility.data());
    // Dynamic indices start after the static nodes: with 100 of those, index 3 means node 103.
    mark(dynamicNodes, m_Visibility.data() + m_StaticNodeCount);
    return isAnyNew;
}

void RendererScene::NotifyVisible()
{
    // Locks the scene, so that no node moves under the loop while scripts run.
    const RenderingCallbackScope scope(*this);
    for (size_t i = 0; i < m_Nodes.size(); ++i)
    {
        if (m_Visibility[i] != kSeen)
            continue;
        m_Visibility[i] |= kReported;                            // first: scripts may have another camera render
        if (m_Nodes[i].renderer && !m_Nodes[i].isRemovalPending) // one may have switched off another
            static_cast<Renderer*>(m_Nodes[i].renderer)->BecameVisible();
    }
}

void RendererScene::NotifyInvisible()
{
    NotifyVisible(); // reports those of which only a shadow was seen
    {
        const RenderingCallbackScope scope(*this);
        // Exactly kSeenBefore means that no camera has seen it since the marks were last aged.
        for (size_t i = 0; i < m_Nodes.size(); ++i)
            if (m_Visibility[i] == kSeenBefore && m_Nodes[i].renderer && !m_Nodes[i].isRemovalPending)
                static_cast<Renderer*>(m_Nodes[i].renderer)->BecameInvisible();
        // Ages the marks and forgets the report: 3 and 5 become 2, while 2 and 0 become 0.
        for (uint8_t& visibility : m_Visibility)
            visibility = visibility & kSeen ? kSeenBefore : 0;
    }
    // Has to follow the block, as nothing is applied while its scope holds the lock.
    ApplyPendingChanges();
}

// --- Baked occlusion data ---

/// Returns 0 when no loaded scene has it.
static int32_t FindBakedObject(const core::hash_map<uint32_t, int32_t>& objects, uint32_t userID)
{
    const auto found = objects.find(userID);
    return found != objects.end() ? found->second : 0;
}

void RendererScene::ClearOcclusionBinding()
{
    // Zeroed before the loop below, since RemoveNodeImmediate only empties a static node in place
    // and would not shrink the arrays.
    m_StaticNodeCount = 0;
    m_OcclusionData = nullptr;
    if (PortalStateBuffer* const states = std::exchange(m_PortalStates, nullptr))
        GetOcclusionCullingInterface()->DestroyPortalStates(states);
    for (const int32_t portalID : m_Portals)
        if (auto* const portal = dynamic_object_cast<OcclusionPortal>(Object::FindLoaded(portalID)))
            portal->SetPortalIndex(-1);
    m_Portals.clear();
    for (SceneNode& node : m_Nodes)
        node.occlusionIndex = SceneNode::kNoOcclusionIndex;
    // Drops the empty nodes that held the places of absent renderers. While the scene is locked
    // they are only queued; the size stays the same and the loop moves on.
    for (size_t i = 0; i < m_Nodes.size();)
    {
        const size_t count = m_Nodes.size();
        if (!m_Nodes[i].renderer && !m_Nodes[i].isRemovalPending)
            RemoveRenderer(int32_t(i));
        if (m_Nodes.size() == count)
            ++i; // else another node has taken the place
    }
}

void RendererScene::MarkOcclusionDirty()
{
    ClearOcclusionBinding();
    m_OcclusionDirty = true;
}

void RendererScene::BindOcclusionDataIfDirty()
{
    // The lock is tested first, so the flag survives a locked call. Otherwise it is cleared even
    // when no data are found, and another attempt needs MarkOcclusionDirty.
    if (IsLocked() || !std::exchange(m_OcclusionDirty, false))
        return;
    OcclusionCullingInterface* const occlusion = GetOcclusionCullingInterface();
    const OcclusionCullingSettings* const settings = GetOcclusionCullingSettings();
    const OcclusionCullingData* const data = settings ? settings->GetData() : nullptr;
    if (!occlusion || !data || !data->GetBakedData())
        return;
    const core::hash_map<uint32_t, int32_t> objects = FindBakedObjects(*data);
    // The position in this list is the baked index. An object that isn't found still adds its 0,
    // or those after it would shift.
    dynamic_array<int32_t> staticObjects(kMemTempAlloc);
    for (uint32_t i = 0; i < occlusion->GetStaticObjectCount(*data->GetBakedData()); ++i)
        staticObjects.push_back(FindBakedObject(objects, occlusion->GetStaticObjectUserID(*data->GetBakedData(), i)));
    // Has to come before the data and portal states are stored, because it calls
    // ClearOcclusionBinding, which would discard them.
    BindStaticObjects(staticObjects);
    m_OcclusionData = data->GetBakedData();
    m_PortalStates = occlusion->CreatePortalStates(*m_OcclusionData);
    if (m_PortalStates)
        BindPortals(objects);
}

void RendererScene::BindPortals(const core::hash_map<uint32_t, int32_t>& objects)
{
    OcclusionCullingInterface& occlusion = *GetOcclusionCullingInterface();
    for (uint32_t i = 0; i < occlusion.GetPortalCount(*m_OcclusionData); ++i)
    {
        const int32_t portalID = FindBakedObject(objects, occlusion.GetPortalUserID(*m_OcclusionData, i));
        auto* const portal = dynamic_object_cast<OcclusionPortal>(Object::FindLoaded(portalID));
        if (!portal)
            continue;
        portal->SetPortalIndex(int32_t(i));
        m_Portals.push_back(portalID);
        SetOcclusionPortalOpen(i, portal->GetEffectiveOpen());
    }
}

void RendererScene::SetOcclusionPortalOpen(uint32_t portal, bool isOpen)
{
    if (m_PortalStates)
        GetOcclusionCullingInterface()->SetPortalState(*m_OcclusionData, *m_PortalStates, portal, isOpen);
}

void RendererScene::SwapNodes(int32_t a, int32_t b)
{
    std::swap(m_Nodes[a], m_Nodes[b]);
    std::swap(m_Bounds[a], m_Bounds[b]);
    std::swap(m_Visibility[a], m_Visibility[b]);
    for (const int32_t handle : {a, b})
        if (BaseRenderer* renderer = m_Nodes[handle].renderer)
            static_cast<Renderer*>(renderer)->SetSceneHandle(handle);
}

void RendererScene::BindStaticObjects(const dynamic_array<int32_t>& rendererIDs)
{
    // Queued removals name nodes by index, so they must be done before nodes are reordered. The
    // scene must not be locked here, or they would stay queued.
    ApplyPendingChanges();
    ClearOcclusionBinding();
    for (int32_t object = 0; object < int32_t(rendererIDs.size()); ++object)
    {
        const auto* renderer = dynamic_object_cast<Renderer>(Object::FindLoaded(rendererIDs[object]));
        int32_t handle = renderer ? renderer->GetSceneHandle() : kNoHandle;
        // Damaged data may name one twice.
        if (handle == kNoHandle || m_Nodes[handle].occlusionIndex != SceneNode::kNoOcclusionIndex)
            handle = AddNode(nullptr, 0);
        m_Nodes[handle].occlusionIndex = object;
    }
    // Each swap brings a node to its final index, so the loop ends. Baked indices 2, 0, 1 become
    // 1, 0, 2 and then 0, 1, 2; nodes without one end up behind them.
    for (int32_t i = 0; i < int32_t(m_Nodes.size()); ++i)
        while (m_Nodes[i].occlusionIndex != SceneNode::kNoOcclusionIndex && m_Nodes[i].occlusionIndex != i)
            SwapNodes(i, m_Nodes[i].occlusionIndex);
    m_StaticNodeCount = rendererIDs.size();
}
