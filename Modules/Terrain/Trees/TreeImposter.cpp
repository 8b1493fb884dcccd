/*
 * Draws the mesh of each prepared prototype into its own strip of one texture, 256 texels high, so
 * that billboards can show it. The constructor only lays out the strips. Update compares direction
 * and light with those of the last drawing and, when they differ too much, stores the new ones and
 * draws every strip again. DrawTrees pairs strips and prototypes by index, so the prototypes must
 * keep the order and number they had at construction. With a second texture for normals, neither
 * texture holds light, and both stay as they are until one is lost.
 */
#include "Modules/Terrain/Trees/TreeImposter.h"

#include "Modules/Terrain/CreateTerrainTexture.h"
#include "Modules/Terrain/TerrainData.h"
#include "Runtime/Camera/Rendering/DeviceFrameScope.h"
#include "Runtime/Camera/Rendering/SavedCameraRenderState.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

static ProfilerMarker s_Update("Terrain.UpdateTreeBillboardTexture", kProfilerRender);

static FastPropertyName s_Cutoff("_Cutoff");

static constexpr int32_t kHeight = 256;

static float GetPictureAspect(const PreparedTreePrototype& prototype)
{
    // Wide trees get a square picture. An aspect that isn't a number fails the comparison, and
    // becomes 1 too.
    return prototype.treeAspect < 1 ? prototype.treeAspect : 1; // empty meshes have none
}

/// Returns the nearest power of two: the larger one, if two are equally near.
static int32_t GetTextureWidth(uint32_t texels)
{
    // For 300 texels, below is 256: 44 is less than 212, so 256 is taken. 384 lies 128 from both
    // 256 and 512, and becomes 512. 0, as without prototypes, becomes 2, so the width is never 0.
    constexpr uint32_t kWidest = 2048;
    const uint32_t below = std::bit_floor(std::max(texels, 1U));
    return int32_t(std::min(texels - below < 2 * below - texels ? below
                            : texels == below                   ? below
                                                                : 2 * below,
                            kWidest));
}

TreeImposter::TreeImposter(const TerrainData& data, bool standsUpright) : m_StandsUpright(standsUpright)
{
    const dynamic_array<PreparedTreePrototype>& prototypes = data.GetTreeDatabase().m_PreparedPrototypes;
    float total = 0;
    // Aspects of 0.5 and 1 need 129 + 257 = 386 texels, which gives a texture 512 wide.
    for (const PreparedTreePrototype& prototype : prototypes)
        total += GetPictureAspect(prototype) * kHeight + 1;
    m_Width = GetTextureWidth(uint32_t(total + 0.5F));
    const float texel = 1 / float(m_Width);
    float x = 0;
    for (const PreparedTreePrototype& prototype : prototypes)
    {
        // Widths are parts of the whole texture, so the strips stretch or shrink with the rounded
        // width. In the example, the first strip takes 128 / 386 of 512 texels, about 169.8. A
        // texel is left free on either side, so that filtering doesn't mix neighbours. Without
        // prototypes the total is 0, but then this isn't reached.
        const float width = GetPictureAspect(prototype) * kHeight / total;
        m_Pictures.push_back({x + texel, 0, width - 2 * texel, 1});
        x += width;
    }
}

ColorRGBAf TreeImposter::GetTreeColor(const TreeInstance& tree)
{
    const ColorRGBAf own(tree.color), light(tree.lightmapColor);
    // The colours are multiplied as they are stored, and only the product is converted.
    const ColorRGBAf color(own.r * light.r, own.g * light.g, own.b * light.b, own.a * light.a);
    return GammaToActiveColorSpace(color);
}

RenderTexture* TreeImposter::GetTexture() const
{
    return m_Texture;
}

RenderTexture* TreeImposter::GetNormals() const
{
    return m_Normals;
}

Shader* FindTreeShader(const TerrainData& data, const char* name, const char* complaint)
{
    if (Shader* const shader = data.FindShader(name))
        return shader;
    LogError("%s", complaint);
    return GetShaderNameRegistry().FindShader("Diffuse");
}

