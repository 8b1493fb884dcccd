#include "Runtime/Camera/Blits/Blit.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Camera/StereoView.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/GraphicsHelper.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Screens/HDROutputSettings.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"

#include <utility>

namespace
{
const FastPropertyName s_MainTex("_MainTex");
const FastPropertyName s_BlurOffsets("_BlurOffsets");
const FastPropertyName s_ArraySliceIndex("_ArraySliceIndex");
const FastPropertyName s_NitsForPaperWhite("_NitsForPaperWhite");
const FastPropertyName s_ColorGamut("_ColorGamut");
const FastPropertyName s_ForceGammaToLinear("_ForceGammaToLinear");
/// Values that cameras leave for shaders to read.
const FastPropertyName s_CameraTextureScales[] = {
    FastPropertyName("_CameraDepthTexture_ST"), FastPropertyName("_CameraDepthNormalsTexture_ST"),
    FastPropertyName("_LastCameraDepthTexture_ST"), FastPropertyName("_LastCameraDepthNormalsTexture_ST")};

constexpr float kQuadDepth = 0.1F;

const RenderTexture* AsRenderTexture(const Texture* texture)
{
    return texture && texture->IsRenderTexture() ? static_cast<const RenderTexture*>(texture) : nullptr;
}

bool IsEyeTexture(const RenderTexture* texture)
{
    return texture && texture->GetDescriptor().HasFlag(kRTFlagEyeTexture);
}

/// Whether the source is upside down, as the destination is to be.
bool NeedsFlip(const Texture* source, const RenderTexture* destination)
{
    if (!source)
        return false;
    const StereoView view = GetStereoView();
    const RenderTexture* sourceTarget = AsRenderTexture(source);
    // Scripts may show eyes' textures while the engine itself draws for no display.
    const bool isForEyes = !GetGraphicsCaps().m_UVStartsAtBottom && sourceTarget &&
                           (IsEyeTexture(sourceTarget) || (view.isActive && IsEyeTexture(destination)));
    if (!isForEyes)
        return source->GetTexelSizeY() < 0;
    if (IsEyeTexture(sourceTarget) && destination && !IsEyeTexture(destination))
        return false;
    return !destination || (sourceTarget->GetFlipState() && !view.IsEyeTexture(destination));
}

/// Remembers which way up the destination is from now on.
bool ChooseFlip(const Texture* source, RenderTexture* destination)
{
    const bool flip = NeedsFlip(source, destination);
    const RenderTexture* sourceTarget = AsRenderTexture(source);
    if (destination && !IsEyeTexture(destination))
        destination->SetFlipState(IsEyeTexture(sourceTarget) ? sourceTarget->GetFlipState() : flip);
    return flip;
}

void ActivateDestination(RenderTexture* destination, int32_t slice, int32_t cubeFace, bool resolvesAll,
                         bool keepsViewport)
{
    const uint32_t flags = resolvesAll * kSetTargetResolveAll | keepsViewport * kSetTargetKeepViewport;
    const TextureDimension dimension = destination ? destination->GetDimension() : kTexDim2D;
    const bool hasSlices = dimension == kTexDim2DArray || dimension == kTexDim3D || dimension == kTexDimCubeArray;
    RenderTexture::SetActive(destination, 0, cubeFace, hasSlices ? slice : 0, flags);
}

/// Whether the target has several slices, which must not stay bound.
bool HasSlices(const RenderTexture* active)
{
    return active && active->GetDescriptor().volumeDepth > 1;
}

/// The properties of a blit's draws, besides those of the material. With a head-mounted display they may differ from
/// eye to eye.
class BlitProperties
{
public:
    BlitProperties(const StereoBlitScope& stereo, const Material& material, const Texture* source,
                   const Vector2f& scale = {1, 1}, const Vector2f& offset = {0, 0})
        : m_Stereo(stereo)
        , m_Material(material)
        , m_Source(source && material.HasProperty(s_MainTex) ? source : nullptr)
        , m_Scale(scale)
        , m_Offset(offset)
    {
        const SinglePassStereo mode = GetGfxDevice()->GetSinglePassStereo();
        const bool isOnePass = stereo.GetMode() == kSinglePassStereoNone || mode == kSinglePassStereoInstancing ||
                               mode == kSinglePassStereoMultiview;
        m_EyeCount = isOnePass ? 1 : 2;
    }

