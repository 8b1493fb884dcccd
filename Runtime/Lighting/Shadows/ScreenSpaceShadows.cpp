/*
 * Turns a light's cascaded shadow map into a texture in the format of the camera's picture, which
 * holds the shadows as seen on the screen. CollectShadows gets the material, sets the keywords and
 * cascade constants, and then draws a full-screen quad into a temporary target. The quad's corners
 * carry rays to the far plane, from which the shader can find places in the view. With single-pass
 * stereo there is a set of rays for each eye. A null result means that no material or no target
 * could be had.
 */
#include "Runtime/Lighting/Shadows/ScreenSpaceShadows.h"

#include "Runtime/Camera/Blits/BuiltinShaderMaterial.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/EachEye.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Camera/TemporaryTargetMap.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Lighting/Shadows/ShadowKeywords.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Logging/LogType.h"
#include "Runtime/Math/FrustumGeometry.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderTags.h"

#include <algorithm>

static ProfilerMarker s_CollectShadows("Shadows.CollectShadows", kProfilerRender);
static FastPropertyName s_ShadowMapTexture("_ShadowMapTexture");
static PPtr<Material> s_Material; // lives as long as the project's shader is used

// Passes on all cascades that the map has room for, whatever its cascadeCount. That count only
// decides about the keyword for a single cascade.
void SetCascadedShadowShaderParams(const CachedShadowMap& map, const LightShaderContext& context)
{
    BuiltinShaderParams& constants = context.constants;
    Vector4f squaredRadii, scales(1, 0, 0, 0);
    // The longer this axis, the less of the world a cascade spans. If the axis of cascade 1 is
    // half as long as that of cascade 0, its scale becomes 2. The small addition keeps the
    // division below from failing on a matrix of zeros.
    const auto getSize = [&map](int cascade) { return Magnitude(map.worldToShadow[cascade].GetAxis(0)) + 1e-6F; };
    for (int i = 0; i < CachedShadowMap::kMaximumCascades; ++i)
    {
        constants.SetMatrix(BuiltinShaderMatrix(kShaderMatWorldToShadow0 + i), map.worldToShadow[i]);
        constants.SetVector(BuiltinShaderVector(kShaderVecShadowSplitSpheres0 + i), map.splitSpheres[i]);
        // The w is handed on as it is, so it must already hold the square of the radius.
        squaredRadii[i] = map.splitSpheres[i].w;
        scales[i] = getSize(0) / getSize(i);
    }
    // Five distances bound four cascades: cascade i begins at distances[i] and ends at distances[i
    // + 1], which is why the two vectors below are shifted by one.
    const float(&distances)[5] = map.splitDistances;
    constants.SetVector(kShaderVecLightSplitsNear, Vector4f(distances[0], distances[1], distances[2], distances[3]));
    constants.SetVector(kShaderVecLightSplitsFar, Vector4f(distances[1], distances[2], distances[3], distances[4]));
    constants.SetVector(kShaderVecShadowSplitSqRadii, squaredRadii);
    constants.SetVector(kShaderVecShadowCascadeScales, scales);
    context.properties.keywords.Set(kBuiltinKeywordShadowsSingleCascade, map.cascadeCount < 2);
}

// Gives null, with a warning that is logged once, if the mode is 0 or no material could be made.
static Material* GetMaterial()
{
    const BuiltinShaderSettings& settings = GetGraphicsSettings().m_ScreenSpaceShadows;
    if (settings.m_Mode != 0)
        EnsureBuiltinShaderMaterial(settings.m_Shader, s_Material, 1);
    // The mode is asked again because s_Material may still hold a material from before the support
    // was turned off.
    Material* const material = settings.m_Mode != 0 ? s_Material : nullptr;
    if (!material)
        LogStringOnce("Screenspace cascaded shadow map support is disabled in graphics settings", kWarning);
    return material;
}