OwnedObject<RenderTexture> TreeImposter::CreateTexture(GraphicsFormat format) const
{
    auto* const texture = CreateEngineObject<RenderTexture>(kHiddenAndLasting);
    // This only describes the texture; Update calls Create. Depth is needed because the parts of a
    // tree hide each other.
    RenderTextureDesc desc;
    desc.width = m_Width;
    desc.height = kHeight;
    desc.colorFormat = format;
    desc.depthStencilFormat = kFormatD16_UNorm;
    desc.flags = kRTFlagsDefault | kRTFlagMipMap;
    texture->SetRenderTextureDesc(desc);
    texture->SetName("Tree Imposter Texture");
    // Takes mip maps one level finer than usual, which keeps distant trees sharper.
    texture->SetMipMapBias(-1);
    return OwnedObject(texture);
}

/// Returns the angle downwards, in radians.
static float GetPitch(const Vector3f& forward)
{
    // Rounding can make a direction slightly longer than 1, for which asin would give no number.
    return -std::asin(std::clamp(forward.y, -1.0F, 1.0F));
}

float GetTreeSteepness(const Vector3f& forward)
{
    constexpr float kDegrees = 180 / kPi;
    // Up or down makes no difference. Up to 40 degrees the result is 0.1, at 65 degrees t is 0.5
    // and so is the result, and at 90 degrees it is 1.
    const float t = std::clamp((std::fabs(GetPitch(forward)) * kDegrees - 40) / 50, 0.0F, 1.0F);
    return std::max((3 - 2 * t) * t * t, 0.1F);
}

/// The angle between two directions, the shorter way round the circle.
static float GetTurn(float a, float b)
{
    // Angles of 3.1 and -3.1 differ by 6.2, but the remainder is about -0.083, so the turn is
    // 0.083. An infinite angle gives no number, which is below no limit, and so counts as a turn.
    return std::fabs(std::remainder(a - b, 2 * std::numbers::pi_v<float>));
}

bool TreeLight::IsLike(const TreeLight& other) const
{
    const auto areLike = [](const auto& ours, const auto& theirs)
    {
        constexpr float kVisible = 0.002F; // of a colour, and a tenth of a degree
        return std::equal(std::begin(ours), std::end(ours), theirs,
                          [](const Vector4f& a, const Vector4f& b) { return CompareApproximately(a, b, kVisible); });
    };
    return areLike(directions, other.directions) && areLike(colors, other.colors) && areLike(around, other.around);
}

// Compares with the last drawing and not with the last call, so that slow changes add up until
// they pass a limit.
bool TreeImposter::IsUpToDate(float pitch, float yaw, const TreeLight& light) const
{
    constexpr float kTenthOfDegree = 0.0017453292F, kEighthOfCircle = std::numbers::pi_v<float> / 4;
    if (!m_Texture || !m_Texture->IsCreated())
        return false;
    // These pictures have no light in them, so neither light nor direction matters any more.
    if (m_Normals)
        return m_Normals->IsCreated();
    if (!light.IsLike(m_Light))
        return false;
    // Pitch is always 0 here. An upright tree seen from the side may be up to 45 degrees out of
    // date before it is drawn again.
    if (m_StandsUpright)
        return GetTurn(yaw, m_Yaw) < kEighthOfCircle;
    return GetTurn(pitch, m_Pitch) < kTenthOfDegree && GetTurn(yaw, m_Yaw) < kTenthOfDegree;
}

/// Sets up the light in which trees draw their own pictures: nothing but the sun shines. Fog comes later, when the
/// pictures are shown.
static void SetupLight(GfxDevice& device, const TreeLight& light)
{
    GetRenderSettings().SetupAmbient();
    BuiltinShaderParams& params = device.GetBuiltinParams();
    // Relies on the shader vectors following each other in the same order as the elements of
    // around. They are set after SetupAmbient, so that these values are the ones that hold.
    for (uint32_t i = 0; i < std::size(light.around); ++i)
        params.SetVector(BuiltinShaderVector(kShaderVecSHAr + i), light.around[i]);
    params.SetVector(kShaderVecWorldSpaceLightPos0, light.directions[0]);
    params.SetVector(kShaderVecLightColor0, light.colors[0]);
    // Vertex lights left from earlier drawing would otherwise shine on the pictures.
    for (uint32_t i = 0; i < TreeLight::kMostLights; ++i)
        params.SetVector(BuiltinShaderVector(kShaderVecVertexLightColor0 + i), Vector4f::kZero);
    params.SetVector(kShaderVecFogParams, Vector4f::kZero);
}