    uint32_t GetEyeCount() const { return m_EyeCount; }

    void SetEye(uint32_t eye)
    {
        GfxDevice& device = *GetGfxDevice();
        Rectf part(0, 0, 1, 1); // of textures that both eyes share
        if (m_View.drawsStereo)
            GetVRDeviceInterface()->GetEyeViewport(StereoEye(eye), device.GetSinglePassStereo(), part);
        const Vector4f scaleOffset(part.width, part.height, part.x, part.y);
        if (m_Stereo.GetMode() == kSinglePassStereoSideBySide)
            device.SetStereoActiveEye(1 << eye);
        // A camera may have drawn one eye alone, without telling where both are.
        if (m_Stereo.GetMode() == kSinglePassStereoInstancing)
            for (const StereoEye each : {kStereoEyeLeft, kStereoEyeRight})
                device.SetStereoViewport(each, device.GetViewport());

        const Vector2f eyeScale(scaleOffset.x, scaleOffset.y);
        const Vector2f eyeOffset(scaleOffset.z, scaleOffset.w);
        if (m_Source && m_Source->GetVRUsage() != 0)
            m_Properties.SetTextureAndScaleOffset(
                s_MainTex, m_Source, Vector2f(m_Scale.x * eyeScale.x, m_Scale.y * eyeScale.y),
                Vector2f(m_Offset.x * eyeScale.x + eyeOffset.x, m_Offset.y * eyeScale.y + eyeOffset.y));
        else if (m_Source)
            m_Properties.SetTextureAndScaleOffset(s_MainTex, m_Source, m_Scale, m_Offset);
        for (const FastPropertyName name : s_CameraTextureScales)
            m_Properties.SetVector(name, scaleOffset);
        if (m_View.drawsStereo)
            for (const FastPropertyName name : m_Material.GetTexturePropertyNames())
                if (const Texture* texture = m_Material.GetTexture(name);
                    texture && texture->GetVRUsage() != 0 && name != s_MainTex)
                    m_Properties.SetTextureAndScaleOffset(name, texture, eyeScale, eyeOffset);
    }

    void Apply() const { GetGfxDevice()->SetShaderPropertiesCopied(m_Properties); }

private:
    const StereoView m_View = GetStereoView();
    const StereoBlitScope& m_Stereo;
    const Material& m_Material;
    const Texture* m_Source;
    const Vector2f m_Scale;
    const Vector2f m_Offset;
    uint32_t m_EyeCount;
    ShaderPropertySheet m_Properties{kMemTempAlloc};
};
} // namespace

bool Graphics::NeedsVerticalFlip(const Texture& source, const RenderTexture* destination)
{
    return NeedsFlip(&source, destination);
}

