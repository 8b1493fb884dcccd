#include "Modules/Video/Frames/VideoShaders.h"

#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Camera/Blits/BuiltinShaderMaterial.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/SavedRenderTargets.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"

#include <algorithm>
#include <iterator>

namespace
{
const FastPropertyName s_MainTex("_MainTex");
const FastPropertyName s_SecondTex("_SecondTex");
const FastPropertyName s_ThirdTex("_ThirdTex");
const FastPropertyName s_MatrixColorConversion("_MatrixColorConversion");
const FastPropertyName s_AlphaParam("_AlphaParam");
const FastPropertyName s_RightEyeUVOffset("_RightEyeUVOffset");

enum VideoShader
{
    kDecode,
    kDecodeOSX,
    kComposite,
    kVideoShaderCount
};
constexpr const char* kShaderNames[] = {"Hidden/VideoDecode", "Hidden/VideoDecodeOSX", "Hidden/VideoComposite"};

constexpr uint32_t kCompositePass = kVideoDecodePassCount; // behind the others
constexpr struct
{
    VideoShader shader;
    const char* name;
} kPasses[] = {{kDecode, "YCbCr_To_RGB1"},
               {kDecode, "YCbCrA_To_RGBAFull"},
               {kDecode, "YCbCrA_To_RGBA"},
               {kDecode, "Flip_RGBA_To_RGBA"},
               {kDecode, "Flip_RGBASplit_To_RGBA"},
               {kDecodeOSX, "Flip_RGBARect_To_RGBA"},
               {kDecodeOSX, "Flip_RGBASplitRect_To_RGBA"},
               {kComposite, "Default"}};
static_assert(std::size(kPasses) == kCompositePass + 1);

struct VideoShaders
{
    bool isLoaded = false;
    dynamic_array<PPtr<Shader>> list; // of a clip or player
    PPtr<Material> materials[kVideoShaderCount];
    int32_t passes[std::size(kPasses)]; // -1: missing
} s_Shaders;

Shader* FindShader(const char* name)
{
    for (const PPtr<Shader>& reference : s_Shaders.list)
        if (Shader* const shader = reference; shader && shader->GetName() == core::string_ref(name))
            return shader;
    return GetShaderNameRegistry().FindShader(name);
}

void LoadMaterial(VideoShader which, bool tellsErrors)
{
    const char* const name = kShaderNames[which];
    Shader* const shader = FindShader(name);
    EnsureBuiltinShaderMaterial(PPtr<Shader>(shader), s_Shaders.materials[which], 1);
    if (!tellsErrors)
        return;
    if (!s_Shaders.materials[which])
        LogError("Could not find material %s. Make sure the Video shaders are included in your build, in the Built-in "
                 "Shader Settings section of the Graphics Settings.",
                 name);
    else if (!shader->GetRuntimeShader())
        LogError("Shader %s in material %s contains no internal shader.", shader->GetName(), name);
}

int32_t FindPass(uint32_t pass, bool tellsErrors)
{
    const Material* const material = s_Shaders.materials[kPasses[pass].shader];
    const int32_t index = material ? material->FindPass(kPasses[pass].name) : -1;
    if (index < 0 && tellsErrors)
        LogError("Could not find video decode shader pass %s in shader %s", kPasses[pass].name,
                 material ? material->GetShader()->GetName() : "<not found>");
    return index;
}

/// Whether the device draws at all. Films go on even if it doesn't.
bool IsDrawing()
{
    return GetGfxDevice()->GetRenderer() != kGfxDeviceNull;
}

void LoadShaders(bool tellsErrors)
{
    if (s_Shaders.isLoaded || !IsDrawing())
        return;
    s_Shaders.isLoaded = true;
    const GfxDeviceType device = GetGfxDevice()->GetRenderer();
    const bool hasRectangles =
        device == kGfxDeviceOpenGLES2 || device == kGfxDeviceOpenGLES3 || device == kGfxDeviceOpenGLCore;
    const auto isLeftOut = [&](VideoShader shader) { return shader == kDecodeOSX && !hasRectangles; };
    for (const VideoShader shader : {kDecode, kDecodeOSX, kComposite})
        if (!isLeftOut(shader))
            LoadMaterial(shader, tellsErrors);
    for (uint32_t pass = 0; pass < std::size(kPasses); ++pass)
        s_Shaders.passes[pass] = isLeftOut(kPasses[pass].shader) ? -1 : FindPass(pass, tellsErrors);
}

void ReleaseMaterials()
{
    s_Shaders.isLoaded = false;
    for (PPtr<Material>& material : s_Shaders.materials)
        DeleteObjectInternal(static_cast<Material*>(std::exchange(material, {})));
}

/// Returns null, with an error the first time, when the pass can't be drawn with.
Material* GetMaterial(uint32_t pass, const char* operation)
{
    LoadShaders(true);
    Material* const material = s_Shaders.materials[kPasses[pass].shader];
    if (material && s_Shaders.passes[pass] >= 0)
        return material;
    LogStringOnce(
        core::Format("video_YUV420_convert::%s could not find %s. Shader probably missing or unsupported. See "
                     "earlier Video shader error messages.",
                     operation, material ? "shader pass" : "material"),
        kError);
    return nullptr;
}

/// The matrix that turns luma, U and V into red, green and blue. Luma goes from 16 to 235.
const Matrix4x4f& GetConversion(VideoColorStandard standard)
{
    static constexpr Matrix4x4f kBT709(1.164F, 0, 1.793F, 0, 1.164F, -0.213F, -0.533F, 0, 1.164F, 2.112F, 0, 0, 0, 0, 0,
                                       1);
    static constexpr Matrix4x4f kBT601(1.164F, 0, 1.596F, 0, 1.164F, -0.392F, -0.813F, 0, 1.164F, 2.017F, 0, 0, 0, 0, 0,
                                       1);
    static constexpr Matrix4x4f kBT2020(1.168F, 0, 1.683F, 0, 1.168F, -0.188F, -0.652F, 0, 1.168F, 2.148F, 0, 0, 0, 0,
                                        0, 1);
    return standard == kVideoBT601 ? kBT601 : standard == kVideoBT2020 ? kBT2020 : kBT709;
}

/// Takes small pictures, upright or turned, to have the colours of old television.
VideoColorStandard GetUsualStandard(const Texture& luma)
{
    const auto [shorter, longer] = std::minmax({luma.GetDataWidth(), luma.GetDataHeight()});
    return longer <= 720 && shorter <= 576 ? kVideoBT601 : kVideoBT709;
}
} // namespace

