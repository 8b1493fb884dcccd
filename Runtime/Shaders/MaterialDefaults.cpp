#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Camera/RenderPipeline.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"

#include <initializer_list>

namespace
{
enum DefaultMaterial
{
    kStandardMaterial,
    kParticleMaterial,
    kLineMaterial,
    kTerrainMaterial,
    kStencilWriteMaterial,
    kDefaultMaterialCount
};
PPtr<Material> s_DefaultMaterials[kDefaultMaterialCount];

/// Uses the first of the shaders that the game has, or the error shader. The material is made when it is first asked
/// for.
Material* GetOrCreate(DefaultMaterial which, std::initializer_list<const char*> shaderNames)
{
    if (Material* const material = s_DefaultMaterials[which])
        return material;
    Shader* shader = nullptr;
    if (HasManagerInContext(kShaderNameRegistry))
        for (const char* name : shaderNames)
            if (!shader)
                shader = GetShaderNameRegistry().FindShader(name);
    if (!shader)
        shader = Shader::GetErrorShader();
    if (!shader)
        return nullptr;
    Material* const material = Material::CreateMaterial(*shader, kHiddenAndNeverSaved);
    s_DefaultMaterials[which] = material;
    return material;
}
} // namespace

void Material::CleanupClass()
{
    for (PPtr<Material>& material : s_DefaultMaterials)
        material = {};
}

Material* Material::GetDefaultMaterial()
{
    Material* const own = GetRenderPipelineDefaultMaterial(kPipelineMaterialStandard);
    return own ? own : GetOrCreate(kStandardMaterial, {"Standard"});
}

Material* Material::GetDefaultMaterialIfMade()
{
    return static_cast<Material*>(FindLoaded(s_DefaultMaterials[kStandardMaterial].GetInstanceID()));
}

Material* Material::GetDefaultParticleMaterial()
{
    Material* const own = GetRenderPipelineDefaultMaterial(kPipelineMaterialParticle);
    return own ? own : GetOrCreate(kParticleMaterial, {"Particles/Standard Unlit"});
}

Material* Material::GetDefaultLineMaterial()
{
    Material* const own = GetRenderPipelineDefaultMaterial(kPipelineMaterialLine);
    return own ? own : GetOrCreate(kLineMaterial, {"Legacy Shaders/Particles/Alpha Blended Premultiply"});
}

Material* Material::GetDefaultTerrainMaterial()
{
    Material* const own = GetRenderPipelineDefaultMaterial(kPipelineMaterialTerrain);
    return own ? own : GetOrCreate(kTerrainMaterial, {"Nature/Terrain/Standard", "Nature/Terrain/Diffuse"});
}

Material* Material::GetStencilWriteMaterial()
{
    return GetOrCreate(kStencilWriteMaterial, {"Hidden/Internal-StencilWrite"});
}
