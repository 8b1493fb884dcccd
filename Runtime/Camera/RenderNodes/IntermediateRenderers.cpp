#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderNodes/KeptDraws.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Graphics/IntermediateRenderer.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Screens/DisplayList.h"

#include <algorithm>
#include <utility>

bool IntermediateRenderers::Add(IntermediateRenderer* renderer)
{
    if (m_LockCount > 0)
    {
        delete renderer;
        LogError("Unable to add Renderer to the Scene after Culling.\n"
                 "Possible cause: A Camera callback, such as OnPreRender, called Graphics.DrawMesh.\n"
                 "Solution: If this is the cause, move the callback to earlier in the frame, to in OnPreCull, for "
                 "example.");
        return false;
    }
    SceneNode& node = m_Nodes.emplace_back(renderer, renderer->GetLayer());
    node.shadowCastingMode = renderer->GetRendererData().flags.shadowCastingMode;
    m_Bounds.push_back(renderer->GetRendererData().worldBounds);
    return true;
}

void IntermediateRenderers::Resize(size_t count)
{
    if (count >= m_Nodes.size())
        return;
    for (size_t i = count; i < m_Nodes.size(); ++i)
        delete m_Nodes[i].renderer;
    m_Nodes.resize_uninitialized(count);
    m_Bounds.resize_uninitialized(count);
}

namespace
{
struct CameraLists
{
    ~CameraLists()
    {
        for (auto& [cameraID, list] : map)
            DeleteWithLabel(list, kMemRenderer);
    }

    core::hash_map<int32_t, IntermediateRenderers*> map{kMemRenderer}; // pointers, since culls hold them
    core::hash_map<int32_t, size_t> keptCounts{kMemRenderer};          // of KeptDraws
    core::hash_map<int32_t, int64_t> turns{kMemRenderer};              // the frame in which each camera had the last
};
LazyStaticObject<CameraLists> s_CameraLists(kMemRenderer, "Rendering", "CameraDataMap");
} // namespace

IntermediateRenderers* CameraDataMap::FindIntermediateRenderers(int32_t cameraID)
{
    const auto found = s_CameraLists->map.find(cameraID);
    return found == s_CameraLists->map.end() ? nullptr : found->second;
}

IntermediateRenderers& CameraDataMap::GetOrCreateIntermediateRenderers(int32_t cameraID)
{
    IntermediateRenderers*& list = s_CameraLists->map[cameraID];
    if (!list)
        list = NewWithLabel<IntermediateRenderers>(kMemRenderer);
    return *list;
}

void CameraDataMap::ResizeIntermediateRenderers(int32_t cameraID, size_t count)
{
    if (IntermediateRenderers* list = FindIntermediateRenderers(cameraID))
    {
        const auto kept = s_CameraLists->keptCounts.find(cameraID);
        list->Resize(kept == s_CameraLists->keptCounts.end() ? count : std::max(count, kept->second));
    }
}

void CameraDataMap::ClearAllIntermediateRenderers()
{
    for (auto& [cameraID, list] : s_CameraLists->map)
        list->Resize(0);
}

void CameraDataMap::EraseCamera(int32_t cameraID)
{
    s_CameraLists->turns.erase(cameraID);
    if (IntermediateRenderers* list = FindIntermediateRenderers(cameraID))
    {
        s_CameraLists->map.erase(cameraID);
        DeleteWithLabel(list, kMemRenderer);
    }
}

KeptDraws::KeptDraws(int32_t cameraID) : m_CameraID(cameraID)
{
    const size_t count = CameraDataMap::GetOrCreateIntermediateRenderers(cameraID).GetCount();
    m_PreviousCount = std::exchange(s_CameraLists->keptCounts[cameraID], count);
}

KeptDraws::~KeptDraws()
{
    if (m_PreviousCount > 0)
        s_CameraLists->keptCounts[m_CameraID] = m_PreviousCount;
    else
        s_CameraLists->keptCounts.erase(m_CameraID);
}

KeptForTurn::KeptForTurn(const Camera& camera)
{
    const bool isShown = camera.GetTargetTexture() || IsDisplayActive(camera.GetTargetDisplay());
    if (!isShown || !camera.GetEnabled() || !camera.IsAddedToManager())
        return;
    const auto turn = s_CameraLists->turns.find(camera.GetInstanceID());
    if (turn == s_CameraLists->turns.end() || turn->second != GetTimeManager().GetFrameCount())
        m_Kept.emplace(camera.GetInstanceID());
}

void KeptForTurn::EndTurn(const Camera& camera)
{
    s_CameraLists->turns[camera.GetInstanceID()] = GetTimeManager().GetFrameCount();
}

bool AddIntermediateRenderer(IntermediateRenderer* renderer, int32_t cameraID)
{
    IntermediateRenderers& list = cameraID == 0 ? GetRendererScene().GetIntermediateRenderers()
                                                : CameraDataMap::GetOrCreateIntermediateRenderers(cameraID);
    return list.Add(renderer);
}
