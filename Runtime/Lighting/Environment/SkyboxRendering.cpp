/*
 * Draws the sky of a camera, and offers the drawing of single sides or whole meshes to code that
 * has no camera. RenderSkybox saves the state that it changes, places the sky around the camera,
 * sets the light constants, and then draws. A shader with exactly six passes gets one side of the
 * cube for each pass; other shaders get the sphere in each suitable pass. Matrices and light have
 * to be set before the drawing functions run, as these set only the pass of the material and leave
 * the rest to their caller.
 */
#include "Runtime/Lighting/Environment/SkyboxRendering.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Camera/StereoView.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Lighting/Culling/ForwardLights.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Environment/SkyboxGeometry.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbeRendering.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>

namespace
{
ProfilerMarker s_RenderSkybox("Camera.RenderSkybox", kProfilerRender);

/// Puts a global array of matrices back at the end.
class SavedMatrixArray
{
public:
    explicit SavedMatrixArray(FastPropertyName name) : m_Name(name), m_Matrices(kMemTempAlloc)
    {
        // Copied, because SetupMatrices overwrites the global array while this object lives. An
        // array that was empty is not written back.
        const auto matrices = GetGlobalShaderProperties().sheet.GetMatrixArray(name);
        m_Matrices.assign(matrices.begin(), matrices.end());
    }
    SavedMatrixArray(const SavedMatrixArray&) = delete;
    ~SavedMatrixArray()
    {
        if (!m_Matrices.empty())
            GetGlobalShaderProperties().sheet.SetArray(m_Name, kShaderPropMatrix, m_Matrices.data(),
                                                       uint32_t(m_Matrices.size()));
    }

private:
    const FastPropertyName m_Name;
    dynamic_array<Matrix4x4f> m_Matrices;
};

// --- Where the sky is ---

Matrix4x4f GetBoxMatrix(const Vector3f& center, float scale)
{
    // The scale goes on the diagonal and the centre into the last column: a corner at 1 lands at
    // centre + scale. As the centre is the camera's position, the sky moves along and never comes
    // closer.
    Matrix4x4f matrix = Matrix4x4f::identity;
    for (int axis = 0; axis < 3; ++axis)
    {
        matrix.Get(axis, axis) = scale;
        matrix.Get(axis, 3) = center[axis];
    }
    return matrix;
}

/// Whatever is drawn ends up just before the end of the depth range. The near plane is a straight one, too: that of a
/// mirror's camera lies in the water, and would cut most of the sky away.
void MoveFarPlaneToInfinity(Matrix4x4f& projection, float zNear)
{
    const float epsilon = GetGraphicsCaps().m_InfiniteProjectionEpsilonScale * 1e-6F;
    // A point at distance d gets the depth 1 - epsilon - zNear * (2 - epsilon) / d. At d = zNear
    // that is -1, and with growing d it nears 1 - epsilon but stays below the end at 1, where
    // rounding could clip the sky.
    projection.SetRow(2, Vector4f(0, 0, epsilon - 1, zNear * (epsilon - 2)));
    // Makes w grow with the distance. A perspective matrix has this already, but the identity used
    // for orthographic cameras doesn't.
    projection.Get(3, 2) = -1;
}

void SetupMatrices(GfxDevice& device, Camera& camera)
{
    // With planes at 0.3 and 1000, the sky is scaled by 10000 and the near plane moves to 0.003.
    // The sky may lie beyond the camera's own far plane because the projection no longer has one.
    constexpr float kScale = 10, kNearScale = 0.01F; // of the camera's planes
    const Matrix4x4f box = GetBoxMatrix(camera.GetPosition(), camera.m_FarClip * kScale);
    const float zNear = camera.m_NearClip * kNearScale;
    if (device.GetSinglePassStereo() == kSinglePassStereoNone)
    {
        // Parallel rays would show a single direction of the sky across the whole screen, so
        // orthographic cameras start from the identity instead.
        Matrix4x4f projection = camera.m_Orthographic ? Matrix4x4f::identity : camera.GetProjectionMatrix();
        MoveFarPlaneToInfinity(projection, zNear);
        device.SetProjectionMatrix(projection);
        device.UpdateViewProjectionMatrix();
        device.SetWorldMatrix(box);
        return;
    }
    static const FastPropertyName s_Projection("quarn_StereoMatrixP"), s_ViewProjection("quarn_StereoMatrixVP");
    Matrix4x4f projections[2], viewProjections[2];
    for (const StereoEye eye : {kStereoEyeLeft, kStereoEyeRight})
    {
        projections[eye] = camera.GetStereoProjectionMatrixWithNearPlane(eye, zNear);
        MoveFarPlaneToInfinity(projections[eye], zNear);
        device.SetStereoMatrix(eye, kStereoProjection, projections[eye]);
        device.SetStereoMatrix(eye, kStereoView, camera.GetStereoViewMatrix(eye));
        // Read back last, since it combines the projection and view that were just set for this
        // eye.
        device.GetStereoMatrix(eye, kStereoViewProjection, viewProjections[eye]);
    }
    device.SetWorldMatrix(box);
    ShaderPropertySheet& properties = GetGlobalShaderProperties().sheet;
    // Shaders find the stereo matrices in these global arrays as well as on the device, so both
    // have to agree. RenderSkybox puts the arrays back.
    properties.SetArray(s_Projection, kShaderPropMatrix, projections, 2);
    properties.SetArray(s_ViewProjection, kShaderPropMatrix, viewProjections, 2);
}

/// Only the sun lights the sky.
void SetupSun(GfxDevice& device, const Camera& camera)
{
    BuiltinShaderParams& constants = device.GetBuiltinParams();
    const LightShaderContext context = {constants, GetGlobalShaderProperties(), device.GetViewMatrix()};
    // An empty list of lights clears what the last object drawn may have left in the constants.
    SetupVertexLights(ForwardObjectLighting(), dynamic_array<ForwardLight>(kMemTempAlloc), context);
    Vector4f probe[SphericalHarmonicsL2::kShaderVectorCount];
    SphericalHarmonicsL2().GetShaderConstants(probe);
    // Relies on the probe's vectors following one another in the enumeration, from kShaderVecSHAr
    // on.
    for (uint32_t i = 0; i < std::size(probe); ++i)
        constants.SetVector(BuiltinShaderVector(kShaderVecSHAr + i), probe[i]);
    context.properties.keywords.Disable(kBuiltinKeywordLightProbeSH);

    const Light* const sun = GetRenderSettings().FindSun(camera.GetSceneCullingMask());
    const Vector3f forward = sun ? sun->GetData().localToWorld.GetAxis(2) : Vector3f::kZAxis;
    constants.SetVector(kShaderVecWorldSpaceLightPos0, Vector4f(-forward, 0));
    // Reflections get a black sun, as in SkyboxCaptureContext, while the direction above stays
    // valid for shaders that draw its disc.
    constants.SetVector(kShaderVecLightColor0,
                        sun && !IsCapturingReflections() ? sun->GetData().shaderColor : Vector4f(0, 0, 0, 0));
}

// Follows the shader without checks, so HasPasses must have been true for this material.
SubShader& GetSubShader(const Material& material)
{
    return material.GetShader()->GetRuntimeShader()->GetActiveSubShader();
}

/// A shader that could not be read has no passes.
bool HasPasses(const Material& material)
{
    const Shader* const shader = material.GetShader();
    return shader && shader->GetRuntimeShader();
}
} // namespace

