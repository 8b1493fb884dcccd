/*
 * Passes the engine's calls on to a device plug-in and gives a plain answer where the plug-in has
 * none. The functions come from m_Record and from the table m_SDK; those called here may be null
 * and are tested first. Methods that need a live device test m_Running too, and settings changed
 * while it is off are kept in members. Node poses and camera tracking go through m_InputManager,
 * which may be missing.
 */
#include "Modules/VR/VRDevice.h"

#include "Modules/VR/Eyes/VREyeTextures.h"
#include "Modules/VR/Tracking/LegacyVRInputManager.h"
#include "Modules/VR/Tracking/VRSplashScreen.h"
#include "Modules/VR/VRDeviceStatus.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

VRDevice::VRDevice(const VRDeviceRecord& record) : m_Record(record) {}

VRDevice::~VRDevice() = default;

// This doesn't test m_Running. SetShowDeviceView, RecreateWindow and Recenter do so before they
// call it.
void VRDevice::SendEvent(VRDeviceEvent event, uint32_t data) const
{
    if (m_SDK.OnEvent)
        m_SDK.OnEvent(event, data);
}

bool VRDevice::WantsQuit() const
{
    return m_Running && m_SDK.WantsQuit && m_SDK.WantsQuit();
}

// --- The game's window ---

int32_t VRDevice::GetGameViewRenderMode()
{
    constexpr int32_t kLeftEye = 1;
    return m_Connected ? int32_t(m_SDK.gameViewRenderMode) : kLeftEye;
}

bool VRDevice::SetGameViewRenderMode(int32_t mode)
{
    // As an unsigned number a negative mode becomes huge, so one comparison refuses both ends: -1
    // turns into 4294967295.
    if (!m_Connected || uint32_t(mode) > kVRMirrorDistorted || m_SDK.isGameViewRenderModeFixed)
        return false;
    m_SDK.gameViewRenderMode = uint32_t(mode);
    return true;
}

void VRDevice::SetShowDeviceView(bool isShown)
{
    if (isShown == m_ShowDeviceView)
        return;
    // The choice is kept and the mirror marked for clearing even while the device is off; the
    // plug-in is told only if it runs.
    m_ShowDeviceView = isShown;
    m_ClearMirrorPending = true;
    if (!m_Running)
        return;
    SendEvent(kVREventMirrorMode, isShown);
    SendVRDeviceStatus("vr_device_mirror_mode", isShown);
}

void VRDevice::RecreateWindow(bool isRecreated)
{
    if (!m_Running)
        return;
    // This only logs. The plug-in gets the event in either case and learns from its data whether
    // the window was recreated.
    if (!isRecreated && !GetGfxDevice()->IsReadyToRender())
        LogError("Could not recreate VR window because GfxDevice is in an invalid state (device lost)");
    SendEvent(kVREventWindowRecreated, isRecreated);
}

bool VRDevice::ControlsVSync()
{
    return m_Running && !ShouldPause() && m_SDK.controlsFramePacing;
}

// --- Settings ---

void VRDevice::SetOcclusionMaskScale(float scale)
{
    // Limited before the comparison, so that 0.5 counts as 1 and isn't sent again when the scale
    // is 1 already.
    scale = std::max(scale, 1.0F);
    if (IsSameVRScale(scale, m_OcclusionMaskScale))
        return;
    m_OcclusionMaskScale = scale;
    // While the device is off, the scale is just remembered.
    if (m_Running && m_SDK.SetOcclusionMaskScale)
        m_SDK.SetOcclusionMaskScale(scale);
}

void VRDevice::SetFovZoomFactor(float factor)
{
    m_FovZoomFactor = std::max(factor, 1.0F);
}

core::string VRDevice::GetLoadedDeviceName()
{
    // The array's size bounds the length, so a name that fills the array without a final zero
    // isn't read past its end.
    return core::string(m_Record.name, strnlen(m_Record.name, sizeof m_Record.name));
}

core::string VRDevice::GetDeviceModel()
{
    return core::string(m_SDK.modelName, strnlen(m_SDK.modelName, sizeof m_SDK.modelName));
}

float VRDevice::GetStereoSeparation()
{
    return 0.064F; // most people's eyes
}

