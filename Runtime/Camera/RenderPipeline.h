#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Mono/ScriptingTypes.h"

#include <cstdint>

class Camera;
class Material;
template <class T>
class PPtr;

// Games may bring a render pipeline of their own, written in scripts, in place of the engine's. Its asset is a
// scriptable object: see GraphicsSettings::GetCurrentRenderPipeline.

/// Other threads get the answer that the main thread got last.
bool IsScriptableRenderPipelineActive();
/// Lets the pipeline draw what the cameras see. See ScriptableRenderContext. `requests` are what a script wants of a
/// single camera, in the pipeline's own terms, or null.
void ExecuteScriptableRenderLoop(const dynamic_array<Camera*>& cameras, ScriptingObjectPtr requests = nullptr);

/// Call it before each rendering. Scripts switch to another pipeline when its asset was replaced.
void CallHandleRenderPipelineChange();

/// The materials with which new renderers begin.
enum RenderPipelineMaterial : uint32_t
{
    kPipelineMaterialStandard,
    kPipelineMaterialParticle,
    kPipelineMaterialLine,
    kPipelineMaterialTerrain,
    kPipelineMaterialUI,
    kPipelineMaterialUIOverdraw,
    kPipelineMaterialUIWithoutAlpha,
    kPipelineMaterial2D,
    kPipelineMaterial2DMask,
    kPipelineMaterialCount
};
/// Returns null when there is no pipeline, or the pipeline leaves the choice to the engine.
Material* GetRenderPipelineDefaultMaterial(RenderPipelineMaterial kind);
/// The pipeline's, or that of the graphics settings.
PPtr<Material> GetDefaultSpriteMaterial();
