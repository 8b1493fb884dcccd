#include "Runtime/GfxDevice/GpuSkinning.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Player/BuiltinResourceManager.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/Compute/ComputeShader.h"

namespace
{
ProfilerMarker s_Dispatch("ComputeSkinningDispatch", kProfilerRender);

FastPropertyName s_Matrices("inMatrices");
FastPropertyName s_Vertices("inVertices");
FastPropertyName s_Skin("inSkin");
FastPropertyName s_OutVertices("outVertices");
FastPropertyName s_VertexCount("g_VertCount");
FastPropertyName s_MeshVertices("inOutMeshVertices");
FastPropertyName s_BlendShapeVertices("inBlendShapeVertices");
FastPropertyName s_FirstVertex("g_FirstVert");
FastPropertyName s_Weight("g_Weight");

constexpr uint32_t kOptionalChannels = kGpuSkinningNormals | kGpuSkinningTangents;

/// Looked up until it is there.
ComputeShader* GetShader(ComputeShader*& shader, const char* name)
{
    if (!shader)
        shader = GetBuiltinResourceManager().GetResource<ComputeShader>(name);
    return shader;
}

void Dispatch(GfxDevice& device, ComputeShader& shader, int32_t kernel, uint32_t vertexCount)
{
    constexpr uint32_t kGroupSize = 64;
    const ProfilerMarker::AutoSample sample(s_Dispatch);
    device.BeginProfileEvent(&s_Dispatch, 0);
    shader.SetInt(s_VertexCount, int32_t(vertexCount));
    shader.Dispatch(kernel, int32_t((vertexCount + kGroupSize - 1) / kGroupSize), 1, 1);
    device.EndProfileEvent(&s_Dispatch);
}
} // namespace

int32_t GetSkinningKernel(uint32_t bonesPerVertex, uint32_t channels)
{
    if ((channels & ~kOptionalChannels) != kGpuSkinningPositions)
        return -1;
    const int32_t variant = int32_t(channels >> 1);
    switch (bonesPerVertex)
    {
    case 1:
        return 4 + variant;
    case 2:
        return 8 + variant;
    case 4:
        return 12 + variant;
    case 255:
        return variant;
    default:
        return -1;
    }
}

int32_t GetBlendShapeKernel(uint32_t channels)
{
    if ((channels & ~kOptionalChannels) != kGpuSkinningPositions)
        return -1;
    if (!(channels & kGpuSkinningNormals))
        return 0;
    return channels & kGpuSkinningTangents ? 2 : 1;
}

void GfxDevice::SkinOnGPU(const SkinningDispatch& skin)
{
    static ComputeShader* s_Shader;
    const int32_t kernel = GetSkinningKernel(skin.bonesPerVertex, skin.channels);
    if (kernel < 0 || !GetShader(s_Shader, "Internal-Skinning.compute"))
        return;
    s_Shader->SetBuffer(kernel, s_Matrices, skin.bones->GetDesc().id);
    s_Shader->SetBuffer(kernel, s_Vertices, skin.vertices->GetDesc().id);
    s_Shader->SetBuffer(kernel, s_Skin, skin.boneWeights->GetDesc().id);
    s_Shader->SetBuffer(kernel, s_OutVertices, skin.output->GetDesc().id);
    Dispatch(*this, *s_Shader, kernel, skin.vertexCount);
}

void GfxDevice::ApplyBlendShapes(const BlendShapeDispatch& shape)
{
    static ComputeShader* s_Shader;
    const int32_t kernel = GetBlendShapeKernel(shape.channels);
    if (kernel < 0 || shape.vertexCount == 0 || !GetShader(s_Shader, "Internal-BlendShape.compute"))
        return;
    s_Shader->SetInt(s_FirstVertex, int32_t(shape.firstVertex));
    s_Shader->SetFloat(s_Weight, shape.weight);
    s_Shader->SetBuffer(kernel, s_MeshVertices, shape.vertices->GetDesc().id);
    s_Shader->SetBuffer(kernel, s_BlendShapeVertices, shape.blendShapeVertices->GetDesc().id);
    Dispatch(*this, *s_Shader, kernel, shape.vertexCount);
}
