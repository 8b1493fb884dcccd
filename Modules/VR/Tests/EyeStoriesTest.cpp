/*
 * Tells stories in which cameras, things in the scene and a headset change step by step, and
 * checks that the eyes' pictures don't depend on how they are drawn. Tables pair a name and a
 * number of values with a function that applies one. Casts and the headset array remember the
 * chosen values, so that a state can be set again after a restart or on new cameras. At a story's
 * end, FindDifference takes one picture and compares it with those of a later frame, other stereo
 * paths, new cameras and a scriptable pipeline. An empty string means that all agreed. A second
 * test compares deferred with forward light.
 */
#include "GameData/Lighting.h"
#include "GameData/Mesh.h"
#include "GameData/Texture.h"
#include "Modules/VR/Tests/VRSystem.h"
#include "Modules/VR/VRDeviceSDKTable.h"
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Billboards/BillboardRenderer.h"
#include "Runtime/Graphics/LOD/LODGroup.h"
#include "Runtime/Graphics/Lines/LineRenderer.h"
#include "Runtime/Graphics/Lines/TrailRenderer.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Flares/Flare.h"
#include "Runtime/Lighting/Flares/FlareLayer.h"
#include "Runtime/Lighting/Flares/LensFlare.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/ScriptableRendering/ScriptableRenderContext.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderTags.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/SeenFrame.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/StoryCast.h"

#include <gtest/gtest.h>

// Cameras and a headset change while both eyes see them. In the end the eyes see the same, whether they are drawn one
// after the other or at once.

