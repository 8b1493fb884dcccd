/*
 * Draws the trees of a terrain for one cull by adding intermediate renderers to the view. Render
 * first prepares the trees with LOD groups, then sets the lights and lets the billboards sort the
 * other trees by distance into meshes, single pictures and ready groups of pictures. Near trees
 * become one renderer per material, with wind, colour and flattening in a property sheet; pictures
 * share one material, whose texture comes from the imposter. Two modes run through all of it:
 * turned pictures, into which meshes flatten as they recede, and upright ones for head-mounted
 * displays, which cross-fade by opacity. The mode is fixed when the renderer is made.
 */
#include "Modules/Terrain/Trees/TreeRenderer.h"

#include "Modules/Terrain/Trees/TreeFade.h"
#include "Modules/Terrain/Trees/TreePlace.h"
#include "Runtime/Camera/Culling/SceneCullingParameters.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/MeshIntermediateRenderers.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Lighting/LightManager.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/PerlinNoise.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Modules/WindModuleInterface.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>
#include <cmath>

static FastPropertyName s_MainTex("_MainTex");
static FastPropertyName s_NormalTex("_NormalTex");
static FastPropertyName s_AlphaToMask("_AlphaToMask");
static FastPropertyName s_SquashAmount("_SquashAmount");
static FastPropertyName s_SquashPlaneNormal("_SquashPlaneNormal");
static FastPropertyName s_Wind("_Wind");
static FastPropertyName s_Color("_TreeInstanceColor");
static FastPropertyName s_Scale("_TreeInstanceScale");
// CopyTreeMaterial sets the same property to the identity for pictures; here it carries the bend
// of a single near tree.
static FastPropertyName s_Bend("_TerrainEngineBendTree");
static FastPropertyName s_CameraRight("_TreeBillboardCameraRight");
static FastPropertyName s_CameraUp("_TreeBillboardCameraUp");
static FastPropertyName s_CameraFront("_TreeBillboardCameraFront");
static FastPropertyName s_CameraPos("_TreeBillboardCameraPos");
static FastPropertyName s_Distances("_TreeBillboardDistances");
static FastPropertyName s_LightDirections("_TerrainTreeLightDirections");
static FastPropertyName s_LightColors("_TerrainTreeLightColors");

// Keeps the ID of the data, not a reference, and looks the object up on each draw. Members are
// initialized in the order of their declaration, so m_StandsUpright has to stay declared before
// m_Imposter, which is given its value.
TreeRenderer::TreeRenderer(const TerrainData& data, const Vector3f& terrainPosition, int32_t motionVectorMode)
    : SharedObject(kMemTerrain)
    , m_DataID(data.GetInstanceID())
    , m_Position(terrainPosition)
    , m_MotionVectorMode(motionVectorMode)
    , m_StandsUpright(data.GetTreeDatabase().m_StandUpright)
    , m_LODTrees(data, terrainPosition, motionVectorMode)
    , m_Billboards(data, terrainPosition)
    , m_Imposter(data, m_StandsUpright)
{
}

/// Hands the first directional lights to the shaders of trees, and returns them.
static TreeLight SetTreeLights(uint32_t layer)
{
    TreeLight result;
    const dynamic_array<Light*> lights = GetLightManager().GetLights(kLightDirectional, layer);
    for (size_t i = 0; i < std::min(lights.size(), TreeLight::kMostLights); ++i)
    {
        // The matrix read below is only current after this call.
        lights[i]->EnsureTransformUpToDate();
        const SharedLightData& light = lights[i]->GetData();
        // A directional light shines along its z axis; shaders want the way back to it.
        const Vector3f toLight = -light.localToWorld.GetAxis(2);
        result.directions[i] = {toLight.x, toLight.y, toLight.z, 0};
        result.colors[i] = light.shaderColor;
    }
    ShaderPropertySheet& properties = GetGlobalShaderProperties().sheet;
    // The whole array is sent, however few lights there are; entries past the last light keep the
    // initial values of TreeLight.
    properties.SetArray(s_LightDirections, kShaderPropVector, result.directions, TreeLight::kMostLights);
    properties.SetArray(s_LightColors, kShaderPropVector, result.colors, TreeLight::kMostLights);
    GetRenderSettings().GetFinalAmbientProbe().GetShaderConstants(result.around);
    return result;
}