void TreeImposter::Update(const Vector3f& forward, const TreeLight& light, const TerrainData& data)
{
    const float pitch = m_StandsUpright ? 0 : ::GetPitch(forward);
    // 0 is along the z axis. Straight up or down, x and z are both 0, and so is the yaw.
    const float yaw = std::atan2(forward.x, forward.z);
    if (IsUpToDate(pitch, yaw, light))
        return;
    GfxDevice& device = *GetGfxDevice();
    const DeviceSample sample(device, s_Update);
    const DeviceFrameScope frame(device);
    // The code below changes the render target, the viewport and the matrices without putting them
    // back itself. This object must therefore outlive all drawing, including that after the early
    // returns.
    const SavedCameraRenderState saved(device);
    if (!m_Texture)
    {
        m_Texture = CreateTexture(kFormatRGBA8_UNorm);
        if (m_StandsUpright && device.GetRenderer() != kGfxDeviceMetal &&
            GetGraphicsCaps().IsFormatSupported(kFormatRGBA16_SFloat, kUsageRender))
            m_Normals = CreateTexture(kFormatRGBA16_SFloat);
    }
    // The device is asked first: textures with normals count as up to date once they are created,
    // so creating them without drawing would leave them empty. After a failure the stored
    // direction and light stay old, and the next call tries again.
    if (!frame.IsDeviceReady() || !m_Texture->Create() || (m_Normals && !m_Normals->Create()))
        return;
    m_Pitch = pitch;
    m_Yaw = yaw;
    // Must be set before DrawTrees, which places the camera by it.
    m_Rotation = EulerToQuaternion({pitch, yaw, 0});
    m_Light = light;
    SetupLight(device, light);
    if (!m_Normals)
        return DrawTrees(*m_Texture, data, {});
    // May be null without a complaint. Then no material counts as bark, and all get the cutoff of
    // leaves.
    Shader* const bark = data.FindShader("Hidden/Nature/Grovewright Bark Rendertex");
    DrawTrees(*m_Texture, data,
              {FindTreeShader(data, "Hidden/Nature/Grovewright Albedo Rendertex",
                              "Unable to find Nature/Grovewright Albedo Rendertex shader"),
               bark});
    DrawTrees(*m_Normals, data,
              {FindTreeShader(data, "Hidden/Nature/Grovewright Normal Rendertex",
                              "Unable to find Nature/Grovewright Normal Rendertex shader"),
               bark});
}

void TreeImposter::DrawTrees(RenderTexture& texture, const TerrainData& data, const Replacement& replacement) const
{
    GfxDevice& device = *GetGfxDevice();
    RenderTexture::SetActive(&texture);
    device.SetSRGBWrite(false);
    // The whole texture is cleared once, before DrawTree narrows the viewport to single strips.
    device.SetViewport({0, 0, m_Width, kHeight});
    device.Clear(kGfxClearAll, GammaToActiveColorSpace({0.2F, 0.2F, 0.2F, 0}), 1, 0); // seen at the trees' edges
    const bool isMirrored = device.GetUserBackfaceMode(); // of the view; the trees themselves aren't mirrored
    device.SetUserBackfaceMode(false);
    for (size_t i = 0; i < m_Pictures.size(); ++i)
        DrawTree(data.GetTreeDatabase().m_PreparedPrototypes[i], m_Pictures[i], replacement);
    device.SetUserBackfaceMode(isMirrored);
}

/// Whether a pass belongs to the tree's picture. Other passes draw shadows, the light of single lamps and the like.
static bool IsForPictures(const ShaderPass& pass)
{
    const ShaderLightMode mode = pass.GetLightMode();
    return mode == kLightModeAlways || mode == kLightModeVertex || mode == kLightModeForwardBase;
}