namespace
{
// The functions in the tables capture nothing, so they reach what the fixture made through these
// globals. This pointer owns nothing: the fixture's buffer member keeps the object alive.
RenderingCommandBuffer* s_Buffer = nullptr;
PPtr<Material> s_Tint, s_Haze;
/// Haze needs the depth.
void Change(Object& camera, RenderTexture* source, RenderTexture* destination)
{
    const bool hasDepth = static_cast<Camera&>(camera).m_DepthTextureMode & kDepthTextureDepth;
    const bool hasSlices = source->GetDimension() == kTexDim2DArray; // scripts draw into all of them, then
    // With both eyes in slices of one texture, a copy into slice 0 alone would leave the other eye
    // without the effect.
    Graphics::Blit(source, destination, hasDepth ? *s_Haze : *s_Tint,
                   {.destinationSlice = hasSlices ? Graphics::kAllSlices : 0});
}

SharedObjectRef<RenderingCommandBuffer> MakeBuffer()
{
    return Adopt(NewWithLabel<RenderingCommandBuffer>(kMemRenderer, kMemRenderer));
}

/// The camera itself follows the head.
Transform& GetRig(const Camera& camera)
{
    // Needs a camera from MakeAll, which puts each one beneath a rig. The backdrop has no parent
    // and must not be passed.
    return *camera.GetTransform().GetParent();
}

// Values run from 0 to the count less one. Each function has to set its whole state from the
// value, whatever was set before, because the same value may be applied again. That is why
// effects, command buffers and eye matrices are taken away before new ones are set.
constexpr StoryProperty<Camera> kProperties[] = {
    {"place", 3,
     [](Camera& camera, int value)
     {
         // No two cameras are equally far from anything, however they are turned: where one keeps the depth of the one
         // before, surfaces that both see equally deep would flicker.
         const float place = float(value) + 0.2F * camera.m_Depth;
         // Depths are 1 and 2, so value 1 gives the second camera a place of 1.4 and the position
         // (0.7, 1.14, -3.14), while the first gets 1.2 and (0.6, 1.12, -3.12). Whole values plus
         // 0.2 or 0.4 can't meet.
         GetRig(camera).SetLocalPosition({0.5F * place, 1 + 0.1F * place, -3 - 0.1F * place});
     }},
    {"angle", 3,
     [](Camera& camera, int value) {
         GetRig(camera).SetLocalRotation(EulerToQuaternion({0.1F * float(value), 0, 0}));
     }},
    {"clearing", 3, [](Camera& camera, int value) { camera.SetClearFlags(uint32_t(value + 2)); }},
    {"colour", 3,
     [](Camera& camera, int value) {
         camera.SetBackgroundColor({0.2F, 0.3F * float(value), 0, 1});
     }},
    {"rectangle", 4,
     [](Camera& camera, int value)
     {
         // Value 0 has to stay the whole picture, as IsWholePictureCleared and ComparePipelines
         // rely on it. The third part doesn't end on whole pixels, and the last reaches to 1.25,
         // beyond the right edge.
         constexpr Rectf kParts[] = {{0, 0, 1, 1}, {0, 0, 0.5F, 1}, {0.31F, 0.33F, 0.37F, 0.41F}, {0.75F, 0, 0.5F, 1}};
         camera.SetNormalizedViewportRect(kParts[value]);
     }},
    {"HDR", 2, [](Camera& camera, int value) { camera.SetHDR(value != 0); }},
    {"into a texture", 2, [](Camera& camera, int value) { camera.SetForceIntoRT(value != 0); }},
    {"layers", 3, [](Camera& camera, int value) { camera.SetCullingMask(~uint32_t(value)); }},
    {"path", 2,
     [](Camera& camera, int value) { camera.SetRenderingPath(value ? kRenderPathDeferred : kRenderPathForward); }},
    {"depth texture", 2, [](Camera& camera, int value) { camera.SetDepthTextureMode(uint32_t(value)); }},
    {"effect", 2,
     [](Camera& camera, int value)
     {
         // Filters are found again by camera and function, so removing an equal one first keeps
         // the effect from being applied twice.
         const ImageFilter filter = {&camera, &Change, false, false, ImageFilter::kNormal};
         camera.RemoveImageFilter(filter);
         if (value)
             camera.AddImageFilter(filter);
     }},
    {"command buffer", 4,
     [](Camera& camera, int value)
     {
         // Value 0 means no buffer, which shifts the events by one: value 3 picks the last, before
         // the image effects.
         constexpr CameraEvent kEvents[] = {kBeforeForwardOpaque, kAfterForwardOpaque, kBeforeImageEffects};
         camera.GetRenderEvents().RemoveAllCommandBuffers();
         if (value)
             camera.GetRenderEvents().AddCommandBuffer(kEvents[value - 1], *s_Buffer);
     }},
    {"eyes of its own", 3,
     [](Camera& camera, int value)
     {
         // With value 0 the eyes go back to the headset's own matrices, and nothing more is to be
         // done.
         camera.ResetStereoViewMatrices();
         if (value == 0)
             return;
         for (const StereoEye eye : {kStereoEyeLeft, kStereoEyeRight})
         {
             // A view matrix moves the world against the eye. For value 1 the left one shifts by
             // (0.1, -1.03, 3.03), so this eye stands at (-0.1, 1.03, -3.03). Once the third row
             // is negated, a point at world z 0 gets a view z of -3.03, in front of the eye.
             Matrix4x4f view;
             view.SetTranslate({(eye == kStereoEyeLeft ? 0.1F : -0.1F) * float(value), -1 - 0.03F * float(value),
                                3 + 0.03F * float(value)});
             view.SetRow(2, -view.GetRow(2)); // cameras look along the negative z axis
             camera.SetStereoViewMatrix(eye, view);
         }
     }},
    {"flares", 2,
     [](Camera& camera, int value) { camera.GetGameObject().GetComponent<FlareLayer>()->SetEnabled(value != 0); }},
    {"disabled", 2, [](Camera& camera, int value) { camera.SetEnabled(value == 0); }},
};

// --- What they see ---

constexpr StoryProperty<LineRenderer> kLineProperties[] = {
    {"points", 3,
     [](LineRenderer& line, int value)
     {
         // Value 0 takes the first two points, a straight line, and value 2 takes all four. More
         // values would need more points here.
         constexpr Vector3f kPoints[] = {{-1.5F, 1, -0.6F}, {1.5F, -0.4F, -0.5F}, {1, 1.2F, 0.9F}, {-1, 0, 1.1F}};
         // The count comes before the positions, which have to fit into it.
         line.SetPositionCount(2 + value);
         line.SetPositions({kPoints, size_t(2 + value)});
     }},
    {"width", 3,
     [](LineRenderer& line, int value)
     { line.SetParameter(&LineParameters::widthMultiplier, 0.1F + 0.2F * float(value)); }},
    {"alignment", 2,
     [](LineRenderer& line, int value)
     { line.SetParameter(&LineParameters::alignment, value ? kLineAlignTransformZ : kLineAlignView); }},
    {"disabled", 2, [](LineRenderer& line, int value) { line.SetEnabled(value == 0); }},
};

constexpr StoryProperty<TrailRenderer> kTrailProperties[] = {
    {"way", 2,
     [](TrailRenderer& trail, int value)
     {
         // Value 0 makes a way that rises in the middle, value 1 one that is less bent. Clearing
         // comes first, or the points of earlier ways would stay in the trail.
         const float height = 0.6F * float(value);
         trail.Clear();
         trail.AddPositions(std::to_array<Vector3f>({{-1, height, 0}, {0, 1, 0.5F}, {1, height, -0.5F}}));
     }},
    {"width", 2,
     [](TrailRenderer& trail, int value)
     { trail.SetParameter(&LineParameters::widthMultiplier, 0.1F + 0.2F * float(value)); }},
};

constexpr StoryProperty<LensFlare> kFlareProperties[] = {
    {"place", 3,
     [](LensFlare& flare, int value) {
         // Values 0, 1 and 2 put it at x -0.5, 0 and 0.5, to either side of the middle.
         flare.GetTransform().SetLocalPosition({0.5F * float(value - 1), 0.8F, 1});
     }},
    {"disabled", 2, [](LensFlare& flare, int value) { flare.SetEnabled(value == 0); }},
};

/// Near, it is a cube; far away, a picture.
constexpr StoryProperty<LODGroup> kTreeProperties[] = {
    {"distance", 3,
     [](LODGroup& tree, int value) {
         // Goes from (-1.5, 0, 0) over (0, 0, 5) to (1.5, 0, 10). As cameras stand near z -3, the
         // tree gets smaller in the picture with each value and can change its level.
         tree.GetTransform().SetLocalPosition({1.5F * float(value - 1), 0, 5 * float(value)});
     }},
    {"size", 2, [](LODGroup& tree, int value) { tree.SetSize(value ? 6 : 1); }},
    {"disabled", 2, [](LODGroup& tree, int value) { tree.GetGameObject().SetActive(value == 0); }},
};

constexpr StoryProperty<Light> kLampProperties[] = {
    {"halo", 2, [](Light& lamp, int value) { lamp.SetDrawHalo(value == 0); }},
    {"place", 3,
     [](Light& lamp, int value) {
         lamp.GetTransform().SetLocalPosition({float(value) - 1, 1, 0.5F});
     }},
};

constexpr StoryProperty<Light> kSunProperties[] = {
    {"shadows", 3,
     [](Light& sun, int value)
     {
         constexpr int32_t kKinds[] = {kShadowSoft, kShadowHard, kShadowNone};
         sun.SetShadows(kKinds[value]);
     }},
    {"angle", 3,
     [](Light& sun, int value) {
         // The sun sinks as it turns: the angles are (0.9, -0.7), (0.7, 0) and (0.5, 0.7) for the
         // three values.
         sun.GetTransform().SetLocalRotation(
             EulerToQuaternion({0.9F - 0.2F * float(value), 0.7F * float(value - 1), 0}));
     }},
    {"disabled", 2, [](Light& sun, int value) { sun.SetEnabled(value == 0); }},
};

// These places in the tables are looked up by name at compile time, so rows can be moved freely. A
// row that gets another name needs it here as well.
constexpr size_t kClearing = FindProperty(kProperties, "clearing");
constexpr size_t kRectangle = FindProperty(kProperties, "rectangle");
constexpr size_t kPath = FindProperty(kProperties, "path");
constexpr size_t kEffect = FindProperty(kProperties, "effect");
constexpr size_t kCommandBuffer = FindProperty(kProperties, "command buffer");
constexpr size_t kOwnEyes = FindProperty(kProperties, "eyes of its own");
constexpr size_t kFlares = FindProperty(kProperties, "flares");
constexpr size_t kHalo = FindProperty(kLampProperties, "halo");

// The texts end the messages of FindDifference and ComparePipelines, after "something else".
// Multi-pass is here too, although stories are already drawn that way: it shows whether a plain
// restart changes the picture.
constexpr std::pair<StereoRenderingPath, const char*> kPaths[] = {
    {kStereoMultiPass, "once the headset was off and on"},
    {kStereoSinglePass, "side by side"},
    {kStereoSinglePassInstanced, "at once, each in a slice"}};

// Like a StoryProperty, but for the one headset. Its present value is kept in the fixture's
// headset array, at the same index as in the table.
struct HeadsetProperty
{
    const char* name;
    // Values run from 0 to this number less one; Change picks among them.
    int count;
    void (*set)(VRDeviceInterface& device, int value);
};
// SetUpHeadset applies these from first to last, so the size of the textures is set before the
// part of them that is drawn into.
constexpr HeadsetProperty kHeadsetProperties[] = {
    {"size of the eyes' textures", 3,
     [](VRDeviceInterface& device, int value) { device.SetEyeTextureResolutionScale(1 - 0.25F * float(value)); }},
    // Whole pixels at each size, or it would hang on the size at that moment.
    {"part that is drawn into", 3,
     [](VRDeviceInterface& device, int value) { device.SetRenderViewportScale(1 - float(value) / 3); }},
    {"mirror", 4,
     [](VRDeviceInterface& device, int value)
     {
         constexpr uint32_t kModes[] = {kVRMirrorBothEyes, kVRMirrorLeftEye, kVRMirrorRightEye, kVRMirrorBothEyesWhole};
         device.SetGameViewRenderMode(int32_t(kModes[value]));
     }},
};
constexpr size_t kHeadsetPropertyCount = std::size(kHeadsetProperties);

/// "MockHMD" with small pictures, which are quickly drawn.
void RegisterSmallHeadset()
{
    // Only what differs from the mock headset is made here. The rest of the table is filled by
    // that device's own record, which therefore has to be registered when this one starts.
    VRDeviceRecord record = {.name = "Small", .refusesCapture = true};
    record.IsPresent = [] { return true; };
    record.Initialize = [](VRDeviceSDKTable* table)
    {
        FindVRDeviceRecord("MockHMD")->Initialize(table);
        // Called once by hand, so that the other device information is filled in before the size
        // is replaced.
        table->RefreshDeviceInformation(table);
        table->RefreshDeviceInformation = nullptr; // it would bring the large ones back
        // Scales of 1, 0.75 and 0.5 make widths of 144, 108 and 72 and heights of 168, 126 and 84.
        // All can be divided by 3, as the viewport scales of 1, 2/3 and 1/3 need.
        table->eyeTextures.width = 144;
        table->eyeTextures.height = 168;
        return true;
    };
    GetVRDeviceRegistration().RegisterVRDevice(record);
}

// Holds the scene, the casts and the headset's values, which outlive each restart of the device.
// The VRSystem base is built before the members, so the backdrop can be created in its
// initializer, and the constructor's body fills the casts last. Cameras are still missing then: a
// test has to call MakeAll before it looks at anything.
struct EyeStoriesTest : testing::Test, VRSystem
{
    EyeStoriesTest() : VRSystem({"Small", "MockHMD"}, 128, 64)
    {
        // Has to come before the first Restart, which starts the device by this name.
        RegisterSmallHeadset();
        AddEngineShader("BlitTexArraySlice");
        AddEngineShader("Clear");
        GetGraphicsCaps().m_HasScissoredClear = false; // as on Metal: parts are cleared by drawing
        GetGraphicsSettings().SetCustomShader(kLightHalo, &AddEngineShader("Halo"));
        GetGraphicsSettings().SetCustomShader(kLensFlare, &AddEngineShader("Flare"));
        Mesh& cube = MakeMesh(GameData::CubeMesh());
        Shader& plain = AddEngineShader("UnlitColor");
        // Each cube gets a material of its own, or they would all take the last colour.
        const auto addCube = [&](const ColorRGBAf& color, const Vector3f& position, const Vector3f& size) -> GameObject&
        {
            Material& material = *Material::CreateMaterial(plain, 0);
            material.SetColor(FastPropertyName("_Color"), color);
            return AddMeshObject(cube, material, position, size).GetGameObject();
        };
        addCube({0.3F, 0.3F, 0.3F, 1}, {0, -1, 0}, {6, 1, 6});
        // This layer gives the "layers" values something to tell apart: the mask ~1 leaves out
        // layer 0 and keeps this cube, while ~2 leaves out layer 1 and with it the cube.
        addCube({1, 0, 0, 1}, {-1, 0, 1}, {1, 1, 1}).SetLayer(1);
        addCube({0, 1, 0, 1}, {1, 0.5F, -1}, {1, 1, 1});
        GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
        GetGraphicsSettings().m_ScreenSpaceShadows.m_Shader = &AddEngineShader("ScreenSpaceShadows");
        GetRenderSettings().ApplyRenderSettings();
        const Material& stone = *Material::CreateMaterial(AddShaderFile("Samples/Shaders/Lit.shader"), 0);
        litThings = {&AddMeshObject(cube, stone, {0.1F, 0, 1.3F}, {2.3F, 0.9F, 0.6F}),
                     &AddMeshObject(cube, stone, {0, -0.5F, 0}, {5, 0.1F, 5})};
        Material& paint = *Material::CreateMaterial(plain, 0);
        paint.SetColor(FastPropertyName("_Color"), {0, 0, 1, 1});
        Matrix4x4f place;
        place.SetTRS({0, 1.2F, 0}, Quaternionf::kIdentity, {0.5F, 0.5F, 0.5F});
        s_Buffer = buffer.Get();
        // The buffer is recorded once, with a mesh and a procedural triangle at the same place.
        // The "command buffer" property only chooses where a camera plays it.
        buffer->AddDrawMesh(place, &cube, &paint, 0, 0, nullptr);
        const Material& magenta = *Material::CreateMaterial(AddShaderFile("Modules/VR/Tests/Triangle.shader"), 0);
        buffer->AddDrawProcedural(place, &magenta, 0, kPrimitiveTriangles, 3, 1, nullptr);

        const Material& chalk = *Material::CreateMaterial(AddEngineShader("SpritesDefault"), 0);
        LineRenderer& line = Add<LineRenderer>(MakeGameObject("Line", {0, 0, 0}));
        TrailRenderer& trail = Add<TrailRenderer>(MakeGameObject("Trail", {0, 0, 0}));
        for (Renderer* const strip : {static_cast<Renderer*>(&line), static_cast<Renderer*>(&trail)})
        {
            strip->SetMaterialCount(1);
            strip->SetMaterial(chalk.GetInstanceID(), 0);
        }
        // Each frame lasts a second, so with a short time the points would vanish between two
        // pictures that should be equal.
        trail.SetTime(1e6F);
        // Casts of one member get their owner here and keep it through all stories. Only cameras
        // are made anew, by MakeAll.
        lines.members[0].owner = &line;
        trails.members[0].owner = &trail;
        flares.members[0].owner = &MakeFlare();
        lamps.members[0].owner = &Add<Light>(MakeGameObject("Lamp", {0, 0, 0}));
        lamps.members[0].owner->SetRange(3);
        Light& sun = Add<Light>(MakeGameObject("Sun", {0, 0, 0}));
        sun.SetType(kLightDirectional);
        // Else it follows the target's size, which is another where it holds both eyes.
        sun.Modify(Light::kNotify, [](SharedLightData& data) { data.m_Shadows.m_CustomResolution = 512; });
        suns.members[0].owner = &sun;

        GameObject& tree = MakeGameObject("Tree", {0, 0, 0});
        GameObject& leaves = addCube({1, 1, 0, 1}, {0, 0, 0}, {0.8F, 1.5F, 0.8F});
        auto& picture = Add<BillboardRenderer>(MakeGameObject("Picture", {0, 0, 0}));
        picture.SetBillboard(&MakeBillboard());
        LODGroup& levels = Add<LODGroup>(tree);
        dynamic_array<LOD> lods;
        for (Renderer* const part : {leaves.GetComponent<Renderer>(), static_cast<Renderer*>(&picture)})
        {
            // Both parts were made at the origin. Keeping the local pose puts them right at the
            // tree, with which they then move.
            part->GetTransform().SetParent(tree.GetTransform(), Transform::kKeepLocalPose);
            LOD& level = lods.emplace_back();
            // The size is 1 just after the first level was added. So the cube is shown down to a
            // fifth of the picture's height, the billboard from there to a hundredth, and nothing
            // below that.
            level.screenRelativeHeight = lods.size() == 1 ? 0.2F : 0.01F;
            level.renderers.push_back(part);
        }
        levels.SetLODs(std::move(lods));
        trees.members[0].owner = &levels;
        // The backdrop sees no layer, so all it adds to a picture is its clear colour.
        backdrop.SetClearFlags(kCameraClearSolidColor);
        backdrop.SetCullingMask(0);
        // Halves the green, so that a missing or doubled effect shows in the picture.
        s_Tint = Material::CreateMaterial(AddEngineShader("BlitCopy"), 0);
        s_Tint->SetColor(FastPropertyName("_Color"), {1, 0.5F, 1, 1});
        s_Haze = Material::CreateMaterial(AddShaderFile("Modules/VR/Tests/Haze.shader"), 0);
    }

