#include "Modules/Terrain/Details/DetailRenderer.h"

#include "Modules/Terrain/TerrainData.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/Culling/SceneCullingParameters.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/GPUInstancing.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Graphics/SharedMeshData.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"

#include <algorithm>
#include <cmath>

static ProfilerMarker s_Render("DetailRenderer.Render", kProfilerRender);

static FastPropertyName s_Cutoff("_Cutoff");
static FastPropertyName s_MaxDistanceSqr("_maxDistanceSqr");
static FastPropertyName s_CameraPosition("_CameraPosition");
static FastPropertyName s_WaveAndDistance("_WaveAndDistance");
static FastPropertyName s_WavingTint("_WavingTint");
static FastPropertyName s_CameraRight("_CameraRight");
static FastPropertyName s_CameraUp("_CameraUp");
static FastPropertyName s_MainTex("_MainTex");

// --- What it draws with ---

/// Data made by scripts name no shaders: the game's own are found by their names. Returns null if there is none for
/// billboards.
static Shader* FindDetailShader(const DetailDatabase& details, DetailRenderMode mode)
{
    constexpr const char* kNames[] = {"GrassBillboard", "VertexLit", "Grass"};
    if (Shader* const shader = details.GetDefaultShader(mode))
        return shader;
    Shader* const named =
        GetShaderNameRegistry().FindShader(core::Format("Hidden/TerrainEngine/Details/%s", kNames[mode]).c_str());
    if (named || mode == kDetailGrassBillboard)
        return named;
    Shader* const diffuse = GetShaderNameRegistry().FindShader("Diffuse");
    return diffuse ? diffuse : Shader::GetErrorShader();
}

DetailRenderer::DetailRenderer(const TerrainData& data, const Vector3f& terrainPosition)
    : SharedObject(kMemTerrain), m_DataID(data.GetInstanceID()), m_Position(terrainPosition)
{
    const DetailDatabase& details = data.GetDetailDatabase();
    for (int mode = 0; mode < kModeCount; ++mode)
        if (Shader* const shader = FindDetailShader(details, DetailRenderMode(mode)))
        {
            m_Materials[mode] = OwnedObject<Material>(Material::CreateMaterial(*shader, kHiddenAndLasting));
            m_Materials[mode]->SetFloat(s_Cutoff, 0.375F);
        }
    if (IsGPUInstancingEnabled())
        AddInstancedPrototypes(details);
}

DetailRenderer::~DetailRenderer() = default;

void DetailRenderer::AddInstancedPrototypes(const DetailDatabase& details)
{
    bool hasAny = false;
    for (const DetailPrototype& prototype : details.m_DetailPrototypes)
    {
        InstancedPrototype& instanced = m_InstancedPrototypes.emplace_back();
        const GameObject* const prefab = prototype.prototype;
        if (!prototype.useInstancing || prototype.bounds.IsEmpty() || !prefab)
            continue;
        const auto* filter = prefab->GetComponent<MeshFilter>();
        const auto* renderer = prefab->GetComponent<Renderer>();
        if (!filter || !renderer || renderer->GetMaterialCount() != 1)
            continue;
        const RendererData& data = renderer->GetRendererData();
        instanced.mesh = filter->GetSharedMesh();
        instanced.material = PPtr<Material>(renderer->GetMaterial(0));
        instanced.shadowCastingMode = ShadowCastingMode(data.flags.shadowCastingMode);
        instanced.receivesShadows = data.flags.receivesShadows;
        instanced.renderingLayerMask = data.renderingLayerMask;
        hasAny = true;
    }
    if (!hasAny)
        m_InstancedPrototypes.clear_dealloc();
}

void DetailRenderer::SetPosition(const Vector3f& position)
{
    m_Position = position;
    std::erase_if(m_Patches, [](const auto& entry) { return entry.second.instances.Get() != nullptr; });
}

void DetailRenderer::RemoveDirtyPatches()
{
    const auto* const data = static_cast<const TerrainData*>(Object::FindLoaded(m_DataID));
    if (!data)
        return;
    const DetailDatabase& details = data->GetDetailDatabase();
    std::erase_if(m_Patches,
                  [&](const auto& entry)
                  {
                      const auto [row, column] = entry.first;
                      const size_t index = size_t(row) * size_t(details.m_PatchCount) + size_t(column);
                      return index >= details.m_Patches.size() || details.m_Patches[index].isDirty;
                  });
}

