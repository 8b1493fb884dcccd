/*
 * Keeps the materials of a terrain in step with its template material, splat layers, heights,
 * normals and holes. Update first settles instancing and the ground textures, which it leaves in
 * members, and then sends the layer passes and the base map through UpdateMaterial, which reads
 * those members. Object IDs and version numbers kept from the last update decide what is filled
 * again. The getters hand out what the last Update left behind, so it has to run before them.
 */
#include "Modules/Terrain/Passes/TerrainPassMaterials.h"

#include "Modules/Terrain/Ground/QuadTreeBatchedNodeRenderer.h"
#include "Modules/Terrain/Splats/SplatMaterials.h"
#include "Modules/Terrain/TerrainData.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/GPUInstancing.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"

#include <utility>

static FastPropertyName s_Heightmap("_TerrainHeightmapTexture");
static FastPropertyName s_Normalmap("_TerrainNormalmapTexture");
static FastPropertyName s_HolesTexture("_TerrainHolesTexture");
static FastPropertyName s_ZTestGBuffer("_ZTestGBuffer");

// The input of UpdateMaterial for one pass. The two flags are apart because new holes touch the
// copy with holes alone, while isDirty refills the plain material and, through it, that copy.
struct TerrainPassMaterials::PassSource
{
    const Material* copied; ///< may be none
    Shader& shader;
    const ShaderPropertySheet* properties;
    const SplatMaterials::Pass* layers; ///< null for far away
    int32_t queue;                      ///< of the first pass
    int32_t place;
    bool isDirty;
    bool areHolesNew;
};

static const Texture* GetHolesTexture(Heightmap& heightmap)
{
    if (!heightmap.HasHoles())
        return nullptr;
    // The compressed texture may be null even when the heightmap reports compression, and then the
    // uncompressed one is used.
    const Texture* const compressed =
        heightmap.IsHolesTextureCompressed() ? heightmap.GetCompressedHolesTexture() : nullptr;
    return compressed ? compressed : heightmap.GetHolesTexture();
}

bool TerrainPassMaterials::CanBeInstanced(const Shader* shader)
{
    if (!shader || !IsGPUInstancingEnabled() || !GetGraphicsCaps().IsFormatSupported(kFormatRG8_UNorm, kUsageRender))
        return false;
    const int32_t id = shader->GetInstanceID();
    // The exchange stores the new ID while comparing the old one, so KnowsPatches runs again only
    // when the shader differs from the one asked last.
    if (std::exchange(m_AskedShaderID, id) != id)
        m_KnowsPatches = KnowsPatches(*shader);
    return m_KnowsPatches;
}

void TerrainPassMaterials::Update(const Material* source, const SplatMaterials& splats,
                                  const TerrainNeighborhood& neighborhood, TerrainData& data, bool drawInstanced)
{
    const bool isInstanced = drawInstanced && CanBeInstanced(splats.GetShaders().main);
    bool isDirty = std::exchange(m_IsInstanced, isInstanced) != isInstanced;
    // Without instancing the pointer is null, and that null is what the materials get as their
    // heightmap.
    m_Heights = isInstanced ? data.GetHeightmap().GetHeightmapTexture() : nullptr;
    isDirty |= std::exchange(m_HeightsID, Object::PointerToID(m_Heights)) != Object::PointerToID(m_Heights);
    // This has to come before the materials are updated, since they take m_NormalMap. A true
    // result makes them all dirty.
    if (isInstanced)
        isDirty |= UpdateNormalMap(neighborhood, data);
    else
    {
        m_NormalMap.Reset();
        // The map is gone now, so a later switch back to instancing must find it marked for
        // drawing.
        m_IsNormalMapDirty = true;
    }
    m_Holes = GetHolesTexture(data.GetHeightmap());
    // Kept out of isDirty on purpose of cost: another holes texture leaves the plain materials as
    // they are.
    const bool areHolesNew = std::exchange(m_HolesID, Object::PointerToID(m_Holes)) != Object::PointerToID(m_Holes);

    const TerrainShaderSet& shaders = splats.GetShaders();
    Shader* const mainShader = shaders.main;
    const RuntimeShader* const runtime = mainShader ? mainShader->GetRuntimeShader() : nullptr;
    // The template's queue wins, then that of the main shader, and 0 if there is neither.
    const int32_t queue = source ? source->GetActualRenderQueue() : runtime ? runtime->GetRenderQueue() : 0;
    // The exchange must stay on the left of the ||. Behind a true isDirty it would be skipped, the
    // old version would remain, and the next update would rebuild once more for nothing.
    const bool arePassesDirty =
        std::exchange(m_PassesVersion, splats.GetPassesVersion()) != splats.GetPassesVersion() || isDirty;
    // Passes that are no longer there lose their materials here. Added ones start empty, which
    // Prepare notices, so they are filled even when nothing else is dirty.
    m_Passes.resize(splats.GetPasses().size());
    m_PlainList.clear();
    m_HolesList.clear();
    for (uint32_t i = 0; i < m_Passes.size(); ++i)
    {
        const SplatMaterials::Pass& pass = splats.GetPasses()[i];
        // The first pass lays down the ground with the main shader, and later ones use the add
        // pass shader. A pass without a shader is missing from both lists.
        Shader* const shader = i == 0 ? shaders.main : shaders.addPass;
        if (!shader)
            continue;
        UpdateMaterial(m_Passes[i],
                       {source, *shader, pass.properties.get(), &pass, queue, int32_t(i), arePassesDirty, areHolesNew});
        m_PlainList.push_back(static_cast<Material*>(m_Passes[i].plain));
        if (m_Holes)
            m_HolesList.push_back(static_cast<Material*>(m_Passes[i].withHoles));
    }

    const bool isBaseMapDirty =
        std::exchange(m_BaseMapsVersion, splats.GetBaseMapsVersion()) != splats.GetBaseMapsVersion() || isDirty;
    // The base map has no layers, so it gets no layer keywords, and its place of 0 gives it the
    // queue of the first pass.
    if (Shader* const shader = shaders.baseMap)
        UpdateMaterial(m_BaseMap, {source, *shader, splats.GetBaseMapProperties(), nullptr, queue, 0, isBaseMapDirty,
                                   areHolesNew});
    else
        m_BaseMap = {};
}

