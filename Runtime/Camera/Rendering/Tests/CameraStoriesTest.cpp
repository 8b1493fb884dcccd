/*
 * Tells random stories in which cameras change their properties between and during frames, then
 * checks that the picture depends only on the values they ended with. A table pairs each property
 * with a setter, and the cast of cameras remembers the value each one has. Look draws a frame and
 * returns the window and both textures as one picture. FindDifference takes such a picture once
 * and compares it with others drawn under conditions that must not matter, ending with cameras
 * built anew from the remembered values. The setters capture nothing, so the textures, the tint
 * and the hook within the effect are shared at namespace scope.
 */
#include "GameData/Mesh.h"
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Camera/Rendering/Tests/Onlooker.h"
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshIntermediateRenderers.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/Detour.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/SeenFrame.h"
#include "Tests/Support/StoryCast.h"

#include <algorithm>
#include <cmath>
#include <functional>

// Cameras change while they show the window and two textures. In the end they show what cameras show that have been
// made like that.

namespace
{
constexpr int kWidth = 64, kHeight = 48;

// Held as PPtr because a story may destroy a texture and put another in its place. Value 1 of
// "target" means the first and 2 the second, while 0 means the window.
PPtr<RenderTexture> s_Textures[2];
PPtr<Material> s_Tint;
PPtr<Shader> s_Replacement;

// Value 1 of "effect" picks the first queue and 2 the second, hence the index value - 1 in
// SetEffect.
const ImageFilter::Queue kQueues[] = {ImageFilter::kNormal, ImageFilter::kAfterOpaqueGeometry};
// Called by Tint before it copies, so that a test can act in the middle of an effect. It is shared
// by every camera that has the effect, the mirror too, and empty means that nothing happens.
std::function<void()> s_WithinEffect;
void Tint(Object&, RenderTexture* source, RenderTexture* destination)
{
    if (s_WithinEffect)
        s_WithinEffect();
    Graphics::Blit(source, destination, *s_Tint);
}
void SetEffect(Camera& camera, int value)
{
    // The earlier value isn't known here, so the filter is taken out of both queues first.
    // Otherwise going from 1 to 2 would leave two tints, and setting 1 twice would add it twice.
    for (const ImageFilter::Queue queue : kQueues)
        camera.RemoveImageFilter({&camera, &Tint, false, false, queue});
    if (value)
        camera.AddImageFilter({&camera, &Tint, false, false, kQueues[value - 1]});
}

/// A skewed one, or that of a lens and its sensor, which has the same angle of view.
void SetOwnProjection(Camera& camera, int value)
{
    // Each value starts from the camera's own projection, so nothing of an earlier one stays.
    // Value 0 is only this reset, and so are 2 to 4 while the camera is orthographic.
    camera.ResetProjectionMatrix();
    if (value == 1)
    {
        Matrix4x4f skewed;
        skewed.SetPerspective(50, 1.2F, 0.4F, 50);
        // Moves the centre of the view sideways, which makes the frustum asymmetric: code that
        // rebuilds it from the angle and the aspect alone would show something else.
        skewed.Get(0, 2) = 0.3F;
        camera.SetProjectionMatrix(skewed);
    }
    else if (value > 1 && !camera.m_Orthographic)
    {
        // The angle is read before the lens and sensor are set and given back after them, so that
        // values 2 to 4 keep what "angle of view" chose. Value 3, for example, has a sensor of 36
        // by 12, shifted by 0.2 and 0.1, while value 2 has one of 36 by 24, shifted by 0.1 upwards
        // only.
        const float angle = camera.m_FieldOfView;
        camera.SetUsePhysicalProperties(true);
        camera.SetSensorSize({36, value == 2 ? 24.0F : 12.0F});
        camera.SetLensShift({value == 3 ? 0.2F : 0, 0.1F});
        camera.SetGateFitMode(GateFitMode(value));
        camera.SetFov(angle);
    }
}

// The value of "path" is an index into this, and FindDifference looks up here whether a camera is
// deferred. CompareWithMirror goes through all of them as well.
constexpr int32_t kPaths[] = {kRenderPathForward, kRenderPathDeferred, kRenderPathVertexLit};

// Each entry has a name, the number of its values and a setter that takes 0 up to that number less
// one. A setter must give the same result whatever value was there before, as a story reaches a
// value by many ways and a new camera by one. The order counts too: FindDifference sets values on
// copies from top to bottom.
constexpr StoryProperty<Camera> kProperties[] = {
    {"target", 3,
     [](Camera& camera, int value)
     { camera.SetTargetTexture(value ? static_cast<RenderTexture*>(s_Textures[value - 1]) : nullptr); }},
    {"place", 4,
     [](Camera& camera, int value) {
         // Integer division and remainder make a grid of two by two places: value 3 gives x = 1
         // and z = -5 + 1 = -4, value 2 gives x = 0 and z = -4.
         camera.GetTransform().SetLocalPosition({float(value % 2), 1, -5 + float(value / 2)});
     }},
    {"angle", 3,
     [](Camera& camera, int value) {
         camera.GetTransform().SetLocalRotation(EulerToQuaternion({0.1F * float(value), 0, 0.2F * float(value)}));
     }},
    {"clearing", 4, [](Camera& camera, int value) { camera.SetClearFlags(uint32_t(value + 1)); }},
    {"colour", 3,
     [](Camera& camera, int value) {
         camera.SetBackgroundColor({0.2F, 0.3F * float(value), 0, 1});
     }},
    {"rectangle", 4,
     [](Camera& camera, int value)
     {
         // The last part begins left of the target. It reaches from -0.25 to 0.5, so only the left
         // half of the target can be covered by it.
         constexpr Rectf kParts[] = {{0, 0, 1, 1}, {0, 0, 0.5F, 1}, {0.5F, 0.25F, 0.5F, 0.5F}, {-0.25F, 0, 0.75F, 1}};
         camera.SetNormalizedViewportRect(kParts[value]);
     }},
    {"path", 3, [](Camera& camera, int value) { camera.SetRenderingPath(kPaths[value]); }},
    {"HDR", 2, [](Camera& camera, int value) { camera.SetHDR(value != 0); }},
    {"into a texture", 2, [](Camera& camera, int value) { camera.SetForceIntoRT(value != 0); }},
    {"angle of view", 3, [](Camera& camera, int value) { camera.SetFov(60 - 15 * float(value)); }},
    {"size", 2, [](Camera& camera, int value) { camera.SetOrthographicSize(3 - float(value)); }},
    {"near plane", 3, [](Camera& camera, int value) { camera.SetNear(0.3F + 2.3F * float(value)); }},
    {"far plane", 2, [](Camera& camera, int value) { camera.SetFar(value ? 6 : 100); }},
    {"aspect", 3,
     [](Camera& camera, int value)
     {
         // Values 1 and 2 are the ratios themselves. Value 0 has to reset, since a ratio once set
         // would otherwise stay when the target changes to one of another shape.
         if (value)
             camera.SetAspect(float(value));
         else
             camera.ResetAspect();
     }},
    {"layers", 3, [](Camera& camera, int value) { camera.SetCullingMask(~uint32_t(value)); }},
    {"depth texture", 4, [](Camera& camera, int value) { camera.SetDepthTextureMode(uint32_t(value)); }},
    {"replacement", 3,
     [](Camera& camera, int value)
     { camera.SetReplacementShader(value ? s_Replacement : nullptr, value == 2 ? "RenderType" : ""); }},
    {"sight of a layer", 2,
     [](Camera& camera, int value)
     {
         // A distance of 0 leaves a layer to the far plane, so only layer 1 is ever cut short, at
         // 3 units.
         float distances[32] = {};
         distances[1] = value ? 3 : 0;
         camera.SetLayerCullDistances(distances, std::size(distances));
     }},
    {"orthographic", 2,
     [](Camera& camera, int value)
     {
         // Sets the opposite first, so the second call is a change whatever the camera was before:
         // value 1 goes to false and then to true. The own projection thus ends each time, not
         // just when the value differs.
         camera.SetOrthographic(value == 0);
         camera.SetOrthographic(value != 0);
     },
     true}, // a change ends a projection of its own
    {"own projection", 5, &SetOwnProjection},
    {"own view", 2,
     [](Camera& camera, int value)
     {
         // View space looks along negative z while the scene looks along positive z, so z is
         // flipped after the inverse of the viewer's place is applied. Without the flip the camera
         // would look away from the scene.
         Matrix4x4f toView, fromAbove;
         toView.SetScale({1, 1, -1});
         fromAbove.SetTRInverse({0.5F, 3, -4}, EulerToQuaternion({0.6F, 0, 0}));
         if (value)
             camera.SetWorldToCameraMatrix(toView * fromAbove);
         else
             camera.ResetWorldToCameraMatrix();
     }},
    {"order of glass", 4,
     [](Camera& camera, int value)
     {
         camera.SetTransparencySortAxis({0, value == 3 ? 1.0F : 0.0F, 1}); // counts in the last mode
         camera.SetTransparencySortMode(value);
     }},
    {"own culling", 2,
     [](Camera& camera, int value)
     {
         // A box of 100 units each way around the origin. The objects stand within a few units of
         // it, so this matrix culls none of them, even those the camera's own frustum would.
         Matrix4x4f everything;
         everything.SetOrtho(-50, 50, -50, 50, -50, 50);
         if (value)
             camera.SetCullingMatrix(everything);
         else
             camera.ResetCullingMatrix();
     }},
    {"shape of its sight", 2, [](Camera& camera, int value) { camera.m_LayerCullSpherical = value != 0; }},
    {"turn", 3,
     [](Camera& camera, int value) { camera.SetDepth(std::fmod(camera.m_Depth, 10.0F) + 10 * float(value)); }},
    {"one sample", 2, [](Camera& camera, int value) { camera.SetAllowMSAA(value == 0); }},
    {"effect", 3, &SetEffect},
    {"disabled", 2, [](Camera& camera, int value) { camera.SetEnabled(value == 0); }},
};

// Indices into the values of a member, looked up by name so that entries of the table can move.
// Renaming an entry means changing it here too.
constexpr size_t kTarget = FindProperty(kProperties, "target"), kClearing = FindProperty(kProperties, "clearing"),
                 kPath = FindProperty(kProperties, "path"), kHDR = FindProperty(kProperties, "HDR"),
                 kLayers = FindProperty(kProperties, "layers"), kNearPlane = FindProperty(kProperties, "near plane"),
                 kOwnProjection = FindProperty(kProperties, "own projection"),
                 kOneSample = FindProperty(kProperties, "one sample"),
                 kDisabled = FindProperty(kProperties, "disabled");
// FindDifference sets these again on clones and copies before it compares. The names must be
// spelled as in the table: one that matches no entry is passed over silently, and the copy would
// then lack that value.
constexpr std::string_view kNotStored[] = {
    "aspect",         "effect",   "depth texture",  "replacement", "sight of a layer",
    "own projection", "own view", "order of glass", "own culling", "shape of its sight"}; ///< scripts set them again

// The constructor builds the scene, the textures and the command buffers but no cameras: a test
// calls MakeAll before it looks. The scene stays as it is from then on, so pictures differ only
// through the cameras, the settings and what a check adds for a while.
struct CameraStoriesTest : testing::Test, RenderingSystem
{
    CameraStoriesTest() : RenderingSystem(kWidth, kHeight)
    {
        AddEngineShader("Clear"); // with which Metal clears a part
        GetGraphicsSettings().m_ScreenSpaceShadows.m_Shader = &AddEngineShader("ScreenSpaceShadows");
        GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
        GetRenderSettings().ApplyRenderSettings();
        GetRenderSettings().SetAmbientSkyColor({0.4F, 0.4F, 0.5F, 1});
        Mesh& cube = MakeMesh(GameData::CubeMesh());
        // The same mesh serves as the sign that CompareWithPhotos draws for each camera.
        sign = &cube;
        const Material& solid = *Material::CreateMaterial(AddShaderFile("Samples/Shaders/Lit.shader"), 0);
        Material& glass = *Material::CreateMaterial(AddEngineShader("SpritesDefault"), 0);
        glass.SetColor(FastPropertyName("_Color"), {1, 0.5F, 0, 0.5F});
        AddMeshObject(cube, solid, {0, -1, 0}, {6, 1, 6});
        // Alone on layer 1. "layers" hides it with value 2, whose mask is ~2, while value 1 has
        // the mask ~1 and hides everything on layer 0, the crate included. "sight of a layer"
        // shortens the view of this cube only.
        AddMeshObject(cube, solid, {-1, 0, 1}, {1, 1, 1}).GetGameObject().SetLayer(1);
        AddMeshObject(cube, glass, {1, 0.5F, -1}, {1, 1, 1});
        AddDetour(detour, cube, solid);
        const Material& plain = *Material::CreateMaterial(AddEngineShader("UnlitColor"), 0);
        crate = &AddMeshObject(cube, plain, {0.4F, 0, 0}, {0.7F, 1.2F, 0.7F});
        // The matrix is recorded now, so the crate must not move later. The buffer has to draw it
        // exactly where its renderer does, or the comparison in FindDifference loses its meaning.
        crateBuffer.AddDrawMesh(crate->GetLocalToWorldMatrix(), &cube, &plain, 0, 0, nullptr);
        Light& sun = *CreateActiveGameObjectWithComponents("Sun", {"Transform", "Light"})->GetComponent<Light>();
        sun.SetType(kLightDirectional);
        sun.SetIntensity(0.5F);
        sun.GetTransform().SetLocalRotation(EulerToQuaternion({0.9F, 0.5F, 0}));

        s_Replacement = &AddEngineShader("UnlitColor");
        GetGraphicsSettings().m_DepthNormals.m_Shader = s_Replacement;
        s_Tint = Material::CreateMaterial(AddEngineShader("BlitCopy"), 0);
        s_Tint->SetColor(FastPropertyName("_Color"), {1, 0.5F, 1, 1});
        for (size_t i = 0; i < std::size(s_Textures); ++i)
            s_Textures[i] = &MakeTexture(i);
    }

