/*
 * Decides whether the device can deform a renderer's mesh, and issues the work for it.
 * CanSkinOnGPU checks the vertex layout, the size and the kernels. SkinOnGPU doesn't repeat those
 * checks, so it is meant for renderers that passed them. It uploads the matrices, lets the shapes
 * and then the bones write the renderer's own vertex buffer, and marks the renderer as skinned
 * only when it got that far.
 */
#include "Runtime/Core/BootConfigParameter.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GpuSkinning.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/Skinning/BlendShapes.h"
#include "Runtime/Graphics/Mesh/Skinning/NormalMatrices.h"
#include "Runtime/Graphics/Mesh/Skinning/SkinnedMeshRendererManager.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <span>
#include <utility>

// How the graphics device moves the vertices of skinned meshes by itself: compute shaders write them from the mesh's
// own buffers, first by the blend shapes, then by the bones. Only the bones' matrices go there in each frame.

namespace
{
ProfilerMarker s_SkinAll("MeshSkinning.GPUSkinning", kProfilerRender);
ProfilerMarker s_SkinOne("MeshSkinning.SkinOnGPU", kProfilerRender);

const BootConfigParameter<bool> s_IsDisabled("disable-gpu-skinning", false);

/// A profiler marker that the device hears of, too.
class DeviceSample
{
public:
    explicit DeviceSample(ProfilerMarker& marker) : m_Marker(marker), m_Sample(marker)
    {
        GetGfxDevice()->BeginProfileEvent(&marker, 0);
    }
    // Runs before the members are destroyed, so the device's event ends inside the sample, just as
    // it began inside it.
    ~DeviceSample() { GetGfxDevice()->EndProfileEvent(&m_Marker); }

private:
    ProfilerMarker& m_Marker;
    const ProfilerMarker::AutoSample m_Sample;
};

/// GpuSkinningChannels, as the shaders expect them: one after the other, with nothing else in the first stream. 0 when
/// it is otherwise.
uint32_t GetChannels(const VertexData& vertices)
{
    constexpr struct
    {
        uint32_t dimension, bit;
    } kVectors[] = {{3, kGpuSkinningPositions}, {3, kGpuSkinningNormals}, {4, kGpuSkinningTangents}};
    uint32_t channels = 0, size = 0;
    for (uint32_t channel = kChannelPosition; channel <= kChannelTangent; ++channel)
    {
        const auto [dimension, bit] = kVectors[channel];
        // Stops at the first vector that is missing or lies elsewhere. Positions, normals and
        // tangents must be at bytes 0, 12 and 24, and the stride must then be 40. With 8 more
        // bytes in the stream the stride is 48, and the answer is 0. Tangents without normals fail
        // as well: the loop ends at size 12, while the stride is larger.
        if (vertices.GetChannel(channel) != ChannelInfo{0, uint8_t(size), kVertexFloat, uint8_t(dimension)})
            break;
        channels |= bit;
        size += dimension * uint32_t(sizeof(float));
    }
    return vertices.GetStream(0).stride == size ? channels : 0;
}
} // namespace

bool IsGPUSkinningEnabled()
{
    return GetGraphicsCaps().m_HasGPUSkinning && GetPlayerSettings().gpuSkinning && !s_IsDisabled.Get();
}

/// Returns false when the processor must do it, or when there is nothing to do.
bool SkinnedMeshRenderer::CanSkinOnGPU() const
{
    // 4,194,240 vertices. Larger meshes are left to the processor.
    constexpr uint32_t kMostVertices = 64 * 65535; // of a dispatch
    if (!m_CachedMesh || m_CachedMesh->GetSubMeshCount() == 0 || m_ClothSlot != kNoCloth)
        return false;
    const VertexData& vertices = m_CachedMesh->GetSharedMeshData().vertices;
    const uint32_t channels = GetChannels(vertices);
    if (channels == 0 || vertices.GetVertexCount() == 0 || vertices.GetVertexCount() > kMostVertices)
        return false;
    const bool hasShapes = CountBlendShapesInUse() > 0, hasBones = CountBones() > 0;
    // Only the passes that will run need a kernel: shapes without weight don't keep a mesh from
    // the device.
    if (hasShapes && !(GetGraphicsCaps().m_HasGPUBlendShapes && IsBlendShapeKernelSupported(channels)))
        return false;
    if (hasBones && !(vertices.GetData() && IsSkinningKernelSupported(GetBonesPerVertex(), channels)))
        return false;
    return hasShapes || hasBones;
}

void SkinnedMeshRenderer::SkinAllOnGPU(SkinnedMeshRenderer* const* renderers, size_t count)
{
    const DeviceSample sample(s_SkinAll);
    for (SkinnedMeshRenderer* renderer : std::span(renderers, count))
        renderer->SkinOnGPU();
}