    // Makes a single triangle in a billboard 1 wide and 2 high. Its two images have the same
    // coordinates, so it looks alike whichever of them is chosen for a direction.
    static BillboardAsset& MakeBillboard()
    {
        BillboardAsset& asset = *MakeObject<BillboardAsset>();
        asset.Reset();
        asset.SetMaterial(Material::CreateMaterial(AddShaderFile("Runtime/Graphics/LOD/Tests/Billboard.shader"), 0));
        constexpr Vector2f kCorners[] = {{0, 0}, {0.5F, 1}, {1, 0}};
        constexpr uint16_t kTriangles[] = {0, 1, 2};
        constexpr Vector4f kImages[] = {{0, 0, 1, 1}, {0, 0, 1, 1}};
        asset.SetVertices(kCorners);
        asset.SetIndices(kTriangles);
        asset.SetImageTexCoords(kImages);
        asset.SetWidth(1);
        asset.SetHeight(2);
        return asset;
    }

    // Takes a stored flare with two elements, changes its values by name and reads them into a new
    // object. The second element gets another position, which parts the two on the screen.
    static LensFlare& MakeFlare()
    {
        GameData::StoredObject stored = GameData::Flare(2);
        stored["m_Elements"][1]["m_Position"] = 0.5F;
        for (int i = 0; i < 2; ++i)
            stored["m_Elements"][size_t(i)]["m_Size"] = 8.0F;
        stored["m_FlareTexture"]["m_FileID"] =
            MakeTexture({.name = "Light", .width = 1, .height = 1, .pixels = "\x80\x40\x80\xFF"}).GetInstanceID();
        Flare& images = *MakeObject<Flare>();
        ReadStored(images, stored);
        auto& flare = Add<LensFlare>(MakeGameObject("Flare", {0, 0, 0}));
        flare.SetFlare(&images);
        flare.SetColor({1, 1, 1, 1});
        // At a second for each frame, the flare has faded in fully after one, and later pictures
        // don't differ by its strength.
        flare.SetFadeSpeed(100);
        return flare;
    }

