/*
 * Ties script properties of MeshFilter and MeshRenderer to native getters and setters, through a
 * static object whose constructor takes the function that binds them.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"

static const CoreInternalCalls s_Calls(
    []
    {
        BindProperty<&MeshFilter::GetSharedMesh, &MeshFilter::SetSharedMesh>("QuarnEngine.MeshFilter", "sharedMesh");
        // Differs from sharedMesh in reading alone: both names share one setter.
        BindProperty<&MeshFilter::GetInstantiatedMesh, &MeshFilter::SetSharedMesh>("QuarnEngine.MeshFilter", "mesh");

        constexpr const char* kMeshRenderer = "QuarnEngine.MeshRenderer";
        BindProperty<&MeshRenderer::GetAdditionalVertexStreams, &MeshRenderer::SetAdditionalVertexStreams>(
            kMeshRenderer, "additionalVertexStreams");
        BindProperty<&MeshRenderer::GetEnlightenVertexStream, &MeshRenderer::SetEnlightenVertexStream>(
            kMeshRenderer, "enlightenVertexStream");
        // Bound without a setter, so this binding offers the value for reading only.
        BindProperty<[](const MeshRenderer& self) { return int32_t(self.GetRendererData().staticBatchFirstSubMesh); }>(
            kMeshRenderer, "subMeshStartIndex");
    });