void RenderSkybox(Material& material, Camera& camera)
{
    GfxDevice& device = *GetGfxDevice();
    const DeviceSample sample(device, s_RenderSkybox);
    // These guards have to live until the last draw, and restore at the end of the function what
    // SetupMatrices overwrites.
    const SavedDeviceMatrices matrices(device);
    const StereoStateScope stereo(device);
    const SavedMatrixArray projection(FastPropertyName("quarn_StereoMatrixP"));
    const SavedMatrixArray viewProjection(FastPropertyName("quarn_StereoMatrixVP"));

    const bool isSixSided = IsSixSidedSkybox(material);
    if (camera.GetStereoEnabled() && !GetStereoView().drawsSkyAtInfinity)
    {
        // Here the sky must fit inside the ordinary far plane. A cube's corners are √3 times as
        // far away as its sides, hence the factor 1 / √3: with a far plane at 1000, the sides lie
        // at about 572 and the corners at 990, which is also the radius of the sphere.
        constexpr float kInsideFarPlane = 0.99F, kCornerScale = 0.57735026F;
        device.SetWorldMatrix(
            GetBoxMatrix(camera.GetPosition(), camera.m_FarClip * kInsideFarPlane * (isSixSided ? kCornerScale : 1)));
    }
    else
    {
        SetupMatrices(device, camera);
    }
    SetupSun(device, camera);
    if (isSixSided)
        for (uint32_t pass = 0; pass < kSkyboxFaceCount; ++pass)
            DrawSkyboxFace(device, material, pass);
    else
        DrawSkyboxMesh(device, material);
}

bool IsSixSidedSkybox(const Material& material)
{
    // The number of passes alone decides. False also covers materials without a usable shader, for
    // which DrawSkyboxMesh then draws nothing.
    return HasPasses(material) && GetSubShader(material).GetPassCount() == kSkyboxFaceCount;
}

void DrawSkyboxFace(GfxDevice& device, Material& material, uint32_t pass)
{
    // The pass must exist, so callers ask IsSixSidedSkybox first. A pass that is switched off
    // leaves its side as it was.
    if (!material.GetShaderPassEnabled(kLightModeTags[GetSubShader(material).GetPass(pass).GetLightMode()]))
        return;
    // Setting the pass comes before the draw because it also tells which vertex channels the
    // shader reads.
    const uint32_t channels = material.SetPass(int32_t(pass));
    if (channels != Material::kCannotBeSet)
        DrawSkyboxCubeFace(device, channels, pass);
}

void DrawSkyboxMesh(GfxDevice& device, Material& material)
{
    if (!HasPasses(material))
        return;
    const SubShader& subShader = GetSubShader(material);
    for (uint32_t pass = 0; pass < subShader.GetPassCount(); ++pass)
    {
        const ShaderLightMode lightMode = subShader.GetPass(pass).GetLightMode();
        // Passes with other light modes are skipped. Those that remain draw the whole sphere one
        // after another, in the order of the shader.
        const bool draws =
            lightMode == kLightModeAlways || lightMode == kLightModeVertex || lightMode == kLightModeForwardBase;
        if (!draws || !material.GetShaderPassEnabled(kLightModeTags[lightMode]))
            continue;
        const uint32_t channels = material.SetPass(int32_t(pass));
        if (channels != Material::kCannotBeSet)
            DrawSkyboxSphere(device, channels);
    }
}
