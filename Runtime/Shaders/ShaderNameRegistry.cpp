/*
 * Finds shaders by name, including names that shaders had in former times. The map m_Shaders, from
 * shader to name, is what is stored; m_Index is made from it, sorted by name, and is what searches
 * use. Whoever changes the map has to call RebuildIndex afterwards, as AddShader and Transfer do.
 * FindShader looks for the name as given, and only when that fails does it translate the name
 * through the two tables and look once more.
 */
#include "Runtime/Shaders/ShaderNameRegistry.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/SerializeOrderedMap.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>
#include <iterator>

REGISTER_NATIVE_CLASS(ShaderNameRegistry, "Core")

namespace
{
// A macro so that the compiler can join it with the literals in both tables.
#define LEGACY "Legacy Shaders/"

/// Shaders that moved there and kept their names.
constexpr core::string_ref kMovedToLegacy[] = {LEGACY "Diffuse",
                                               LEGACY "Bumped Specular",
                                               LEGACY "Bumped Diffuse",
                                               LEGACY "VertexLit",
                                               LEGACY "Parallax Specular",
                                               LEGACY "Parallax Diffuse",
                                               LEGACY "Specular",
                                               LEGACY "Diffuse Detail",
                                               LEGACY "Decal",
                                               LEGACY "Reflective/Bumped Diffuse",
                                               LEGACY "Reflective/VertexLit",
                                               LEGACY "Reflective/Parallax Specular",
                                               LEGACY "Reflective/Parallax Diffuse",
                                               LEGACY "Reflective/Specular",
                                               LEGACY "Reflective/Diffuse",
                                               LEGACY "Reflective/Bumped VertexLit",
                                               LEGACY "Reflective/Bumped Specular",
                                               LEGACY "Reflective/Bumped Unlit",
                                               LEGACY "Self-Illumin/Bumped Diffuse",
                                               LEGACY "Self-Illumin/Parallax Specular",
                                               LEGACY "Self-Illumin/Parallax Diffuse",
                                               LEGACY "Self-Illumin/Specular",
                                               LEGACY "Self-Illumin/Diffuse",
                                               LEGACY "Self-Illumin/Bumped Specular",
                                               LEGACY "Self-Illumin/VertexLit",
                                               LEGACY "Transparent/Bumped Diffuse",
                                               LEGACY "Transparent/VertexLit",
                                               LEGACY "Transparent/Parallax Specular",
                                               LEGACY "Transparent/Parallax Diffuse",
                                               LEGACY "Transparent/Specular",
                                               LEGACY "Transparent/Diffuse",
                                               LEGACY "Transparent/Bumped Specular",
                                               LEGACY "Transparent/Cutout/VertexLit",
                                               LEGACY "Transparent/Cutout/Soft Edge Unlit",
                                               LEGACY "Transparent/Cutout/Specular",
                                               LEGACY "Transparent/Cutout/Diffuse",
                                               LEGACY "Transparent/Cutout/Bumped Specular",
                                               LEGACY "Transparent/Cutout/Bumped Diffuse",
                                               LEGACY "Lightmapped/VertexLit",
                                               LEGACY "Lightmapped/Diffuse",
                                               LEGACY "Lightmapped/Specular",
                                               LEGACY "Lightmapped/Bumped Diffuse",
                                               LEGACY "Lightmapped/Bumped Specular",
                                               LEGACY "Diffuse Fast"};

// Shaders whose names changed in more than the folder. Names are compared whole, so the space at
// the start of some old ones belongs to them. A name is translated only once, so each entry has to
// lead straight to the present name: " Glossy" gives "Legacy Shaders/Specular", not "Specular".
constexpr struct
{
    core::string_ref oldName;
    core::string_ref presentName;
} kRenamed[] = {{"RenderFX/Skybox Cubed", "Skybox/Cubemap"},
                {"RenderFX/Skybox", "Skybox/6 Sided"},
                {" VertexLit", LEGACY "VertexLit"},
                {" Diffuse", LEGACY "Diffuse"},
                {" Glossy", LEGACY "Specular"},
                {" Bumped", LEGACY "Bumped Diffuse"},
                {" BumpedSpecular", LEGACY "Bumped Specular"},
                {"ParallaxBump/Diffuse", LEGACY "Parallax Diffuse"},
                {"ParallaxBump/Specular", LEGACY "Parallax Specular"},
                {"Alpha/VertexLit", LEGACY "Transparent/VertexLit"},
                {"Alpha/Diffuse", LEGACY "Transparent/Diffuse"},
                {"Alpha/Glossy", LEGACY "Transparent/Specular"},
                {"Alpha/Bumped", LEGACY "Transparent/Bumped Diffuse"},
                {"Alpha/BumpedSpecular", LEGACY "Transparent/Bumped Specular"},
                {"ParallaxBump/AlphaDiffuse", LEGACY "Transparent/Parallax Diffuse"},
                {"ParallaxBump/AlphaSpecular", LEGACY "Transparent/Parallax Specular"},
                {"Reflective/Glossy", LEGACY "Reflective/Specular"},
                {"Reflective/Bumped", LEGACY "Reflective/Bumped Diffuse"},
                {"Reflective/BumpedSpecular", LEGACY "Reflective/Bumped Specular"},
                {"ParallaxBump/ReflectDiffuse", LEGACY "Reflective/Parallax Diffuse"},
                {"ParallaxBump/ReflectSpecular", LEGACY "Reflective/Parallax Specular"},
                {"Lightmapped/Glossy", LEGACY "Lightmapped/Specular"},
                {"Lightmapped/Bumped", LEGACY "Lightmapped/Bumped Diffuse"},
                {"Lightmapped/BumpedSpecular", LEGACY "Lightmapped/Bumped Specular"},
                {"Self-Illumin/Glossy", LEGACY "Self-Illumin/Specular"},
                {"Self-Illumin/Bumped", LEGACY "Self-Illumin/Bumped Diffuse"},
                {"Self-Illumin/BumpedSpecular", LEGACY "Self-Illumin/Bumped Specular"},
                {"ParallaxBump/IlluminDiffuse", LEGACY "Self-Illumin/Parallax Diffuse"},
                {"ParallaxBump/IlluminSpecular", LEGACY "Self-Illumin/Parallax Specular"},
                {" DiffuseDetail", LEGACY "Diffuse Detail"},
                {" Diffuse (fast)", LEGACY "Diffuse Fast"},
                {" Decal", LEGACY "Decal"},
                {"Hidden/TerrainEngine/Splatmap/Lightmap-FirstPass", "Nature/Terrain/Diffuse"},
                {"Hidden/TerrainEngine/Splatmap/Lightmap-AddPass", "Hidden/TerrainEngine/Splatmap/Diffuse-AddPass"}};
} // namespace

