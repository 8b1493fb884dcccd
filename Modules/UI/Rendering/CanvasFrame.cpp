// Where canvases take part in a frame.

#include "Modules/UI/Batching/CanvasBatchIntermediateRenderer.h"
#include "Modules/UI/Canvas.h"
#include "Modules/UI/CanvasManager.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/InterfaceDepthTest.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/UIToolkitModuleInterface.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Mono/ScriptingClassTable.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/PlayerLoop/UncoveredDisplays.h"
#include "Runtime/Screens/DisplayList.h"

#include <utility>

static ProfilerMarker s_RenderOverlays("QGUI.Rendering.RenderOverlays", kProfilerUIRender);

// --- Scripts ---

namespace
{
// The script methods that CallCanvas can reach, kept as fields so that a caller names one by
// member pointer instead of by string.
struct CanvasMethods
{
    void Find()
    {
        const auto find = [](const char* name)
        { return FindScriptingMethodInClass("QuarnEngine.UIModule.dll", "QuarnEngine", "Canvas", name); };
        beginRenderExtraOverlays = find("BeginRenderExtraOverlays");
        endRenderExtraOverlays = find("EndRenderExtraOverlays");
        renderExtraOverlaysBefore = find("RenderExtraOverlaysBefore");
        sendPreWillRenderCanvases = find("SendPreWillRenderCanvases");
        sendWillRenderCanvases = find("SendWillRenderCanvases");
    }

    ScriptingMethodPtr beginRenderExtraOverlays;
    ScriptingMethodPtr endRenderExtraOverlays;
    ScriptingMethodPtr renderExtraOverlaysBefore;
    ScriptingMethodPtr sendPreWillRenderCanvases;
    ScriptingMethodPtr sendWillRenderCanvases;
};

/// Games without the class have nobody to call.
template <class... Numbers>
void CallCanvas(ScriptingMethodPtr CanvasMethods::*method, Numbers... numbers)
{
    // Numbers are added from left to right, as the fold over the comma operator prescribes, so
    // they must be passed in the order of the script method's parameters.
    ScriptingInvocation invocation(ScriptingClassTable<CanvasMethods>::Get().*method);
    if (!invocation.method)
        return;
    (invocation.AddInt(numbers), ...);
    invocation.Invoke();
}
} // namespace

// --- Where canvases take part ---

static void UpdateRectTransforms()
{
    // Done early in the frame. UpdateCanvasesForRendering does it again before drawing, since
    // sizes may have changed in between.
    GetCanvasManager()->ForEachCanvas([](Canvas& canvas) { canvas.UpdateCanvasRectTransform(false); });
}

static void ResetOverlayWarning()
{
    GetCanvasManager()->ResetOverlayVRWarning();
}

static void EmitGeometryForCamera(Camera& camera)
{
    GetCanvasManager()->EmitGeometryForCamera(camera);
}

// The registered functions take no manager but fetch it through GetCanvasManager, so the manager
// has to exist until LeaveFrame has removed them.
void CanvasManager::JoinFrame()
{
    SetPlayerLoopStep(PlayerLoopSystem::EarlyUpdate_UpdateCanvasRectTransform, &UpdateRectTransforms);
    // The leading :: is needed: inside this class, the plain name would find the method, not the
    // free function that the callback takes.
    GlobalCallbacks::Get().cameraWillRenderStandalone.Register(&::EmitGeometryForCamera);
    GlobalCallbacks::Get().sceneLoadCleanup.Register(&ResetOverlayWarning);
}

void CanvasManager::LeaveFrame()
{
    // Takes the same function pointers as JoinFrame, in reverse order.
    GlobalCallbacks::Get().sceneLoadCleanup.Unregister(&ResetOverlayWarning);
    GlobalCallbacks::Get().cameraWillRenderStandalone.Unregister(&::EmitGeometryForCamera);
    SetPlayerLoopStep(PlayerLoopSystem::EarlyUpdate_UpdateCanvasRectTransform, nullptr);
}

// --- Before anything renders ---

