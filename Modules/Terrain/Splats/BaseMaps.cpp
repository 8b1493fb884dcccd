/*
 * Draws the base maps, which hold the blended layers of a terrain in single textures.
 * ParseBaseMapPasses turns the passes of the generating shader into a list of maps, each with its
 * name, format, scale and pass index. GenerateBaseMaps then makes a render texture for each entry
 * and has DrawBaseMap run all splat passes into it. The results go into a property sheet copied
 * from the terrain's material, and version numbers tell users of the sheets that something has
 * changed. The splat passes have to be up to date before anything is drawn.
 */
#include "Modules/Terrain/CreateTerrainTexture.h"
#include "Modules/Terrain/KeepActiveRenderTexture.h"
#include "Modules/Terrain/Splats/BaseMapGenPropertyCache.h"
#include "Modules/Terrain/Splats/SplatMaterials.h"
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/ParseNumber.h"
#include "Runtime/Core/StringSplit.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>

// --- What the shader says of them: each pass draws one ---

static GraphicsFormat ParseFormat(core::string_ref text, const Shader& shader, const char* map)
{
    // The empty name is for passes without a format tag, which get the default without a warning.
    constexpr std::pair<const char*, GraphicsFormat> kFormats[] = {
        {"", kFormatRGBA8_UNorm},       {"R8", kFormatR8_UNorm},
        {"RG16", kFormatRG8_UNorm},     {"A2R10G10B10", kFormatRGB10A2_UNorm},
        {"RGBA32", kFormatRGBA8_UNorm}, {"ARGB32", kFormatRGBA8_UNorm}};
    for (const auto& [name, format] : kFormats)
        if (text == name)
            return format;
    LogWarningObject(shader.GetInstanceID(),
                     "BaseMapGen shader '%s': Unrecognized basemap '%s' format string. Default to RGBA32.",
                     shader.GetName(), map);
    return kFormatRGBA8_UNorm;
}

// Returns the factor from the base map resolution to the size of this map: "2" gives 2, "1/4"
// gives 0.25 and no text gives 1. A fraction such as "3/4" is refused with a warning and gives 1.
static float ParseSizeScale(core::string_ref text, const Shader& shader, const char* map)
{
    if (text.empty())
        return 1;
    dynamic_array<core::string_ref> parts(kMemTempAlloc);
    core::SplitToRefs(text, '/', parts, 2);
    if (parts.size() == 1)
        return core::IsNumber(parts[0]) ? float(core::StringToInt(parts[0])) : 1;
    if (parts.size() == 2 && parts[0] == "1")
        return core::IsNumber(parts[1]) ? 1 / float(core::StringToInt(parts[1])) : 1;
    LogWarningObject(shader.GetInstanceID(),
                     "BaseMapGen shader '%s': Invalid basemap '%s' size string. Must be in the form of either 'N' or "
                     "'1/N' where 'N' is an integer number. Default to 1.",
                     shader.GetName(), map);
    return 1;
}

// Adds to the list without emptying it, so maps that are already there count as duplicates and the
// first of a name wins.
void SplatMaterials::ParseBaseMapPasses(Shader& shader)
{
    const BaseMapGenPropertyCache& cache = GetBaseMapGenPropertyCache();
    const RuntimeShader* const runtime = shader.GetRuntimeShader();
    if (!runtime)
        return;
    const SubShader& subShader = runtime->GetActiveSubShader();
    bool hasWarned = false;
    for (uint32_t i = 0; i < subShader.GetPassCount(); ++i)
    {
        const ShaderTagMap& tags = subShader.GetPass(i).GetTags();
        const auto getText = [&tags](int32_t tag)
        { return tags.Contains(tag) ? GetShaderTagName(tags.Get(tag)) : core::string(); };
        if (tags.Contains(kShaderTagLightMode))
        {
            if (!std::exchange(hasWarned, true))
                LogWarningObject(shader.GetInstanceID(),
                                 "BaseMapGen shader '%s': Ignoring passes with the LightMode tag specified.",
                                 shader.GetName());
            continue;
        }
        const core::string text = getText(cache.nameTag);
        // A pass without a name draws the main texture.
        const FastPropertyName name = text.empty() ? cache.mainTex : FastPropertyName(text.c_str());
        if (std::ranges::any_of(m_BaseMaps, [&](const BaseMap& map) { return map.name == name; }))
        {
            LogWarningObject(shader.GetInstanceID(), "BaseMapGen shader '%s': Duplicate basemap name '%s'. Ignoring.",
                             shader.GetName(), name.GetName());
            continue;
        }
        if (text == "_NormalMap") // terrains make this one themselves
            continue;
        // The index is that of the pass in the shader, not of the map in the list, as skipped
        // passes leave gaps.
        m_BaseMaps.push_back({name, ParseFormat(getText(cache.formatTag), shader, name.GetName()),
                              ParseSizeScale(getText(cache.sizeTag), shader, name.GetName()), int32_t(i)});
        const auto declaresMainTex = [](Shader* drawing)
        { return drawing && drawing->FindPropertyIndex("_MainTex") >= 0; };
        // Gathers over all passes, so maps that come after the main texture don't reset it.
        m_DrawsWithMainTex |=
            name == cache.mainTex && (declaresMainTex(m_Shaders.main) || declaresMainTex(m_Shaders.addPass));
    }
}

