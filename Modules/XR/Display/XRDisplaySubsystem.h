#pragma once

#include "Modules/Subsystems/SubsystemInstance.h"
#include "Modules/XR/Display/XRDisplayFrameLoop.h"
#include "Modules/XR/Rendering/XRDisplayDevice.h"
#include "Modules/XR/Rendering/XRMirrorView.h"
#include "Modules/XR/Textures/XRLateLatching.h"
#include "Modules/XR/Textures/XROcclusionMeshes.h"
#include "Modules/XR/Textures/XRTextureManager.h"

class XRDisplaySubsystemDescriptor;

/// A headset's display that a plug-in serves. Scripts create and start it:
///
///     display->Start();
///     display->GetRenderPassCount()
///
/// From its creation on the engine takes it for the VR device: see XRDisplayDevice. A pause of the player stops it.
/// Main thread only.
class XRDisplaySubsystem final : public SubsystemInstance
{
public:
    int32_t Initialize() override;
    int32_t Start() override;
    void Stop() override;
    void Shutdown() override;
    ScriptingClassPtr GetScriptingClass() const override;

    static XRDisplaySubsystem& FromHandle(void* handle)
    {
        return static_cast<XRDisplaySubsystem&>(*static_cast<SubsystemInstance*>(handle));
    }
    /// Finds the subsystem of a handle. Scripts may keep a handle longer than the subsystem lives: then this returns
    /// null.
    static XRDisplaySubsystem* FindLiving(void* handle);
    void* GetHandle() { return static_cast<SubsystemInstance*>(this); }
    const XRDisplaySubsystemDescriptor& GetDisplayDescriptor() const;

    // --- What scripts set ---

    /// Chooses the layout. Nothing happens for one that the plug-in doesn't support.
    void SetTextureLayout(uint32_t layout);
    void SetScaleOfAllViewports(float scale);
    /// Sets whether the engine's own cameras leave the display alone, because the game draws for it by itself.
    void SetDisableLegacyRenderer(bool isDisabled);
    bool IsLegacyRendererDisabled() const;

    /// Reads a value of XRStats. Returns false for one that has never been set, and writes nothing.
    bool TryGetStat(const char* name, float& value);
    /// Reads a count, which is 0 if it has never been set.
    bool TryGetCount(const char* name, int32_t& count);

    /// Called each frame, before the engine draws: see XRDisplayFrameLoop.
    void RefreshSettings();
    void OnFrameStarted();

    XRDisplayFrameLoop frameLoop{*this};
    XRTextureManager textures;
    XROcclusionMeshes occlusionMeshes;
    XRMirrorView mirrorView{*this};
    XRLateLatching lateLatching;

    uint32_t requestedTextureLayout = 0; ///< 0: the engine chooses
    float fovZoomFactor = 1;
    bool useOcclusionMesh = true;
    bool allowViewportScale = true;
    bool hasFoveatedTextures = false;        ///< some texture is to be drawn more finely in some places
    bool useParentTransformForPoses = false; ///< older plug-ins count from the parent of the camera's transform

private:
    void SetRegistered(bool isRegistered);
    void MakeTexturesWhileStopped();
    static void OnPauseChanged(void* display, bool isPaused);

    XRDisplayDevice m_Device{*this};
    bool m_GoesOnAfterPause = false;
};
