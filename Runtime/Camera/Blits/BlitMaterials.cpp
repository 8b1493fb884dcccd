#include "Runtime/Camera/Blits/BlitMaterials.h"

#include "Runtime/Camera/Blits/BuiltinShaderMaterial.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"

#include <algorithm>
#include <iterator>

static constexpr char kNotReady[] = "Unable to blit. Shader is not yet initialized!";
static constexpr struct
{
    const char* shader;
    const char* missing = kNotReady; ///< null: what is said of any shader of the engine's own
} kKinds[] = {{"Hidden/BlitCopy"},
              {"Hidden/VR/BlitTexArraySlice"},
              {"Hidden/BlitCopyDepth"},
              {"Hidden/ConvertTexture"},
              {"Hidden/BlitToDepth"},
              {"Hidden/BlitToDepth_MSAA"},
              {"Hidden/VR/BlitTexArraySliceToDepth"},
              {"Hidden/VR/BlitTexArraySliceToDepth_MSAA"},
              {"Hidden/VR/BlitFromTex2DToTexArraySlice"},
              {"Hidden/BlitCopyHDRTonemap"},
              {"Hidden/Internal-CubemapToEquirect", "Unable to find shader used for Internal-CubemapToEquirect."},
              {"Hidden/CubeCopy", nullptr},
              {"Hidden/CubeBlur", nullptr},
              {"Hidden/CubeBlend", nullptr},
              {"Hidden/Internal-GUITexture", "DrawGUITexture: material is null"}};
static_assert(std::size(kKinds) == kBlitMaterialCount);

static PPtr<Material> s_Materials[kBlitMaterialCount];

Material* GetBlitMaterial(BlitMaterialKind kind)
{
    if (Material* material = s_Materials[kind])
        return material;
    const auto [name, missing] = kKinds[kind];
    Shader* shader = missing ? GetShaderNameRegistry().FindShader(name) : FindBuiltinShaderOrLog(name);
    if (!shader && missing)
        LogError("%s", missing);
    if (!shader)
        return nullptr;
    Material* material = Material::CreateMaterial(*shader, kHiddenAndNeverSaved);
    s_Materials[kind] = PPtr<Material>(material);
    return material;
}

void ReleaseBlitResources()
{
    std::fill(std::begin(s_Materials), std::end(s_Materials), PPtr<Material>());
}