// --- Each frame ---

DetailRenderer::Window DetailRenderer::GetWindow(float place, float size, float distance, int32_t patchCount)
{
    const auto count = float(patchCount);
    const float center = std::floor(place * count / size + 0.5F), radius = std::ceil(count * distance / size) + 1;
    const auto limit = [count](float patch) { return int32_t(patch > 0 ? std::min(patch, count - 1) : 0); };
    return {limit(center - radius), limit(center + radius)};
}

void DetailRenderer::Render(const DetailView& view)
{
    const ProfilerMarker::AutoSample sample(s_Render);
    auto* const data = static_cast<TerrainData*>(Object::FindLoaded(m_DataID));
    if (!data)
        return;
    DetailDatabase& details = data->GetDetailDatabase();
    details.UpdateWavingTime();
    ++m_RenderCount;
    if (details.m_PatchCount == 0)
        return;
    details.RefreshPrototypesIfDirty();
    const float density = view.density > 0 ? std::min(view.density, 1.0F) : 0;
    const bool isLegacy = GetQualitySettings().GetCurrent().useLegacyDetailDistribution;
    if (density != m_Density || isLegacy != m_UsesLegacyDistribution)
        ResetCache();
    m_Density = density;
    m_UsesLegacyDistribution = isLegacy;

    const Vector3f size = data->GetHeightmap().GetSize(), camera = view.parameters.position - m_Position;
    const Window columns = GetWindow(camera.x, size.x, view.distance, details.m_PatchCount);
    const Window rows = GetWindow(camera.z, size.z, view.distance, details.m_PatchCount);
    const Window all = {0, details.m_PatchCount - 1};
    MakePatches(*data, view.collectsPatches ? columns : all, view.collectsPatches ? rows : all);
    UpdateProperties(view, details);
    UpdateMaterialCopies();
    for (const auto& [place, patch] : m_Patches)
        if (columns.Contains(place.column) && rows.Contains(place.row))
            DrawPatch(view, patch);
    if (view.collectsPatches)
        std::erase_if(m_Patches, [this](const auto& entry) { return entry.second.lastUsed < m_RenderCount; });
}

// --- Making patches ---

/// The data that a job makes for a patch.
struct DetailRenderer::Generation
{
    Patch* patch;
    DetailRenderMode mode;
    SharedMeshData* mesh; // or null: instances
    JobFence fence;
};

/// Schedules a job for each render mode that the patch has details of, and one for its instances.
void DetailRenderer::ScheduleGeneration(Patch& patch, const DetailPatchSource& source,
                                        dynamic_array<Generation>& generations) const
{
    bool hasMode[kModeCount] = {}, hasInstances = false;
    for (const uint8_t layer : source.patch->layerIndices)
    {
        if (layer >= source.prototypes->size() || (*source.prototypes)[layer].bounds.IsEmpty())
            continue;
        const DetailPrototype& prototype = (*source.prototypes)[layer];
        if (prototype.useInstancing)
            hasInstances = true;
        else if (uint32_t(prototype.renderMode) < kModeCount)
            hasMode[prototype.renderMode] = true;
    }
    for (int i = 0; i < kModeCount; ++i)
    {
        if (!hasMode[i] || !m_Materials[i])
            continue;
        const auto mode = DetailRenderMode(i);
        auto* const mesh = NewWithLabel<SharedMeshData>(kMemTerrain, kMemTerrain);
        mesh->AddRef(); // the job's
        auto* const job = NewWithLabel<DetailMeshJobData>(kMemTempJobAlloc, source, mode, mesh);
        generations.push_back({&patch, mode, mesh, ScheduleJob(&DetailMesh::MeshGenerationJob, job)});
    }
    if (hasInstances && !m_InstancedPrototypes.empty())
    {
        patch.instances = Adopt(NewWithLabel<DetailInstanceData>(kMemTerrain));
        auto* const job = NewWithLabel<DetailInstanceJobData>(
            kMemTempJobAlloc, source, m_Position, DetailInstanceJobData::kAllInstanced, &patch.instances->instances);
        generations.push_back(
            {&patch, kDetailVertexLit, nullptr, ScheduleJob(&DetailMesh::InstanceGenerationJob, job)});
    }
}

