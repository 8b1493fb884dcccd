#include "Modules/Video/Frames/VideoShaders.h"
#include "Modules/Video/Player/VideoManager.h"
#include "Modules/Video/Player/VideoPlayer.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/GraphicsHelper.h"
#include "Runtime/Graphics/MeshIntermediateRenderers.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Serialize/SerializedShader.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>

static ProfilerMarker s_RenderMarker("VideoPlayer.Render", kProfilerVideo);
static ProfilerMarker s_InitTextureMarker("VideoPlayer.InitTexture", kProfilerVideo);

namespace
{
/// Draws into a texture, from (0, 0) to (1, 1), and puts everything back.
struct TargetScope
{
    explicit TargetScope(GfxDevice& device) : matrices(device), active(RenderTexture::GetActive())
    {
        LoadFullScreenOrthoMatrix(device);
    }
    ~TargetScope() { RenderTexture::SetActive(active); }

    const SavedDeviceMatrices matrices;
    RenderTexture* const active;
};
} // namespace

static void CopyPicture(const RenderTexture& from, RenderTexture& to)
{
    const TargetScope scope(*GetGfxDevice());
    RenderTexture::SetActive(&to);
    video_YUV420_convert::Composite(&from, {0, 0, 1, 1, 0, 0, 0, 1, 1});
    to.IncrementUpdateCount();
}

// --- The texture that gets the frames ---

/// The target texture itself when frames fit; else one between.
void VideoPlayer::InitTexture()
{
    const ProfilerMarker::AutoSample sample(s_InitTextureMarker);
    const VideoMediaInfo* film = GetOpenFilm();
    if (!film || !m_IsPrepared)
        return;
    const int32_t width = int32_t(film->width), height = int32_t(film->height);
    RenderTexture* target = m_TargetTexture;
    const bool fits = m_RenderMode == kVideoRenderTexture && target && target->GetDimension() == kTexDim2D &&
                      target->GetDataWidth() == width && target->GetDataHeight() == height;
    RenderTexture* output =
        fits ? target
             : RenderBufferManager::Get()->GetTempBuffer(width, height, kFormatNone,
                                                         GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatLDR));
    // A film that stands gets no other frame.
    RenderTexture* shown = m_HasShownFrame ? static_cast<RenderTexture*>(m_Output) : nullptr;
    if (shown && shown != output && output->Create())
        CopyPicture(*shown, *output);
    ReleaseTexture();
    m_Output = output;
    m_HasShownFrame = shown != nullptr;
    ApplyMaterialOverride();
}

void VideoPlayer::ReleaseTexture()
{
    RemoveMaterialOverride();
    RenderTexture* output = m_Output;
    if (output && m_Output != m_TargetTexture && RenderBufferManager::Get())
        RenderBufferManager::Get()->ReleaseTempBuffer(output);
    m_Output = {};
    m_HasShownFrame = false;
    DeleteObjectInternal(static_cast<Material*>(m_CameraMaterial));
    m_CameraMaterial = {};
}

RenderTexture* VideoPlayer::GetTexture() const
{
    return IsPrepared() ? static_cast<RenderTexture*>(m_Output) : nullptr;
}

void VideoPlayer::SetRenderMode(VideoRenderMode mode)
{
    if (Set(m_RenderMode, mode))
        InitTexture();
}

void VideoPlayer::SetTargetTexture(PPtr<RenderTexture> texture)
{
    if (m_TargetTexture == texture)
        return;
    if (RenderTexture* old = m_Output; old && m_Output == m_TargetTexture && m_HasShownFrame)
    {
        // The old target stays the game's.
        RenderTexture* copy =
            RenderBufferManager::Get()->GetTempBuffer(old->GetDataWidth(), old->GetDataHeight(), kFormatNone,
                                                      GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatLDR));
        if (copy->Create())
            CopyPicture(*old, *copy);
        m_Output = copy;
    }
    else if (m_Output == m_TargetTexture)
    {
        m_Output = {};
    }
    m_TargetTexture = texture;
    ReportObjectChanged(this);
    InitTexture();
    PlayIfWanted();
}

// --- Places ---