    ~CameraStoriesTest() override
    {
        // Both buffers are made by the member initializers and belong to the fixture.
        // FindDifference takes them off the cameras after each use.
        detour.Release();
        crateBuffer.Release();
    }

    // Both are as high as the window, but one is narrower and one wider: 32 and 80 pixels against
    // 64. A camera that keeps the aspect of its former target therefore shows a different picture.
    static RenderTexture& MakeTexture(size_t index)
    {
        RenderTexture& made = *MakeObject<RenderTexture>();
        made.Reset();
        made.AwakeFromLoad(kAwakeInstantiated);
        made.SetWidth(index == 0 ? 32 : 80);
        made.SetHeight(48);
        made.SetDepthStencilFormat(kFormatD24_UNorm_S8_UInt);
        made.Create();
        return made;
    }
    /// As mirrors do once they want another size, also while a camera draws into it.
    void ReplaceTexture(ToldStory& story)
    {
        const auto index = size_t(story.Pick(2));
        story.Tell("texture %zu is destroyed, and another takes its place", index + 1);
        DestroyObjectHighLevel(s_Textures[index]);
        s_Textures[index] = &MakeTexture(index);
        // The story's values stay as they are: target 1 still means the first texture. Cameras
        // with that value have to be given the new one, or they would go on referring to the
        // destroyed one and differ from cameras made anew.
        for (const auto& member : cameras.members)
            if (member.values[kTarget] == int(index) + 1)
                member.owner->SetTargetTexture(s_Textures[index]);
    }

