/*
 * Moves the vertices of skinned meshes with jobs and gets the results drawn. SkinAll passes
 * renderers that the device can skin to SkinAllOnGPU; for the others DescribeSkin gathers the
 * input, PlaceBones fills in the bone matrices, and geometry jobs write into the renderer's own
 * vertex buffer. m_VerticesFence stands for a job that may still be writing there, so
 * WaitForVertices has to run before that buffer is drawn, replaced or released. AddAsRenderNode
 * skins on the spot when the vertices are stale, then puts the moved buffer in the place of the
 * mesh's first stream.
 */
#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/GfxDevice/VertexFormat.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/Skinning/SkinMeshInfo.h"
#include "Runtime/Graphics/Mesh/Skinning/SkinnedMeshRendererManager.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Jobs/JobBlocks.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/ClothModuleInterface.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

// How the vertices of skinned meshes are moved: jobs write them straight into buffers of the graphics device. What the
// device does by itself stands in SkinnedMeshOnGPU.cpp.

// --- What moves them ---

/// Counts up to the last shape that shows.
uint32_t SkinnedMeshRenderer::CountBlendShapesInUse() const
{
    constexpr float kLeastWeight = 1e-4F;
    const BlendShapeData& data = m_CachedMesh->GetSharedMeshData().blendShapes;
    // The two arrays may differ in length, so only shapes that have both a weight and a channel
    // count.
    const size_t count = std::min(m_BlendShapeWeights.size(), data.channels.size());
    const auto isNegative = [](float weight) { return weight < 0; };
    if (std::any_of(data.fullWeights.begin(), data.fullWeights.end(), isNegative))
        return uint32_t(count); // a weight of 0 shows something, too
    size_t used = count;
    // Searches from the end, since the weights are later copied as one run from index 0. Weights
    // {0, 40, 0} give 2: the last is dropped, the first stays although it shows nothing. The
    // negated comparison drops a NaN as well.
    while (used > 0 && !(std::abs(m_BlendShapeWeights[used - 1]) > kLeastWeight))
        --used;
    return uint32_t(used);
}

// The number comes from the bind poses, not from m_Bones, and is 0 for a mesh without bone weights
// even if it has bind poses.
uint32_t SkinnedMeshRenderer::CountBones() const
{
    const SharedMeshData& mesh = m_CachedMesh->GetSharedMeshData();
    return mesh.HasBoneWeights() ? uint32_t(mesh.bindPoses.size()) : 0;
}

// The vertices' bone indices select skin matrices, so an index of boneCount or more would read
// past the end of them.
bool SkinnedMeshRenderer::AreBonesInRange(uint32_t boneCount) const
{
    if (boneCount == 0 || m_CachedMesh->BoneIndicesWithinRange(boneCount))
        return true;
    LogErrorObject(GetInstanceID(), "Bone weights do not match bones.");
    return false;
}

// Brings the bone transforms up to date and computes at once. PlaceBones calls the two halves
// separately, so that only the second runs in jobs.
bool SkinnedMeshRenderer::GetSkinMatrices(const Matrix4x4f& worldToSpace, Matrix4x4f* matrices, uint32_t count)
{
    UpdateBoneTransforms();
    return ComputeSkinMatrices(worldToSpace, matrices, count);
}

bool SkinnedMeshRenderer::ComputeSkinMatrices(const Matrix4x4f& worldToSpace, Matrix4x4f* matrices, uint32_t count)
{
    if (!GetBoneMatrices(worldToSpace, matrices, count))
        return false;
    const dynamic_array<Matrix4x4f>& bindPoses = m_CachedMesh->GetSharedMeshData().bindPoses;
    // Each matrix first holds bone to target space and is then overwritten by its product with the
    // bind pose, which takes a vertex from mesh space to the bone's space. Only the upper three
    // rows matter, as these transforms are affine.
    for (uint32_t i = 0; i < count; ++i)
        MultiplyMatrices3x4(matrices[i], bindPoses[i], matrices[i]);
    return true;
}