    // Replaces the cameras, while the cast keeps the values for them. Before the first call there
    // are no owners, and the loop skips them. Destroying a rig takes the camera beneath it along.
    void MakeAll()
    {
        for (const auto& member : cameras.members)
            if (Camera* const camera = member.owner)
                DestroyObjectHighLevel(&GetRig(*camera).GetGameObject());
        // Counting starts anew with each call, so new cameras get the depths 1 and 2 again.
        // Drawing order and the "place" property depend on them.
        float depth = 0;
        cameras.MakeAll(
            [&]() -> Camera&
            {
                GameObject& rig = *CreateActiveGameObjectWithComponents("Rig", {"Transform"});
                // The flare layer is needed even when flares are off, since the "flares" property
                // uses the component without a check.
                Camera& camera = *CreateActiveGameObjectWithComponents("Eyes", {"Transform", "Camera", "FlareLayer"})
                                      ->GetComponent<Camera>();
                // The parent is set before the cast gets the camera, because "place" and "angle"
                // move the rig.
                camera.GetTransform().SetParent(rig.GetTransform());
                camera.SetDepth(++depth);
                return camera;
            });
    }

    // Gives the device the remembered values again. This is needed after a restart and wherever
    // the device may have refused or dropped one.
    void SetUpHeadset()
    {
        for (size_t i = 0; i < kHeadsetPropertyCount; ++i)
            kHeadsetProperties[i].set(GetDevice(), headset[i]);
    }
    // Hides the function of the base, so that a restart within this fixture can't lose the
    // headset's values.
    void Restart(StereoRenderingPath path)
    {
        VRSystem::Restart(path);
        SetUpHeadset();
    }