void InitializeVideoShaders()
{
    constexpr int32_t kAlwaysIncluded = 2;
    LoadShaders(GetGraphicsSettings().m_VideoShadersIncludeMode == kAlwaysIncluded);
}

void ReleaseVideoShaders()
{
    ReleaseMaterials();
    s_Shaders.list.clear_dealloc();
}

void SetVideoShaderList(std::span<const PPtr<Shader>> shaders)
{
    if (!s_Shaders.list.empty() || shaders.empty())
        return;
    s_Shaders.list.assign(shaders.begin(), shaders.end());
    ReleaseMaterials();
}

bool VideoShadersAvailable()
{
    LoadShaders(true);
    const bool areAvailable = s_Shaders.materials[kDecode] || !IsDrawing();
    if (!areAvailable)
        LogStringOnce(
            "Video shaders not found. Make sure the Video shaders are enabled in the Built-in Shader Settings "
            "section of the Graphics Settings.",
            kError);
    return areAvailable;
}

Material* GetCompositeMaterial()
{
    LoadShaders(true);
    return s_Shaders.materials[kComposite];
}

bool video_YUV420_convert::Blit(VideoDecodePass pass, const Planes& planes, RenderTexture& target, bool toLinear,
                                VideoColorStandard standard)
{
    if (!IsDrawing())
        return true;
    Material* const material = GetMaterial(pass, "Blit");
    if (!material)
        return false;
    if (toLinear)
        material->EnableKeyword("ADJUST_TO_LINEARSPACE");
    else
        material->DisableKeyword("ADJUST_TO_LINEARSPACE");
    if (standard == kVideoColorStandardUnknown)
        standard = GetUsualStandard(*planes.main);
    material->SetMatrix(s_MatrixColorConversion, GetConversion(standard));
    if (planes.second)
        material->SetTexture(s_SecondTex, planes.second);
    if (planes.third)
        material->SetTexture(s_ThirdTex, planes.third);

    target.DiscardContents();
    const SavedRenderTargets saved(*GetGfxDevice());
    Graphics::Blit(planes.main, &target, *material, {.pass = s_Shaders.passes[pass]});
    saved.Restore();
    return true;
}

bool video_YUV420_convert::Composite(const Texture* source, const Quad& quad)
{
    if (!IsDrawing())
        return true;
    Material* const material = GetMaterial(kCompositePass, "Composite");
    if (!material)
        return false;
    material->SetTexture(s_MainTex, source);
    material->SetFloat(s_AlphaParam, 1);
    material->SetVector(s_RightEyeUVOffset, Vector4f::kZero);
    const uint32_t channels = material->SetPass(s_Shaders.passes[kCompositePass]);
    if (channels == Material::kCannotBeSet)
        return false;
    GfxDevice& device = *GetGfxDevice();
    device.ImmediateBegin(kPrimitiveQuads, channels);
    device.ImmediateColor(1, 1, 1, 1);
    const auto addCorner = [&](float s, float t, float x, float y)
    {
        device.ImmediateTexCoordAll(s, t, 0);
        device.ImmediateVertex(x, y, quad.z);
    };
    addCorner(quad.s0, quad.t0, quad.x0, quad.y0);
    addCorner(quad.s0, quad.t1, quad.x0, quad.y1);
    addCorner(quad.s1, quad.t1, quad.x1, quad.y1);
    addCorner(quad.s1, quad.t0, quad.x1, quad.y0);
    device.ImmediateEnd();
    material->SetTexture(s_MainTex, nullptr);
    return true;
}