/// The direction in which the camera looks, whatever its projection.
static Vector3f GetForward(const Matrix4x4f& worldToClip)
{
    // The third row of the matrix gives depth, which grows along the view in perspective and
    // orthographic projections alike. The fourth row wouldn't do: its direction part is zero in an
    // orthographic one.
    return NormalizeSafe({worldToClip.Get(2, 0), worldToClip.Get(2, 1), worldToClip.Get(2, 2)}, Vector3f::kZAxis);
}

/// Pictures face the camera: where it looks down, their tops lie farther away than their trunks.
static Vector3f GetLeanOfPictures(const Vector3f& forward)
{
    // Removes from the y axis its part along the view, which leaves the camera's up. Looking down
    // at 45 degrees along z gives (0, 0.71, 0.71) and so a lean of 0.71 towards z. Looking
    // straight down leaves nothing, and the lean is zero.
    const Vector3f up = NormalizeSafe(Vector3f::kYAxis - forward * forward.y, Vector3f::kZero);
    return {up.x, 0, up.z};
}

void TreeRenderer::Render(const TreeView& view)
{
    // Comes before the early return, because a terrain may have LOD trees and no others.
    m_LODTrees.Prepare(view);
    if (m_Billboards.IsEmpty())
        return;
    DrawBillboards(view, SetTreeLights(view.layer));
}

// --- Pictures of trees ---

Material* TreeRenderer::GetBillboardMaterial()
{
    // Made at the first use and kept. Without a shader it stays null, so the search is repeated at
    // the next call, and DrawBillboards draws no pictures.
    if (m_BillboardMaterial)
        return m_BillboardMaterial;
    const TerrainData& data = *PPtr<TerrainData>(m_DataID);
    Shader* const shader = m_StandsUpright
                               ? FindTreeShader(data, "Hidden/TerrainEngine/CameraFacingBillboardTree",
                                                "Unable to find shaders used for the terrain engine. Please include "
                                                "Nature/Terrain/CameraFacingBillboardTree shader in Graphics settings.")
                               : FindTreeShader(data, "Hidden/TerrainEngine/BillboardTree",
                                                "Unable to find shaders used for the terrain engine. Please include "
                                                "Nature/Terrain/BillboardTree shader in Graphics settings.");
    if (shader)
        m_BillboardMaterial = OwnedObject(Material::CreateMaterial(*shader, kHiddenAndNeverSaved));
    return m_BillboardMaterial;
}

// Needs m_BillboardMaterial, so GetBillboardMaterial must have succeeded before. The vertices are
// already in world space, hence the identity matrix.
void TreeRenderer::DrawBillboardMesh(const TreeView& view, Mesh& mesh, ShaderPropertySheet& properties)
{
    auto* const renderer = new MeshIntermediateRenderer(
        {.material = m_BillboardMaterial->GetInstanceID(), .layer = view.layer}, mesh, 0, Matrix4x4f::identity);
    renderer->SetSharedProperties(&properties);
    view.renderers.Add(renderer);
}

// Reads the rotation and pitch of the imposter, so that the pictures stand as they were taken;
// DrawBillboards therefore calls it after updating the imposter. The w components carry extra
// values: steepness in the up axis, and 1 - cos(pitch) in the position, which is 0 for a level
// view and 0.5 at 60 degrees.
void TreeRenderer::SetTurnedProperties(const TreeView& view, ShaderPropertySheet& properties) const
{
    const auto setAxis = [&](FastPropertyName name, const Vector3f& axis, float w)
    {
        const Vector3f v = RotateVectorByQuat(m_Imposter.GetRotation(), axis);
        properties.SetVector(name, {v.x, v.y, v.z, w});
    };
    const Vector3f& camera = view.parameters.position;
    setAxis(s_CameraRight, Vector3f::kXAxis, 0);
    setAxis(s_CameraUp, Vector3f::kYAxis, GetTreeSteepness(GetForward(view.parameters.cullingMatrix)));
    setAxis(s_CameraFront, -Vector3f::kZAxis, 0);
    properties.SetVector(s_CameraPos, {camera.x, camera.y, camera.z, 1 - std::cos(m_Imposter.GetPitch())});
    // Squared, so that a shader can compare it with a squared distance and needs no root.
    properties.SetVector(s_Distances, {view.treeDistance * view.treeDistance, 0, 0, 0});
}