// Call it only while the registry exists: the manager is used without a test for null.
ShaderNameRegistry& GetShaderNameRegistry()
{
    return static_cast<ShaderNameRegistry&>(*GetManagerFromContext(kShaderNameRegistry));
}

// Returns an empty name when the old one is in neither table. The result refers to the constant
// tables, so it stays valid. No old name is in both tables, so their order doesn't affect the
// answer.
core::string_ref ShaderNameRegistry::GetPresentName(core::string_ref oldName)
{
    static constexpr core::string_ref kLegacy = LEGACY;
    // The old name is the present one without the folder, so it needn't be stored. The prefix has
    // 15 characters: cut from "Legacy Shaders/Diffuse", it leaves "Diffuse".
    for (const core::string_ref name : kMovedToLegacy)
        if (name.substr(kLegacy.size()) == oldName)
            return name;
    for (const auto& renamed : kRenamed)
        if (renamed.oldName == oldName)
            return renamed.presentName;
    return {};
}

// The name as given comes first, so a game's own shader called "Diffuse" is found before the
// legacy one. "Alpha/Glossy", when no shader has that name, is looked for as "Legacy
// Shaders/Transparent/Specular". Null when both searches fail.
Shader* ShaderNameRegistry::FindShader(core::string_ref name) const
{
    if (Shader* shader = FindByPresentName(name))
        return shader;
    const core::string_ref presentName = GetPresentName(name);
    // Without the test for empty, an unknown name would go on to search for shaders that have no
    // name.
    return presentName.empty() ? nullptr : FindByPresentName(presentName);
}

