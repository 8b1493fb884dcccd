/*
 * Connects the script classes for XR displays, their render passes, mirror blits and descriptors
 * to native code by binding functions to full script names. A call arrives with the address of a
 * base class, which Get casts down before the work goes to the display's frame loop, textures,
 * mirror view, late latching or occlusion meshes. Wishes are written into the frame loop's
 * settings and reach the plug-in when the next frame is requested, while passes are read from the
 * frame that is being drawn. Failure shows as false, null or an untouched output, and in one case
 * as an exception that is handed back.
 */
#include "Modules/XR/Display/XRDisplayCalls.h"

#include "Modules/XR/Display/XRDisplaySubsystem.h"
#include "Modules/XR/Display/XRDisplaySubsystemDescriptor.h"
#include "Modules/XR/Textures/XRRenderPasses.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/ScriptableRendering/ScriptableCulling.h"
#include "Runtime/Transform/Transform.h"

// These prefixes are joined to the method's name because adjacent string literals become one. The
// slash marks a type nested in another. The result has to match the script's class and method
// letter for letter, and a wrong name still compiles.
#define DISPLAY "QuarnEngine.XR.XRDisplaySubsystem::"
#define PASS "QuarnEngine.XR.XRDisplaySubsystem/XRRenderPass::"
#define BLIT_DESC "QuarnEngine.XR.XRDisplaySubsystem/XRMirrorViewBlitDesc::"
#define DESCRIPTOR "QuarnEngine.XR.XRDisplaySubsystemDescriptor::"