Rectf VideoPlayer::FitVideoRect(const Rectf& rect) const
{
    const auto notZero = [](float size) { return size != 0 ? size : 1; };
    float width = notZero(float(GetWidth()));
    const float height = notZero(float(GetHeight()));
    if (m_RenderMode != kVideoRenderTexture)
        width *= float(double(GetPixelAspectRatioNumerator()) / GetPixelAspectRatioDenominator());

    const bool isWider = width / height > rect.width / notZero(rect.height);
    const auto center = [&](float scale)
    {
        const float w = width * scale, h = height * scale;
        return Rectf(rect.x + (rect.width - w) / 2, rect.y + (rect.height - h) / 2, w, h);
    };
    const float byWidth = rect.width / width, byHeight = rect.height / height;
    switch (m_AspectRatio)
    {
    case kVideoNoScaling:
        return center(1);
    case kVideoFitVertically:
        return center(byHeight);
    case kVideoFitHorizontally:
        return center(byWidth);
    case kVideoFitInside:
        return center(isWider ? byWidth : byHeight);
    case kVideoFitOutside:
        return center(isWider ? byHeight : byWidth);
    case kVideoStretch:
        return rect;
    }
    return Rectf(0, 0, 0, 0);
}

bool VideoPlayer::HasPicture() const
{
    return m_HasShownFrame && IsPrepared() && m_Playback->IsPlayingOrPaused();
}

bool VideoPlayer::IsOnCamera() const
{
    return m_RenderMode == kVideoCameraFarPlane || m_RenderMode == kVideoCameraNearPlane;
}

void VideoPlayer::Render()
{
    const ProfilerMarker::AutoSample sample(s_RenderMarker);
    if (m_NeedsUpdate)
        UpdatePlayback();
    if (!HasPicture())
        return;
    if (IsOnCamera())
    {
        if (Camera* camera = m_TargetCamera)
            RenderToCamera(*camera);
    }
    else if (RenderTexture* target = m_TargetTexture;
             m_RenderMode == kVideoRenderTexture && target && m_Output != m_TargetTexture)
    {
        if (target->GetDimension() == kTexDimCube)
            BlitToCube(*target);
        else
            BlitToTarget(*target);
    }
}

// --- Render textures ---

void VideoPlayer::BlitToTarget(RenderTexture& target)
{
    const float width = float(target.GetDataWidth()), height = float(target.GetDataHeight());
    if (width < 1 || height < 1 || !target.Create())
        return;
    const Rectf fitted = FitVideoRect(Rectf(0, 0, width, height));
    const TargetScope scope(*GetGfxDevice());
    RenderTexture::SetActive(&target);
    GraphicsHelper::Clear(kGfxClearColor | kGfxClearDepthStencil, ColorRGBAf(0, 0, 0, 0), 1, 0);
    const float x = fitted.x / width, y = fitted.y / height;
    video_YUV420_convert::Composite(m_Output,
                                    {x, y, x + fitted.width / width, y + fitted.height / height, 0, 0, 0, 1, 1});
    target.IncrementUpdateCount();
}

namespace
{
/// How a frame shows the six faces of a cube.
struct CubeLayout
{
    int columns;
    int rows;
    struct
    {
        int8_t column, row;
    } cells[6]; // from the lower left
    bool turnsLastFace = false;
};
constexpr CubeLayout kCubeColumn = {1, 6, {{0, 5}, {0, 4}, {0, 3}, {0, 2}, {0, 1}, {0, 0}}};
constexpr CubeLayout kStandingCross = {3, 4, {{2, 2}, {0, 2}, {1, 3}, {1, 1}, {1, 2}, {1, 0}}, true};
constexpr CubeLayout kLyingCross = {4, 3, {{2, 1}, {0, 1}, {1, 2}, {1, 0}, {1, 1}, {3, 1}}};
constexpr CubeLayout kCubeRow = {6, 1, {{0, 0}, {1, 0}, {2, 0}, {3, 0}, {4, 0}, {5, 0}}};

const CubeLayout& GuessCubeLayout(float width, float height)
{
    const float ratio = width / height;
    if (ratio < 1)
        return ratio <= 11.0F / 24 ? kCubeColumn : kStandingCross;
    return ratio < 11.0F / 3 ? kLyingCross : kCubeRow;
}
} // namespace

void VideoPlayer::BlitToCube(RenderTexture& target)
{
    const RenderTexture* output = m_Output;
    const CubeLayout& layout = GuessCubeLayout(float(output->GetDataWidth()), float(output->GetDataHeight()));
    if (!target.Create())
        return;
    const TargetScope scope(*GetGfxDevice());
    const float width = 1.0F / float(layout.columns), height = 1.0F / float(layout.rows);
    for (int face = 0; face < 6; ++face)
    {
        RenderTexture::SetActive(&target, 0, face);
        const float s = float(layout.cells[face].column) * width, t = float(layout.cells[face].row) * height;
        video_YUV420_convert::Quad quad{0, 1, 1, 0, 0, s, t, s + width, t + height}; // faces hang upside down
        if (face == 5 && layout.turnsLastFace)
            quad = {1, 0, 0, 1, 0, s, t, s + width, t + height};
        video_YUV420_convert::Composite(output, quad);
    }
    target.IncrementUpdateCount();
}