// Leaves the scale of the root out, so the skinned vertices contain it already: a ribbon 4 units
// high under a scale of 2 comes out 8 units high.
Matrix4x4f SkinnedMeshRenderer::GetWorldToRootMatrix() const
{
    const Transform& root = GetActualRootBone();
    Matrix4x4f worldToRoot;
    worldToRoot.SetTRInverse(root.GetPosition(), root.GetRotation());
    return worldToRoot;
}

SkinMeshInfo* SkinnedMeshRenderer::PrepareSkin()
{
    return PrepareSkin(GetWorldToRootMatrix());
}

// The caller owns the result and has to release it or hand it to a job. Null means that there is
// nothing to move or that the bone matrices could not be found; in the second case the description
// is released here.
SkinMeshInfo* SkinnedMeshRenderer::PrepareSkin(const Matrix4x4f& worldToSpace)
{
    SkinMeshInfo* const info = DescribeSkin();
    if (!info || info->boneCount == 0 || GetSkinMatrices(worldToSpace, info->skinMatrices, uint32_t(info->boneCount)))
        return info;
    ReleaseSkinMeshInfo(info);
    return nullptr;
}

// Fills in everything but the bone matrices, which PrepareSkin or PlaceBones add. Null is returned
// for a missing or empty mesh, for bone indices out of range and for positions in a format that
// cannot be moved.
SkinMeshInfo* SkinnedMeshRenderer::DescribeSkin()
{
    if (!m_CachedMesh || m_CachedMesh->GetSubMeshCount() == 0)
        return nullptr;
    const SharedMeshData& mesh = m_CachedMesh->GetSharedMeshData();
    const VertexData& vertices = mesh.vertices;
    if (!vertices.GetData() || vertices.GetVertexCount() == 0)
        return nullptr;
    const uint32_t boneCount = CountBones();
    if (!AreBonesInRange(boneCount))
        return nullptr;

    const uint32_t shapeCount = CountBlendShapesInUse();
    SkinMeshInfo* info = AllocateSkinMeshInfo(int32_t(boneCount), int32_t(shapeCount));
    info->boneCount = int32_t(boneCount);
    info->vertexCount = int32_t(vertices.GetVertexCount());
    if (boneCount > 0)
    {
        size_t size;
        info->bonesPerVertex = int32_t(GetBonesPerVertex());
        info->boneInfluences = mesh.GetBoneWeights(uint32_t(info->bonesPerVertex), size);
    }
    else if (m_ClothSlot != kNoCloth)
        info->skinMatrices[0] = Matrix4x4f(GetActualRootBone().GetWorldScale()); // scales the cloth as bones would
    else
        info->skinMatrices = nullptr;

    if (shapeCount > 0)
    {
        const SkinnedMeshRendererManager& manager = SkinnedMeshRendererManager::Get();
        // The weights are copied, so a later change to m_BlendShapeWeights does not reach a job
        // that is already scheduled.
        std::copy_n(m_BlendShapeWeights.data(), shapeCount, info->blendShapeWeights);
        info->blendShapeWeightCount = shapeCount;
        info->blendShapeData = &mesh.blendShapes;
        info->minBlendShapeWeight = manager.GetMinBlendShapeWeight();
        info->maxBlendShapeWeight = manager.GetMaxBlendShapeWeight();
    }

    // Skinning reads and writes a single stream of floats, so a channel qualifies only if it lies
    // in stream 0 with exactly the expected number of floats.
    const auto isInFirstStream = [&](uint32_t channel, uint32_t dimension)
    {
        const ChannelInfo& place = vertices.GetChannel(channel);
        return place.stream == 0 && place.format == kVertexFloat && place.dimension == dimension;
    };
    // A mesh that neither bones, shapes nor a cloth's scale would move gets through with any
    // position format, because its vertices are not computed anew.
    if ((boneCount > 0 || shapeCount > 0 || info->skinMatrices) && !isInFirstStream(kChannelPosition, 3))
    {
        ReleaseSkinMeshInfo(info); // only floats can be moved
        return nullptr;
    }
    info->sourceVertices = vertices.GetData() + vertices.GetStream(0).offset;
    info->stride = int32_t(vertices.GetStream(0).stride);
    info->hasNormals = isInFirstStream(kChannelNormal, 3);
    // Tangents are moved only along with normals; a mesh with tangents alone has them treated as
    // absent.
    info->hasTangents = info->hasNormals && isInFirstStream(kChannelTangent, 4);
    // The source vertices, bone influences and blend shapes above are pointers into the mesh's
    // data. This reference keeps that data alive until the skin is released, even if the mesh
    // changes meanwhile.
    info->sharedMeshData = m_CachedMesh->AcquireSharedMeshData();
    return info;
}

