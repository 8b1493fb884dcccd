#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/IntrusiveList.h"

#include <cstdint>
#include <map>

class Camera;
class CameraStackState;
class MonoBehaviour;
class Projector;
class VRDeviceInterface;
struct CameraStack;

/// Has the enabled cameras render, once a frame: first those that draw into textures, then those of each display, by
/// their depth.
///
///     GetRenderManager().RenderOffscreenCameras();
///     GetRenderManager().RenderCameras(display);
///
/// Scripts that run meanwhile may switch cameras on and off, or destroy them: the lists stay as they are until the end
/// of the call. Cameras are known by their instance IDs, and those that are gone are passed over. Main thread only.
class RenderManager
{
public:
    RenderManager() = default;
    RenderManager(const RenderManager&) = delete;

    /// The manager lives as long as the class GraphicsSettings is set up.
    static void Initialize();
    static void Cleanup();

    // --- For cameras ---

    void AddCamera(Camera& camera);    ///< when it is enabled
    void RemoveCamera(Camera& camera); ///< when it is disabled
    /// Call it when its target or its depth has changed.
    void MoveCamera(Camera& camera);

    // --- The present camera: the one that renders, or the last one that did ---

    Camera* GetCurrentCamera() const; ///< may be null
    int32_t GetCurrentCameraID() const { return m_CurrentCamera; }
    /// The targets of the present stack of cameras. Null while none renders.
    CameraStackState* GetCurrentStackState() const { return m_CurrentStackState; }
    void SetCurrentCameraAndStackState(int32_t cameraID, CameraStackState* state)
    {
        m_CurrentCamera = cameraID;
        m_CurrentStackState = state;
    }
    /// Whether cameras are rendering, or a script has one of them render.
    bool IsInsideRender() const { return m_InsideRender || m_CurrentStackState; }

    // --- A frame ---

    /// The instance IDs of those that draw to a display, and of those that draw into textures, in the order in which
    /// they render.
    const dynamic_array<int32_t>& GetOnscreenCameras() { return m_OnscreenCameras.GetSorted(); }
    const dynamic_array<int32_t>& GetOffscreenCameras() { return m_OffscreenCameras.GetSorted(); }
    void RenderOffscreenCameras();
    void RenderCameras(int32_t display);
    /// Drops the draws that scripts asked for, in a frame in which no camera renders.
    void DiscardCameraIntermediateRenderers();

    /// Keeps the present matrices of all cameras as those of the frame before.
    void StorePreviousCameraMatrices();

    /// Called when the screen has another size: cameras take its proportions, unless they have their own.
    void ResetCameraAspects();

    // --- A render pipeline of the game's own ---

    /// Call it before rendering something else than a frame with the pipeline.
    void EnsureScriptablePipelineInitialized();
    /// Tells scripts when another pipeline is in use than after the last render.
    void CheckRenderPipelineStateAfterRender();

    // --- What cameras draw besides renderers ---

    /// Calls the scripts that have an OnRenderObject. This happens after each camera.
    void InvokeOnRenderObject();
    IntrusiveList<MonoBehaviour>& GetOnRenderObjectCallbacks() { return m_OnRenderObjectCallbacks; }

    void AddProjector(Projector* projector, int32_t renderQueue) { m_Projectors.emplace(renderQueue, projector); }
    void RemoveProjector(const Projector* projector);
    const std::multimap<int32_t, Projector*>& GetProjectors() const { return m_Projectors; } ///< by render queue

private:
    /// Cameras sorted by depth. Cameras of equal depth render in the order in which they were enabled.
    class SortedList
    {
    public:
        void Add(const Camera& camera);
        void Remove(int32_t cameraID);
        const dynamic_array<int32_t>& GetSorted();
        const dynamic_array<int32_t>& GetUnsorted() const { return m_CameraIDs; }

    private:
        dynamic_array<int32_t> m_CameraIDs;
        bool m_IsSorted = true;
    };

    /// Calls it for each camera that is still there.
    template <class Function>
    void ForEachCamera(Function function) const;
    void ForgetCamera(int32_t cameraID);
    void ApplyPendingCameraChanges();

    static constexpr int32_t kNoDisplay = -1; ///< cameras that draw into textures
    static bool IsShownOn(const Camera& camera, int32_t display);
    void RenderPasses(VRDeviceInterface& vrDevice, const dynamic_array<CameraStack>& stacks, int32_t display);
    void RenderStacks(const dynamic_array<CameraStack>& stacks, int32_t display);
    void RenderCamera(Camera& camera);
    void RenderWithScriptablePipeline(const dynamic_array<int32_t>& cameraIDs, int32_t display);

    int32_t m_CurrentCamera = 0;
    CameraStackState* m_CurrentStackState = nullptr;
    SortedList m_OnscreenCameras;
    SortedList m_OffscreenCameras;
    // Changes that come while the lists are being walked.
    dynamic_array<int32_t> m_PendingAddCameras;
    dynamic_array<int32_t> m_PendingRemoveCameras;
    bool m_InsideRender = false;
    std::multimap<int32_t, Projector*> m_Projectors;
    IntrusiveList<MonoBehaviour> m_OnRenderObjectCallbacks;

    // The pipeline after the last render
    int32_t m_LastPipelineAsset = 0;
    Hash128 m_LastPipelineType;
    bool m_HasSeenPipelineType = false;

    core::hash_map<int32_t, uint32_t> m_Arrivals; // of enabled cameras: the later, the greater
    uint32_t m_LastArrival = 0;
};

/// Returns null before the engine starts and after it has stopped.
RenderManager* GetRenderManagerPtr();
inline RenderManager& GetRenderManager()
{
    return *GetRenderManagerPtr();
}