    /// Whether the whole picture is cleared. Parts that nobody clears show what was there before, which depends on the
    /// textures that the display had.
    bool IsWholePictureCleared() const
    {
        // The first enabled camera in the cast is the first to draw, as depths rise along it. It
        // has to have a solid colour and the whole rectangle, both value 0. When all are disabled,
        // nothing clears and the answer is false.
        const auto first =
            std::ranges::find_if(cameras.members, [](const auto& member) { return member.owner->GetEnabled(); });
        return first != cameras.members.end() && first->values[kClearing] == 0 && first->values[kRectangle] == 0;
    }

    /// A second passes.
    static void PlayNextFrame()
    {
        // A fixed step keeps fading and trails independent of how long the test really takes.
        GetTimeManager().SetCaptureDeltaTime(1);
        GetTimeManager().Update(0);
        PlayFrame();
    }
    /// What the window shows of them, without the borders in the middle and at the right: there, the mirror mixes an
    /// eye with what lies beside it in the texture.
    Picture GetEyes()
    {
        Picture eyes = window.GetPicture();
        for (size_t row = 0; row < eyes.height; ++row)
        {
            // Blackens four columns around the middle and the last one in each row, four bytes for
            // a pixel. In a picture 128 wide these are columns 62 to 65 and column 127.
            std::fill_n(&eyes.rows[(row * eyes.width + eyes.width / 2 - 2) * 4], 4 * 4, uint8_t(0));
            std::fill_n(&eyes.rows[(row * eyes.width + eyes.width - 1) * 4], 4, uint8_t(0));
        }
        return eyes;
    }
    // Draws the present state twice and returns the second picture. Comparisons go through here,
    // so that each state has had the same time to settle.
    Picture Look()
    {
        // Where no camera clears the whole picture, the backdrop does, and the parts outside the
        // others' rectangles become the same each time.
        backdrop.SetEnabled(!IsWholePictureCleared());
        PlayNextFrame(); // a changed headset makes its textures anew
        SetUpHeadset();  // it refuses a smaller part as long as a deferred camera was in the last picture
        PlayNextFrame();
        return GetEyes();
    }

