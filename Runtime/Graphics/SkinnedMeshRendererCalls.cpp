/*
 * Binds the renderer's properties and methods to the names under which scripts call them. The
 * function given to s_Calls holds all the bindings. Where types match, a member function is bound
 * directly; otherwise SetBones or a small lambda converts script arrays, references and buffers on
 * the way. State and checks stay in SkinnedMeshRenderer.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/ScriptingGraphicsBuffer.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Transform/Transform.h"

// A macro, because adjacent literals are joined when compiled: RENDERER "::BakeMesh" becomes
// "QuarnEngine.SkinnedMeshRenderer::BakeMesh".
#define RENDERER "QuarnEngine.SkinnedMeshRenderer"

static void SetBones(SkinnedMeshRenderer& self, ScriptingArrayPtr transforms)
{
    dynamic_array<int32_t> instanceIDs(kMemTempAlloc);
    ScriptingObjectArrayToInstanceIDs(instanceIDs, transforms);
    dynamic_array<PPtr<Transform>> bones(kMemTempAlloc);
    // Keeps order and count, since each bone belongs to the bind pose at the same index: dropping
    // an entry would shift all that follow. Only IDs are passed on, so no transform is looked up
    // here.
    for (const int32_t id : instanceIDs)
        bones.push_back(PPtr<Transform>(id));
    self.SetBones(bones);
}

static const CoreInternalCalls s_Calls(
    []
    {
        BindProperty<&SkinnedMeshRenderer::GetQuality, &SkinnedMeshRenderer::SetQuality>(RENDERER, "quality");
        BindProperty<&SkinnedMeshRenderer::GetUpdateWhenOffscreen, &SkinnedMeshRenderer::SetUpdateWhenOffscreen>(
            RENDERER, "updateWhenOffscreen");
        BindProperty<&SkinnedMeshRenderer::GetForceMatrixRecalculationPerRender,
                     &SkinnedMeshRenderer::SetForceMatrixRecalculationPerRender>(RENDERER,
                                                                                 "forceMatrixRecalculationPerRender");
        BindProperty<&SkinnedMeshRenderer::GetSkinnedMotionVectors, &SkinnedMeshRenderer::SetSkinnedMotionVectors>(
            RENDERER, "skinnedMotionVectors");
        BindProperty<&SkinnedMeshRenderer::GetRootBone, &SkinnedMeshRenderer::SetRootBone>(RENDERER, "rootBone");
        // The getter is the member, but the setter is the function above, which takes the script's
        // array.
        BindProperty<&SkinnedMeshRenderer::GetBones, &SetBones>(RENDERER, "bones");
        BindProperty<&SkinnedMeshRenderer::GetMesh, &SkinnedMeshRenderer::SetMesh>(RENDERER, "sharedMesh");
        BindProperty<&SkinnedMeshRenderer::GetVertexBufferTarget, &SkinnedMeshRenderer::SetVertexBufferTarget>(
            RENDERER, "vertexBufferTarget");
        BindInternalCall<&SkinnedMeshRenderer::GetBlendShapeWeight>(RENDERER "::GetBlendShapeWeight");
        BindInternalCall<&SkinnedMeshRenderer::SetBlendShapeWeight>(RENDERER "::SetBlendShapeWeight");
        BindInternalCall(RENDERER "::BakeMesh", [](SkinnedMeshRenderer& self, Required<Mesh> mesh, bool useScale)
                         { self.BakeMesh(*mesh, useScale); });
        // GetVertexBuffer returns null while there are no vertices, so the wrapping call has to
        // accept null. Otherwise it receives a new object that the renderer doesn't keep.
        BindInternalCall(RENDERER "::GetVertexBufferImpl", [](SkinnedMeshRenderer& self)
                         { return CreateScriptingGraphicsBuffer(self.GetVertexBuffer()); });
        BindInternalCall(RENDERER "::GetPreviousVertexBufferImpl", [](SkinnedMeshRenderer& self)
                         { return CreateScriptingGraphicsBuffer(self.GetPreviousVertexBuffer()); });
    });