/// Scripts may have set a projection by which the far plane's corners don't tell enough.
static bool NeedsInverseProjection(Camera& camera)
{
    const Matrix4x4f& projection = camera.GetProjectionMatrix();
    // A last row of 0, 0, 0, 1 leaves w at 1, which makes a parallel projection. So the answer is
    // yes for an explicit projection with any other last row.
    return camera.m_projectionMatrixMode == kProjectionExplicit &&
           !(projection.Get(3, 0) == 0 && projection.Get(3, 1) == 0 && projection.Get(3, 2) == 0 &&
             projection.Get(3, 3) == 1);
}

// Looks for the most special filter first and falls back step by step: to the plain soft one if
// the shadows are soft, and in the end to subshader 0, which is also what hard shadows use without
// the inverse projection.
static int32_t ChooseSubShader(const Shader& shader, bool isSoft, bool invertsProjection)
{
    static const int32_t s_Filter = GetShaderTagID("ShadowmapFilter");
    const auto find = [&shader](const char* filter)
    { return shader.FindSubShaderWithTag(s_Filter, GetShaderTagID(filter)); };
    int32_t found = -1;
    if (invertsProjection)
        found = find(isSoft ? "PCF_SOFT_FORCE_INV_PROJECTION_IN_PS" : "HardShadow_FORCE_INV_PROJECTION_IN_PS");
    if (found == -1 && isSoft)
        found = find("PCF_SOFT");
    return std::max(found, 0);
}

/// The ways from the camera, or one of its eyes, to the corners of its far plane. They are in its own space, where z
/// goes forward.
static void GetFarPlaneRays(Camera& camera, const Matrix4x4f& projection, Vector3f (&rays)[4])
{
    // With a perspective, any depth on the line through a corner gives the same direction, as the
    // point is scaled to the far plane afterwards.
    constexpr float kFarEnough = 0.95F;
    constexpr float kCorners[4][2] = {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}};
    Matrix4x4f clipToView;
    Matrix4x4f::Invert(projection, clipToView);
    for (int i = 0; i < 4; ++i)
    {
        Vector3f point;
        UnprojectPoint(clipToView, {kCorners[i][0], kCorners[i][1], kFarEnough}, point);
        // In view space the camera looks along -z, hence the sign. With the far plane at 100, a
        // point (1, 1, -10) is scaled by 10 to (10, 10, -100), and the next line turns its z to
        // +100.
        rays[i] = point * (camera.m_FarClip / -point.z);
        rays[i].z = camera.m_FarClip;
    }
}

/// Draws over the whole target, or over the half of it that an eye has.
static void DrawQuad(GfxDevice& device, uint32_t channels, const Vector2f& across, const Vector3f (&rays)[4],
                     const Vector3f (*otherRays)[4])
{
    constexpr float kDepth = 0.1F;
    constexpr Vector3f kCorners[] = {{0, 0, kDepth}, {1, 0, kDepth}, {1, 1, kDepth}, {0, 1, kDepth}};
    device.ImmediateBegin(kPrimitiveQuads, channels);
    for (int i = 0; i < 4; ++i)
    {
        // The two parts of across are the texture coordinates at the left and right edges, so an
        // eye can be given just its half of a shared texture.
        device.ImmediateTexCoord(0, kCorners[i].x == 0 ? across.x : across.y, kCorners[i].y, 0);
        device.ImmediateTexCoord(1, rays[i].x, rays[i].y, rays[i].z);
        if (otherRays)
            device.ImmediateTexCoord(2, (*otherRays)[i].x, (*otherRays)[i].y, (*otherRays)[i].z);
        // The vertex comes last because it takes up the coordinates that were set before it.
        device.ImmediateVertex(kCorners[i].x, kCorners[i].y, kCorners[i].z);
    }
    device.ImmediateEnd();
}

