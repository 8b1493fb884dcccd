#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Graphics/RenderTextures/RenderTextureDesc.h"
#include "Runtime/Modules/ModuleInterfaces.h"

#include <cstdint>

/// The settings of a head-mounted display that scripts and the engine may read and change. Main thread only.
///
/// What a display does not override it does not have: this holds for all five interfaces of VRDeviceInterface.h.
class XRSettingsInterface
{
public:
    virtual bool IsDeviceActive() { return false; }
    virtual bool GetEnabled() { return false; }

    // The part of the eyes' pictures that the game's window shows, as scripts number these modes
    virtual int32_t GetGameViewRenderMode() { return 0; }
    virtual bool SetGameViewRenderMode(int32_t mode) { return false; }
    virtual bool GetShowDeviceView() { return false; }
    virtual void SetShowDeviceView(bool isShown) {}

    // The eyes' textures: their size in proportion to what the display suggests, and in pixels
    virtual float GetEyeTextureResolutionScale() { return 0; }
    virtual void SetEyeTextureResolutionScale(float scale) {}
    virtual int32_t GetEyeTextureWidth() { return 0; }
    virtual int32_t GetEyeTextureHeight() { return 0; }
    virtual RenderTextureDesc GetEyeTextureDesc() { return {}; }
    virtual int32_t GetDeviceEyeTextureDimension() { return -1; } ///< TextureDimension

    /// The part of an eye's texture that is drawn into, in each direction.
    virtual float GetRenderViewportScale() { return 0; }
    virtual void SetRenderViewportScale(float scale) {}

    // The mesh that covers what the lenses hide
    virtual float GetOcclusionMaskScale() { return 1; }
    virtual void SetOcclusionMaskScale(float scale) {}
    virtual bool GetUseOcclusionMesh() { return false; }
    virtual void SetUseOcclusionMesh(bool isUsed) {}

    virtual core::string GetLoadedDeviceName() { return {}; }
    virtual int32_t GetStereoRenderingMode() { return 0; } ///< as scripts number them
    virtual void* GetNativePtr() { return nullptr; }       ///< the device, as its maker's libraries know it
    /// Has the eyes' textures follow the quality settings.
    virtual void UpdateEyeTextureMSAASetting() {}
    virtual void SetFovZoomFactor(float factor) {}
    virtual float GetFovZoomFactor() { return 0; }

    // These return false, and leave the value alone, when the display doesn't tell.
    virtual bool TryGetGPUTimeLastFrame(float& seconds) { return false; }
    virtual bool TryGetDroppedFrameCount(int32_t& count) { return false; }
    virtual bool TryGetFramePresentCount(int32_t& count) { return false; }

    virtual float GetStereoSeparation() { return 0; } ///< between the eyes
    /// The game goes on while the application is inactive.
    virtual bool ShouldRunInBackground() { return false; }

protected:
    ~XRSettingsInterface() = default;
};