static void DrawWithAllPasses(GfxDevice& device, Material& material, const DrawMeshData& mesh, uint32_t subMesh)
{
    const Shader* const shader = material.GetShader();
    for (int32_t pass = 0; shader && pass < int32_t(shader->GetPassCount()); ++pass)
    {
        // Soft passes are drawn only if the quality settings allow them. A material without a
        // shader has no passes at all.
        const ShaderPass& about = shader->GetRuntimeShader()->GetActiveSubShader().GetPass(uint32_t(pass));
        if (!IsForPictures(about) ||
            (about.GetFlags() & ShaderPass::kSoftVegetation && !GetQualitySettings().GetCurrent().softVegetation))
            continue;
        const uint32_t channels = material.SetPass(pass);
        if (channels == Material::kCannotBeSet)
            continue;
        const DrawBuffersRange range = PrepareSubMeshDraw(device, mesh, subMesh);
        DrawVertexBuffers(device, mesh, channels).Draw(&range, 1);
    }
}

void TreeImposter::DrawTree(const PreparedTreePrototype& prototype, const Rectf& picture,
                            const Replacement& replacement) const
{
    Mesh* const mesh = prototype.mesh;
    DrawMeshData data;
    // The strip of such a prototype keeps the clear colour, whose alpha is 0.
    if (prototype.kind != kTreeMesh || !mesh || !mesh->GetDrawData(data))
        return;
    GfxDevice& device = *GetGfxDevice();
    // With a width of 4, a height of 10 and an aspect of 0.4, half is 5 and distance 28. The view
    // is 4 wide, 10 high and 56 deep, with the middle of the tree at a depth of 28, so nothing is
    // cut off in front or behind.
    const float half = std::max(prototype.treeWidth, prototype.meshHeight) * 0.5F;
    const float distance = 2 * (prototype.treeWidth + prototype.meshHeight);
    const float aspect = GetPictureAspect(prototype);
    Matrix4x4f projection, view, mirror = Matrix4x4f::identity;
    projection.SetOrtho(-half * aspect, half * aspect, -half, half, 0, 2 * distance);
    // A mesh may reach below its origin: with its top at 9 and a height of 10, the middle is at 4.
    const Vector3f middle(0, prototype.meshTop - prototype.meshHeight * 0.5F, 0);
    view.SetTRInverse(middle - RotateVectorByQuat(m_Rotation, Vector3f::kZAxis) * distance, m_Rotation);
    mirror.Get(2, 2) = -1; // cameras look backwards
    // Both edges are rounded, rather than one edge and the width, so that they lie where the
    // billboards look. The first strip of the example goes from 1 to 169, the second starts at
    // 171.
    const auto left = int32_t(std::lround(picture.x * float(m_Width)));
    const auto right = int32_t(std::lround(picture.GetRight() * float(m_Width)));
    device.SetViewport({left, 0, right - left, kHeight});
    device.SetProjectionMatrix(projection);
    device.SetViewMatrix(mirror * view);
    device.SetWorldMatrixAndType(Matrix4x4f::identity, 0, nullptr);
    // Materials and submeshes share an index. A submesh without a billboard material is left out.
    for (uint32_t i = 0; i < prototype.materials.size(); ++i)
    {
        Material* const material = prototype.materials[i].billboardMaterial;
        if (!material)
            continue;
        Shader* const own = material->GetShader();
        if (replacement.shader)
        {
            // The material itself is changed, so its own shader must be put back after drawing.
            // HasProperty has to come after the change, since it is the replacement that must know
            // the cutoff. 0 keeps bark whole; 0.5 cuts out leaves.
            material->SetShader(replacement.shader);
            if (material->HasProperty(s_Cutoff))
                material->SetFloat(s_Cutoff, own == replacement.bark ? 0 : 0.5F);
        }
        DrawWithAllPasses(device, *material, data, i);
        if (replacement.shader)
            material->SetShader(own);
    }
}