Shader* ShaderNameRegistry::FindByPresentName(core::string_ref name) const
{
    Shader* found = nullptr;
    // Finds the first entry of that name by halving, which needs m_Index sorted by the same
    // comparison as in RebuildIndex. If no entry has the name, this is the next greater one or the
    // end, and the loop doesn't start.
    auto entry =
        std::lower_bound(m_Index.begin(), m_Index.end(), name,
                         [](const NamedShader& a, core::string_ref wanted) { return a.name.compare(wanted) < 0; });
    // Several shaders may share a name, and the sorting puts them side by side. Entries whose
    // pointer gives no shader are passed over. A shader counts as the engine's own only if it has
    // all bits of kHiddenAndNeverSaved. With ordinary A, hidden B and ordinary C, the result is C;
    // with A and B it is A; with B alone it is B.
    for (; entry != m_Index.end() && entry->name == name; ++entry)
        if (Shader* shader = entry->shader)
            if (!found || (shader->GetHideFlags() & kHiddenAndNeverSaved) != kHiddenAndNeverSaved)
                found = shader; // the last one, but rather none of the engine's own
    return found;
}

// A shader that is already listed gets the new name in place of its old one. The whole index is
// sorted again at each call, so adding many shaders this way is slow.
void ShaderNameRegistry::AddShader(PPtr<Shader> shader, core::string_ref name)
{
    m_Shaders.m_ObjectToName[shader] = name;
    RebuildIndex();
}

void ShaderNameRegistry::RebuildIndex()
{
    m_Index.clear();
    for (const auto& [shader, name] : m_Shaders.m_ObjectToName)
        m_Index.push_back({name, shader});
    // Stable, so that shaders of the same name keep the order of the map. FindByPresentName
    // prefers later ones, so another order could make it return a different shader.
    std::stable_sort(m_Index.begin(), m_Index.end(),
                     [](const NamedShader& a, const NamedShader& b) { return a.name.compare(b.name) < 0; });
}

// Puts the map one level deeper in the stored data, within "m_Shaders". The text is the name it is
// stored under and has to stay as it is for existing data to be read.
template <class TransferFunction>
void ShaderNameRegistry::NameToObjectMap::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_ObjectToName, "m_ObjectToName");
}

// Stores, loads and visits the registry. In the search for unused assets the map is left out
// unless m_PreloadShaders is set; with it, the listed shaders are visited and count as used. In
// other transfers the map is included whatever m_PreloadShaders says, so it doesn't matter that
// this flag is transferred last.
template <class TransferFunction>
void ShaderNameRegistry::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    // The list alone keeps no shader in memory.
    if (!transfer.HasFlag(kTransferForUnusedAssets) || m_PreloadShaders)
    {
        transfer.Transfer(m_Shaders, "m_Shaders");
        // Reading replaces the map and remapping changes the pointers in it, while the index holds
        // copies of these. Other transfers leave the map as it was, so the index still fits.
        if constexpr (TransferFunction::kIsReading || TransferFunction::kIsRemapping)
            RebuildIndex();
    }
    transfer.Transfer(m_PreloadShaders, "m_PreloadShaders");
}
IMPLEMENT_OBJECT_TRANSFER(ShaderNameRegistry)
