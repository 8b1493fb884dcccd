#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh/Combining/CombineGeometry.h"
#include "Runtime/Graphics/Mesh/Combining/CombineMeshes.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <tuple>

namespace
{
/// A renderer that can take part.
struct BatchCandidate
{
    /// Sorts so that like renderers come together.
    auto GetOrder() const
    {
        return std::tuple(isMirrored, materialID, lightmapIndex, layoutHash, renderer->GetInstanceID());
    }

    MeshFilter* filter;
    MeshRenderer* renderer;
    Mesh* mesh;
    Matrix4x4f localToWorld;
    int32_t materialID;
    int32_t lightmapIndex;
    uint32_t layoutHash;
    bool isMirrored;
};

/// The renderers that go into one mesh.
struct StaticBatch
{
    static void Combine(void* userData, uint32_t index)
    {
        StaticBatch& batch = static_cast<StaticBatch*>(userData)[index];
        batch.geometry = CombineGeometry(batch.instances, {.takesWholeMeshes = true}, kMemRenderer);
    }

    std::span<BatchCandidate> members;
    dynamic_array<CombineInstance> instances{kMemTempJobAlloc};
    CombinedGeometry geometry;
};

uint32_t HashLayout(const VertexDataLayout& vertices)
{
    constexpr uint32_t kPrime = 2654435761;
    uint32_t hash = 1;
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
        if (const ChannelInfo& channel = vertices.GetChannel(i); channel.IsPresent())
            hash = hash * kPrime + (i | uint32_t(channel.format) << 4 | uint32_t(channel.dimension) << 8);
    return hash;
}

bool AllowBatching(const MeshRenderer& renderer)
{
    for (const PPtr<Material> reference : renderer.GetMaterialArray())
    {
        const Material* const material = reference;
        const Shader* const shader = material ? material->GetShader() : nullptr;
        const RuntimeShader* const runtime = shader ? shader->GetRuntimeShader() : nullptr;
        if (runtime && runtime->GetDisableBatching() != RuntimeShader::kBatchingAllowed)
            return false;
    }
    return true;
}

bool HasOnlySurfaces(const SharedMeshData& mesh)
{
    return std::none_of(mesh.subMeshes.begin(), mesh.subMeshes.end(),
                        [](const SubMesh& subMesh)
                        {
                            return subMesh.topology == kPrimitiveLines || subMesh.topology == kPrimitiveLineStrip ||
                                   subMesh.topology == kPrimitivePoints;
                        });
}

/// `stream` becomes the mesh whose vertices go before the renderer's own, or null. Returns false when it doesn't fit.
bool GetStream(PPtr<Mesh> reference, const Mesh& mesh, const SharedMeshData*& stream)
{
    const Mesh* const additional = reference;
    stream = additional ? &additional->GetSharedMeshData() : nullptr;
    return !stream || (stream->vertices.GetData() && additional->GetVertexCount() == mesh.GetVertexCount());
}

void AddCandidate(GameObject& gameObject, dynamic_array<BatchCandidate>& candidates)
{
    auto* const filter = gameObject.GetComponent<MeshFilter>();
    auto* const renderer = gameObject.GetComponent<MeshRenderer>();
    Mesh* const mesh = filter ? filter->GetSharedMesh() : PPtr<Mesh>();
    const SharedMeshData* stream;
    if (!mesh || !renderer || !renderer->GetEnabled() || renderer->GetStaticBatchMeshID() != 0 || !mesh->CanAccess() ||
        mesh->GetVertexCount() == 0 || !IsMeshCombinable(mesh->GetSharedMeshData()) ||
        !HasOnlySurfaces(mesh->GetSharedMeshData()) || !AllowBatching(*renderer) ||
        !GetStream(renderer->GetAdditionalVertexStreams(), *mesh, stream) ||
        !GetStream(renderer->GetEnlightenVertexStream(), *mesh, stream))
        return;
    BatchCandidate& candidate = candidates.emplace_back();
    candidate.filter = filter;
    candidate.renderer = renderer;
    candidate.mesh = mesh;
    candidate.localToWorld = gameObject.GetTransform()->GetLocalToWorldMatrix();
    candidate.materialID = renderer->GetMaterialCount() > 0 ? renderer->GetMaterial(0) : 0;
    candidate.lightmapIndex = renderer->GetLightmapIndex(kStaticLightmap);
    candidate.layoutHash = HashLayout(mesh->GetSharedMeshData().vertices);
    candidate.isMirrored = candidate.localToWorld.GetDeterminant() < 0;
}

/// Runs of equal layouts, as long as they fit. What would be alone stays as it is.
dynamic_array<StaticBatch> DivideIntoBatches(dynamic_array<BatchCandidate>& candidates)
{
    constexpr uint32_t kMostVertices = 64000;
    dynamic_array<StaticBatch> batches(kMemTempJobAlloc);
    for (size_t first = 0, end; first < candidates.size(); first = end)
    {
        const BatchCandidate& one = candidates[first];
        uint32_t vertexCount = one.mesh->GetVertexCount();
        for (end = first + 1; end < candidates.size(); ++end)
        {
            const BatchCandidate& next = candidates[end];
            vertexCount += next.mesh->GetVertexCount();
            if (vertexCount > kMostVertices || next.layoutHash != one.layoutHash || next.isMirrored != one.isMirrored)
                break;
        }
        if (end - first > 1)
            batches.emplace_back().members = {&candidates[first], end - first};
    }
    return batches;
}

void AddInstances(StaticBatch& batch, const Matrix4x4f& worldToRoot)
{
    for (const BatchCandidate& member : batch.members)
    {
        CombineInstance& instance = batch.instances.emplace_back();
        instance.mesh = &member.mesh->GetSharedMeshData();
        if (instance.mesh->HasBoneWeights())
            instance.mesh->GetBoneWeights<BoneWeights4>(); // for the job
        GetStream(member.renderer->GetAdditionalVertexStreams(), *member.mesh, instance.additionalVertexStreams);
        GetStream(member.renderer->GetEnlightenVertexStream(), *member.mesh, instance.enlightenVertexStream);
        instance.transform = worldToRoot * member.localToWorld;
        instance.lightmapScaleOffset = member.renderer->GetRendererData().lightmapScaleOffset[kStaticLightmap];
        instance.realtimeLightmapScaleOffset = member.renderer->GetRendererData().lightmapScaleOffset[kDynamicLightmap];
    }
}

void ShowPart(const BatchCandidate& member, Mesh& combined, uint32_t firstSubMesh, uint32_t subMeshCount,
              Transform* root)
{
    MeshRenderer& renderer = *member.renderer;
    if (const auto materialCount = uint32_t(renderer.GetMaterialCount()); materialCount > subMeshCount)
    {
        LogWarningObject(renderer.GetInstanceID(), "Mesh '%s' has more materials (%d) than submeshes (%d)",
                         member.mesh->GetName(), int(materialCount), int(subMeshCount));
        renderer.SetMaterialCount(subMeshCount);
    }
    member.filter->SetSharedMesh(&combined);
    renderer.SetStaticBatchInfo(firstSubMesh, subMeshCount);
    renderer.SetStaticBatchRoot(root);
    renderer.SetAdditionalVertexStreams({});
    renderer.SetEnlightenVertexStream({});
    renderer.SetEnabled(false); // switched off and on, it enters the scene anew
    renderer.SetEnabled(true);
}
} // namespace