void DetailRenderer::MakePatches(const TerrainData& data, const Window& columns, const Window& rows)
{
    const DetailDatabase& details = data.GetDetailDatabase();
    dynamic_array<Generation> generations(kMemTempAlloc);
    for (int32_t row = rows.first; row <= rows.last; ++row)
        for (int32_t column = columns.first; column <= columns.last; ++column)
        {
            const size_t index = size_t(row) * size_t(details.m_PatchCount) + size_t(column);
            if (details.m_Patches[index].layerIndices.empty())
            {
                m_Patches.erase({row, column});
                continue;
            }
            const uint32_t groundVersion = details.m_Patches[index].groundVersion;
            const auto [entry, isNew] = m_Patches.try_emplace({row, column});
            Patch& patch = entry->second;
            const bool isOnOldGround = !isNew && patch.groundVersion != groundVersion;
            if (isOnOldGround)
                patch = Patch();
            patch.lastUsed = m_RenderCount;
            patch.groundVersion = groundVersion;
            if (isNew || isOnOldGround)
                ScheduleGeneration(patch, DetailPatchSource(data, column, row, m_Density), generations);
        }

    for (Generation& generation : generations)
        SyncFence(generation.fence);
    for (const Generation& generation : generations)
    {
        Patch& patch = *generation.patch;
        if (SharedMeshData* const mesh = generation.mesh)
        {
            if (!mesh->subMeshes.empty())
                patch.meshes[generation.mode] = Adopt(NewWithLabel<DetailMeshRecord>(kMemTerrain, *mesh));
            mesh->Release();
            continue;
        }
        const size_t groupCount = patch.instances->instances.groups.size();
        if (groupCount == 0)
            patch.instances = {};
        for (size_t i = 0; i < groupCount && DetailInstanceCBCache::IsSupported(); ++i)
            patch.caches.push_back(Adopt(NewWithLabel<DetailInstanceCBCache>(kMemTerrain)));
    }
}

// --- Drawing them ---

static Vector4f ToVector4(const Vector3f& v, float w)
{
    return {v.x, v.y, v.z, w};
}

/// Makes new sheets, as the last frame may still be drawn.
void DetailRenderer::UpdateProperties(const DetailView& view, const DetailDatabase& details)
{
    const float largest = std::min(view.distance, 1e18F); // whose square is a number
    const float distanceSqr = largest * largest;
    auto* const camera = dynamic_object_cast<Camera>(Object::FindLoaded(view.parameters.cameraInstanceID));
    const Matrix4x4f toWorld = camera ? camera->GetCameraToWorldMatrix() : Matrix4x4f::identity;
    const ColorRGBAf tint = GammaToActiveColorSpace(details.m_WavingGrassTint);
    constexpr double kRound = 710; // 113 full turns: waves go on as before, and don't jerk after days
    const Vector4f wave(float(std::fmod(details.GetWavingTime(), kRound)), details.m_WavingGrassSpeed * 0.4F,
                        details.m_WavingGrassAmount * 6, distanceSqr);

    m_InstancedProperties = Adopt(NewWithLabel<ShaderPropertySheet>(kMemTerrain, kMemTerrain));
    m_InstancedProperties->SetFloat(s_MaxDistanceSqr, distanceSqr);
    m_InstancedProperties->SetVector(s_CameraPosition, ToVector4(view.parameters.position, 1 / distanceSqr));
    m_InstancedProperties->SetVector(s_WaveAndDistance, wave);
    m_InstancedProperties->SetVector(s_WavingTint, {tint.r, tint.g, tint.b, tint.a});
    m_InstancedProperties->SetVector(s_CameraRight, ToVector4(toWorld.GetAxis(0), 0));
    m_InstancedProperties->SetVector(s_CameraUp, ToVector4(toWorld.GetAxis(1), 0));
    m_Properties = Adopt(NewWithLabel<ShaderPropertySheet>(kMemTerrain, kMemTerrain));
    m_Properties->CopyPropertiesFrom(*m_InstancedProperties);
    if (const Texture2D* const atlas = details.GetAtlasTexture())
        m_Properties->SetTexture(s_MainTex, atlas);
    m_StillProperties = Adopt(NewWithLabel<ShaderPropertySheet>(kMemTerrain, kMemTerrain));
    m_StillProperties->CopyPropertiesFrom(*m_Properties);
    m_StillProperties->SetVector(s_WaveAndDistance, {wave.x, wave.y, 0, wave.w});
    m_InstancedProperties->ComputeHashes();
    m_Properties->ComputeHashes();
    m_StillProperties->ComputeHashes();
}