// --- Cameras ---

Material* VideoPlayer::GetCameraMaterial()
{
    Material* material = m_CameraMaterial;
    const Material* composite = material ? nullptr : GetCompositeMaterial();
    if (composite)
        m_CameraMaterial = material = Material::CreateMaterialCopy(*composite, kHiddenAndNeverSaved);
    return material;
}

/// Hangs the picture up just behind the near plane, or just in front of the far one, for this frame.
void VideoPlayer::RenderToCamera(Camera& camera)
{
    static const FastPropertyName s_MainTex("_MainTex"), s_Alpha("_AlphaParam"), s_RightEye("_RightEyeUVOffset");
    Material* material = GetCameraMaterial();
    if (!material)
        return;
    const bool isSideBySide = m_TargetCamera3DLayout == kVideoSideBySide;
    const bool isOverUnder = m_TargetCamera3DLayout == kVideoOverUnder;
    material->SetTexture(s_MainTex, m_Output);
    material->SetTextureScaleAndOffset(s_MainTex, Vector2f(isSideBySide ? 0.5F : 1, isOverUnder ? 0.5F : 1),
                                       Vector2f(0, isOverUnder ? 0.5F : 0));
    material->SetFloat(s_Alpha, std::clamp(m_TargetCameraAlpha, 0.0F, 1.0F));
    material->SetVector(s_RightEye, Vector4f(isSideBySide ? 0.5F : 0, isOverUnder ? -0.5F : 0, 0, 0));

    const Rectf pixels = camera.GetPixelRect();
    Rectf seen = pixels;
    if (camera.GetStereoEnabled())
        seen.width = pixels.height * camera.m_Aspect; // of one eye, where both share a texture
    const Rectf rect = FitVideoRect(seen);
    const float stretch = seen.width > 0 ? pixels.width / seen.width : 1;
    const float projectionFar = camera.GetProjectionFar();
    const float farPlane = std::isinf(projectionFar) ? camera.m_FarClip : projectionFar; // scripts may do without one
    const float nearPlane = camera.GetProjectionNear(), range = farPlane - nearPlane;
    float depth = nearPlane + 0.00005F * range;
    if (m_RenderMode == kVideoCameraFarPlane)
        depth = farPlane - (camera.GetStereoEnabled() ? 0.05F : 0.01F) * range;
    else if (camera.GetStereoEnabled())
        depth = std::max(depth, 0.5F);
    const auto place = [&](float x, float y)
    {
        const float fromLeft = rect.x + x * rect.width - pixels.x;
        return camera.ScreenToWorldPoint(Vector3f(pixels.x + fromLeft * stretch, rect.y + y * rect.height, depth),
                                         kStereoEyeMono);
    };
    const Vector3f origin = place(0, 0), right = place(1, 0) - origin, up = place(0, 1) - origin;
    Matrix4x4f matrix = Matrix4x4f::identity;
    matrix.SetBasis(right, up, Cross(right, up));
    matrix.SetPosition(origin);

    const RenderParams params{.material = material->GetInstanceID(),
                              .layer = uint32_t(GetGameObject().GetLayer()),
                              .camera = camera.GetInstanceID(),
                              .shadowCastingMode = kShadowCastingOff,
                              .receivesShadows = false};
    AddIntermediateRenderer(new MeshIntermediateRenderer(params, GetVideoManager().GetQuad(), 0, matrix),
                            params.camera);
}

void VideoPlayer::RenderForPhotograph(Camera& camera)
{
    if (!IsOnCamera() || m_TargetCamera != PPtr<Camera>(&camera) || !HasPicture())
        return;
    // It hangs there already when the frame's own picture is yet to be drawn.
    const IntermediateRenderers* draws = CameraDataMap::FindIntermediateRenderers(camera.GetInstanceID());
    const SceneNodeList list = draws ? draws->GetNodes() : SceneNodeList();
    const int32_t material = m_CameraMaterial.GetInstanceID();
    if (std::none_of(list.nodes, list.nodes + list.count,
                     [=](const SceneNode& node) { return node.renderer->GetMaterial(0) == material; }))
        RenderToCamera(camera);
}

// --- Renderers ---

void VideoPlayer::SetTargetMaterialRenderer(PPtr<Renderer> renderer)
{
    if (Set(m_TargetMaterialRenderer, renderer))
        ApplyMaterialOverride();
}

