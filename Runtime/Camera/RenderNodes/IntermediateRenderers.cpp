/*
 * Holds the draws that were asked for without a renderer component, and decides for each camera
 * how long its own draws live. New ones go to the camera's `draws`. When the camera has drawn the
 * frame, EndTurn moves the repeatable ones to `drawn`, from where RepeatedDraws can bring them
 * back until ClearRepeatableDraws ends the frame. Two counts mark the front part of `draws` that
 * survives a resize: keptCount while a KeptDraws or RepeatedDraws lives, and repeatableCount until
 * the camera's turn ends.
 */
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderNodes/KeptDraws.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Graphics/IntermediateRenderer.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Screens/DisplayList.h"

#include <algorithm>
#include <utility>

bool IntermediateRenderers::Add(IntermediateRenderer* renderer)
{
    if (m_LockCount > 0)
    {
        // Ownership passes with the call even when it fails, so the caller must not touch the
        // renderer after a false result.
        delete renderer;
        LogError("Unable to add Renderer to the Scene after Culling.\n"
                 "Possible cause: A Camera callback, such as OnPreRender, called Graphics.DrawMesh.\n"
                 "Solution: If this is the cause, move the callback to earlier in the frame, to in OnPreCull, for "
                 "example.");
        return false;
    }
    SceneNode& node = m_Nodes.emplace_back(renderer, renderer->GetLayer());
    node.shadowCastingMode = renderer->GetRendererData().flags.shadowCastingMode;
    // Both arrays must grow and shrink together, since GetNodes hands them out with a single
    // count.
    m_Bounds.push_back(renderer->GetRendererData().worldBounds);
    return true;
}

/// Does nothing while a cull reads the list, since a script may switch the camera off just then. The list is emptied
/// once its renderers are drawn.
void IntermediateRenderers::Resize(size_t count)
{
    if (m_LockCount > 0 || count >= m_Nodes.size())
        return;
    for (size_t i = count; i < m_Nodes.size(); ++i)
        delete m_Nodes[i].renderer;
    m_Nodes.resize_uninitialized(count);
    m_Bounds.resize_uninitialized(count);
}

// Exchanges the contents only. The lock count stays with the list object, so a lock does not
// follow the nodes to the other list.
void IntermediateRenderers::Swap(IntermediateRenderers& other)
{
    m_Nodes.swap(other.m_Nodes);
    m_Bounds.swap(other.m_Bounds);
}

namespace
{
struct CameraData
{
    IntermediateRenderers draws;
    size_t keptCount = 0;        // how many of the draws KeptDraws keeps
    size_t repeatableCount = 0;  // how many of the draws RepeatedDraws may repeat
    IntermediateRenderers drawn; // those of them that the camera has drawn in this frame
    int64_t lastTurn = -1;       // the last frame that the camera has drawn by itself
};

struct CameraDataByID
{
    ~CameraDataByID()
    {
        for (auto& [cameraID, data] : map)
            DeleteWithLabel(data, kMemRenderer);
    }

    core::hash_map<int32_t, CameraData*> map{kMemRenderer}; // pointers, since culls hold the draws
};
LazyStaticObject<CameraDataByID> s_Cameras(kMemRenderer, "Rendering", "CameraDataMap");

CameraData* FindCameraData(int32_t cameraID)
{
    const auto found = s_Cameras->map.find(cameraID);
    return found == s_Cameras->map.end() ? nullptr : found->second;
}

CameraData& GetOrCreateCameraData(int32_t cameraID)
{
    CameraData*& data = s_Cameras->map[cameraID];
    if (!data)
        data = NewWithLabel<CameraData>(kMemRenderer);
    return *data;
}
} // namespace

IntermediateRenderers* CameraDataMap::FindIntermediateRenderers(int32_t cameraID)
{
    CameraData* const data = FindCameraData(cameraID);
    return data ? &data->draws : nullptr;
}

IntermediateRenderers& CameraDataMap::GetOrCreateIntermediateRenderers(int32_t cameraID)
{
    return GetOrCreateCameraData(cameraID).draws;
}

void CameraDataMap::ResizeIntermediateRenderers(int32_t cameraID, size_t count)
{
    CameraData* const data = FindCameraData(cameraID);
    if (!data)
        return;
    // Kept draws outlast any smaller count: with 3 kept, a resize to 0 leaves 3. The repeatable
    // count is then lowered if it would reach past the end.
    data->draws.Resize(std::max(count, data->keptCount));
    data->repeatableCount = std::min(data->repeatableCount, data->draws.GetCount());
}

