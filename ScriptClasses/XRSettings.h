/*
 * Reaches the engine's settings and figures for the head-mounted display through static methods,
 * so there is no object to make and no state here but one listener. XRSettings covers what is
 * rendered and shown, XRDevice the display itself, and XRStats the figures of its frames. Loading
 * is not immediate: LoadDeviceByName only asks for a device, and XRDevice::deviceLoaded hears of
 * it later.
 */
#pragma once

#include "ScriptClasses/Cameras.h"
#include "ScriptClasses/RenderTextures.h"

#include <functional>

/// The head-mounted display that the game is shown on:
///
///     if (XR::XRSettings::IsDeviceActive())
///         XR::XRSettings::SetEyeTextureResolutionScale(0.8F);
namespace QuarnEngine::XR
{

#define CALL "QuarnEngine.XR.XRSettings::"
struct XRSettings
{
    static bool GetEnabled() { return CallEngine<CALL "get_enabled", bool>(); }
    static void SetEnabled(bool enabled) { CallEngine<CALL "set_enabled">(enabled); }
    static bool IsDeviceActive() { return CallEngine<CALL "get_isDeviceActive", bool>(); }
    static std::string GetLoadedDeviceName() { return CallEngine<CALL "get_loadedDeviceName", std::string>(); }
    // The array has the type that LoadDeviceByName takes, so it can be passed on as it is; the
    // order of the names then decides which is tried first.
    static Array<String*>* GetSupportedDevices() { return CallEngine<CALL "get_supportedDevices", Array<String*>*>(); }
    /// Loads the first of these devices that can be had, in the next frame.
    static void LoadDeviceByName(Array<String*>* names) { CallEngine<CALL "LoadDeviceByName">(names); }
    static int32_t GetStereoRenderingMode() { return CallEngine<CALL "get_stereoRenderingMode", int32_t>(); }

    // What the game's window shows
    static int32_t GetGameViewRenderMode() { return CallEngine<CALL "get_gameViewRenderMode", int32_t>(); }
    static void SetGameViewRenderMode(int32_t mode) { CallEngine<CALL "set_gameViewRenderMode">(mode); }
    static bool GetShowDeviceView() { return CallEngine<CALL "get_showDeviceView", bool>(); }
    static void SetShowDeviceView(bool shown) { CallEngine<CALL "set_showDeviceView">(shown); }

    // The eyes' pictures
    static float GetEyeTextureResolutionScale() { return CallEngine<CALL "get_eyeTextureResolutionScale", float>(); }
    static void SetEyeTextureResolutionScale(float scale) { CallEngine<CALL "set_eyeTextureResolutionScale">(scale); }
    static int32_t GetEyeTextureWidth() { return CallEngine<CALL "get_eyeTextureWidth", int32_t>(); }
    static int32_t GetEyeTextureHeight() { return CallEngine<CALL "get_eyeTextureHeight", int32_t>(); }
    static int32_t GetDeviceEyeTextureDimension()
    {
        return CallEngine<CALL "get_deviceEyeTextureDimension", int32_t>();
    }
    /// Without a display, the description stays as it was.
    static void GetEyeTextureDesc(RenderTextureDescriptor& desc)
    {
        // Nothing is returned, so a caller can't see directly that there was no display. Start
        // from a description whose values can be told from real ones.
        CallEngine<CALL "get_eyeTextureDesc_Injected">(&desc);
    }
    // The engine names of this pair end in "Internal", unlike those around them, so they can't be
    // guessed from the methods' names.
    static float GetRenderViewportScale() { return CallEngine<CALL "get_renderViewportScaleInternal", float>(); }
    static void SetRenderViewportScale(float scale) { CallEngine<CALL "set_renderViewportScaleInternal">(scale); }
    static float GetOcclusionMaskScale() { return CallEngine<CALL "get_occlusionMaskScale", float>(); }
    static void SetOcclusionMaskScale(float scale) { CallEngine<CALL "set_occlusionMaskScale">(scale); }
    static bool GetUseOcclusionMesh() { return CallEngine<CALL "get_useOcclusionMesh", bool>(); }
    static void SetUseOcclusionMesh(bool used) { CallEngine<CALL "set_useOcclusionMesh">(used); }
};
#undef CALL

#define CALL "QuarnEngine.XR.XRDevice::"
struct XRDevice
{
    static float GetRefreshRate() { return CallEngine<CALL "get_refreshRate", float>(); }
    // Untyped, as nothing here knows what the pointer leads to; the caller must know the loaded
    // device before casting it.
    static void* GetNativePtr() { return CallEngine<CALL "GetNativePtr", void*>(); }
    static int32_t GetTrackingSpaceType() { return CallEngine<CALL "GetTrackingSpaceType", int32_t>(); }
    // May be refused, so check the result; GetTrackingSpaceType tells which type is in force.
    static bool SetTrackingSpaceType(int32_t type) { return CallEngine<CALL "SetTrackingSpaceType", bool>(type); }
    // Mind the sense of the flag: true stops the automatic tracking of this camera, false lets it
    // go on again.
    static void DisableAutoXRCameraTracking(Camera* camera, bool disabled)
    {
        CallEngine<CALL "DisableAutoXRCameraTracking">(camera, disabled);
    }
    static void UpdateEyeTextureMSAASetting() { CallEngine<CALL "UpdateEyeTextureMSAASetting">(); }
    static float GetFovZoomFactor() { return CallEngine<CALL "get_fovZoomFactor", float>(); }
    static void SetFovZoomFactor(float factor) { CallEngine<CALL "set_fovZoomFactor">(factor); }

    // Set this before calling LoadDeviceByName, or the event may come while nobody listens. It
    // holds one function, so a second assignment replaces the first.
    static inline std::function<void(const std::string& name)> deviceLoaded;
};
#undef CALL

/// These return false if the display doesn't tell.
struct XRStats
{
    // The engine writes through the address, so read the variable only after a return of true. The
    // same holds for the two counts below.
    static bool TryGetGPUTimeLastFrame(float& seconds)
    {
        return CallEngine<"QuarnEngine.XR.XRStats::TryGetGPUTimeLastFrame", bool>(&seconds);
    }
    // Names no display, whereas XRDisplaySubsystem::TryGetDroppedFrameCount asks a certain one.
    static bool TryGetDroppedFrameCount(int32_t& count)
    {
        return CallEngine<"QuarnEngine.XR.XRStats::TryGetDroppedFrameCount", bool>(&count);
    }
    static bool TryGetFramePresentCount(int32_t& count)
    {
        return CallEngine<"QuarnEngine.XR.XRStats::TryGetFramePresentCount", bool>(&count);
    }
};

} // namespace QuarnEngine::XR