    // Each camera gets an Onlooker, through which the checks run code before culling and before
    // and after rendering. Destroy the game object, not just the camera, to be rid of all three
    // components.
    static Camera& MakeCamera()
    {
        return *CreateActiveGameObjectWithComponents("Eye", {"Transform", "Camera", "Onlooker"})
                    ->GetComponent<Camera>();
    }
    void MakeAll()
    {
        // On the first call the members have no cameras yet, hence the test for null. Later calls
        // replace the old cameras, and with them go the callbacks set on their Onlookers.
        for (const auto& member : cameras.members)
            if (Camera* const camera = member.owner)
                DestroyObjectHighLevel(&camera->GetGameObject());
        // Counting up keeps the turns distinct. "turn" only adds tens and drops earlier ones by
        // the remainder: the second camera goes from 2 to 12 with value 1, and from there to 22
        // with value 2. This holds for fewer than ten cameras.
        float depth = 0; // of two that are alike, the one that was switched on last comes first
        cameras.MakeAll(
            [&]() -> Camera&
            {
                Camera& camera = MakeCamera();
                camera.SetDepth(++depth);
                return camera;
            });
    }

    /// The window, and the textures below it.
    Picture Look(const std::function<void()>& render = &RenderFrame)
    {
        // Everything starts from the same colour and depth, because cameras that don't clear, or
        // that fill only a part, let through what was there. Without it a picture would depend on
        // the frame before.
        constexpr ColorRGBAf kGround(0, 0, 1, 1);
        for (RenderTexture* const texture : s_Textures)
        {
            RenderTexture::SetActive(texture);
            GetGfxDevice()->Clear(kGfxClearAll, kGround, 1, 0);
        }
        // Activated after the textures, so that rendering begins with the window as the target.
        window.Activate();
        GetGfxDevice()->Clear(kGfxClearAll, kGround, 1, 0);
        render();
        // Has to be read before the textures are shown, since they are copied over the window.
        Picture all = window.GetPicture();
        for (RenderTexture* const texture : s_Textures)
        {
            // Each texture is stretched over the window and read from there, so its rows are as
            // long as the window's whatever its own width. Three pictures of 48 rows make one of
            // 144.
            window.Activate();
            Graphics::BlitCopy(texture, nullptr);
            const Picture picture = window.GetPicture();
            all.rows.insert(all.rows.end(), picture.rows.begin(), picture.rows.end());
            all.height += picture.height;
        }
        return all;
    }
    /// Scripts have another camera draw into a texture in the middle of the picture.
    std::string CompareWithMirror(const std::function<bool()>& isSame);
    /// Scripts have the cameras themselves take photos before their turn. Each sees a sign that is drawn for it alone.
    std::string CompareWithPhotos();
    std::string FindDifference();