static void DrawForBothEyes(GfxDevice& device, Camera& camera, uint32_t channels)
{
    const StereoStateScope constants(device);
    Vector3f rays[2][4];
    for (const StereoEye eye : {kStereoEyeLeft, kStereoEyeRight})
    {
        GetFarPlaneRays(camera, camera.GetStereoProjectionMatrix(eye), rays[eye]);
        // Both eyes get the full-screen projection that CollectShadows has loaded into the device,
        // so that has to happen first. The eyes differ only in their rays.
        device.SetStereoMatrix(eye, kStereoProjection, device.GetProjectionMatrix());
        device.SetStereoMatrix(eye, kStereoView, Matrix4x4f::identity);
    }
    // Here one draw serves both eyes, so each corner carries the rays of both. Side by side, each
    // eye is drawn by itself, the left one with coordinates from 0 to 0.5 and the right one from
    // 0.5 to 1.
    if (device.GetSinglePassStereo() != kSinglePassStereoSideBySide)
        return DrawQuad(device, channels, {0, 1}, rays[0], &rays[1]);
    DrawEachEye(device,
                [&](StereoEye eye) {
                    DrawQuad(device, channels, {0.5F * float(eye), 0.5F * float(eye) + 0.5F}, rays[eye], nullptr);
                });
}

RenderTexture* CollectShadows(Camera& camera, const SharedLightData& light, const CachedShadowMap& map,
                              const LightShaderContext& context)
{
    // Asked first, so that nothing on the device or in the keywords has changed if there is no
    // material.
    Material* const material = GetMaterial();
    if (!material)
        return nullptr;
    GfxDevice& device = *GetGfxDevice();
    const DeviceSample sample(device, s_CollectShadows);
    GlobalKeywordState& keywords = context.properties.keywords;
    // The keywords have to be set before SetPass, which is given the same properties.
    SetShadowKeywords(light, kShadowsFromLight, false, keywords);
    SetCascadedShadowShaderParams(map, context);

    RenderTextureDesc desc = camera.GetPictureDesc();
    desc.colorFormat = kFormatRGBA8_UNorm;
    // The quad is drawn over everything, so the target needs no depth of its own.
    desc.depthStencilFormat = kFormatNone;
    RenderTexture* const texture = RenderBufferManager::Get()->GetTempBufferFromDesc(desc);
    if (!texture)
        return nullptr;
    texture->SetName("Screenspace ShadowMap");
    SetActiveForAllEyes(*texture);
    // If the pass can't be set, nothing is drawn and this colour is what the returned texture
    // holds.
    device.Clear(kGfxClearColor, ColorRGBAf(1, 0, 1, 0), 1, 0);

    const SavedDeviceMatrices matrices(device);
    LoadFullScreenOrthoMatrix(device);
    material->SetTexture(s_ShadowMapTexture, map.shadowTexture);
    // The light's own commands run before SetPass, so that whatever state they leave on the device
    // is followed by that of the pass.
    light.ExecuteCommandBuffers(kBeforeScreenspaceMask);
    // Both the light and the general setting have to ask for soft shadows; otherwise the hard
    // filter is used.
    const bool isSoft = light.m_Shadows.m_Type == kShadowSoft && AreSoftShadowsEnabled();
    const int32_t subShader = ChooseSubShader(*material->GetShader(), isSoft, NeedsInverseProjection(camera));
    const uint32_t channels = material->SetPass(0, context.properties, subShader);
    if (channels != Material::kCannotBeSet && device.GetSinglePassStereo() != kSinglePassStereoNone)
    {
        DrawForBothEyes(device, camera, channels);
    }
    else if (channels != Material::kCannotBeSet)
    {
        Vector3f rays[4];
        GetFarPlaneRays(camera, camera.GetProjectionMatrix(), rays);
        DrawQuad(device, channels, {0, 1}, rays, nullptr);
    }
    DisableShadowKeywords(keywords);
    light.ExecuteCommandBuffers(kAfterScreenspaceMask);
    // The temporary texture isn't released here, so the caller has to give it back.
    return texture;
}