void CanvasManager::UpdateCanvasesForRendering(bool isStandalone)
{
    // The steps build on each other: sizes first, then the alignment with cameras, then scripts,
    // and the batches from what all of these leave behind.
    ForEachCanvas(
        [&](Canvas& canvas)
        {
            // A canvas is left out only if the rendering is standalone and its setting is not 0.
            // In the ordinary case the setting has no effect.
            if (!isStandalone || canvas.GetUpdateRectTransformForStandalone() == 0)
                canvas.UpdateCanvasRectTransform(false);
        });
    // A loop of its own, so that all canvases have been through the update above before the first
    // one is aligned.
    ForEachCanvas([](Canvas& canvas) { canvas.AlignWithCamera(); });
    // Scripts run after the transforms are updated, so they can measure, and before
    // ProcessChanges, so that what they change still gets into this frame's batches.
    CallCanvas(&CanvasMethods::sendPreWillRenderCanvases);
    CallCanvas(&CanvasMethods::sendWillRenderCanvases);
    Canvas::ProcessChanges();
    PutCanvasesInPlace();
    // Last, because EmitBatches and Canvas::RenderOverlays draw from the output of this step.
    ForEachCanvas([](Canvas& canvas) { canvas.UpdateBatches(); });
}

/// Returns true for those in the world, and for those that the camera is meant to show.
static bool IsSeenBy(const Canvas& canvas, const Camera& camera)
{
    // Overlay canvases get false for any camera; they are drawn by RenderOverlays instead.
    const Canvas::RenderMode mode = canvas.GetRenderMode();
    return mode == Canvas::kWorldSpace ||
           (mode == Canvas::kScreenSpaceCamera && canvas.GetWorldCamera() == PPtr<Camera>(&camera));
}

// Not a valid display number, so it cannot be confused with one. EmitGeometry then skips the
// comparison of displays.
static constexpr int32_t kAllDisplays = -1;

void CanvasManager::EmitGeometry(bool isOnScreen, int32_t display)
{
    if (!WillCurrentFrameRender())
        return;
    const dynamic_array<int32_t>& cameraIDs =
        isOnScreen ? GetRenderManager().GetOnscreenCameras() : GetRenderManager().GetOffscreenCameras();
    // Cameras draw these canvases among other objects, unlike overlays, for which
    // SetupOverlayRendering chooses kInterfaceInFront.
    SetInterfaceDepthTest(kInterfaceInWorld);
    // One count runs through all canvases and cameras. With two cameras and two canvases of two
    // batches each, the first camera gets 1, 2, 5, 6 and the second 3, 4, 7, 8. The gaps do not
    // matter, since only the sequence within a camera counts.
    uint16_t order = 0;
    for (Canvas* canvas : GetSortedCanvases())
        for (const int32_t cameraID : cameraIDs)
        {
            // Looked up by ID, so a camera that no longer exists gives null and is skipped. An
            // active display is required only of cameras without a target texture.
            Camera* const camera = PPtr<Camera>(cameraID);
            if (!camera || !camera->IsAddedToManager() || !IsSeenBy(*canvas, *camera) ||
                (display != kAllDisplays && camera->GetTargetDisplay() != display) ||
                (!camera->GetTargetTexture() && !IsDisplayActive(camera->GetTargetDisplay())))
                continue;
            canvas->EmitBatches(*camera, order);
        }
    if (UIToolkitModuleInterface* toolkit = GetUIToolkitModuleInterface())
        toolkit->EmitGeometry(isOnScreen, display);
}

void CanvasManager::EmitCanvasGeometry()
{
    // Offscreen cameras go first. The two calls number their batches separately, each from 0.
    EmitGeometry(false, kAllDisplays);
    EmitGeometry(true, kAllDisplays);
}

void CanvasManager::EmitGeometryForDisplay(int32_t display)
{
    EmitGeometry(true, display);
}

void CanvasManager::EmitGeometryForCamera(Camera& camera)
{
    // A camera that was given this frame's canvases already keeps them until it draws.
    if (!CameraDataMap::HasIntermediateRenderers<CanvasBatchIntermediateRenderer>(camera.GetInstanceID()))
    {
        // Reached only if the camera has no canvas renderers yet; adding them a second time would
        // draw the canvases twice.
        SetInterfaceDepthTest(kInterfaceInWorld);
        uint16_t order = 0;
        for (Canvas* canvas : GetSortedCanvases())
            if (IsSeenBy(*canvas, camera))
                canvas->EmitBatches(camera, order);
    }
    // Outside the condition, as the check above tells only about canvas batches and not about the
    // toolkit's geometry.
    if (UIToolkitModuleInterface* toolkit = GetUIToolkitModuleInterface())
        toolkit->EmitGeometryForCamera(camera);
}