    /// Renders with a render pipeline of the game's own, which knows neither effects nor halos nor flares.
    void RenderAsAPipeline()
    {
        // The backdrop is among these cameras when it is enabled, so the pipeline clears the same
        // parts as the engine did.
        dynamic_array<Camera*> seen;
        for (const int32_t id : GetRenderManager().GetOnscreenCameras())
            seen.push_back(PPtr<Camera>(id));
        ScriptableRenderContext context(seen);
        for (Camera* const camera : seen)
        {
            ScriptableCullingParameters parameters;
            if (!GetScriptableCullingParameters(*camera, parameters, true))
                continue;
            RendererDrawingSettings drawing = {};
            // Only this pass is drawn. Things with lit shaders would be missing, which is why
            // ComparePipelines hides them beforehand.
            drawing.passNames[0] = kShaderTagSRPDefaultUnlit;
            drawing.sorting.worldToCamera = camera->GetWorldToCameraMatrix();
            drawing.sorting.cameraPosition = camera->GetPosition();
            // One list holds everything, so it goes from back to front within a queue: blended
            // things such as the line and the trail need what is behind them first.
            drawing.sorting.criteria = kSortByRenderQueue | kSortBackToFront;
            const RendererListDescription list = {context.Cull(parameters), drawing, {}};
            // Recorded once for a camera and played for each eye that is drawn: first the clear,
            // then the mesh over the parts of the picture that the lenses hide.
            const auto clear = MakeBuffer();
            clear->AddClearRenderTarget(camera->GetGfxClearFlags(false), camera->GetClearColor(), 1, 0);
            const Rectf pixels = camera->GetPixelRect();
            clear->AddDrawOcclusionMesh({0, 0, int(pixels.width), int(pixels.height)});
            const bool isOnePass = GetDevice().GetStereoRenderingPath() != kStereoMultiPass;
            for (const StereoEye eye : {kStereoEyeLeft, kStereoEyeRight})
            {
                // In a single pass, the round for the left eye has already drawn both.
                if (isOnePass && eye == kStereoEyeRight)
                    break;
                context.SetupStereoCameraProperties(*camera, eye);
                context.StartMultiEye(*camera, eye);
                context.ExecuteCommandBuffer(*clear, kGraphicsQueue);
                context.DrawRenderers(list);
                context.StopMultiEye(*camera);
                // The last argument is true in a camera's final round: the only one in a single
                // pass, the right eye's with multi-pass.
                context.EndStereoRender(*camera, eye, isOnePass || eye == kStereoEyeRight);
            }
        }
        // Until here, the context has only recorded the work of all the cameras.
        context.Submit();
    }
    // Compares the engine's own rendering with RenderAsAPipeline under each path, after switching
    // off what the latter can't draw. Returns an empty string when they agree. The cast's values
    // are changed for good, so nothing of the story can be compared afterwards.
    std::string ComparePipelines()
    {
        const auto switchOff = [](auto& cast, size_t property, int value)
        {
            // The value is also stored, since Look asks the members whether the picture is cleared
            // and isPart reads their rectangles.
            for (auto& member : cast.members)
                cast.properties[property].set(*member.owner, member.values[property] = value);
        };
        ShowLitThings(false);
        switchOff(cameras, kPath, 0);
        switchOff(cameras, kEffect, 0);
        switchOff(cameras, kCommandBuffer, 0);
        switchOff(cameras, kOwnEyes, 0);
        switchOff(cameras, kFlares, 0);
        // For halos 1 means off, unlike the camera's properties above.
        switchOff(lamps, kHalo, 1);
        switchOff(cameras, kClearing, 0); // else the depth counts that others have left, on the way or in the end
        Restart(kStereoMultiPass);        // deferred cameras allow no part to be drawn into
        const Picture seen = Look();
        const auto isPart = [](const auto& member) { return member.values[kRectangle] != 0; };
        for (const auto& [path, name] : kPaths)
        {
            // Side by side, a clear in a command buffer is for the whole texture.
            if (path == kStereoSinglePass && std::ranges::any_of(cameras.members, isPart))
                continue;
            Restart(path);
            PlayFrame([this] { RenderAsAPipeline(); });
            PlayFrame([this] { RenderAsAPipeline(); });
            if (!seen.LooksLike(GetEyes()))
                return std::string("a pipeline shows something else ") + name;
        }
        return "";
    }