void Graphics::Blit(const Texture* source, RenderTexture* destination, Material& material, const BlitOptions& options)
{
    const int32_t passCount = material.GetPassCount();
    if (options.pass != kAllPasses && uint32_t(options.pass) >= uint32_t(passCount))
    {
        LogError("Invalid pass number (%d) for Graphics.Blit (Material \"%s\" with %d passes)", options.pass,
                 material.GetName(), passCount);
        return;
    }
    const int32_t firstPass = options.pass == kAllPasses ? 0 : options.pass;
    const int32_t endPass = options.pass == kAllPasses ? passCount : options.pass + 1;

    GfxDevice& device = *GetGfxDevice();
    const bool isWireframe = device.GetWireframe();
    device.SetWireframe(false);
    {
        const SavedDeviceMatrices savedMatrices(device);
        const StereoBlitScope stereo(device, GetGlobalShaderProperties(), source, destination,
                                     options.destinationSlice);
        const bool hadSlices = HasSlices(RenderTexture::GetActive());
        if ((options.flags & kBlitSetsTarget) || hadSlices || device.HasRandomWriteTargetsBound())
            ActivateDestination(destination, options.destinationSlice, options.cubeFace, hadSlices,
                                options.flags & kBlitKeepsViewport);
        BlitProperties properties(stereo, material, source, options.scale, options.offset);
        if (FillScreenQuad(device, ChooseFlip(source, destination), Rectf(0, 0, 1, 1)))
            for (uint32_t eye = 0; eye < properties.GetEyeCount(); ++eye)
            {
                properties.SetEye(eye);
                for (int32_t pass = firstPass; pass < endPass; ++pass)
                {
                    const uint32_t channels = material.SetPass(pass);
                    if (channels == Material::kCannotBeSet)
                        continue;
                    properties.Apply();
                    DrawScreenQuad(device, channels);
                }
            }
    }
    device.SetWireframe(isWireframe);
}

// --- As it is ---

/// The display's settings for the colours of this surface. Null for displays like others.
static const HDROutputSettings* GetTonemapping(const RenderTexture* destination)
{
    const RenderSurfaceBase* color =
        destination ? destination->GetColorSurface() : GetGfxDevice()->GetBackBufferColorSurface();
    const HDROutputSettings* settings = color ? color->hdrSettings : nullptr;
    return settings && settings->m_Active && settings->m_AutomaticHDRTonemapping ? settings : nullptr;
}

bool Graphics::IsTonemapped(const RenderTexture* destination)
{
    return GetTonemapping(destination) != nullptr;
}

RenderTexture* Graphics::BorrowCameraImage()
{
    Camera* camera = GetRenderManager().GetCurrentCamera();
    const RectInt rect = camera ? RectfToRectInt(camera->GetRenderRectangle()) : GetGfxDevice()->GetViewport();
    const RenderTexture* active = RenderTexture::GetActive();
    const GraphicsFormat format =
        active ? active->GetColorFormat() : GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatLDR);
    RenderTexture* image = RenderBufferManager::Get()->GetTempBuffer(rect.width, rect.height, kFormatNone, format);
    if (!image)
        return nullptr;
    image->GrabPixels(rect.x, rect.y, rect.width, rect.height);
    if (!active)
        image->SetTexelHeightSign(false);
    return image;
}

static void CopyCameraImage(RenderTexture& destination)
{
    const int32_t width = destination.GetDataWidth(), height = destination.GetDataHeight();
    Camera* camera = GetRenderManager().GetCurrentCamera();
    const RectInt rect = camera ? RectfToRectInt(camera->GetRenderRectangle()) : RectInt(0, 0, width, height);
    // Pixels are grabbed as they are, one for one. Some devices have the window upside down.
    const RenderTexture* active = RenderTexture::GetActive();
    const bool isSRGB = active ? active->GetSRGB() : GetActiveColorSpace() == kLinearColorSpace;
    const bool isUpright = active || GetGraphicsCaps().m_UVStartsAtBottom;
    if (rect.width == width && rect.height == height && destination.GetSRGB() == isSRGB && isUpright)
        return destination.GrabPixels(rect.x, rect.y, rect.width, rect.height);
    if (RenderTexture* image = Graphics::BorrowCameraImage())
    {
        Graphics::BlitCopy(image, &destination);
        RenderBufferManager::Get()->ReleaseTempBuffer(image);
    }
}