    StoryCast<Camera, std::size(kProperties)> cameras{"camera", kProperties, 3};
    RenderingCommandBuffer& detour = *NewWithLabel<RenderingCommandBuffer>(kMemRenderer, kMemRenderer);
    MeshRenderer* crate = nullptr;
    Mesh* sign = nullptr;
    /// Draws the crate, too.
    RenderingCommandBuffer& crateBuffer = *NewWithLabel<RenderingCommandBuffer>(kMemRenderer, kMemRenderer);
};

std::string CameraStoriesTest::CompareWithMirror(const std::function<bool()>& isSame)
{
    // A texture of its own keeps the mirror's drawing out of the picture. Whatever differs then
    // comes from state that the nested rendering has left behind.
    RenderTexture& texture = *CloneObject(*s_Textures[0]);
    Camera& mirror = MakeCamera();
    // Switched off, it has no turn in a frame and draws only when asked to below.
    mirror.SetEnabled(false);
    mirror.SetTargetTexture(&texture);
    mirror.GetTransform().SetLocalPosition({0, 3, 4});
    mirror.GetTransform().SetLocalRotation(EulerToQuaternion({0.6F, 3, 0}));
    SetEffect(mirror, 1);
    const auto render = [&]
    {
        // Tint would call the hook again for the mirror's own effect, and the mirror would render
        // itself without end. Called from an Onlooker the hook is empty already and stays so.
        const auto effect = std::exchange(s_WithinEffect, nullptr); // its own has no mirror
        mirror.StandaloneRender(kRenderFlagSetRenderTarget, nullptr, "");
        s_WithinEffect = effect;
    };
    std::string difference;
    for (const int32_t path : kPaths)
    {
        mirror.SetRenderingPath(path);
        for (const auto& [moment, name] : {std::pair(&Onlooker::beforeCull, "before culling"),
                                           std::pair(&Onlooker::beforeRender, "before rendering"),
                                           std::pair(&Onlooker::afterRender, "after rendering")})
        {
            // Only the cast gets the callback. The mirror has an Onlooker as well, but it must
            // stay empty, or its rendering would start itself again.
            const auto interfere = [&](const std::function<void()>& what)
            {
                for (const auto& member : cameras.members)
                    member.owner->GetGameObject().GetComponent<Onlooker>()->*moment = what;
            };
            interfere(render);
            if (!isSame())
                difference = std::string("it looks different when another camera renders ") + name;
            interfere(nullptr);
        }
        // Reaches only cameras whose "effect" isn't 0, as the others never call Tint.
        s_WithinEffect = render;
        if (!isSame())
            difference = "it looks different when another camera renders in the middle of an effect";
        s_WithinEffect = nullptr;
    }
    DestroyObjectHighLevel(&mirror.GetGameObject());
    DestroyObjectHighLevel(&texture);
    return difference;
}

std::string CameraStoriesTest::CompareWithPhotos()
{
    RenderTexture& photo = *CloneObject(*s_Textures[0]);
    const auto lookWith = [&](const std::function<void()>& before)
    {
        // Without it the second look would count as the same frame, in which the cameras have had
        // their turns.
        GetTimeManager().Update(0); // the cameras' turns come once a frame
        return Look(
            [&]
            {
                // The signs are added before the photos are taken. A photo must not use up the
                // sign of its camera, which needs it again in its proper turn.
                for (const auto& member : cameras.members)
                    AddIntermediateRenderer(new MeshIntermediateRenderer({.material = crate->GetMaterial(0)}, *sign, 0,
                                                                         Matrix4x4f::identity),
                                            member.owner.GetInstanceID());
                before();
                RenderFrame();
            });
    };
    const auto takePhotos = [&](size_t first)
    {
        for (size_t i = first; i < cameras.members.size(); ++i)
        {
            Camera& camera = *cameras.members[i].owner;
            // The target is put back right after the photo, so that the frame itself goes where
            // the story wants it.
            const PPtr<RenderTexture> target = camera.GetTargetTexture();
            camera.SetTargetTexture(&photo);
            camera.StandaloneRender(kRenderFlagSetRenderTarget, nullptr, "");
            camera.SetTargetTexture(target);
        }
    };
    // The picture taken by FindDifference has no signs, so this check needs one of its own to
    // compare with.
    const Picture seen = lookWith([] {});
    std::string difference;
    if (!seen.LooksLike(lookWith([&] { takePhotos(0); })))
        difference = "it looks different when the cameras have taken photos before";
    std::function<void()>& beforeCull = cameras.members[0].owner->GetGameObject().GetComponent<Onlooker>()->beforeCull;
    // Begins with the second camera, since the first is the one that is about to cull and would
    // otherwise render within itself.
    beforeCull = [&] { takePhotos(1); };
    if (difference.empty() && !seen.LooksLike(lookWith([] {})))
        difference = "it looks different when other cameras take photos while one begins";
    // The callback refers to local variables of this method and must not outlive it.
    beforeCull = nullptr;
    DestroyObjectHighLevel(&photo);
    return difference;
}

// Returns what differs first, or an empty string. All checks compare with the one picture taken at
// the start, so each has to leave cameras, crate and buffers as it found them. The one that makes
// the cameras anew comes last because it replaces them.
std::string CameraStoriesTest::FindDifference()
{
    const Picture seen = Look();
    const auto isSame = [&] { return seen.LooksLike(Look()); };
    if (!isSame())
        return "it looks different a frame later";
    for (const auto& member : cameras.members)
    {
        GameObject& object = member.owner->GetGameObject();
        object.SetActive(false);
        object.SetActive(true);
    }
    if (!isSame())
        return "it looks different after it was off and on";

    // The detour is hung on every event there is, so a camera has to restore its target and state
    // after each of them.
    for (const auto& member : cameras.members)
        for (int32_t event = 0; event < kCameraEventCount; ++event)
            member.owner->GetRenderEvents().AddCommandBuffer(event, detour);
    // Kept in a variable so that the buffers are removed before the method can return.
    const bool isSameWithDetours = isSame();
    for (const auto& member : cameras.members)
        member.owner->GetRenderEvents().RemoveAllCommandBuffers();
    if (!isSameWithDetours)
        return "it looks different when command buffers draw elsewhere meanwhile";

    // What stands before the camera's near plane is culled, though a projection of its own would show it.
    const bool isCrateCulled =
        std::ranges::any_of(cameras.members, [](const auto& member)
                            { return member.values[kOwnProjection] != 0 && member.values[kNearPlane] == 2; });
    // The renderer is off while the buffer draws the crate, so it still appears once. It is unlit,
    // so it looks the same at whichever of these moments it is drawn.
    crate->SetForceRenderingOff(true);
    bool isSameByBuffer = true;
    for (const CameraEvent event : {kBeforeForwardOpaque, kAfterForwardOpaque, kBeforeImageEffectsOpaque})
    {
        for (const auto& member : cameras.members)
        {
            // A deferred camera without objects that need forward rendering has no such pass.
            const bool isDeferred = kPaths[member.values[kPath]] == kRenderPathDeferred;
            if (member.values[kLayers] != 1) // else it doesn't see the crate
                member.owner->GetRenderEvents().AddCommandBuffer(isDeferred ? kBeforeImageEffectsOpaque : event,
                                                                 crateBuffer);
        }
        // After a first difference no more frames are drawn, but the buffers are still removed in
        // each round.
        isSameByBuffer = isSameByBuffer && isSame();
        for (const auto& member : cameras.members)
            member.owner->GetRenderEvents().RemoveAllCommandBuffers();
    }
    crate->SetForceRenderingOff(false);
    // Near plane 2 lies 0.3 + 2 * 2.3 = 4.9 units away. An unturned camera at z = -4 then begins
    // at 0.9, beyond the crate's centre at 0, while the skewed projection begins 0.4 units from
    // the camera. The renderer is culled there but the buffer draws, so a difference is allowed.
    if (!isSameByBuffer && !isCrateCulled)
        return "it looks different when a command buffer draws one of the things";

    // One by one, as scripts ask for it: first those for textures. Only cameras of one stack see what is below them.
    const bool isAnyLayered =
        std::ranges::any_of(cameras.members, [](const auto& member) { return member.values[kClearing] >= 2; });
    std::vector<const decltype(cameras)::Member*> inTurn;
    for (const auto& member : cameras.members)
    {
        // All are switched off, so that nothing draws but the explicit calls below. Those the
        // story has disabled are left out there by their value.
        member.owner->SetEnabled(false);
        inTurn.push_back(&member);
    }
    // Repeats the order of a normal frame. The depths are distinct, so no two cameras can trade
    // places.
    std::ranges::sort(inTurn, {}, [](const auto* member) { return member->owner->m_Depth; });
    const bool isSameAlone = seen.LooksLike(Look(
        [&]
        {
            for (const bool isForWindow : {false, true})
                for (const auto* const member : inTurn)
                    if (member->values[kDisabled] == 0 && (member->values[kTarget] == 0) == isForWindow)
                        member->owner->StandaloneRender(kRenderFlagSetRenderTarget, nullptr, "");
        }));
    for (const auto& member : cameras.members)
        member.owner->SetEnabled(member.values[kDisabled] == 0);
    // A deferred camera has no more than one sample, and so have those that draw into the same picture. Into a texture,
    // only HDR cameras have several, and those that draw with them.
    const bool isAnyRough = GetQualitySettings().GetCurrent().antiAliasing > 1 &&
                            std::ranges::any_of(cameras.members,
                                                [](const auto& member)
                                                {
                                                    return member.values[kOneSample] ||
                                                           kPaths[member.values[kPath]] == kRenderPathDeferred ||
                                                           (member.values[kHDR] && member.values[kTarget]);
                                                });
    // A difference counts only if neither layers nor samples can explain it.
    if (!isSameAlone && !isAnyLayered && !isAnyRough)
        return "it looks different when the cameras render one by one";

    if (const std::string difference = CompareWithMirror(isSame); !difference.empty())
        return difference;
    if (const std::string difference = CompareWithPhotos(); !difference.empty())
        return difference;

    // Two ways to get an equal camera: cloning the whole game object, and copying into a fresh
    // camera. Both must show the same once the values that aren't stored are set again.
    for (const bool isCloned : {true, false})
    {
        std::vector<GameObject*> others;
        for (const auto& member : cameras.members)
        {
            Camera& original = *member.owner;
            others.push_back(isCloned ? CloneObject(original.GetGameObject()) : &MakeCamera().GetGameObject());
            Camera& other = *others.back()->GetComponent<Camera>();
            if (!isCloned)
            {
                other.CopyFrom(original);
                // Set separately so that a camera the story disabled has a disabled copy.
                // Otherwise the copy would draw where nothing was drawn before.
                other.SetEnabled(original.GetEnabled());
            }
            for (size_t i = 0; i < std::size(kProperties); ++i)
                if (contains(kNotStored, std::string_view(kProperties[i].name)))
                    kProperties[i].set(other, member.values[i]);
        }
        // Only the copies may draw now; with both active, a copy that shows nothing would go
        // unnoticed.
        for (const auto& member : cameras.members)
            member.owner->GetGameObject().SetActive(false);
        const bool isSameAsOther = isSame();
        for (const auto& member : cameras.members)
            member.owner->GetGameObject().SetActive(true);
        for (GameObject* const other : others)
            DestroyObjectHighLevel(other);
        if (!isSameAsOther)
            return isCloned ? "its clone shows something else" : "one that takes over from it shows something else";
    }

    MakeAll();
    return isSame() ? "" : "it looks different when made anew";
}
} // namespace