    // Makes one step of a story. Of 15 numbers, 0 plays a frame, 1 and 2 change the headset, 3 to
    // 8 go to one cast each, and the six from 9 on go to the cameras, which have the most
    // properties.
    void Change(ToldStory& story)
    {
        const int what = story.Pick(15);
        if (what == 0)
        {
            // The second function is this method again, so a frame can come with a change, and
            // that change can be a frame in turn.
            SeeFrame(
                story, [this] { PlayNextFrame(); }, [&] { Change(story); });
            for (auto& member : cameras.members) // while the camera is an eye, it loses what scripts say of its place
                kProperties[kRectangle].set(*member.owner, member.values[kRectangle]);
            SetUpHeadset(); // cameras that are drawn keep its part from changing
        }
        else if (what <= 2)
        {
            const size_t index = size_t(story.Pick(int(kHeadsetPropertyCount)));
            const HeadsetProperty& property = kHeadsetProperties[index];
            // Remembered before the device is told, so that SetUpHeadset can set it later even if
            // the device refuses it now.
            headset[index] = story.Pick(property.count);
            story.Tell("the headset's %s becomes %d", property.name, headset[index]);
            property.set(GetDevice(), headset[index]);
        }
        else if (what == 3)
            lines.Change(story);
        else if (what == 4)
            trees.Change(story);
        else if (what == 5)
            lamps.Change(story);
        else if (what == 6)
            trails.Change(story);
        else if (what == 7)
            flares.Change(story);
        else if (what == 8)
            suns.Change(story);
        else
            cameras.Change(story);
    }