void SkinnedMeshRenderer::SkinOnGPU()
{
    const uint32_t boneCount = CountBones(), shapeCount = CountBlendShapesInUse();
    // Stops before any vertex buffer is touched, so the renderer isn't marked as skinned with
    // bones missing. Without bones there is nothing to upload, and the shapes go on alone.
    if (!AreBonesInRange(boneCount) || (boneCount > 0 && !UploadBones(boneCount)))
        return;
    m_CachedMesh->CreateMesh();
    GfxBuffer* source = m_CachedMesh->GetSharedMeshRenderingData().vertexBuffers[0];
    if (!source)
        return;

    const DeviceSample sample(s_SkinOne);
    // The shapes begin with a copy of the resting vertices, so their target must allow copies into
    // it.
    const uint32_t targets = GetGraphicsCaps().m_ComputeBufferTargets | (shapeCount > 0 ? kGfxBufferCopyTarget : 0U);
    UpdateVertexBuffer(targets);
    GfxBuffer& moved = *m_Vertices->vertexBuffers[0];
    const VertexData& vertices = m_CachedMesh->GetSharedMeshData().vertices;
    const uint32_t channels = GetChannels(vertices);
    GfxBuffer* borrowed = nullptr;
    // A single pass writes straight into the renderer's buffer. With both, the bones must not read
    // the buffer that they write, so the shapes go into a borrowed one of the same size and
    // stride.
    if (shapeCount > 0 && boneCount > 0)
        borrowed =
            RenderBufferManager::Get()->GetTempGraphicsBuffer(moved.GetDesc().size, targets, moved.GetDesc().stride);
    if (shapeCount > 0)
    {
        GfxBuffer& shaped = borrowed ? *borrowed : moved;
        ApplyBlendShapesOnGPU(*source, shaped, shapeCount, channels);
        // From here on, the bones start from the shaped vertices.
        source = &shaped;
    }
    if (boneCount > 0)
    {
        const uint32_t bonesPerVertex = GetBonesPerVertex();
        // The buffer's size tells whether UploadBones put matrices for normals behind the others.
        // For 30 bones of 64 bytes it is 1920 without them and 3840 with them. In the latter case
        // the device is told 30, the index of the first one; 0 means that there are none.
        const bool hasNormalMatrices = m_BoneBuffer->GetDesc().size > boneCount * sizeof(Matrix4x4f);
        GetGfxDevice()->SkinOnGPU({source, m_CachedMesh->GetBoneWeightGfxBuffer(bonesPerVertex), m_BoneBuffer, &moved,
                                   hasNormalMatrices ? boneCount : 0, vertices.GetVertexCount(), bonesPerVertex,
                                   channels});
    }
    // Given back only after both passes were issued, so that nobody else gets it between them.
    if (borrowed)
        RenderBufferManager::Get()->ReleaseTempGraphicsBuffer(borrowed);
    SetSkinned();
}

/// Uploads the bones' matrices, and behind them those for normals, if the bones need any. Returns false when some are
/// missing.
bool SkinnedMeshRenderer::UploadBones(uint32_t boneCount)
{
    // The block is counted by references. It is released here only on failure; otherwise it goes
    // to UpdateSkinBoneBuffer and isn't touched again.
    auto* bones = NewWithLabel<SharedBoneData>(kMemRenderer, kMemRenderer);
    bones->matrices.resize_uninitialized(boneCount);
    if (!GetSkinMatrices(GetWorldToRootMatrix(), bones->matrices.data(), boneCount))
    {
        bones->Release();
        return false;
    }
    if (NeedNormalMatrices(bones->matrices))
    {
        // Growing may move the array, so the pointers for both halves are taken afterwards. The
        // first half keeps the bones' matrices, from which the second is worked out.
        bones->matrices.resize_uninitialized(2 * boneCount);
        GetNormalMatrices({bones->matrices.data(), boneCount}, bones->matrices.data() + boneCount);
    }
    GfxDevice& device = *GetGfxDevice();
    const size_t size = bones->matrices.size() * sizeof(Matrix4x4f);
    // The size must fit exactly, not just suffice, because SkinOnGPU reads from it whether there
    // are matrices for normals. When a first bone becomes uneven, the size doubles and a new
    // buffer is made; when all are even again, it shrinks back.
    if (!m_BoneBuffer || m_BoneBuffer->GetDesc().size != size)
    {
        RenderBufferManager::ReleaseGraphicsBufferDeferred(m_BoneBuffer);
        GfxBufferDesc desc = {size, sizeof(Matrix4x4f), kGfxBufferStructured};
        desc.id = AllocateGfxResourceID();
        m_BoneBuffer = device.CreateAndInitBuffer(desc, nullptr);
        device.SetBufferName(m_BoneBuffer, GetName());
    }
    device.UpdateSkinBoneBuffer(m_BoneBuffer, bones);
    return true;
}

void SkinnedMeshRenderer::ApplyBlendShapesOnGPU(const GfxBuffer& resting, GfxBuffer& moved, uint32_t shapeCount,
                                                uint32_t channels)
{
    GfxDevice& device = *GetGfxDevice();
    // Each dispatch below changes `moved` in place, on top of the one before. Without this copy
    // they would start from whatever the buffer held.
    device.CopyBuffer(resting.GetDesc().id, moved.GetDesc().id);
    const BlendShapeData& data = m_CachedMesh->GetSharedMeshData().blendShapes;
    const SkinnedMeshRendererManager& manager = SkinnedMeshRendererManager::Get();
    dynamic_array<BlendShapeFrameWeight> frames(kMemTempAlloc);
    CollectActiveBlendShapeFrames(frames, data, shapeCount, m_BlendShapeWeights.data(),
                                  manager.GetMinBlendShapeWeight(), manager.GetMaxBlendShapeWeight());
    GfxBuffer* const shapes = m_CachedMesh->GetBlendShapeGfxBuffer();
    // When no frame is active, the resting vertices are the result.
    for (const BlendShapeFrameWeight& active : frames)
    {
        // All frames share one buffer of shapes, and each dispatch reads only its own range of it.
        const MeshBlendShape& frame = data.shapes[active.shapeIndex];
        device.ApplyBlendShapes({&moved, shapes, frame.firstVertex, frame.vertexCount, channels, active.weight});
    }
}