void CameraDataMap::ClearAllIntermediateRenderers()
{
    for (auto& [cameraID, data] : s_Cameras->map)
    {
        data->draws.Resize(0);
        data->repeatableCount = 0;
    }
}

// Marks the draws present now as repeatable. Those added later lie behind the mark, and EndTurn
// deletes them unless they are kept.
void CameraDataMap::EndRepeatableDraws()
{
    for (auto& [cameraID, data] : s_Cameras->map)
        data->repeatableCount = data->draws.GetCount();
}

void CameraDataMap::ClearRepeatableDraws()
{
    for (auto& [cameraID, data] : s_Cameras->map)
    {
        data->drawn.Resize(0);
        // EndTurn sets this count to 0 when it moves the draws, so a larger one means that they
        // are still waiting for a turn. With a count of 0, the list may hold draws added after the
        // turn, and these stay for the next one.
        if (std::exchange(data->repeatableCount, 0) > 0) // the camera is off, or no frame was drawn
            data->draws.Resize(0);
    }
}

void CameraDataMap::EraseCamera(int32_t cameraID)
{
    CameraData* const data = FindCameraData(cameraID);
    if (!data)
        return;
    data->draws.Resize(0);
    if (data->draws.GetCount() > 0) // a cull still reads them, and this is called again afterwards
        return;
    s_Cameras->map.erase(cameraID);
    DeleteWithLabel(data, kMemRenderer);
}

// --- What stays for longer ---

KeptDraws::KeptDraws(int32_t cameraID) : m_CameraID(cameraID)
{
    CameraData& data = GetOrCreateCameraData(cameraID);
    // The earlier count is put back by the destructor, so these objects can be nested: with 3
    // draws outside and 5 inside, the count goes from 0 to 3 to 5, then back to 3 and 0.
    m_PreviousCount = std::exchange(data.keptCount, data.draws.GetCount());
}

KeptDraws::~KeptDraws()
{
    if (CameraData* const data = FindCameraData(m_CameraID)) // else the camera has gone meanwhile
        data->keptCount = m_PreviousCount;
}

KeptForTurn::KeptForTurn(const Camera& camera)
{
    const bool isShown = camera.GetTargetTexture() || IsDisplayActive(camera.GetTargetDisplay());
    // A camera that is off or not shown has no turn of its own to keep the draws for, so m_Kept
    // stays empty and the list can be emptied as usual.
    if (!isShown || !camera.GetEnabled() || !camera.IsAddedToManager())
        return;
    if (GetOrCreateCameraData(camera.GetInstanceID()).lastTurn != GetTimeManager().GetFrameCount())
        m_Kept.emplace(camera.GetInstanceID());
}

void KeptForTurn::EndTurn(const Camera& camera)
{
    CameraData& data = GetOrCreateCameraData(camera.GetInstanceID());
    data.lastTurn = GetTimeManager().GetFrameCount();
    data.draws.Resize(std::max(data.keptCount, data.repeatableCount));
    // Somebody still needs the kept draws, so they stay in `draws` and the repeatable count stays
    // as it is.
    if (data.keptCount > 0)
        return;
    data.repeatableCount = 0;
    // The old contents must go before the swap, or they would come back as new draws. With 5 draws
    // of which 3 are repeatable, 2 were deleted above, 3 move to `drawn`, and `draws` starts
    // empty.
    data.drawn.Resize(0);
    data.drawn.Swap(data.draws);
}

RepeatedDraws::RepeatedDraws()
{
    for (auto& [cameraID, data] : s_Cameras->map)
    {
        // Cameras whose draws are kept already are left alone, as their count belongs to a
        // KeptDraws that will restore it.
        if (data->keptCount > 0 || data->drawn.GetCount() == 0)
            continue;
        data->draws.Swap(data->drawn); // those of the next frame, if any, wait there
        data->keptCount = data->draws.GetCount();
        m_CameraIDs.push_back(cameraID);
    }
}

RepeatedDraws::~RepeatedDraws()
{
    for (const int32_t cameraID : m_CameraIDs)
        if (CameraData* const data = FindCameraData(cameraID)) // else the camera has gone meanwhile
        {
            // Deletes what was added behind the kept draws during the repetition. The swap then
            // returns the repeated draws to `drawn` and the waiting ones to `draws`.
            data->draws.Resize(std::exchange(data->keptCount, 0));
            data->draws.Swap(data->drawn);
        }
}

bool AddIntermediateRenderer(IntermediateRenderer* renderer, int32_t cameraID)
{
    IntermediateRenderers& list = cameraID == 0 ? GetRendererScene().GetIntermediateRenderers()
                                                : CameraDataMap::GetOrCreateIntermediateRenderers(cameraID);
    return list.Add(renderer);
}
