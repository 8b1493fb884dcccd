#include "ScriptClasses/RenderTextures.h"

namespace QuarnEngine
{

static constexpr char kAssembly[] = "QuarnEngine.CoreModule.dll";
static const auto s_Texture = Class<Texture, Object>("QuarnEngine.Texture", kAssembly).ConstructedAtBirth();
static const auto s_Texture2D = Class<Texture2D, Texture>("QuarnEngine.Texture2D", kAssembly).ConstructedAtBirth();
static const auto s_Cubemap = Class<Cubemap, Texture>("QuarnEngine.Cubemap", kAssembly).ConstructedAtBirth();
static const auto s_CubemapArray =
    Class<CubemapArray, Texture>("QuarnEngine.CubemapArray", kAssembly).ConstructedAtBirth();
static const auto s_Texture3D = Class<Texture3D, Texture>("QuarnEngine.Texture3D", kAssembly).ConstructedAtBirth();
static const auto s_Texture2DArray =
    Class<Texture2DArray, Texture>("QuarnEngine.Texture2DArray", kAssembly).ConstructedAtBirth();
static const auto s_StreamingController =
    Class<StreamingController, Behaviour>("QuarnEngine.StreamingController", "QuarnEngine.StreamingModule.dll")
        .ConstructedAtBirth();
static const auto s_RenderTexture =
    Class<RenderTexture, Texture>("QuarnEngine.RenderTexture", kAssembly).ConstructedAtBirth();
static const auto s_CustomRenderTexture =
    Class<CustomRenderTexture, RenderTexture>("QuarnEngine.CustomRenderTexture", kAssembly).ConstructedAtBirth();
static const auto s_CustomRenderTextureUpdateZone =
    Class<CustomRenderTextureUpdateZone>("QuarnEngine.CustomRenderTextureUpdateZone", kAssembly);
static const auto s_RenderBuffer = Class<RenderBuffer>("QuarnEngine.RenderBuffer", kAssembly);

} // namespace QuarnEngine