void TreeRenderer::SetUprightProperties(const TreeView& view, const TreeFade& fade, bool areAlone,
                                        ShaderPropertySheet& properties) const
{
    const Vector3f& camera = view.parameters.position;
    properties.SetVector(s_CameraFront, {0, 0, 0, 0.05F});
    properties.SetVector(s_CameraPos, {camera.x, camera.y, camera.z, 0});
    // Packs the squared end of the trees, the flag for pictures in ready groups, and the start and
    // length of the fade. The start must equal the billboardStart that DrawBillboards culls with.
    properties.SetVector(s_Distances, {view.treeDistance * view.treeDistance, areAlone ? 1.0F : 0.0F,
                                       fade.start - fade.length, fade.length});
}

static void SetTexture(Material& material, FastPropertyName name, const RenderTexture* texture)
{
    // The two billboard shaders and their variants needn't have the same textures, so a missing
    // property is passed over.
    if (material.HasProperty(name))
        material.SetTexture(name, texture);
}

void TreeRenderer::DrawBillboards(const TreeView& view, const TreeLight& light)
{
    const TerrainData& data = *PPtr<TerrainData>(m_DataID);
    const TreeFade fade(view.treeDistance, view.billboardDistance, view.crossFadeLength);
    const Vector3f forward = GetForward(view.parameters.cullingMatrix);
    TreeBillboards::InSight trees;
    // Turned pictures begin exactly where the meshes end, since a mesh has flattened by then.
    // Upright ones begin at the start of the fade, so that picture and mesh can overlap while one
    // replaces the other. Upright pictures don't lean.
    m_Billboards.Cull(view.parameters,
                      {.billboardStart = m_StandsUpright ? fade.start - fade.length : fade.GetEnd(),
                       .meshEnd = fade.GetEnd(),
                       .treeEnd = view.treeDistance,
                       .lean = m_StandsUpright ? Vector3f::kZero : GetLeanOfPictures(forward)},
                      m_Imposter, data, trees);
    // Done before the return below: near meshes need neither pictures nor the billboard material.
    DrawNearTrees(view, fade, trees.meshes);
    if ((trees.billboards.empty() && trees.groups.empty()) || !GetBillboardMaterial())
        return;

    // Only reached when there are pictures to draw, and done before the texture, rotation and
    // pitch of the imposter are read.
    m_Imposter.Update(forward, light, data);
    SetTexture(*m_BillboardMaterial, s_MainTex, m_Imposter.GetTexture());
    if (m_StandsUpright)
    {
        SetTexture(*m_BillboardMaterial, s_NormalTex, m_Imposter.GetNormals());
        // Alpha to coverage needs several samples per pixel, so the property is 1 with
        // antialiasing and 0 without.
        if (m_BillboardMaterial->HasProperty(s_AlphaToMask))
            m_BillboardMaterial->SetFloat(s_AlphaToMask, GetQualitySettings().GetCurrent().antiAliasing > 1);
    }
    const auto draw = [&](std::span<Mesh* const> meshes, bool areAlone)
    {
        // One sheet serves all the meshes of a call, because they differ in geometry alone.
        auto* const properties = NewWithLabel<ShaderPropertySheet>(kMemTempJobAlloc, kMemTempJobAlloc);
        if (m_StandsUpright)
            SetUprightProperties(view, fade, areAlone, *properties);
        else
            SetTurnedProperties(view, *properties);
        // Has to follow the last change of the sheet, or the hashes wouldn't match its contents.
        properties->ComputeHashes();
        for (Mesh* const mesh : meshes)
            DrawBillboardMesh(view, *mesh, *properties);
        // Gives up the reference from creation, once the renderers have been given the sheet.
        properties->Release();
    };
    draw(trees.groups, true);
    if (trees.billboards.empty())
        return;
    // Made once and filled anew for each cull, hence marked as dynamic.
    if (!m_SingleBillboards)
    {
        m_SingleBillboards = OwnedObject(Mesh::Create());
        m_SingleBillboards->SetHideFlags(kHiddenAndNeverSaved);
        m_SingleBillboards->MarkDynamic();
    }
    dynamic_array<uint32_t> indices(kMemTempAlloc);
    for (const TreeBillboards::TreeInSight& tree : trees.billboards)
        indices.push_back(tree.tree);
    m_Billboards.BuildMesh(*m_SingleBillboards, indices, m_Imposter, data);
    // The span needs a plain pointer with an address; the local one outlives the call, which is
    // all that draw asks for.
    Mesh* const singles = m_SingleBillboards;
    draw({&singles, 1}, false);
}