void Graphics::BlitCopy(const Texture* source, RenderTexture* destination, int32_t sourceSlice,
                        const BlitOptions& options)
{
    if (source == destination)
        return;
    if (!source)
        return CopyCameraImage(*destination);

    const bool isFromSlice = sourceSlice >= 0 && source->GetDimension() == kTexDim2DArray;
    const bool isToSlice = destination && options.destinationSlice > 0 && destination->GetDimension() == kTexDim2DArray;
    const HDROutputSettings* tonemapping = GetTonemapping(destination);
    BlitMaterialKind kind = kBlitMaterialCopy;
    if (source->IsRenderTexture() && source->IsDepthOnly())
        kind = kBlitMaterialCopyDepth;
    else if (source->GetDimension() == kTexDim2D && isToSlice)
        kind = kBlitMaterialToArraySlice;
    else if (isFromSlice || isToSlice)
        kind = kBlitMaterialFromArraySlice;
    else if (tonemapping)
        kind = kBlitMaterialCopyHDRTonemap;

    Material* material = GetBlitMaterial(kind);
    if (!material)
        return;
    if (kind == kBlitMaterialFromArraySlice || kind == kBlitMaterialToArraySlice)
        material->SetFloat(s_ArraySliceIndex, float(sourceSlice));
    if (kind == kBlitMaterialCopyHDRTonemap)
    {
        material->SetFloat(s_NitsForPaperWhite, tonemapping->m_PaperWhiteNits);
        material->SetFloat(s_ColorGamut, float(tonemapping->m_DisplayColorGamut));
        material->SetFloat(s_ForceGammaToLinear, 0);
    }
    Blit(source, destination, *material, options);
}

// --- In several places at once ---

void Graphics::BlitMultiTap(const Texture* source, RenderTexture* destination, Material& material,
                            std::span<const Vector2f> pixelOffsets, int32_t destinationSlice)
{
    constexpr size_t kMostTaps = 4; // as many as there are units
    pixelOffsets = pixelOffsets.first(std::min(pixelOffsets.size(), kMostTaps));
    GfxDevice& device = *GetGfxDevice();
    ActivateDestination(destination, destinationSlice, -1, HasSlices(RenderTexture::GetActive()), false);

    const SavedDeviceMatrices savedMatrices(device);
    const StereoBlitScope stereo(device, GetGlobalShaderProperties(), source, destination, destinationSlice);
    BlitProperties properties(stereo, material, source);
    const bool isFlipped = source && source->GetTexelSizeY() < 0;
    const float bottom = isFlipped ? 1 : 0;
    const Vector2f pixel(source ? 1.0F / float(std::max(source->GetDataWidth(), 1)) : 0,
                         source ? 1.0F / float(std::max(source->GetDataHeight(), 1)) : 0);
    const Vector2f first = pixelOffsets.empty() ? Vector2f(0, 0) : pixelOffsets[0];

    for (uint32_t eye = 0; eye < properties.GetEyeCount(); ++eye)
    {
        properties.SetEye(eye);
        for (int32_t pass = 0; pass < material.GetPassCount(); ++pass)
        {
            material.SetVector(s_BlurOffsets, Vector4f(first.x, first.y, 0, bottom));
            const uint32_t channels = material.SetPass(pass);
            if (channels == Material::kCannotBeSet)
                continue;
            properties.Apply();
            device.ImmediateBegin(kPrimitiveQuads, channels);
            for (const Vector2f corner : {Vector2f(0, 0), Vector2f(0, 1), Vector2f(1, 1), Vector2f(1, 0)})
            {
                const float v = isFlipped ? 1 - corner.y : corner.y;
                for (size_t tap = 0; tap < pixelOffsets.size(); ++tap)
                {
                    const Vector2f offset = pixelOffsets[tap];
                    device.ImmediateTexCoord(uint32_t(tap), corner.x + offset.x * pixel.x,
                                             v + (isFlipped ? -offset.y : offset.y) * pixel.y, 0);
                }
                device.ImmediateVertex(corner.x, corner.y, kQuadDepth);
            }
            device.ImmediateEnd();
        }
    }
    if (material.HasProperty(s_MainTex))
        material.SetTexture(s_MainTex, nullptr);
}