SkinMeshInfo* SkinnedMeshRenderer::PrepareSkinInMemory()
{
    SkinMeshInfo* info = PrepareSkin();
    if (!info)
        return nullptr;
    // The factors are widened to size_t before they are multiplied, so a large mesh does not
    // overflow 32 bits. The skin points into this array, which therefore must not be resized until
    // the skin has been used.
    m_SkinnedVertices.resize_uninitialized(size_t(uint32_t(info->vertexCount)) * uint32_t(info->stride));
    info->outputVertices = m_SkinnedVertices.data();
    return info;
}

// --- Where they go ---

void SkinnedMeshRenderer::WaitForVertices()
{
    if (m_VerticesFence.record)
        GetGfxDevice()->PutGeometryJobFence(m_VerticesFence);
    // With the fence cleared, a second call returns without asking the device again.
    m_VerticesFence = {};
}

// Marks the vertices as belonging to this frame as soon as the work is scheduled; whether it is
// finished is for m_VerticesFence to tell. Clearing m_HasReaders means that readers have to ask
// again for each skinning.
void SkinnedMeshRenderer::SetSkinned()
{
    m_NeedsSkinning = m_HasReaders = false;
    m_VerticesFrame = GetRendererUpdateManager().GetFrameCount();
}

void SkinnedMeshRenderer::ReleaseVertexBuffers()
{
    // A job may still be writing into the buffers, so they can be dropped only after the wait.
    WaitForVertices();
    m_Vertices = {};
    m_PreviousVertices = {};
    RenderBufferManager::ReleaseGraphicsBufferDeferred(std::exchange(m_BoneBuffer, nullptr));
}

/// The buffer is like the mesh's own first stream.
void SkinnedMeshRenderer::UpdateVertexBuffer(uint32_t computeTargets)
{
    WaitForVertices();
    const VertexData& vertices = m_CachedMesh->GetSharedMeshData().vertices;
    MeshBufferSource source;
    source.desc.stride = vertices.GetStream(0).stride;
    source.desc.size = size_t(vertices.GetVertexCount()) * source.desc.stride;
    source.desc.target = uint32_t(m_VertexBufferTarget) | computeTargets;
    // Buffers for compute shaders are written by the device alone; the others are overwritten from
    // the processor at each skinning.
    source.desc.mode = computeTargets ? kGfxBufferModeImmutable : kGfxBufferModeDiscard;
    if (m_Vertices)
    {
        // The present buffer's id is filled in for the comparison with its description, and
        // cleared again when a new buffer has to be made.
        source.desc.id = m_Vertices->vertexBuffers[0]->GetDesc().id;
        if (m_Vertices->CanReuseVertexBuffer(source.desc, 0))
            return;
        source.desc.id = kNoGfxBufferID;
    }
    const auto buffers = Adopt(NewWithLabel<SharedMeshRenderingData>(kMemRenderer, kMemRenderer));
    buffers->UpdateVertexBuffer(*GetGfxDevice(), 0, source, GetName());
    m_Vertices = buffers; // releases the old ones only now, so that the new ones have other numbers
}

bool SkinnedMeshRenderer::UploadSkinnedVertices()
{
    if (!m_CachedMesh || m_SkinnedVertices.empty())
        return false;
    UpdateVertexBuffer();
    GfxBuffer* buffer = m_Vertices->vertexBuffers[0];
    // The array may date from before a change of mesh, and copying it would then run past the
    // buffer or leave part of it unwritten.
    if (buffer->GetDesc().size != m_SkinnedVertices.size())
    {
        LogError("Skinned mesh VBO size does not match skin data associated to Cloth.");
        return false;
    }
    if (void* memory = GetGfxDevice()->BeginBufferWrite(buffer, 0, 0))
    {
        memcpy(memory, m_SkinnedVertices.data(), m_SkinnedVertices.size());
        GetGfxDevice()->EndBufferWrite(buffer, m_SkinnedVertices.size());
    }
    SetSkinned();
    return true;
}