// --- Numbers of the last frame ---

bool VRDevice::TryGetGPUTimeLastFrame(float& seconds)
{
    // While the device is off, a fresh VRFrameStats stands in, so that numbers from an earlier run
    // aren't given out. The two methods below do the same.
    return (m_Running ? m_SDK.frameStats : VRFrameStats()).gpuTimeLastFrame.TryGet(seconds);
}

bool VRDevice::TryGetDroppedFrameCount(int32_t& count)
{
    return (m_Running ? m_SDK.frameStats : VRFrameStats()).droppedFrameCount.TryGet(count);
}

bool VRDevice::TryGetFramePresentCount(int32_t& count)
{
    return (m_Running ? m_SDK.frameStats : VRFrameStats()).framePresentCount.TryGet(count);
}

// --- What is the plug-in's alone ---

void* VRDevice::GetPreferredGraphicsDevice(GfxDeviceType type)
{
    const uint64_t adapter = m_Record.GetGraphicsAdapter ? m_Record.GetGraphicsAdapter(type, 0) : 0;
    // Zero means that there is no adapter to prefer, whether the plug-in answered so or has no
    // such function; both count as a failed query.
    m_AdapterQueryFailed = adapter == 0;
    return reinterpret_cast<void*>(adapter);
}

uint64_t VRDevice::CallPluginFunction1(uint64_t first, uint64_t second)
{
    return m_Record.Call1 ? m_Record.Call1(first, second) : 0;
}

uint64_t VRDevice::CallPluginFunction2(uint64_t first, uint64_t second)
{
    return m_Record.Call2 ? m_Record.Call2(first, second) : 0;
}

uint64_t VRDevice::CallPluginFunction4(uint64_t image, uint64_t position, uint64_t size)
{
    // The integers are addresses from VRSplashScreen::ShowImage, and the types here have to match
    // those there. The result is 1 if the plug-in shows the image itself, and 0 if it doesn't, has
    // no such function or isn't running.
    return m_Running && m_SDK.ShowSplashImage &&
           m_SDK.ShowSplashImage(reinterpret_cast<Texture*>(image), reinterpret_cast<const Vector3f*>(position),
                                 reinterpret_cast<const Vector3f*>(size));
}

void VRDevice::CallPluginFunction5()
{
    if (m_Running && m_SDK.OnSplashFinished)
        m_SDK.OnSplashFinished();
}

uint64_t VRDevice::CallPluginFunction6()
{
    return m_Running && m_SDK.Call ? m_SDK.Call() : 0;
}

void VRDevice::CallPluginFunction7(uint64_t argument)
{
    if (m_SDK.SetOption)
        m_SDK.SetOption(argument);
}

int32_t VRDevice::CallPluginFunction8()
{
    constexpr int32_t kUnknown = 2;
    return m_SDK.GetMode ? m_SDK.GetMode() : kUnknown;
}

bool VRDevice::GetFoveationImage(uint64_t argument, uint32_t width, uint32_t height, void** nativeImage)
{
    return m_SDK.GetFoveationImage && m_SDK.GetFoveationImage(argument, width, height, nativeImage);
}

void VRDevice::HandleGraphicsDeviceEvent(int32_t event, uint64_t data)
{
    enum
    {
        kEnds = 2,
        kBegins = 3
    };
    constexpr uint32_t kForAll = 1, kForBegins = 2;
    static constexpr VRRenderThreadAccess kAccess = {[] { GetRealGfxDevice()->BeforePluginRender(); },
                                                     [] { GetRealGfxDevice()->AfterPluginRender(); }};
    // On Metal, mode 1 begins and ends the plug-in's rendering here, and mode 2 just begins it,
    // each time before the plug-in sees the event. Whatever the mode, the plug-in gets kAccess to
    // do so itself; it is static, so its address stays valid after the call.
    if (GetRealGfxDevice()->GetRenderer() == kGfxDeviceMetal)
    {
        if (event == kBegins && (m_SDK.renderThreadMode == kForAll || m_SDK.renderThreadMode == kForBegins))
            kAccess.Begin();
        else if (event == kEnds && m_SDK.renderThreadMode == kForAll)
            kAccess.End();
    }
    if (m_SDK.OnRenderEvent)
        m_SDK.OnRenderEvent(event, int32_t(data), &kAccess);
}