// --- Meshes of trees ---

static float PerlinNoise(float x, float y)
{
    // Maps -0.69 to 0 and 0.793 to 1.
    return (PerlinNoise2D(x, y) + 0.69F) / 1.483F; // from 0 to 1
}

// Leans a tree with the wind and adds a sway from noise, as a rotation about its foot. It also
// hands back the wind, which the caller passes to the shader. Without a wind module the wind is
// zero, and so are both angles.
Matrix4x4f ComputeTreeBendMatrix(float bend, double time, const Vector3f& position, Vector4f& wind)
{
    constexpr float kStill = 1e-5F;
    const WindModuleInterface* const module = GetWindModuleInterface();
    wind = module ? module->ComputeWindForce({position, Vector3f::kZero}) : Vector4f::kZero;
    Quaternionf tilt = Quaternionf::kIdentity;
    // The test also keeps the division by strength below away from zero.
    if (const float strength = std::hypot(wind.x, wind.z); strength > kStill)
    {
        constexpr float kLying = kPi / 2; // no storm bends a tree below the ground
        // Seven degrees for each unit of bend and strength: a bend of 1 in a wind of 2 leans 14
        // degrees.
        const float angle = std::clamp(bend * 7 * kDegreesToRadians * strength, -kLying, kLying);
        const float half = angle * 0.5F, sine = std::sin(half) / strength;
        // The axis (z, 0, -x) lies level and at right angles to the wind, so a wind along x tips
        // the top towards x. Dividing the sine by strength makes the axis a unit vector.
        tilt = {wind.z * sine, 0, -wind.x * sine, std::cos(half)};
    }
    const float sway = wind.w * bend * kDegreesToRadians;
    // The remainder is taken in double, so a long session doesn't coarsen the movement: after 100
    // seconds -4.7 gives -470, which becomes -214.
    const auto moveOn = [time](double speed) { return float(std::fmod(time * speed, 256)); }; // there the noise repeats
    // The position shifts the noise, so that trees don't sway in step.
    const float x = PerlinNoise(moveOn(-4.7) + position.x * 0.22F, position.x * 9.005F) * 0.7F;
    const float z = PerlinNoise(moveOn(-4.3) + position.z * 0.22F, position.z * 9.005F) * 0.5F;
    Matrix4x4f matrix;
    matrix.SetTR(Vector3f::kZero, tilt * EulerToQuaternion({x * sway, 0, z * sway}));
    return matrix;
}

