#pragma once

#include "Runtime/CommandBuffers/RenderTargetIdentifier.h"
#include "Runtime/Graphics/RenderTextures/RenderTextureDesc.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Mono/ScriptingTypes.h"

#include <cstddef>

class Camera;
class XRDisplaySubsystem;
struct ScriptableCullingParameters;

// The structs and functions with which render pipelines of the game's own ask a display how to draw. Scripts have the
// same structs.

struct XRRenderPass
{
    void* display = nullptr;
    int32_t index = 0;
    RenderTargetIdentifier target;
    RenderTextureDesc targetDesc;
    bool hasSecondTarget = false;
    RenderTargetIdentifier secondTarget;
    RenderTextureDesc secondTargetDesc;
    bool shouldFillDepth = false;
    uint32_t valueA = 0;
    uint64_t valueB = 0;
};
static_assert(sizeof(XRRenderPass) == 224);

struct XRRenderParameter
{
    Matrix4x4f view;
    Matrix4x4f projection;
    Rectf viewport;
    ScriptingObjectPtr occlusionMesh;
    int32_t textureArraySlice;
    Matrix4x4f previousView;
    bool isPreviousViewValid;
};
static_assert(sizeof(XRRenderParameter) == 224 && offsetof(XRRenderParameter, previousView) == 156);

/// Finds a pass. Returns false when there is no such pass, or its texture isn't there yet.
bool TryGetXRRenderPass(const XRDisplaySubsystem& display, int32_t index, XRRenderPass& pass);
int32_t GetXRRenderParameterCount(const XRRenderPass& pass);
/// Finds a parameter of a pass. Returns false when there is no such parameter.
bool TryGetXRRenderParameter(const XRRenderPass& pass, const Camera& camera, int32_t index,
                             XRRenderParameter& parameter);
/// Finds what the camera would see from there. Returns false when there is no such culling pass.
bool TryGetXRCullingParameters(const XRDisplaySubsystem& display, Camera& camera, int32_t cullingPass,
                               ScriptableCullingParameters& parameters);