// --- A part of it ---

void Graphics::BlitRegion(RegionBlit blit, BlitMaterialKind kind, int32_t sourceSlice)
{
    Material* material = GetBlitMaterial(kind);
    if (!material)
        return;
    if (kind == kBlitMaterialFromArraySlice || kind == kBlitMaterialFromArraySliceToDepth ||
        kind == kBlitMaterialFromArraySliceToDepthMS)
        material->SetFloat(s_ArraySliceIndex, float(sourceSlice));
    blit.readsDepth = kind >= kBlitMaterialToDepth && kind <= kBlitMaterialFromArraySliceToDepthMS;
    BlitRegion(blit, *material);
}

/// `bottom` and `top` are those of the source.
static void DrawRegion(GfxDevice& device, const Graphics::RegionBlit& blit, float bottom, float top, Material& material)
{
    const Rectf &source = blit.sourceRect, &place = blit.destinationRect;
    const struct
    {
        Vector2f texCoord, position;
    } corners[] = {{{source.x, bottom}, {place.x, place.y}},
                   {{source.x, top}, {place.x, place.GetBottom()}},
                   {{source.GetRight(), top}, {place.GetRight(), place.GetBottom()}},
                   {{source.GetRight(), bottom}, {place.GetRight(), place.y}}};
    for (int32_t pass = 0; pass < material.GetPassCount(); ++pass)
    {
        const uint32_t channels = material.SetPass(pass);
        if (channels == Material::kCannotBeSet)
            continue;
        device.ImmediateBegin(kPrimitiveQuads, channels);
        device.ImmediateColor(1, 1, 1, 1);
        for (const auto& corner : corners)
        {
            device.ImmediateTexCoordAll(corner.texCoord.x, corner.texCoord.y, 0);
            device.ImmediateVertex(corner.position.x, corner.position.y, kQuadDepth);
        }
        device.ImmediateEnd();
    }
}

void Graphics::BlitRegion(const RegionBlit& blit, Material& material)
{
    GfxDevice& device = *GetGfxDevice();
    GlobalShaderProperties& shaderContext = GetGlobalShaderProperties();
    RenderTexture::SetActive(blit.destination, 0, -1, blit.destinationSlice);
    const bool hasSource = blit.source && material.HasProperty(s_MainTex);
    if (hasSource && blit.readsDepth && blit.source->IsRenderTexture())
        material.SetRenderTexture(s_MainTex, AsRenderTexture(blit.source), kRenderTextureDepth);
    else if (hasSource)
        material.SetTexture(s_MainTex, blit.source);
    if (hasSource)
        material.SetTextureScaleAndOffset(s_MainTex, Vector2f(1, 1), Vector2f(0, 0));

    float bottom = blit.sourceRect.y;
    float top = blit.sourceRect.GetBottom();
    if (ChooseFlip(blit.source, blit.destination))
        std::swap(bottom, top);

    const SavedDeviceMatrices savedMatrices(device);
    const SinglePassStereo savedMode = device.GetSinglePassStereo();
    const bool drawsAllSlices = blit.destinationSlice < 0;
    if (drawsAllSlices)
    {
        device.SaveStereoConstants();
        device.SetSinglePassStereo(kSinglePassStereoInstancing);
        shaderContext.keywords.Enable(GetKeywordOfStereoMode(kSinglePassStereoInstancing));
        LoadFullScreenOrthoMatrixStereo(device);
    }
    LoadFullScreenOrthoMatrix(device);
    DrawRegion(device, blit, bottom, top, material);
    if (drawsAllSlices)
    {
        shaderContext.keywords.Disable(GetKeywordOfStereoMode(kSinglePassStereoInstancing));
        device.SetSinglePassStereo(savedMode);
        device.RestoreStereoConstants();
    }
    if (hasSource)
        material.SetTexture(s_MainTex, nullptr);
}
