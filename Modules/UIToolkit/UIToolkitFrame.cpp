#include "Modules/UIToolkit/UIToolkitFrame.h"

#include "Modules/UIToolkit/Renderer/UIRIntermediateRenderer.h"
#include "Modules/UIToolkit/UIToolkitCalls.h"
#include "Modules/UIToolkit/UIToolkitScriptingClasses.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/InterfaceDepthTest.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Modules/UIToolkitModuleInterface.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/PlayerLoop/UncoveredDisplays.h"

#define RUNTIME "QuarnEngine.UIElements.UIElementsRuntimeUtilityNative"

template <ScriptingMethodPtr UIToolkitScriptingClasses::*kMethod>
static void Call()
{
    if (!IsScriptingRuntimeRunning())
        return;
    if (const ScriptingMethodPtr method = GetUIToolkitScriptingClasses().*kMethod)
        ScriptingInvocation(method).Invoke();
}

// --- The renderer's events ---

static bool s_AreEventsWanted;

template <bool kIsReleased>
static void TellOfResources()
{
    const ScriptingMethodPtr method =
        IsScriptingRuntimeRunning() ? GetUIToolkitScriptingClasses().Utility_RaiseGraphicsResourcesRecreate : nullptr;
    if (!method)
        return;
    ScriptingInvocation invocation(method);
    invocation.AddBoolean(kIsReleased);
    invocation.Invoke();
}

void SetUIRendererEventsWanted(bool areWanted)
{
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    constexpr auto kFlush = &Call<&UIToolkitScriptingClasses::Utility_RaiseFlushPendingResources>;
    if (areWanted == s_AreEventsWanted)
        return;
    s_AreEventsWanted = areWanted;
    if (areWanted)
    {
        callbacks.gfxResourcesReleased.Register(&TellOfResources<true>);
        callbacks.gfxResourcesRecreated.Register(&TellOfResources<false>);
        callbacks.scriptingRuntimeStopping.Register(kFlush);
    }
    else
    {
        callbacks.gfxResourcesReleased.Unregister(&TellOfResources<true>);
        callbacks.gfxResourcesRecreated.Unregister(&TellOfResources<false>);
        callbacks.scriptingRuntimeStopping.Unregister(kFlush);
    }
}

static void TellOfCamera(Camera& camera)
{
    const ScriptingMethodPtr method = GetUIToolkitScriptingClasses().Utility_RaiseRegisterIntermediateRenderers;
    if (!method)
        return;
    ScriptingInvocation invocation(method);
    invocation.AddObject(GetOrCreateScriptingWrapper(&camera));
    invocation.Invoke();
}

static void TellOfCameras(bool isOnScreen, int32_t display)
{
    RenderManager& manager = GetRenderManager();
    // Scripts may add cameras, and take them away.
    const dynamic_array<int32_t> cameras = isOnScreen ? manager.GetOnscreenCameras() : manager.GetOffscreenCameras();
    for (const int32_t id : cameras)
    {
        Camera* const camera = PPtr<Camera>(id);
        if (camera && (display == -1 || camera->GetTargetDisplay() == display))
            TellOfCamera(*camera);
    }
}

// --- The panels ---

static bool s_ArePanelsShown;

static void RegisterPlayerloopCallback()
{
    s_ArePanelsShown = true;
    SetPlayerLoopStep(PlayerLoopSystem::PreLateUpdate_UIElementsUpdatePanels,
                      &Call<&UIToolkitScriptingClasses::Runtime_UpdateRuntimePanels>);
}

/// The panels are still updated.
static void UnregisterPlayerloopCallback()
{
    s_ArePanelsShown = false;
}

namespace
{
class UIToolkitFrame final : public UIToolkitModuleInterface
{
public:
    void EmitGeometry(bool isOnScreen, int32_t display) override
    {
        if (s_AreEventsWanted)
            TellOfCameras(isOnScreen, display);
    }
    void EmitGeometryForCamera(Camera& camera) override
    {
        if (s_AreEventsWanted &&
            !CameraDataMap::HasIntermediateRenderers<UIRIntermediateRenderer>(camera.GetInstanceID()))
            TellOfCamera(camera);
    }
    void RenderOverlays() override
    {
        if (!s_ArePanelsShown)
            return;
        BeginOverlay();
        SetInterfaceDepthTest(kInterfaceInFront);
        Call<&UIToolkitScriptingClasses::Runtime_RepaintOverlayPanels>();
        SetInterfaceDepthTest(kInterfaceInWorld);
    }
    void RenderOffscreen() override
    {
        if (s_ArePanelsShown)
            Call<&UIToolkitScriptingClasses::Runtime_RepaintOffscreenPanels>();
    }
};
UIToolkitFrame s_Frame;
} // namespace

void StartUIToolkitFrame()
{
    SetUIToolkitModuleInterface(&s_Frame);
}

void StopUIToolkitFrame()
{
    SetUIRendererEventsWanted(false);
    UnregisterPlayerloopCallback();
    SetPlayerLoopStep(PlayerLoopSystem::PreLateUpdate_UIElementsUpdatePanels, nullptr);
    SetUIToolkitModuleInterface(nullptr);
}

void BindRuntimeCalls()
{
    BindInternalCall<&RegisterPlayerloopCallback>(RUNTIME "::RegisterPlayerloopCallback");
    BindInternalCall<&UnregisterPlayerloopCallback>(RUNTIME "::UnregisterPlayerloopCallback");
    BindInternalCall(RUNTIME "::VisualElementCreation", [] {}); // for tools that watch elements
}