int32_t SplatMaterials::BaseMap::GetSize(int32_t resolution) const
{
    // A scale of 0.25 at resolution 512 gives 128. Sizes below one texel or above the device's
    // limit become 1, and so does the infinite scale that "1/0" leads to.
    const float size = sizeScale * float(resolution);
    const auto largest = float(GetGraphicsCaps().m_MaxTextureSize);
    return size >= 1 && size <= largest ? int32_t(size) : 1;
}

// --- Drawing them ---

void SplatMaterials::GenerateBaseMaps(const Material* material, int32_t resolution, bool force)
{
    Shader* const shader = m_Shaders.baseMapGen;
    // A render texture can exist and yet have lost its contents, so the object alone isn't enough.
    // If one map is lost, all are drawn again.
    const auto isThere = [](const RenderTexture* texture) { return texture && texture->IsCreated(); };
    if (m_BaseMaps.empty() || !shader || !material ||
        (!force && std::ranges::all_of(m_BaseMaps, [&](const BaseMap& map) { return isThere(map.texture); })))
        return;
    if (!m_BaseMapProperties)
        m_BaseMapProperties = std::make_unique<ShaderPropertySheet>(kMemTerrain);
    // Starts again from the material's values, so what was removed there doesn't linger. The maps
    // are set on top of them below.
    m_BaseMapProperties->CopyPropertiesFrom(material->GetProperties());
    if (!m_BaseMapGenMaterial)
        m_BaseMapGenMaterial = OwnedObject(Material::CreateMaterial(*shader, kHiddenAndNeverSaved));
    m_BaseMapGenMaterial->SetShaderKeywords(material->GetShaderKeywords());

    const KeepActiveRenderTexture keep;
    const FastPropertyName mainTex = GetBaseMapGenPropertyCache().mainTex;
    for (BaseMap& map : m_BaseMaps)
    {
        const int32_t size = map.GetSize(resolution);
        if (map.texture && map.texture->GetDataWidth() != size)
            map.texture.Reset();
        // Asked before the texture is made. One that lost its contents also counts as new.
        const bool isNew = !isThere(map.texture);
        if (!map.texture)
            map.texture = OwnedObject(
                CreateTerrainTexture(core::Format("BaseMap-%s-%s", shader->GetName(), map.name.GetName()).c_str(), size,
                                     map.format, kRTFlagMipMap | kRTFlagAllowVerticalFlip));
        DrawBaseMap(map, *material);
        m_BaseMapProperties->SetTexture(map.name, map.texture);
        // The passes refer to the texture itself, so drawing it again needs no change to them;
        // only a new one has to be set.
        if (!isNew || !m_DrawsWithMainTex || map.name != mainTex)
            continue;
        for (const Pass& pass : m_Passes)
        {
            pass.properties->SetTexture(mainTex, map.texture);
            pass.properties->ComputeHashes();
        }
        ++m_PassesVersion;
    }
    // Waits for the last map, since each one set above changes the sheet.
    m_BaseMapProperties->ComputeHashes();
    ++m_BaseMapsVersion;
}

/// Draws the map pass by pass, each on top of the passes before.
void SplatMaterials::DrawBaseMap(const BaseMap& map, const Material& source)
{
    Material& material = *m_BaseMapGenMaterial;
    for (const Pass& pass : m_Passes)
    {
        // The pass comes second, so its values win where both have a property of the same name.
        SetMaterialProperties(material, source.GetProperties());
        SetMaterialProperties(material, *pass.properties);
        pass.SetKeywords(material);
        // The factor for what is already in the map: with 0 the first pass replaces old contents,
        // with 1 the later passes add their layers to it.
        material.SetFloat(GetBaseMapGenPropertyCache().dstBlend, &pass == m_Passes.begin() ? 0 : 1);
        Graphics::Blit(nullptr, map.texture, material, {.pass = map.pass});
    }
    // The smaller levels are made from the full one, so they have to wait until all passes are in
    // it.
    map.texture->GenerateMips();
}