void CombineStaticBatches(const dynamic_array<GameObject*>& gameObjects, GameObject* root)
{
    dynamic_array<BatchCandidate> candidates(kMemTempAlloc);
    for (GameObject* gameObject : gameObjects)
        if (gameObject)
            AddCandidate(*gameObject, candidates);
    std::sort(candidates.begin(), candidates.end(),
              [](const BatchCandidate& a, const BatchCandidate& b) { return a.GetOrder() < b.GetOrder(); });

    Transform* const rootTransform = root ? root->GetTransform() : nullptr;
    dynamic_array<StaticBatch> batches = DivideIntoBatches(candidates);
    for (StaticBatch& batch : batches)
        AddInstances(batch, root ? rootTransform->GetWorldToLocalMatrix() : Matrix4x4f::identity);
    JobFence combined;
    ScheduleJobForEach(combined, &StaticBatch::Combine, batches.data(), uint32_t(batches.size()));
    SyncFence(combined);

    for (size_t i = 0; i < batches.size(); ++i)
    {
        StaticBatch& batch = batches[i];
        Mesh& mesh = *Mesh::Create();
        core::string name = core::Format("Combined Mesh (root: %s)", root ? root->GetName() : "scene");
        if (i > 0)
            name += core::Format(" %d", int(i) + 1);
        mesh.SetName(name.c_str());
        dynamic_array<const Mesh*> sources(kMemTempAlloc);
        for (const BatchCandidate& member : batch.members)
            sources.push_back(member.mesh);
        mesh.TakeCombinedGeometry(batch.geometry, sources);
        mesh.RecalculateBounds();
        mesh.SetKeepsIndices(true);
        mesh.UploadMeshData(true);

        uint32_t firstSubMesh = 0;
        for (const BatchCandidate& member : batch.members)
        {
            const uint32_t count = member.mesh->GetSubMeshCount();
            ShowPart(member, mesh, firstSubMesh, count, rootTransform);
            firstSubMesh += count;
        }
    }
}