/// Makes it, if the shader is another one.
static bool Prepare(OwnedObject<Material>& material, Shader& shader)
{
    // True tells the caller that the material is new or has changed its shader, so that its
    // contents must be set again.
    if (!material)
        material = OwnedObject(Material::CreateMaterial(shader, kHiddenAndNeverSaved));
    else if (material->GetShaderInstanceID() != shader.GetInstanceID())
        material->SetShader(&shader);
    else
        return false;
    return true;
}

// Fills the plain material first and then derives the one with holes from it, so the second never
// needs the template or the layer properties itself.
void TerrainPassMaterials::UpdateMaterial(PassMaterial& pass, const PassSource& source)
{
    const bool isNew = Prepare(pass.plain, source.shader);
    const bool isDirty = source.isDirty || isNew;
    if (isDirty)
    {
        // The template's values come first, and the terrain's own properties, keywords and
        // textures go over them. In another order the copy could overwrite these.
        if (source.copied)
            pass.plain->CopyPropertiesFromMaterial(const_cast<Material&>(*source.copied));
        if (source.properties)
            SetMaterialProperties(*pass.plain, *source.properties);
        if (source.layers)
            source.layers->SetKeywords(*pass.plain);
        pass.plain->SetTexture(s_Heightmap, m_Heights);
        pass.plain->SetTexture(s_Normalmap, m_NormalMap);
        // Passes follow each other in the queue: from 2000 on, the third pass, with place 2, gets
        // 2002.
        pass.plain->SetCustomRenderQueue(source.queue + source.place);
        pass.plain->SetEnableInstancingVariants(m_IsInstanced);
    }
    if (!m_Holes)
        return pass.withHoles.Reset();
    // Prepare stands first so that it runs whatever the flags say. Behind one of them it could be
    // skipped, and the material used below might not exist.
    if (!Prepare(pass.withHoles, source.shader) && !isDirty && !source.areHolesNew)
        return;
    // What is special about the copy is set after this line, because copying again could undo it.
    pass.withHoles->CopyPropertiesFromMaterial(*pass.plain);
    pass.withHoles->SetName(core::Format("%s (Holes)", pass.plain->GetName()).c_str());
    pass.withHoles->SetTexture(s_HolesTexture, m_Holes);
    pass.withHoles->SetLocalKeyword(source.shader.GetKeywordSpace().Find("_ALPHATEST_ON"), true);

    // Render pipelines may draw what has holes after all else, where the depth is there already.
    constexpr int32_t kAlphaTestQueue = 2450, kEqual = 3;
    const MonoBehaviour* const pipeline = GetGraphicsSettings().m_CustomRenderPipeline;
    // Without a custom pipeline, or when the shader lacks the property, the depth test and queue
    // are not changed here.
    if (!pipeline || source.shader.FindPropertyIndex(s_ZTestGBuffer.GetName()) < 0)
        return;
    pass.withHoles->SetFloat(s_ZTestGBuffer, kEqual);
    // The place keeps the passes in order here too: the second one gets 2451.
    pass.withHoles->SetCustomRenderQueue(kAlphaTestQueue + source.place);
}

// The spans point into the member lists, so they hold only until the next Update refills these.
PatchMaterials TerrainPassMaterials::GetPatchMaterials() const
{
    const auto getList = [](const dynamic_array<PPtr<Material>>& list) { return std::span(list.data(), list.size()); };
    const PPtr<Material> baseMap = static_cast<Material*>(m_BaseMap.plain);
    const PPtr<Material> baseMapWithHoles = static_cast<Material*>(m_BaseMap.withHoles);
    const bool hasHoles = !m_HolesList.empty();
    // Without holes both groups name the plain materials, so a caller can pick by the patch alone
    // and still get something to draw with.
    return {{getList(m_PlainList), baseMap},
            {getList(hasHoles ? m_HolesList : m_PlainList), baseMapWithHoles.IsNull() ? baseMap : baseMapWithHoles}};
}

Material* TerrainPassMaterials::GetBaseMapMaterial() const
{
    Material* const withHoles = m_BaseMap.withHoles;
    return withHoles ? withHoles : m_BaseMap.plain;
}