void DetailRenderer::UpdateMaterialCopies()
{
    for (InstancedPrototype& prototype : m_InstancedPrototypes)
    {
        Material* const material = prototype.material;
        if (!material || material->GetEnableInstancingVariants())
        {
            prototype.copy.Reset();
            continue;
        }
        const uint32_t hash = material->ComputeCRC();
        if (prototype.copy && std::exchange(prototype.copiedHash, hash) == hash)
            continue;
        prototype.copiedHash = hash;
        prototype.copy = OwnedObject<Material>(Material::CreateMaterialCopy(*material, kHiddenAndLasting));
        prototype.copy->SetEnableInstancingVariants(true);
    }
}

bool DetailRenderer::IsInSight(const DetailView& view, const AABB& localBounds) const
{
    const AABB bounds(localBounds.GetCenter() + m_Position, localBounds.GetExtent());
    return bounds.SqrDistance(view.parameters.position) <= view.distance * view.distance &&
           IntersectAABBPlaneBounds(bounds, view.parameters.cullingPlanes, view.parameters.cullingPlaneCount);
}

void DetailRenderer::AddRenderer(const DetailView& view, IntermediateRenderer* renderer,
                                 ShaderPropertySheet& properties) const
{
    RendererData& data = renderer->GetRendererDataForUpdate();
    for (int kind = 0; kind < kLightmapKindCount; ++kind)
    {
        data.lightmapIndex[kind] = lightmapIndex[kind];
        data.lightmapScaleOffset[kind] = lightmapScaleOffset[kind];
    }
    renderer->SetSharedProperties(&properties);
    view.renderers.Add(renderer);
}

void DetailRenderer::DrawPatch(const DetailView& view, const Patch& patch)
{
    for (int mode = 0; mode < kModeCount; ++mode)
    {
        const DetailMeshRecord* const record = patch.meshes[mode].Get();
        if (!record || !m_Materials[mode] || !IsInSight(view, record->GetLocalBounds()))
            continue;
        const RenderParams params = {.material = m_Materials[mode]->GetInstanceID(),
                                     .layer = view.layer,
                                     .renderingLayerMask = GetGraphicsSettings().m_DefaultRenderingLayerMask,
                                     .shadowCastingMode = kShadowCastingOff};
        AddRenderer(view, new DetailCombinedMeshIntermediateRenderer(params, *record, m_Position),
                    mode == kDetailVertexLit ? *m_StillProperties.Get() : *m_Properties.Get());
    }
    if (patch.instances)
        DrawInstances(view, patch);
}

void DetailRenderer::DrawInstances(const DetailView& view, const Patch& patch)
{
    const DetailInstanceData& instances = *patch.instances;
    const dynamic_array<DetailInstances::Group>& groups = instances.instances.groups;
    for (uint32_t i = 0; i < groups.size(); ++i)
    {
        if (groups[i].prototype >= m_InstancedPrototypes.size() || !IsInSight(view, groups[i].bounds))
            continue;
        const InstancedPrototype& prototype = m_InstancedPrototypes[groups[i].prototype];
        Mesh* const mesh = prototype.mesh;
        const Material* const material = prototype.copy ? prototype.copy : static_cast<Material*>(prototype.material);
        if (!mesh || !material)
            continue;
        DetailInstanceCBCache* const cache = i < patch.caches.size() ? patch.caches[i].Get() : nullptr;
        if (cache)
            cache->BuildMissing(instances, i, prototype.renderingLayerMask);
        const RenderParams params = {.material = material->GetInstanceID(),
                                     .layer = view.layer,
                                     .renderingLayerMask = prototype.renderingLayerMask,
                                     .shadowCastingMode = prototype.shadowCastingMode,
                                     .receivesShadows = prototype.receivesShadows};
        AddRenderer(view, new DetailInstancedMeshIntermediateRenderer(params, *mesh, instances, i, cache, m_Position),
                    *m_InstancedProperties.Get());
    }
}