core::string VideoPlayer::GetTargetMaterialProperty() const
{
    return m_TargetMaterialProperty == FastPropertyName() ? core::string() : m_TargetMaterialProperty.GetName();
}

void VideoPlayer::SetTargetMaterialProperty(const core::string& name)
{
    const FastPropertyName property = name.empty() ? FastPropertyName() : FastPropertyName(name.c_str());
    if (Set(m_TargetMaterialProperty, property))
        ApplyMaterialOverride();
}

Renderer* VideoPlayer::GetTargetRenderer() const
{
    if (Renderer* renderer = m_TargetMaterialRenderer)
        return renderer;
    return GetGameObjectPtr() ? GetGameObject().GetComponent<Renderer>() : nullptr;
}

FastPropertyName VideoPlayer::ResolveTargetTextureProperty(const Renderer& renderer) const
{
    static const FastPropertyName s_MainTex("_MainTex");
    if (m_TargetMaterialProperty != FastPropertyName())
        return m_TargetMaterialProperty;

    const auto warn = [&](const core::string& warning) { LogStringOnce(warning, kWarning, GetInstanceID()); };
    const Material* firstMaterial = nullptr;
    FastPropertyName firstProperty;
    for (const PPtr<Material>& reference : renderer.GetMaterialArray())
    {
        const Material* material = reference;
        if (!material)
            continue;
        const dynamic_array<FastPropertyName> textures = material->GetTexturePropertyNames();
        const FastPropertyName main = material->GetFirstPropertyNameByAttribute(SerializedProperty::kFlagMainTexture);
        if (main != FastPropertyName())
        {
            if (contains(textures, main))
                return main;
            warn(core::Format("Renderer \"%s\", targeted by VideoPlayer, uses material \"%s\" in which non-texture "
                              "property \"%s\" has the [MainTexture] attribute.",
                              renderer.GetName(), material->GetName(), main.GetName()));
        }
        if (contains(textures, s_MainTex))
            return s_MainTex;
        if (!firstMaterial && !textures.empty())
        {
            firstMaterial = material;
            firstProperty = textures[0];
        }
    }
    if (firstMaterial)
        warn(core::Format("Renderer \"%s\", targeted by VideoPlayer, has no material with a main texture property. "
                          "Using the first one: \"%s: %s\".",
                          renderer.GetName(), firstMaterial->GetName(), firstProperty.GetName()));
    else
        warn(core::Format("Renderer \"%s\", targeted by VideoPlayer, has no material with a texture property.",
                          renderer.GetName()));
    return firstProperty;
}

static void SetRendererTexture(Renderer& renderer, FastPropertyName property, const Texture* texture)
{
    ShaderPropertySheet& sheet = renderer.GetWritableCustomProperties();
    sheet.SetTexture(property, texture);
    sheet.ComputeHashes();
}

/// A hash of all shaders on the renderer. Another shader may have another main texture.
static uint32_t HashShaders(const Renderer& renderer)
{
    uint32_t hash = 0;
    for (const PPtr<Material>& reference : renderer.GetMaterialArray())
        if (const Material* material = reference)
            hash = hash * 31 + uint32_t(material->GetShaderInstanceID());
    return hash;
}

/// Takes the film off the renderer, unless that shows something else by now, such as another film.
void VideoPlayer::RemoveMaterialOverride()
{
    Renderer* renderer = m_Override.renderer;
    if (renderer && renderer->GetWritableCustomProperties().GetTexture(m_Override.property) ==
                        static_cast<RenderTexture*>(m_Output))
        SetRendererTexture(*renderer, m_Override.property, nullptr);
    m_Override = {};
}

void VideoPlayer::ApplyMaterialOverride()
{
    RemoveMaterialOverride();
    Renderer* renderer = m_RenderMode == kVideoMaterialOverride && m_HasShownFrame ? GetTargetRenderer() : nullptr;
    if (!renderer)
        return;
    const FastPropertyName property = ResolveTargetTextureProperty(*renderer);
    if (property == FastPropertyName())
        return;
    SetRendererTexture(*renderer, property, m_Output);
    m_Override = {renderer, property, HashShaders(*renderer)};
}

/// Hangs the film up again where nothing is shown any more: another film is over, or a script has set other properties.
void VideoPlayer::CheckMaterialOverride()
{
    const Renderer* renderer = m_Override.renderer;
    if (!renderer)
        return;
    const ShaderPropertySheet* sheet = renderer->GetCustomProperties();
    if (!sheet || !sheet->GetTexture(m_Override.property) || HashShaders(*renderer) != m_Override.shaderHash)
        ApplyMaterialOverride();
}
