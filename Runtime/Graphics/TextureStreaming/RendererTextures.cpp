// Finds the textures that renderers show, and how large they lie on the meshes.

#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Graphics/TextureStreamingManager.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Shaders/Material.h"

#include <algorithm>

// A MeshFilter has the last word: when it has no mesh, the result is null and a skinned renderer
// is not looked for.
static Mesh* FindMesh(const Renderer& renderer)
{
    const GameObject& gameObject = renderer.GetGameObject();
    if (const auto* const filter = gameObject.GetComponent<MeshFilter>())
        return filter->GetSharedMesh();
    if (const auto* const skin = gameObject.GetComponent<SkinnedMeshRenderer>())
        return skin->GetMesh();
    return nullptr;
}

static bool HasUVSet(const Mesh& mesh, int32_t uvSet)
{
    // The shift is done before the &, so this tests one bit: set 1 is the bit after
    // kChannelTexCoord0.
    return mesh.GetAvailableChannels() >> (kChannelTexCoord0 + uvSet) & 1;
}

/// Returns null when it has none.
static const LightmapData* FindLightmap(const Renderer& renderer)
{
    const LightmapSettings* const settings = GetLightmapSettingsIfExists();
    // As the index is unsigned, the upper bound is the only one to check: with two lightmaps, both
    // 2 and 65535 give null. The result points into the list of the settings and is good only
    // while that list stays as it is.
    const uint16_t index = renderer.GetRendererData().lightmapIndex[kStaticLightmap];
    return settings && index < settings->GetLightmaps().size() ? &settings->GetLightmaps()[index] : nullptr;
}

/// How often the texture is repeated on the surface that it would cover once.
static float GetTiling(const Vector2f& scale)
{
    // A scale of 2 x 3 repeats the texture 6 times. Zero, and a negative product from one mirrored
    // axis, count as 1, which also keeps LinkTexture from dividing by zero.
    constexpr float kLeast = 1e-6F;
    const float tiling = scale.x * scale.y;
    return tiling < kLeast ? 1 : tiling;
}

StreamingMeshMetrics TextureStreamingManager::GetMeshMetrics(const Renderer& renderer)
{
    // A missing mesh or UV set stays marked as missing, which is not the same as a metric of 0.
    StreamingMeshMetrics metrics = {kMissingUVSet, kMissingUVSet};
    if (const Mesh* const mesh = FindMesh(renderer))
        for (int32_t uvSet = 0; uvSet < int32_t(metrics.size()); ++uvSet)
            if (HasUVSet(*mesh, uvSet))
                metrics[uvSet] = std::max(0.0F, mesh->GetUVDistributionMetric(uvSet)); // files may have any number
    return metrics;
}

// Leaves out null, textures that are not flat and those without a streaming record. A metric of 8
// with a scale of 2 x 2 is linked as 8 / 4 = 2. The link holds the streaming index and not the
// object.
void TextureStreamingManager::LinkTexture(Texture* texture, float metric, const Vector2f& scale,
                                          dynamic_array<StreamingTextureLink>& links) const
{
    const auto* const flat = dynamic_object_cast<Texture2D>(texture);
    if (flat && FindRecord(*flat))
        links.push_back({flat->GetStreamingIndex(), metric / GetTiling(scale)});
}

void TextureStreamingManager::GatherRendererTextures(const Renderer& renderer)
{
    // Assets may have to be loaded, which changes the data: no looking into them before all is known.
    dynamic_array<StreamingTextureLink> links(kMemTempAlloc);
    // Copies both numbers, so that nothing here points into the data while assets load. They have
    // to be in the record before this runs.
    const auto [metric, secondMetric] = m_Data->renderers[renderer.GetTextureStreamingSlot()].meshMetrics;
    for (const Material* material : renderer.GetMaterialArray())
    {
        if (!material)
            continue;
        // A material that belongs to some other renderer is noted as lent; one without an owner,
        // or owned by this renderer, is not.
        if (const int32_t owner = material->GetOwnerInstanceID(); owner && owner != renderer.GetInstanceID())
            m_LentMaterials.insert(material->GetInstanceID());
        if (metric != kMissingUVSet)
            for (const auto& [name, value] : material->GetSavedProperties().m_TexEnvs)
                LinkTexture(value.m_Texture, metric, value.m_Scale, links);
    }
    // Lightmaps lie on the second UV set, and on the first when the mesh has no second.
    const float lightmapMetric = secondMetric != kMissingUVSet ? secondMetric : metric;
    const LightmapData* const lightmap = FindLightmap(renderer);
    if (lightmap && lightmapMetric != kMissingUVSet)
    {
        // The first two numbers are the scale of the renderer's part of the lightmap. A part of
        // 0.5 x 0.5 gives a tiling of 0.25 and so a metric four times as large.
        const Vector4f& placing = renderer.GetRendererData().lightmapScaleOffset[kStaticLightmap];
        for (const PPtr<Texture2D>& texture : {lightmap->m_Lightmap, lightmap->m_DirLightmap, lightmap->m_ShadowMask})
            LinkTexture(texture, lightmapMetric, {placing.x, placing.y}, links);
    }
    // The record is looked up again by its slot now that nothing more has to be loaded.
    TextureStreamingData& data = GetWritableData();
    StreamingRendererRecord& record = data.renderers[renderer.GetTextureStreamingSlot()];
    data.SetLinks(record, links);
    record.isDirty = false;
}

void TextureStreamingManager::LightmapsChanged()
{
    // A negative index means that the renderer shows no lightmap, so its links stay valid.
    for (const Renderer* renderer : m_Renderers)
        if (renderer->GetLightmapIndex(kStaticLightmap) >= 0)
            RendererMaterialChanged(*renderer);
}

// --- For shaders that show how textures stream ---

void TextureStreamingManager::SetMaterialDebugProperties()
{
    const int32_t maxLevelReduction = GetQualitySettings().GetCurrent().streamingMipmapsMaxLevelReduction;
    const auto describe = [&](Material& material, core::string_ref name, Texture* texture)
    {
        const auto* const flat = dynamic_object_cast<Texture2D>(texture);
        // For _MainTex this sets _MainTex_MipInfo. Its first number is how many more levels may be
        // dropped: with a limit of 2 and 1 level stripped it is 1. Level count, desired level and
        // loaded level follow.
        if (flat && FindRecord(*flat))
            material.SetVector(FastPropertyName((core::string(name) + "_MipInfo").c_str()),
                               {float(maxLevelReduction - flat->GetMipsStripped()), float(flat->GetMipmapCount()),
                                float(GetDesiredMipmapLevel(*flat)), float(GetLoadedMipmapLevel(*flat))});
    };
    for (const Renderer* renderer : m_Renderers)
    {
        const Mesh* const mesh = FindMesh(*renderer);
        const LightmapData* const lightmap = FindLightmap(*renderer);
        // Leaves out what has no usable metric: without the first UV set, a renderer needs the
        // second one and a lightmap.
        if (!mesh || !(HasUVSet(*mesh, 0) || (HasUVSet(*mesh, 1) && lightmap)))
            continue;
        for (Material* material : renderer->GetMaterialArray())
        {
            if (!material)
                continue;
            for (const auto& [name, value] : material->GetSavedProperties().m_TexEnvs)
                describe(*material, name.GetName(), value.m_Texture);
            // A material has one such property, so when several renderers share it, the lightmap
            // of the last one stays.
            if (lightmap)
                describe(*material, "quarn_Lightmap", lightmap->m_Lightmap);
        }
    }
}
