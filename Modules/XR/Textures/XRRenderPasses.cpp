/*
 * Translates what an XR display's current frame describes into the structs that scriptable render
 * pipelines work with. A pass is fetched first; its parameters are then asked for with that pass,
 * which carries only the display's handle and an index. The description is therefore looked up
 * anew in each call, and a display that is gone gives no parameters. Culling does not use such a
 * pass but reads the frame's next description directly.
 */
#include "Modules/XR/Textures/XRRenderPasses.h"

#include "Modules/XR/Display/XRDisplaySubsystem.h"
#include "Modules/XR/Display/XREyeMatrices.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/ScriptableRendering/ScriptableCulling.h"

static RenderTargetIdentifier IdentifyTarget(const RenderTexture& texture)
{
    return {{kRenderTargetRenderTexture, -1, texture.GetInstanceID()}, nullptr, {}};
}

bool TryGetXRRenderPass(const XRDisplaySubsystem& display, int32_t index, XRRenderPass& pass)
{
    const XRRenderPassDesc* const desc = display.frameLoop.GetFrame().FindPass(index);
    if (!desc)
        return false;
    // An unknown index leaves the caller's pass alone, but from here on it is reset, so a missing
    // texture leaves an empty pass.
    pass = XRRenderPass();
    const RenderTexture* const texture = display.textures.GetRenderTexture(desc->textureID);
    if (!texture)
        return false;
    pass.display = const_cast<XRDisplaySubsystem&>(display).GetHandle();
    pass.index = index;
    pass.target = IdentifyTarget(*texture);
    pass.targetDesc = texture->GetDescriptor();
    // The second target is optional: without its texture hasSecondTarget keeps its default and the
    // pass is still valid.
    if (const RenderTexture* const second = display.textures.GetRenderTexture(desc->secondTextureID))
    {
        pass.hasSecondTarget = true;
        pass.secondTarget = IdentifyTarget(*second);
        pass.secondTargetDesc = second->GetDescriptor();
    }
    pass.shouldFillDepth = display.textures.HasDepth(desc->textureID);
    pass.valueA = desc->valueA;
    pass.valueB = desc->valueB;
    return true;
}

// Null when the display no longer lives or its current frame has no such pass.
static const XRRenderPassDesc* FindDesc(const XRRenderPass& pass)
{
    const XRDisplaySubsystem* const display = XRDisplaySubsystem::FindLiving(pass.display);
    return display ? display->frameLoop.GetFrame().FindPass(pass.index) : nullptr;
}

int32_t GetXRRenderParameterCount(const XRRenderPass& pass)
{
    const XRRenderPassDesc* const desc = FindDesc(pass);
    return desc ? desc->parameterCount : 0;
}

bool TryGetXRRenderParameter(const XRRenderPass& pass, const Camera& camera, int32_t index,
                             XRRenderParameter& parameter)
{
    constexpr float kNothing = 1e-5F;
    const XRRenderPassDesc* const desc = FindDesc(pass);
    // The index has to be below both the pass's own count and the fixed limit.
    if (!desc || index < 0 || index >= desc->parameterCount || index >= int32_t(XRRenderPassDesc::kMostParameters))
        return false;
    // FindDesc has just found the display alive, so the handle can be resolved without another
    // check.
    const XRDisplaySubsystem& display = XRDisplaySubsystem::FromHandle(pass.display);
    const XRRenderParameterDesc& eye = desc->parameters[index];
    parameter.view = GetXRViewMatrix(display, eye.position, eye.rotation, &camera);
    parameter.projection = GetXRProjectionMatrix(display, eye.projection, camera);
    parameter.viewport =
        eye.viewport.width <= kNothing || eye.viewport.height <= kNothing ? Rectf(0, 0, 1, 1) : eye.viewport;
    parameter.textureArraySlice = int32_t(eye.textureArraySlice);
    parameter.isPreviousViewValid = false; // only displays that move things at the last moment know it
    // Null unless the display uses occlusion meshes and UpdateMeshObjects has made this one.
    Mesh* const mesh = display.useOcclusionMesh ? display.occlusionMeshes.GetMeshObject(eye.occlusionMeshID) : nullptr;
    StoreScriptingReference(&parameter.occlusionMesh, mesh ? GetOrCreateScriptingWrapper(mesh) : nullptr);
    return true;
}

bool TryGetXRCullingParameters(const XRDisplaySubsystem& display, Camera& camera, int32_t cullingPass,
                               ScriptableCullingParameters& parameters)
{
    // The cast makes negative passes huge, so they are refused too.
    if (uint32_t(cullingPass) >= XRNextFrameDesc::kMostPasses)
        return false;
    const XRCullingPassDesc& desc = display.frameLoop.GetFrame().next.cullingPasses[cullingPass];
    // Both matrices are computed while the camera still has its own state, since both calls take
    // the camera.
    const Matrix4x4f view = GetXRViewMatrix(display, desc.position, desc.rotation, &camera);
    const Matrix4x4f projection = GetXRProjectionMatrix(display, desc.projection, camera);
    parameters = ScriptableCullingParameters();
    CameraMatrixState saved;
    camera.SaveMatrixState(saved);
    // The engine's culling reads the camera, so it wears the display's matrices for this one call.
    // They are put back before the result is looked at, so a failure leaves the camera unchanged
    // as well.
    camera.SetWorldToCameraMatrix(view);
    camera.SetProjectionMatrix(projection);
    const bool isFilled = GetScriptableCullingParameters(camera, parameters);
    camera.RestoreMatrixState(saved);
    if (!isFilled)
        return false;
    // Set only now, because the call above fills the whole struct. The view applies first, then
    // the projection. The option is added to those already chosen.
    parameters.cullingMatrix = projection * view;
    parameters.stereoViewMatrix = view;
    parameters.stereoProjectionMatrix = projection;
    parameters.stereoSeparation = desc.stereoSeparation;
    parameters.options |= kScriptableCullStereo;
    return true;
}