// --- Tracking ---

void VRDevice::Recenter()
{
    if (m_Running)
        SendEvent(kVREventRecenter);
}

Vector3f VRDevice::GetLocalPosition(uint32_t node)
{
    // Without an input manager a node is at the origin, and GetLocalRotation reports it as not
    // turned.
    return m_InputManager ? m_InputManager->GetNodeLocalPosition(node) : Vector3f::kZero;
}

Quaternionf VRDevice::GetLocalRotation(uint32_t node)
{
    return m_InputManager ? m_InputManager->GetNodeLocalRotation(node) : Quaternionf::kIdentity;
}

void VRDevice::AttachCameraToTracking(Camera& camera)
{
    if (m_InputManager)
        m_InputManager->TrackTransform(camera.GetTransform().GetInstanceID());
}

void VRDevice::DetachCameraFromTracking(Camera& camera)
{
    if (m_InputManager)
        m_InputManager->UntrackTransform(camera.GetTransform().GetInstanceID());
}

bool VRDevice::SetTrackingSpaceType(int32_t type)
{
    return m_SDK.SetTrackingSpaceType && m_SDK.SetTrackingSpaceType(type);
}

int32_t VRDevice::GetTrackingSpaceType()
{
    return m_SDK.GetTrackingSpaceType ? m_SDK.GetTrackingSpaceType() : 0;
}

void VRDevice::DisableAutoCameraTracking(Camera* camera, bool isDisabled)
{
    if (!camera)
        return;
    // The cameras are kept by id rather than by pointer, so a destroyed one leaves nothing
    // dangling.
    if (isDisabled)
        m_UntrackedCameras.insert(camera->GetInstanceID());
    else
        m_UntrackedCameras.erase(camera->GetInstanceID());
}

// These numbers go to the plug-in as they are, so their order must not change.
enum BoundaryArea : uint32_t
{
    kPlayArea,
    kTrackedArea
};

Vector3f VRDevice::GetPlayAreaDimension()
{
    Vector3f dimensions = Vector3f::kZero;
    // The result can be ignored: without the plug-in's function the zero vector simply stays.
    TryGetBoundaryDimensions(dimensions, kPlayArea);
    return dimensions;
}

Vector3f VRDevice::GetTrackedAreaDimension()
{
    Vector3f dimensions = Vector3f::kZero;
    TryGetBoundaryDimensions(dimensions, kTrackedArea);
    return dimensions;
}

void VRDevice::GetPlayAreaGeometry(dynamic_array<Vector3f>& points)
{
    TryGetBoundaryGeometry(points, kPlayArea);
}

void VRDevice::GetTrackedAreaGeometry(dynamic_array<Vector3f>& points)
{
    TryGetBoundaryGeometry(points, kTrackedArea);
}

bool VRDevice::TryGetBoundaryDimensions(Vector3f& dimensions, uint32_t area)
{
    if (m_SDK.GetBoundaryDimensions)
        m_SDK.GetBoundaryDimensions(&dimensions, area);
    // True says that the plug-in has the function, not that it wrote a size.
    return m_SDK.GetBoundaryDimensions != nullptr;
}

bool VRDevice::TryGetBoundaryGeometry(dynamic_array<Vector3f>& points, uint32_t area)
{
    // The plug-in gets the address of this local pointer. It can fill the caller's list through
    // it, but putting another list in its place wouldn't reach the caller.
    dynamic_array<Vector3f>* list = &points;
    return m_SDK.GetBoundaryGeometry && m_SDK.GetBoundaryGeometry(area, &list);
}

bool VRDevice::IsBoundaryConfigured()
{
    return m_SDK.IsBoundaryConfigured && m_SDK.IsBoundaryConfigured();
}

void VRDevice::SetBoundaryVisible(bool isVisible)
{
    if (m_SDK.SetBoundaryVisible)
        m_SDK.SetBoundaryVisible(isVisible);
}

bool VRDevice::IsBoundaryVisible()
{
    return m_SDK.IsBoundaryVisible && m_SDK.IsBoundaryVisible();
}