    void ShowLitThings(bool areShown)
    {
        for (MeshRenderer* const thing : litThings)
            thing->SetForceRenderingOff(!areShown);
    }

    // Returns what differs, or an empty string. Each check starts from the state that the one
    // before has left, and only the way of drawing or the objects change, never the values. So all
    // can be held against one picture.
    std::string FindDifference()
    {
        const Picture seen = Look();
        const auto isSame = [&] { return seen.LooksLike(Look()); };
        // Comes first: a state that doesn't even hold still for a frame would make the later
        // messages misleading.
        if (!isSame())
            return "they see something else a frame later";
        for (const auto& [path, name] : kPaths)
        {
            Restart(path);
            if (!isSame())
                return std::string("they see something else ") + name;
        }
        // Back to the path of the first picture, so that a difference can only come from the new
        // cameras.
        Restart(kStereoMultiPass);
        MakeAll();
        // The pipelines come last because their comparison alters the cast's values.
        return isSame() ? ComparePipelines() : "they see something else with new cameras";
    }

    Camera& backdrop =
        *CreateActiveGameObjectWithComponents("Backdrop", {"Transform", "Camera"})->GetComponent<Camera>();
    SharedObjectRef<RenderingCommandBuffer> buffer = MakeBuffer();
    // Two cameras, so that one can draw over, beside or after the other.
    StoryCast<Camera, std::size(kProperties)> cameras{"camera", kProperties, 2};
    StoryCast<LineRenderer, std::size(kLineProperties)> lines{"line", kLineProperties, 1};
    StoryCast<TrailRenderer, std::size(kTrailProperties)> trails{"trail", kTrailProperties, 1};
    StoryCast<LensFlare, std::size(kFlareProperties)> flares{"flare", kFlareProperties, 1};
    StoryCast<LODGroup, std::size(kTreeProperties)> trees{"tree", kTreeProperties, 1};
    StoryCast<Light, std::size(kLampProperties)> lamps{"lamp", kLampProperties, 1};
    StoryCast<Light, std::size(kSunProperties)> suns{"sun", kSunProperties, 1};
    std::array<MeshRenderer*, 2> litThings = {}; // by lamp and sun; a pipeline of the game's own leaves them out
    int headset[kHeadsetPropertyCount] = {};
};
} // namespace

TEST_F(EyeStoriesTest, BothSeeTheSameHoweverTheyAreDrawn)
{
    const auto tell = [this](ToldStory& story)
    {
        // Takes the casts one after the other, and for each forgets the values before it applies
        // the fresh ones to the owner.
        const auto beginAnew = [](auto&... casts) { ((casts.ForgetValues(), casts.SetAll()), ...); };
        beginAnew(lines, trails, flares, trees, lamps, suns);
        // Cameras only forget theirs here, as MakeAll replaces the owners anyway.
        cameras.ForgetValues();
        MakeAll();
        // The story before may have ended in ComparePipelines, which hides them.
        ShowLitThings(true);
        // Has to come before Restart, which hands these values to the device.
        std::fill(std::begin(headset), std::end(headset), 0);
        Restart(kStereoMultiPass);
        while (story.NextStep())
            Change(story);
        const std::string difference = FindDifference();
        log.TakeText();
        return difference;
    };
    TellStories({.count = 6, .length = 12}, tell);
}

// Compares the light on the stone between forward and deferred cameras while scripts give the eyes
// their own matrices and both are drawn at once. The properties are set on the cameras but not
// stored in the cast, so MakeAll must not be called after them.
TEST_F(EyeStoriesTest, DeferredCamerasWithEyesOfTheirOwnAreLitInSlices)
{
    lamps.SetAll();
    MakeAll();
    Restart(kStereoSinglePassInstanced);
    for (auto& member : cameras.members)
        kProperties[kOwnEyes].set(*member.owner, 1);
    const auto getStone = [this]
    {
        const Picture seen = Look();
        // Reads the first byte of the pixel in row 36 and column 42. In a window 128 wide this
        // lies in the left half, which shows the left eye.
        return int(seen.rows.at((36 * seen.width + 42) * 4));
    };
    // Measured before the path changes, with all else equal, so that only the way of lighting can
    // make a difference.
    const int forward = getStone();
    for (auto& member : cameras.members)
        kProperties[kPath].set(*member.owner, 1);
    EXPECT_NEAR(getStone(), forward, 10); // lamps fade a little differently
}