namespace
{
// Scripts hold the addresses of the base classes.
using Receiver = NativeReceiver<SubsystemInstance>;
using DescriptorReceiver = NativeReceiver<SubsystemDescriptor>;

// The cast moves the address from the base to the whole display if the two differ. Nothing checks
// the type at run time, so this may be bound only to methods of the display's own script class.
XRDisplaySubsystem& Get(Receiver receiver)
{
    return static_cast<XRDisplaySubsystem&>(*receiver);
}
// The result is const: calls read a descriptor and do not change it.
const XRDisplaySubsystemDescriptor& Get(DescriptorReceiver receiver)
{
    return static_cast<const XRDisplaySubsystemDescriptor&>(*receiver);
}

// --- Settings of the next frame ---

template <auto kField>
struct Setting;
// Takes the field's type T out of the member pointer, so that one template serves bool, float and
// integer fields. With &Settings::zNear, T is float and GetValue returns a float. A member of
// another struct does not compile, since the general template has no body.
template <class T, T XRDisplayFrameSettings::*kField>
struct Setting<kField>
{
    static T GetValue(Receiver self) { return Get(self).frameLoop.settings.*kField; }
    // Writes to the main thread's copy. RequestNextFrame copies it for the render thread, so a
    // frame already requested keeps its old value.
    static void SetValue(Receiver self, T value) { Get(self).frameLoop.settings.*kField = value; }
};
// A constant function pointer, which can therefore be a template argument of BindInternalCall. No
// capturing lambda is needed for a plain field.
template <auto kField>
constexpr auto kGet = &Setting<kField>::GetValue;
template <auto kField>
constexpr auto kSet = &Setting<kField>::SetValue;

using Settings = XRDisplayFrameSettings;

// Stores the three vectors together, as GetChanges reports them under the single bit kFocusPlane.
// A change to one of them makes the whole plane count as changed.
void SetFocusPlane(Receiver self, const Vector3f& point, const Vector3f& normal, const Vector3f& velocity)
{
    Settings& settings = Get(self).frameLoop.settings;
    settings.focusPlanePoint = point;
    settings.focusPlaneNormal = normal;
    settings.focusPlaneVelocity = velocity;
}

// Plain fields use kGet and kSet. Lambdas stand where the value comes from the display's state, or
// where setting it takes more than storing a field.
void BindSettings()
{
    // Scripts ask the opposite of what the state holds. Until the plug-in has filled in a state,
    // isTransparent is false and the display counts as opaque.
    BindInternalCall(DISPLAY "get_displayOpaque",
                     [](Receiver self) { return !Get(self).frameLoop.GetState().isTransparent; });
    // Reads what the plug-in reported, whereas the setter below records a wish. A script that sets
    // true can read false until a later poll brings the new state.
    BindInternalCall(DISPLAY "get_contentProtectionEnabled",
                     [](Receiver self) { return Get(self).frameLoop.GetState().isContentProtected; });
    BindInternalCall<kSet<&Settings::isContentProtected>>(DISPLAY "set_contentProtectionEnabled");
    // One number stands for the whole viewport, and the width is taken for it.
    BindInternalCall(DISPLAY "get_scaleOfAllViewports",
                     [](Receiver self) { return Get(self).frameLoop.settings.viewport.width; });
    BindInternalCall(DISPLAY "set_scaleOfAllViewports",
                     [](Receiver self, float scale) { Get(self).SetScaleOfAllViewports(scale); });
    BindInternalCall<kGet<&Settings::renderTargetScale>>(DISPLAY "get_scaleOfAllRenderTargets");
    BindInternalCall<kSet<&Settings::renderTargetScale>>(DISPLAY "set_scaleOfAllRenderTargets");
    BindInternalCall<kGet<&Settings::zNear>>(DISPLAY "get_zNear");
    BindInternalCall<kSet<&Settings::zNear>>(DISPLAY "set_zNear");
    BindInternalCall<kGet<&Settings::zFar>>(DISPLAY "get_zFar");
    BindInternalCall<kSet<&Settings::zFar>>(DISPLAY "set_zFar");
    BindInternalCall<kGet<&Settings::isSRGB>>(DISPLAY "get_sRGB");
    BindInternalCall<kSet<&Settings::isSRGB>>(DISPLAY "set_sRGB");
    BindInternalCall(DISPLAY "get_occlusionMaskScale",
                     [](Receiver self) { return Get(self).occlusionMeshes.GetScale(); });
    BindInternalCall(DISPLAY "set_occlusionMaskScale",
                     [](Receiver self, float scale) { Get(self).occlusionMeshes.SetScale(scale); });
    BindInternalCall<kGet<&Settings::foveatedRenderingLevel>>(DISPLAY "get_foveatedRenderingLevel");
    BindInternalCall<kSet<&Settings::foveatedRenderingLevel>>(DISPLAY "set_foveatedRenderingLevel");
    BindInternalCall<kGet<&Settings::foveatedRenderingFlags>>(DISPLAY "get_foveatedRenderingFlags");
    BindInternalCall<kSet<&Settings::foveatedRenderingFlags>>(DISPLAY "set_foveatedRenderingFlags");
    BindInternalCall<kGet<&Settings::textureLayout>>(DISPLAY "get_textureLayout");
    // Goes through the display rather than kSet, so a plain write to the field from elsewhere
    // would bypass SetTextureLayout.
    BindInternalCall(DISPLAY "set_textureLayout",
                     [](Receiver self, uint32_t layout) { Get(self).SetTextureLayout(layout); });
    // A mask of XRTextureLayout bits: 5 means an array (1) or separate textures (4). It is 0 until
    // the plug-in's answer to the start has been taken over.
    BindInternalCall(DISPLAY "get_supportedTextureLayouts",
                     [](Receiver self) { return Get(self).frameLoop.GetFrame().capabilities.supportedTextureLayouts; });
    // As with content protection, this is the mode that the display reports, not the one that was
    // asked for.
    BindInternalCall(DISPLAY "get_reprojectionMode",
                     [](Receiver self) { return Get(self).frameLoop.GetState().reprojectionMode; });
    BindInternalCall<kSet<&Settings::reprojectionMode>>(DISPLAY "set_reprojectionMode");
    BindInternalCall<&SetFocusPlane>(DISPLAY "SetFocusPlane_Injected");
    // The level belongs to the textures, not to the frame settings, so the plug-in gets no change
    // bit for it.
    BindInternalCall(DISPLAY "SetMSAALevel",
                     [](Receiver self, int32_t samples) { Get(self).textures.SetMSAALevel(samples); });
    BindInternalCall(DISPLAY "get_disableLegacyRenderer",
                     [](Receiver self) { return Get(self).IsLegacyRendererDisabled(); });
    BindInternalCall(DISPLAY "set_disableLegacyRenderer",
                     [](Receiver self, bool isDisabled) { Get(self).SetDisableLegacyRenderer(isDisabled); });
}

// --- Passes ---

void GetRenderParameter(const XRRenderPass& pass, Camera* camera, int32_t index, XRRenderParameter& parameter,
                        ScriptingExceptionPtr* exception)
{
    // The null check has to come first, as the next branch dereferences the camera. Errors are
    // stored through the pointer instead of being thrown, so the function returns normally either
    // way.
    if (!camera)
        *exception = CreateArgumentNullException("camera");
    else if (!TryGetXRRenderParameter(pass, *camera, index, parameter))
        *exception = CreateIndexOutOfRangeException("renderParameterIndex");
}

// Turns the index of a pass into the ID of its texture. FindPass returns null for a negative index
// or one past the end, so with two passes index 2 gives null.
RenderTexture* GetRenderTextureForRenderPass(Receiver self, int32_t index)
{
    const XRRenderPassDesc* const pass = Get(self).frameLoop.GetFrame().FindPass(index);
    return pass ? Get(self).textures.GetRenderTexture(pass->textureID) : nullptr;
}

RenderTexture* GetSharedDepthTextureForRenderPass(Receiver self, int32_t index)
{
    // The depth texture is looked up by the ID of the pass's main texture, so both functions must
    // be given the same index to get a matching pair.
    const XRRenderPassDesc* const pass = Get(self).frameLoop.GetFrame().FindPass(index);
    return pass ? Get(self).textures.GetSharedDepthTexture(pass->textureID) : nullptr;
}

void BindPasses()
{
    BindInternalCall(DISPLAY "MarkTransformLateLatched", [](Receiver self, Transform* transform, int32_t node)
                     { Get(self).lateLatching.MarkTransform(transform, node); });
    BindInternalCall(DISPLAY "Internal_TryBeginRecordingIfLateLatched",
                     [](Receiver self, Camera* camera) { return Get(self).lateLatching.TryBeginRecording(camera); });
    BindInternalCall(DISPLAY "Internal_TryEndRecordingIfLateLatched",
                     [](Receiver self, Camera* camera) { return Get(self).lateLatching.TryEndRecording(camera); });
    BindInternalCall(DISPLAY "GetRenderPassCount",
                     [](Receiver self) { return Get(self).frameLoop.GetFrame().next.renderPassCount; });
    BindInternalCall(DISPLAY "Internal_TryGetRenderPass", [](Receiver self, int32_t index, XRRenderPass& pass)
                     { return TryGetXRRenderPass(Get(self), index, pass); });
    // The camera is tested before it is dereferenced. A null camera gives false and leaves the
    // parameters as they were.
    BindInternalCall(DISPLAY "Internal_TryGetCullingParams",
                     [](Receiver self, Camera* camera, int32_t cullingPass, ScriptableCullingParameters& parameters)
                     { return camera && TryGetXRCullingParameters(Get(self), *camera, cullingPass, parameters); });
    // The receiver here is the pass itself, passed by reference, so no display is cast.
    BindInternalCall(PASS "GetRenderParameterCount_Injected",
                     [](const XRRenderPass& pass) { return GetXRRenderParameterCount(pass); });
    BindInternalCall<&GetRenderParameter>(PASS "GetRenderParameter_Injected");

    // Takes a texture ID, unlike the two calls below, which take the index of a pass.
    BindInternalCall(DISPLAY "GetRenderTexture",
                     [](Receiver self, uint32_t id) { return Get(self).textures.GetRenderTexture(id); });
    BindInternalCall<&GetRenderTextureForRenderPass>(DISPLAY "GetRenderTextureForRenderPass");
    BindInternalCall<&GetSharedDepthTextureForRenderPass>(DISPLAY "GetSharedDepthTextureForRenderPass");
}

// --- Numbers ---

template <ParameterName kName>
bool TryGetStat(Receiver self, float& value)
{
    // The name is a template argument, so each statistic gets a function of its own with the plain
    // signature that scripts call. The name does not have to be passed from the script.
    return Get(self).TryGetStat(kName.text, value);
}
template <ParameterName kName>
bool TryGetCount(Receiver self, int32_t& count)
{
    return Get(self).TryGetCount(kName.text, count);
}

// The quoted names are keys for looking up statistics and have to equal those under which the
// values are recorded. Times and rates are read as floats, the two counts as integers.
void BindStats()
{
    BindInternalCall<&TryGetStat<"GPUAppLastFrameTime">>(DISPLAY "TryGetAppGPUTimeLastFrame");
    BindInternalCall<&TryGetStat<"GPUCompositorLastFrameTime">>(DISPLAY "TryGetCompositorGPUTimeLastFrame");
    BindInternalCall<&TryGetCount<"droppedFrameCount">>(DISPLAY "TryGetDroppedFrameCount");
    BindInternalCall<&TryGetCount<"framePresentCount">>(DISPLAY "TryGetFramePresentCount");
    BindInternalCall<&TryGetStat<"displayRefreshRate">>(DISPLAY "TryGetDisplayRefreshRate");
    BindInternalCall<&TryGetStat<"motionToPhoton">>(DISPLAY "TryGetMotionToPhoton");
}

// --- What the window shows ---

struct ScriptingMirrorViewBlitDesc
{
    // A handle, not an address to be dereferenced. GetBlitParameter looks it up again with
    // FindLiving.
    void* display;
    bool hasNativeBlit;
    bool nativeBlitInvalidatesState;
    int32_t blitCount;
};
// Scripts share this layout: 8 bytes for the handle, 2 for the flags, 2 of padding and 4 for the
// count. A changed field must be changed in the script's struct too.
static_assert(sizeof(ScriptingMirrorViewBlitDesc) == 16);

struct ScriptingBlitParameter
{
    ScriptingObjectPtr texture;
    int32_t textureArraySlice;
    Rectf source;
    Rectf destination;
    uint64_t reserved;
};
// The fields up to the second rectangle take 8 + 4 + 16 + 16 = 44 bytes. Four bytes of padding
// then bring the 64-bit number to 48, and it ends at 56.
static_assert(sizeof(ScriptingBlitParameter) == 56);

bool GetMirrorViewBlitDesc(Receiver self, RenderTexture* target, ScriptingMirrorViewBlitDesc& out, int32_t mode)
{
    XRMirrorBlitDesc desc;
    // On failure the output stays as the caller passed it, so scripts must heed the returned
    // false.
    if (!Get(self).mirrorView.GetBlitDesc(target, mode, desc))
        return false;
    out = {Get(self).GetHandle(), desc.hasNativeBlit, desc.nativeBlitInvalidatesState, desc.blitCount};
    return true;
}

bool AddGraphicsThreadMirrorViewBlit(Receiver self, Held<RenderingCommandBuffer> commands, bool mayInvalidateState,
                                     int32_t mode)
{
    if (commands)
        Get(self).mirrorView.AddNativeBlit(*commands, mayInvalidateState, mode);
    // Tells whether there was a command buffer to record into, not whether the plug-in will draw
    // something.
    return bool(commands);
}

void GetBlitParameter(const ScriptingMirrorViewBlitDesc& desc, int32_t index, ScriptingBlitParameter& out)
{
    // Scripts may keep the description longer than the display lives, so the handle is resolved
    // anew. A display that is gone and an index without a blit end alike: the output is left
    // untouched.
    const XRDisplaySubsystem* const display = XRDisplaySubsystem::FindLiving(desc.display);
    const MirrorBlitParam* const blit = display ? display->mirrorView.FindBlit(index) : nullptr;
    if (!blit)
        return;
    RenderTexture* const texture = display->textures.GetRenderTexture(blit->textureID);
    // A reference to a script object is stored through the helper, while plain values are
    // assigned. A missing texture is stored as null, and the remaining fields are still filled in.
    StoreScriptingReference(&out.texture, texture ? GetOrCreateScriptingWrapper(texture) : nullptr);
    out.textureArraySlice = int32_t(blit->textureArraySlice);
    out.source = blit->source;
    out.destination = blit->destination;
    out.reserved = blit->reserved;
}

void BindMirrorView()
{
    BindInternalCall(DISPLAY "GetPreferredMirrorBlitMode",
                     [](Receiver self) { return Get(self).mirrorView.GetMode(); });
    // Sets the preference directly, whereas the getter above goes through GetMode.
    BindInternalCall(DISPLAY "SetPreferredMirrorBlitMode",
                     [](Receiver self, int32_t mode) { Get(self).mirrorView.preferredMode = mode; });
    BindInternalCall<&GetMirrorViewBlitDesc>(DISPLAY "GetMirrorViewBlitDesc");
    BindInternalCall<&AddGraphicsThreadMirrorViewBlit>(DISPLAY "AddGraphicsThreadMirrorViewBlit");
    BindInternalCall<&GetBlitParameter>(BLIT_DESC "GetBlitParameter_Injected");
}

struct ScriptingMirrorBlitMode
{
    int32_t mode;
    ScriptingStringPtr description;
};

void GetMirrorBlitModeByIndex(DescriptorReceiver self, int32_t index, ScriptingMirrorBlitMode& out)
{
    const dynamic_array<MirrorViewBlitModeDesc>& modes = Get(self).mirrorBlitModes;
    // The cast lets one comparison catch negative indices as well: -1 becomes 4294967295, which is
    // past the end of the list.
    if (uint32_t(index) >= modes.size())
        return;
    // The mode's number comes from the list's entry and need not equal the index.
    out.mode = modes[index].blitMode;
    StoreScriptingReference(&out.description, scripting_string_new(modes[index].blitModeDesc));
}

void BindDescriptor()
{
    // These calls need only the descriptor, so scripts can ask them without a display.
    BindInternalCall(DESCRIPTOR "get_disablesLegacyVr",
                     [](DescriptorReceiver self) { return Get(self).disablesLegacyVr; });
    BindInternalCall(DESCRIPTOR "get_enableBackBufferMSAA",
                     [](DescriptorReceiver self) { return Get(self).enableBackBufferMSAA; });
    BindInternalCall(DESCRIPTOR "GetAvailableMirrorBlitModeCount",
                     [](DescriptorReceiver self) { return int32_t(Get(self).mirrorBlitModes.size()); });
    BindInternalCall<&GetMirrorBlitModeByIndex>(DESCRIPTOR "GetMirrorBlitModeByIndex");
}
} // namespace

// Only ties names to functions. No display is needed until a script makes one of the calls.
void BindXRDisplays()
{
    BindSettings();
    BindPasses();
    BindStats();
    BindMirrorView();
    BindDescriptor();
}