/// Some changes need another target than the one that is there by then: they begin a frame later.
TEST_F(CameraStoriesTest, AreSeenWhatScriptsChangeWhenTheyBegin)
{
    if (GetGfxDeviceRendererType() == kGfxDeviceMetal)
        GTEST_SKIP() << "a game's window has the samples itself";
    // The plus turns each lambda into a plain function pointer. Without it the two pairs would
    // have different types and couldn't stand in one list.
    for (const auto& [samples, change] : {std::pair(
                                              4, +[](Camera& camera) { camera.SetRenderingPath(kRenderPathDeferred); }),
                                          std::pair(
                                              0, +[](Camera& camera) { SetEffect(camera, 1); })})
    {
        GetQualitySettings().SetAntiAliasing(samples);
        MakeAll();
        const Picture seen = Look();
        // The change comes when the camera is about to cull, after its target for this frame is
        // chosen. The frame must still look as it did before; what the next one shows isn't looked
        // at.
        for (const auto& member : cameras.members)
            member.owner->GetGameObject().GetComponent<Onlooker>()->beforeCull = [&member, change]
            { change(*member.owner); };
        EXPECT_TRUE(seen.LooksLike(Look())) << samples;
    }
    log.TakeText();
}

TEST_F(CameraStoriesTest, ShowWhatTheyWouldIfMadeLikeThat)
{
    TellStories({.count = 40, .length = 45},
                [this](ToldStory& story)
                {
                    // Must come before MakeAll, which would otherwise give the new cameras the
                    // values of the story before. The samples are reset for the same reason.
                    cameras.ForgetValues();
                    MakeAll();
                    GetQualitySettings().SetAntiAliasing(0);
                    // Of ten kinds, 3 to 9 change a property, 2 sets the samples, 1 draws a frame
                    // during which something changes and 0 draws an undisturbed one. Within a
                    // frame, one pick in four replaces a texture and the others change a camera.
                    while (story.NextStep())
                        if (const int kind = story.Pick(10); kind > 2)
                            cameras.Change(story);
                        else if (kind == 2)
                        {
                            const int samples = story.Pick({0, 2, 4});
                            story.Tell("each pixel has %d samples", samples);
                            if (GetGfxDeviceRendererType() != kGfxDeviceMetal) // there, a game's window has them itself
                                GetQualitySettings().SetAntiAliasing(samples);
                        }
                        else if (kind == 1)
                            SeeFrame(
                                story, [this] { Look(); },
                                [&] { story.Pick(4) ? cameras.Change(story) : ReplaceTexture(story); });
                        else
                        {
                            const bool isSmall = story.Toss();
                            story.Tell("a frame is seen%s", isSmall ? " in a smaller window" : "");
                            // Half the width also halves the window's aspect, from 64:48 to 32:48.
                            // Cameras that follow the window must adapt to it and then back again.
                            if (isSmall)
                                screen.SetSize(kWidth / 2, kHeight, kWindowed);
                            Look();
                            // Full size is restored in either case, as the next steps and
                            // FindDifference count on it.
                            screen.SetSize(kWidth, kHeight, kWindowed);
                        }
                    const std::string difference = FindDifference();
                    log.TakeText(); // vertices can't be lit by this shader
                    return difference;
                });
}
