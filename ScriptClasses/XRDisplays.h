/*
 * Wraps the engine's display subsystem in thin methods that send the object and their arguments to
 * engine functions found by name. A frame is read from the outside in: GetRenderPassCount bounds
 * the index for TryGetRenderPass, and the pass it fills then answers GetRenderParameterCount and
 * GetRenderParameter for its views. Larger results are written through an address into a struct of
 * the caller, so the struct layouts are part of the contract with the engine. The descriptor
 * creates the subsystem and lists the mirror modes.
 */
#pragma once

#include "ScriptClasses/CommandBuffers.h"
#include "ScriptClasses/RenderPipelines.h"
#include "ScriptClasses/Subsystems.h"

/// Headsets' displays that plug-ins serve:
///
///     auto* descriptors = SubsystemManager::GetSubsystemDescriptors<XR::XRDisplaySubsystemDescriptor>();
///     auto* display = As<XR::XRDisplaySubsystem>((*descriptors)[0]->Create());
///     display->Start();
namespace QuarnEngine::XR
{

// Adjacent string literals join, so CALL "get_textureLayout" becomes
// "QuarnEngine.XR.XRDisplaySubsystem::get_textureLayout". The macro is undefined after the struct
// so that the next one can set its own prefix.
#define CALL "QuarnEngine.XR.XRDisplaySubsystem::"
struct XRDisplaySubsystem : IntegratedSubsystem
{
    XRDisplaySubsystem() {}

    /// A part of a frame that is drawn at once.
    struct XRRenderPass
    {
        // The engine writes this through a plain pointer, so the order, types and sizes of the
        // fields must stay as they are.
        struct XRRenderParameter
        {
            Matrix4x4 view;
            Matrix4x4 projection;
            Rect viewport;
            Mesh* occlusionMesh = nullptr;
            int32_t textureArraySlice = 0;
            Matrix4x4 previousView;
            bool isPreviousViewValid = false;
        };

        // Here `this` is the pass and not the display, so fill the pass with TryGetRenderPass
        // first: a default one still has a null `display`. The slash in the name leads to a nested
        // type.
        int32_t GetRenderParameterCount() const
        {
            return CallEngine<"QuarnEngine.XR.XRDisplaySubsystem/XRRenderPass::GetRenderParameterCount_Injected",
                              int32_t>(this);
        }
        void GetRenderParameter(Camera* camera, int32_t index, XRRenderParameter& parameter) const
        {
            CallEngine<"QuarnEngine.XR.XRDisplaySubsystem/XRRenderPass::GetRenderParameter_Injected">(
                this, camera, index, &parameter);
        }

        void* display = nullptr;
        int32_t renderPassIndex = 0;
        Rendering::RenderTargetIdentifier renderTarget{nullptr};
        RenderTextureDescriptor renderTargetDesc;
        // Tells whether the second target and its description below hold anything; look at it
        // before using them.
        bool hasSecondRenderTarget = false;
        Rendering::RenderTargetIdentifier secondRenderTarget{nullptr};
        RenderTextureDescriptor secondRenderTargetDesc;
        bool shouldFillOutDepth = false;
        uint32_t cullingPassIndex = 0;
        uint64_t providerValue = 0;
    };

    // What it is to do in the next frame
    float GetScaleOfAllRenderTargets() { return CallEngine<CALL "get_scaleOfAllRenderTargets", float>(this); }
    void SetScaleOfAllRenderTargets(float scale) { CallEngine<CALL "set_scaleOfAllRenderTargets">(this, scale); }
    float GetScaleOfAllViewports() { return CallEngine<CALL "get_scaleOfAllViewports", float>(this); }
    void SetScaleOfAllViewports(float scale) { CallEngine<CALL "set_scaleOfAllViewports">(this, scale); }
    uint32_t GetTextureLayout() { return CallEngine<CALL "get_textureLayout", uint32_t>(this); }
    void SetTextureLayout(uint32_t layout) { CallEngine<CALL "set_textureLayout">(this, layout); }
    void SetMSAALevel(int32_t samples) { CallEngine<CALL "SetMSAALevel">(this, samples); }

    /// Returns whether the game draws for the display by itself.
    bool GetDisableLegacyRenderer() { return CallEngine<CALL "get_disableLegacyRenderer", bool>(this); }
    void SetDisableLegacyRenderer(bool disabled) { CallEngine<CALL "set_disableLegacyRenderer">(this, disabled); }

    bool IsDisplayOpaque() { return CallEngine<CALL "get_displayOpaque", bool>(this); }
    int32_t GetRenderPassCount() { return CallEngine<CALL "GetRenderPassCount", int32_t>(this); }
    // Indexes run from 0 to GetRenderPassCount() - 1. Use the pass only after a return of true.
    bool TryGetRenderPass(int32_t index, XRRenderPass& pass)
    {
        return CallEngine<CALL "Internal_TryGetRenderPass", bool>(this, index, &pass);
    }
    // Takes the cullingPassIndex of a filled pass, which need not equal the index that the pass
    // was fetched with.
    bool TryGetCullingParameters(Camera* camera, int32_t cullingPass,
                                 Rendering::ScriptableCullingParameters& parameters)
    {
        return CallEngine<CALL "Internal_TryGetCullingParams", bool>(this, camera, cullingPass, &parameters);
    }
    RenderTexture* GetRenderTextureForRenderPass(int32_t index)
    {
        return CallEngine<CALL "GetRenderTextureForRenderPass", RenderTexture*>(this, index);
    }

    int32_t GetPreferredMirrorBlitMode() { return CallEngine<CALL "GetPreferredMirrorBlitMode", int32_t>(this); }
    void SetPreferredMirrorBlitMode(int32_t mode) { CallEngine<CALL "SetPreferredMirrorBlitMode">(this, mode); }
    bool TryGetDisplayRefreshRate(float& rate)
    {
        return CallEngine<CALL "TryGetDisplayRefreshRate", bool>(this, &rate);
    }
    bool TryGetDroppedFrameCount(int32_t& count)
    {
        return CallEngine<CALL "TryGetDroppedFrameCount", bool>(this, &count);
    }

    // A plain function pointer: a lambda without captures converts to it, one with captures
    // doesn't compile. Each display has its own, and a second assignment replaces the first. It
    // isn't told which display called.
    void (*displayFocusChanged)(bool focus) = nullptr;
};
#undef CALL

#define CALL "QuarnEngine.XR.XRDisplaySubsystemDescriptor::"
struct XRDisplaySubsystemDescriptor : IntegratedSubsystemDescriptor
{
    XRDisplaySubsystemDescriptor() {}

    struct MirrorBlitMode
    {
        int32_t mode = 0;
        String* description = nullptr;
    };

    bool DisablesLegacyVR() { return CallEngine<CALL "get_disablesLegacyVr", bool>(this); }
    bool IsBackBufferMSAAEnabled() { return CallEngine<CALL "get_enableBackBufferMSAA", bool>(this); }
    int32_t GetAvailableMirrorBlitModeCount()
    {
        return CallEngine<CALL "GetAvailableMirrorBlitModeCount", int32_t>(this);
    }
    // Returns nothing, so a bad index isn't reported. Stay below
    // GetAvailableMirrorBlitModeCount(): with a count of 3, that is 0 to 2.
    void GetMirrorBlitModeByIndex(int32_t index, MirrorBlitMode& mode)
    {
        CallEngine<CALL "GetMirrorBlitModeByIndex">(this, index, &mode);
    }
};
#undef CALL

} // namespace QuarnEngine::XR
