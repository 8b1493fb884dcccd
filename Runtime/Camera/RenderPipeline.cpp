/*
 * Calls managed code for scriptable render pipelines: announces a change of pipeline, runs the
 * render loop for some cameras, and asks the pipeline's asset for default materials. All of it
 * starts from the wrapper of the current asset, which is null when no such pipeline is set. If a
 * managed method isn't found, nothing is called.
 */
#include "Runtime/Camera/RenderPipeline.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/ScriptableRendering/ScriptableRenderContext.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Threads/CurrentThread.h"

#include <atomic>
#include <utility>

static ScriptingObjectPtr GetPipelineAsset()
{
    MonoBehaviour* const asset = GraphicsSettings::GetCurrentRenderPipeline();
    return asset ? GetOrCreateScriptingWrapper(asset) : nullptr;
}

bool IsScriptableRenderPipelineActive()
{
    static std::atomic<bool> s_IsActive;
    // Only the main thread looks at the asset. Others get the answer of its latest call, which is
    // false until there has been one.
    if (CurrentThread::IsMainThread())
        s_IsActive = GetPipelineAsset() != nullptr;
    return s_IsActive;
}

void CallHandleRenderPipelineChange()
{
    ScriptingInvocation invocation(GetCoreScriptingClasses().RenderPipelineManager_HandleRenderPipelineChange);
    if (!invocation.method)
        return;
    // A change to no pipeline is announced too, with null as the argument.
    invocation.AddObject(GetPipelineAsset());
    invocation.Invoke();
}

void ExecuteScriptableRenderLoop(const dynamic_array<Camera*>& cameras, ScriptingObjectPtr requests)
{
    static bool s_IsRendering;
    if (s_IsRendering)
        LogStringOnce("Recursive rendering is not supported in SRP (are you calling Camera.Render from within a render "
                      "pipeline?).",
                      kError);
    ScriptingInvocation invocation(GetCoreScriptingClasses().RenderPipelineManager_DoRenderLoop_Internal);
    if (!invocation.method)
        return;
    // Done after the check for the method, so that the cameras stay as they are when nothing will
    // be rendered.
    for (Camera* camera : cameras)
        camera->UpdateVelocity();
    ScriptableRenderContext context(cameras);
    invocation.AddObject(GetPipelineAsset());
    // The context is on the stack, so managed code may use the pointer only during this call.
    invocation.AddIntPtr(&context);
    invocation.AddObject(requests);
    const bool wasRendering = std::exchange(s_IsRendering, true);
    invocation.Invoke();
    // Puts the former value back instead of false: after a nested call, the outer one is still
    // rendering.
    s_IsRendering = wasRendering;
}

Material* GetRenderPipelineDefaultMaterial(RenderPipelineMaterial kind)
{
    // Indexed by kind, so the names must keep the order of RenderPipelineMaterial. A kind added
    // without a name would get a null pointer.
    static constexpr const char* kGetters[kPipelineMaterialCount] = {"get_defaultMaterial",
                                                                     "get_defaultParticleMaterial",
                                                                     "get_defaultLineMaterial",
                                                                     "get_defaultTerrainMaterial",
                                                                     "get_defaultUIMaterial",
                                                                     "get_defaultUIOverdrawMaterial",
                                                                     "get_defaultUIETC1SupportedMaterial",
                                                                     "get_default2DMaterial",
                                                                     "get_default2DMaskMaterial"};
    const ScriptingObjectPtr asset = GetPipelineAsset();
    if (!asset)
        return nullptr;
    ScriptingInvocation invocation(asset, kGetters[kind]);
    // The getter is looked up by name. If the asset has none, or it returns null or something that
    // is no material, the result is null.
    const ScriptingObjectPtr material = invocation.method ? invocation.Invoke() : nullptr;
    return material ? dynamic_object_cast<Material>(GetCachedPtrFromScriptingWrapper(material)) : nullptr;
}

PPtr<Material> GetDefaultSpriteMaterial()
{
    // The pipeline's own material comes first; the one from the graphics settings serves when
    // there is no pipeline or it offers none.
    if (const Material* material = GetRenderPipelineDefaultMaterial(kPipelineMaterial2D))
        return material;
    return GetGraphicsSettings().m_SpritesDefaultMaterial;
}