// The work on one renderer within SkinAll. PlaceBones releases info and sets it to null when the
// bones cannot be found, and SkinAll then passes the entry over.
struct SkinnedMeshRenderer::Skin
{
    SkinnedMeshRenderer* renderer;
    SkinMeshInfo* info; ///< null when there is nothing to be moved
    Matrix4x4f worldToRoot;
};

/// Finds the matrices of the bones. Jobs do it for those whose bones hang in the renderer's own hierarchy, as most do.
void SkinnedMeshRenderer::PlaceBones(dynamic_array<Skin>& skins)
{
    constexpr size_t kSkinsPerJob = 8;
    const auto place = [](Skin& skin)
    {
        if (!skin.renderer->ComputeSkinMatrices(skin.worldToRoot, skin.info->skinMatrices,
                                                uint32_t(skin.info->boneCount)))
            ReleaseSkinMeshInfo(std::exchange(skin.info, nullptr));
    };
    // Holds pointers into skins, so that array must not grow while they are in use.
    dynamic_array<Skin*> forJobs(kMemTempAlloc);
    for (Skin& skin : skins)
    {
        if (skin.info->boneCount == 0)
            continue;
        // This and the root matrix are done on the calling thread, before the jobs, which then
        // only read transforms and write to their own skin.
        skin.renderer->UpdateBoneTransforms();
        skin.worldToRoot = skin.renderer->GetWorldToRootMatrix();
        if (!skin.renderer->m_Bones.empty() && skin.renderer->m_BoneTransforms.IsBuilt())
            forJobs.push_back(&skin);
        else
            place(skin);
    }
    const auto placeSome = [&](size_t first, size_t end)
    {
        for (; first != end; ++first)
            place(*forJobs[first]);
    };
    // Up to 8 skins are placed right here, as a job would cost more than it saves. With 29 of
    // them, the work is split into blocks of 8.
    if (forJobs.size() <= kSkinsPerJob)
        placeSome(0, forJobs.size());
    else
        ForEachJobBlock(forJobs.size(), kSkinsPerJob, placeSome);
}

void SkinnedMeshRenderer::SkinAll(SkinnedMeshRenderer* const* renderers, size_t count)
{
    const bool usesGPU = IsGPUSkinningEnabled();
    dynamic_array<SkinnedMeshRenderer*> onGPU(kMemTempAlloc);
    dynamic_array<Skin> skins(kMemTempAlloc);
    for (SkinnedMeshRenderer* renderer : std::span(renderers, count))
    {
        if (usesGPU && renderer->CanSkinOnGPU())
        {
            onGPU.push_back(renderer);
            continue;
        }
        // A renderer without a description keeps m_NeedsSkinning set, by which SkinNow recognises
        // the failure.
        if (SkinMeshInfo* const info = renderer->DescribeSkin())
            skins.push_back({renderer, info, {}});
    }
    PlaceBones(skins);

    dynamic_array<GeometryJobEntry> jobs(kMemTempAlloc);
    for (const auto& [renderer, info, worldToRoot] : skins)
    {
        if (!info)
            continue;
        // Has to come before the new fence is made, because it waits for the fence in
        // m_VerticesFence. The other way round it would wait for a job that is not scheduled yet.
        renderer->UpdateVertexBuffer();
        renderer->m_VerticesFence = CreateGeometryJobFence();
        renderer->SetSkinned();
        GfxBuffer* buffer = renderer->m_Vertices->vertexBuffers[0];
        jobs.push_back({renderer->m_VerticesFence, info, {}, {buffer, 0, uint32_t(buffer->GetDesc().size)}, {}});
    }
    if (!jobs.empty())
        GetGfxDevice()->ScheduleGeometryJobs(&DeformSkinnedMeshJob, jobs.data(), uint32_t(jobs.size()));
    if (!onGPU.empty())
        SkinAllOnGPU(onGPU.data(), onGPU.size());
}

