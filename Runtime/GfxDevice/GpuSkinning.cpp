/*
 * Runs the engine's own compute shaders that move a mesh's vertices, by bones or towards a blend
 * shape. Bones per vertex and channel bits are first turned into a kernel number, and the support
 * checks and both device methods start from that same number. The device methods then look the
 * shader up, bind their buffers and values, and share one dispatch helper. They skip the draw's
 * work when there is no kernel or no shader, but only the support checks ask whether the device
 * can run the kernel.
 */
#include "Runtime/GfxDevice/GpuSkinning.h"

#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Math/Rounding.h"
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
FastPropertyName s_FirstNormalMatrix("g_FirstNormalMatrix");
FastPropertyName s_MeshVertices("inOutMeshVertices");
FastPropertyName s_BlendShapeVertices("inBlendShapeVertices");
FastPropertyName s_FirstVertex("g_FirstVert");
FastPropertyName s_Weight("g_Weight");

// Bits other than these and positions have no kernel, so both kernel functions turn them away.
constexpr uint32_t kOptionalChannels = kGpuSkinningNormals | kGpuSkinningTangents;

constexpr char kSkinning[] = "Internal-Skinning.compute";
constexpr char kBlendShape[] = "Internal-BlendShape.compute";

/// Returns null, with an error the first time, when it is not there. Each frame asks again.
ComputeShader* FindShader(const char* name)
{
    const int32_t instanceID = GetBuiltinResourceManager().FindInstanceID(ComputeShader::GetClassType(), name);
    Object* const shader = instanceID ? Object::IDToPointer(instanceID) : nullptr;
    // The cast is unchecked, so an object of another class has to count as missing.
    if (shader && shader->IsDerivedFrom(ComputeShader::GetClassType()))
        return static_cast<ComputeShader*>(shader);
    LogStringOnce(core::Format("The resource %s could not be loaded from the resource file!", name), kError);
    return nullptr;
}

// A negative kernel ends here before the lookup, so a combination without a kernel logs no error
// about the resource.
bool IsSupported(const char* name, int32_t kernel)
{
    ComputeShader* const shader = kernel < 0 ? nullptr : FindShader(name);
    return shader && shader->IsSupported(kernel);
}

// Expects the buffers and the other values to be set on the shader already, and adds just the
// vertex count.
void Dispatch(GfxDevice& device, ComputeShader& shader, int32_t kernel, uint32_t vertexCount)
{
    constexpr uint32_t kGroupSize = 64;
    const ProfilerMarker::AutoSample sample(s_Dispatch);
    device.BeginProfileEvent(&s_Dispatch, 0);
    shader.SetInt(s_VertexCount, int32_t(vertexCount));
    // Rounds up so that the last, partly filled group still runs: 100 vertices take 2 groups, 64
    // take 1.
    shader.Dispatch(kernel, int32_t(DivideUp(vertexCount, kGroupSize)), 1, 1);
    device.EndProfileEvent(&s_Dispatch);
}
} // namespace

// Kernels lie in blocks of four, one block for each bone count, with the varying count first. Four
// bones with all channels (7) give variant 3 and so kernel 15.
int32_t GetSkinningKernel(uint32_t bonesPerVertex, uint32_t channels)
{
    if ((channels & ~kOptionalChannels) != kGpuSkinningPositions)
        return -1;
    // Drops the positions bit, which is always set here: channels 1, 3, 5 and 7 become variants 0
    // to 3.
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

// Tangents count only together with normals: channels 1 and 5 both give kernel 0, 3 gives 1, and 7
// gives 2.
int32_t GetBlendShapeKernel(uint32_t channels)
{
    if ((channels & ~kOptionalChannels) != kGpuSkinningPositions)
        return -1;
    if (!(channels & kGpuSkinningNormals))
        return 0;
    return channels & kGpuSkinningTangents ? 2 : 1;
}

bool IsSkinningKernelSupported(uint32_t bonesPerVertex, uint32_t channels)
{
    return IsSupported(kSkinning, GetSkinningKernel(bonesPerVertex, channels));
}

bool IsBlendShapeKernelSupported(uint32_t channels)
{
    return IsSupported(kBlendShape, GetBlendShapeKernel(channels));
}

void GfxDevice::SkinOnGPU(const SkinningDispatch& skin)
{
    const int32_t kernel = GetSkinningKernel(skin.bonesPerVertex, skin.channels);
    ComputeShader* const shader = kernel < 0 ? nullptr : FindShader(kSkinning);
    if (!shader)
        return;
    shader->SetBuffer(kernel, s_Matrices, skin.bones->GetDesc().id);
    shader->SetBuffer(kernel, s_Vertices, skin.vertices->GetDesc().id);
    shader->SetBuffer(kernel, s_Skin, skin.boneWeights->GetDesc().id);
    shader->SetBuffer(kernel, s_OutVertices, skin.output->GetDesc().id);
    shader->SetInt(s_FirstNormalMatrix, int32_t(skin.firstNormalMatrix));
    Dispatch(*this, *shader, kernel, skin.vertexCount);
}

void GfxDevice::ApplyBlendShapes(const BlendShapeDispatch& shape)
{
    const int32_t kernel = GetBlendShapeKernel(shape.channels);
    // With no vertices it returns before the lookup, so an empty shape neither loads the shader
    // nor logs.
    ComputeShader* const shader = kernel < 0 || shape.vertexCount == 0 ? nullptr : FindShader(kBlendShape);
    if (!shader)
        return;
    shader->SetInt(s_FirstVertex, int32_t(shape.firstVertex));
    shader->SetFloat(s_Weight, shape.weight);
    shader->SetBuffer(kernel, s_MeshVertices, shape.vertices->GetDesc().id);
    shader->SetBuffer(kernel, s_BlendShapeVertices, shape.blendShapeVertices->GetDesc().id);
    Dispatch(*this, *shader, kernel, shape.vertexCount);
}