void TreeRenderer::DrawNearTrees(const TreeView& view, const TreeFade& fade,
                                 const dynamic_array<TreeBillboards::TreeInSight>& trees)
{
    const TerrainData& data = *PPtr<TerrainData>(m_DataID);
    const double time = GetTimeManager().GetTimeSinceLevelLoad();
    const Vector3f forward = GetForward(view.parameters.cullingMatrix);
    // Upright pictures have no steepness of the view to match, so the full half width is used.
    const float steepness = m_StandsUpright ? 1 : GetTreeSteepness(forward);
    for (const TreeBillboards::TreeInSight& near : trees)
    {
        const TreeInstance& tree = data.GetTreeDatabase().m_TreeInstances[near.tree];
        const TreePlace place(data, m_Position, tree);
        const PreparedTreePrototype& prototype = place.prototype;
        Mesh* const mesh = prototype.mesh;
        const GameObject* const prefab = prototype.prefab;
        const Renderer* const prefabRenderer = prefab ? prefab->GetComponent<Renderer>() : nullptr;
        // Skips trees whose prototype has no mesh, as after a refused prefab, those whose prefab
        // or renderer is gone, and those scaled to nothing.
        if (!mesh || !prefabRenderer || tree.widthScale == 0 || tree.heightScale == 0)
            continue;

        const float distance = std::sqrt(near.squaredDistance);
        // Falls as a tree nears the distance where its picture takes over, and takes bend, depth
        // and shadows with it, so that the change is hard to see. Upright trees stay solid and
        // fade by opacity instead.
        const float solidity = m_StandsUpright ? 1 : fade.GetSolidity(distance);
        Vector4f wind;
        const Matrix4x4f bend = ComputeTreeBendMatrix(prototype.bendFactor * solidity, time, place.position, wind);
        const ColorRGBAf color = TreeImposter::GetTreeColor(tree);
        auto* const properties = NewWithLabel<ShaderPropertySheet>(kMemTempJobAlloc, kMemTempJobAlloc);
        properties->Reserve(6);
        constexpr float kFlattest = 0.04F;
        // Solid trees get 1, half solid ones 0.52, and at solidity 0 a depth of 0.04 is left, so
        // the mesh never collapses into a plane.
        properties->SetFloat(s_SquashAmount, solidity + (1 - solidity) * kFlattest);
        // The w component is half the tree's width times steepness: a treeWidth of 3.8 with
        // widthScale 1 gives 1.9 at steepness 1.
        properties->SetVector(s_SquashPlaneNormal, {forward.x, forward.y, forward.z,
                                                    prototype.treeWidth * tree.widthScale * 0.5F * steepness});
        properties->SetVector(s_Wind, wind);
        properties->SetVector(s_Color, {color.r, color.g, color.b, m_StandsUpright ? fade.GetOpacity(distance) : 1});
        properties->SetVector(s_Scale, {place.scale.x * prototype.scale.x, place.scale.y * prototype.scale.y,
                                        place.scale.z * prototype.scale.z, 1});
        properties->SetMatrix(s_Bend, bend);
        properties->ComputeHashes();

        // Holds the position alone; scale and bend reach the shader through the sheet.
        Matrix4x4f matrix = Matrix4x4f::identity;
        matrix.SetTranslate(place.position);
        const RendererData& settings = prefabRenderer->GetRendererData();
        // The shadow settings of the prefab apply only while the tree is fully solid; one that has
        // begun to flatten neither casts nor receives.
        RenderParams params = {.layer = view.preservesPrototypeLayers ? prefabRenderer->GetLayer() : view.layer,
                               .renderingLayerMask = settings.renderingLayerMask,
                               .worldBounds = place.bounds,
                               .reflectionProbeUsage = kReflectionProbesBlend,
                               .shadowCastingMode = solidity < 1 ? 0U : settings.flags.shadowCastingMode,
                               .receivesShadows = solidity >= 1 && settings.flags.receivesShadows,
                               .lightProbeUsage = kLightProbesBlend};
        // Slot i goes with part i of the mesh, as PreparePrototype keeps the order of the
        // renderer's materials. All the slots of a tree share one sheet.
        for (size_t i = 0; i < prototype.materials.size(); ++i)
        {
            params.material = prototype.materials[i].meshMaterial.GetInstanceID();
            auto* const renderer = new MeshIntermediateRenderer(params, *mesh, int32_t(i), matrix);
            renderer->SetSharedProperties(properties);
            // The view must supply kLightmapKindCount entries, since that many are read.
            std::copy_n(view.lightmapIndex, kLightmapKindCount, renderer->GetRendererDataForUpdate().lightmapIndex);
            view.renderers.Add(renderer);
        }
        properties->Release();
    }
}