/// Called when a cloth has moved them.
void SkinnedMeshRenderer::UploadSimulatedVertices()
{
    ClothModuleInterface* cloths = GetClothModuleInterface();
    if (m_ClothSlot != kNoCloth && cloths)
        cloths->UploadSkinData(m_ClothSlot);
}

/// Skins a renderer that is drawn before its turn. Returns false when there is nothing to draw.
bool SkinnedMeshRenderer::SkinNow()
{
    SkinnedMeshRenderer* const self = this;
    // The flag serves as the answer: SetSkinned clears it once the work is under way, so if it is
    // still set afterwards, nothing was skinned.
    m_NeedsSkinning = true;
    SkinAll(&self, 1);
    if (m_NeedsSkinning)
        return false;
    UploadSimulatedVertices();
    return true;
}

// --- Drawing ---

/// The positions of the frame before come as one more texture coordinate, for motion vectors.
static const VertexFormat* GetPreviousPositionFormat()
{
    VertexChannelLayout layout;
    // Describes three floats at the start of each vertex, which is where the position lies in the
    // previous buffer.
    layout.channels[kChannelTexCoord0 + 4] = {0, 0, kVertexFloat, 3};
    return GetMeshVertexFormatManager().GetVertexFormat(layout);
}

/// Whether the vertices before the present ones are those of the last frame, and as many. Otherwise, they tell no
/// motion.
bool SkinnedMeshRenderer::HasVerticesOfLastFrame() const
{
    // Vertices kept from frame 41 serve in frame 42 but not in 43, where the motion would span two
    // frames. The caller must make sure that m_Vertices exists.
    if (!m_SkinnedMotionVectors || !m_PreviousVertices ||
        m_PreviousVerticesFrame + 1 != GetRendererUpdateManager().GetFrameCount())
        return false;
    const GfxBufferDesc& present = m_Vertices->vertexBuffers[0]->GetDesc();
    const GfxBufferDesc& previous = m_PreviousVertices->vertexBuffers[0]->GetDesc();
    return present.size == previous.size && present.stride == previous.stride;
}

int32_t SkinnedMeshRenderer::AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args)
{
    if (!m_CachedMesh)
        return kNoNode;
    DrawMeshData found;
    if (!m_CachedMesh->GetDrawData(found) || found.streamCount == 0)
        return kNoNode;
    if ((m_NeedsSkinning || !m_Vertices || m_ForceMatrixRecalculationPerRender) && !SkinNow())
        return kNoNode;
    WaitForVertices();

    GfxBuffer* moved = m_Vertices->vertexBuffers[0];
    const GfxBufferDesc &resting = found.streams[0]->GetDesc(), &desc = moved->GetDesc();
    // The other streams and the indices still come from the mesh, so the moved buffer has to match
    // its first stream in vertex count and layout.
    if (resting.size != desc.size || resting.stride != desc.stride)
    {
        LogError("SkinnedMeshRenderer: Rendering stopped because the data for mesh '%s' on Game Object '%s' does not "
                 "match the expected mesh data size and vertex stride.",
                 m_CachedMesh->GetName(), GetName());
        return kNoNode;
    }
    found.streams[0] = moved;
    found.additional[0].renderingData = m_Vertices.Get();
    // Without a free stream the mesh is still drawn, only without motion from its vertices.
    if (HasVerticesOfLastFrame() && found.streamCount < DrawMeshData::kMaxStreams)
    {
        found.streams[found.streamCount++] = m_PreviousVertices->vertexBuffers[0];
        found.additional[1] = {GetPreviousPositionFormat(), m_PreviousVertices.Get()};
    }
    // The node is drawn after this function has returned, so the description cannot stay in the
    // local variable.
    DrawMeshData* const data = KeepMesh(found, args.memory);
    if (!data)
        return kNoNode;

    // The node is added only after the last step that can fail, so the queue never holds one
    // without draw data.
    const int32_t index = Super::AddAsRenderNode(queue, args);
    RenderNode& node = queue.GetNode(uint32_t(index));
    node.meshID = m_CachedMesh->GetMeshID();
    node.flags.hasPreviousVertices = found.additional[1].renderingData != nullptr;
    node.drawData = data;
    node.draw = &DrawMeshNode;
    return index;
}