// --- After the cameras of a display ---

void CanvasManager::RenderOverlays(int32_t display)
{
    GfxDevice& device = *GetGfxDevice();
    const DeviceSample sample(device, s_RenderOverlays);
    if (m_IsExternalCanvasEnabled)
        CallCanvas(&CanvasMethods::beginRenderExtraOverlays, display);
    // Must precede the loop: the setup, and the projection of each canvas, ask for the size of the
    // display.
    RememberTargetSize(device, display);
    bool isFirst = true;
    ForEachCanvas(
        [&](Canvas& canvas)
        {
            if (canvas.GetTargetDisplay() != display || canvas.GetRenderMode() != Canvas::kScreenSpaceOverlay)
                return;
            // std::exchange returns true once, so the setup runs just before the first overlay of
            // this display. Without overlays, neither stencil nor viewport is touched.
            if (std::exchange(isFirst, false))
                SetupOverlayRendering(device, display);
            WarnOverlayInVR(canvas);
            // Gives scripts the sorting order of the canvas about to be drawn, so that they can
            // put their own overlays beneath it.
            if (m_IsExternalCanvasEnabled)
                CallCanvas(&CanvasMethods::renderExtraOverlaysBefore, display, int32_t(canvas.GetSortingOrder()));
            canvas.RenderOverlays(device);
        });
    // Pairs with the begin call above, and comes even if no canvas was drawn.
    if (m_IsExternalCanvasEnabled)
        CallCanvas(&CanvasMethods::endRenderExtraOverlays, display);
    // Undoes the setting made by SetupOverlayRendering, so that it does not carry over to what is
    // drawn next.
    SetInterfaceDepthTest(kInterfaceInWorld);
}

void CanvasManager::RememberTargetSize(GfxDevice& device, int32_t display)
{
    // The cast makes a negative display huge, so this one test covers both ends of the array.
    if (size_t(display) >= std::size(m_DisplaySizes))
        return;
    const RenderSurfaceBase* const target = device.GetActiveRenderColorSurface(0);
    // (0, 0) records that there is no separate surface whose size would count. It also replaces
    // the size of a texture that was the target earlier.
    m_DisplaySizes[display] =
        !target || target->isBackBuffer ? Vector2f(0, 0) : Vector2f(float(target->width), float(target->height));
}

void CanvasManager::SetupOverlayRendering(GfxDevice& device, int32_t display)
{
    BeginOverlay();
    // Only the stencil is cleared, so the image from the cameras stays and the color and depth
    // given here have no effect. Masks of the overlays start from 0.
    device.Clear(kGfxClearStencil, ColorRGBAf(0, 0, 0, 0), 1, 0);
    const Vector2f size = GetDisplaySize(display);
    device.SetViewport(RectInt(0, 0, int32_t(size.x), int32_t(size.y)));
    // Shaders get the size and 1 plus its reciprocal: 1000 by 500 gives (1000, 500, 1.001, 1.002).
    device.GetBuiltinParams().SetVector(kShaderVecScreenParams,
                                        Vector4f(size.x, size.y, 1 + 1 / size.x, 1 + 1 / size.y));
    SetInterfaceDepthTest(kInterfaceInFront);
}

void CanvasManager::WarnOverlayInVR(const Canvas& canvas)
{
    VRDeviceInterface* const vrDevice = GetVRDeviceInterface();
    // One warning serves all overlay canvases, so only the first one drawn while a VR device is
    // active is named.
    if (m_HasWarnedOfVR || !vrDevice || !vrDevice->IsDeviceActive())
        return;
    m_HasWarnedOfVR = true;
    const char* const name = canvas.GetGameObject().GetName();
    // An unnamed object would otherwise show up as a pair of empty quotes.
    const core::string who = *name ? core::Format("A Canvas named \"%s\"", name) : core::string("A Canvas");
    // The name goes in as an argument for %s, so percent signs in it are not read as formatting.
    // The instance ID ties the message to the canvas's object.
    LogWarningObject(canvas.GetGameObject().GetInstanceID(),
                     "%s with a render mode of ScreenSpaceOverlay is being used while VR is also enabled. This Canvas "
                     "will continue to incur a rendering cost, but will not be visible while in VR. Is this "
                     "intentional?",
                     who.c_str());
}
