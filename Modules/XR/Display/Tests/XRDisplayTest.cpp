/*
 * Draws small scenes through the two-eyed plug-in and checks what reaches the window, mostly
 * against stored pictures and for three ways to lay out the eyes' textures. The fixture installs
 * the plug-in in a temporary folder, discovers it and creates its display; a control block inside
 * the plug-in carries the tests' wishes to it and its counts back. A test makes its wishes after
 * the display is created, because creating one through the fixture resets them, and before the
 * first frame, in which the plug-in makes its textures. Then it starts the display, renders frames
 * and compares. Most tests also demand an empty log at the end.
 */
#include "GameData/Material.h"
#include "GameData/Mesh.h"
#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"
#include "GameData/Shader.h"
#include "Modules/Subsystems/SubsystemRegistry.h"
#include "Modules/Terrain/Tests/TerrainScene.h"
#include "Modules/TextRendering/Font.h"
#include "Modules/TextRendering/TextMesh.h"
#include "Modules/UI/Tests/CanvasScene.h"
#include "Modules/XR/Display/Tests/Plugins/TwoEyes.h"
#include "Modules/XR/Display/XRDisplaySubsystem.h"
#include "Modules/XR/Display/XRDisplaySubsystemDescriptor.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Modules/XRCaptureInterface.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"
#include "Runtime/Player/BuiltinResourceManager.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Sprites/Tests/SpriteScene.h"
#include "TestFolders.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ScriptingSystem.h"

#include <cmath>
#include <filesystem>
#include <gmock/gmock.h>

namespace
{
/// The window is as wide as both eyes' pictures.
struct XRDisplayTest : testing::Test, RenderingSystem, TestScripts
{
    // The order matters: modules are registered before they are initialized, the path of the
    // default resources is set before these are registered, and the manifest and the plug-in are
    // in the folder before subsystems are discovered. Only then is there a descriptor from which
    // CreateDisplay can make a display.
    XRDisplayTest() : RenderingSystem(128, 64)
    {
        for (const char* shader : {"BlitTexArraySlice", "BlitToDepth", "BlitTexArraySliceToDepth", "BlitToDepth_MSAA",
                                   "BlitTexArraySliceToDepth_MSAA"})
            AddEngineShader(shader);
        ModuleCallbacks::Get().RegisterAllModulesOnce();
        ModuleCallbacks::Get().initialize.Invoke();
        GetPersistentManager()->SetPathRemap("library/quarn default resources",
                                             TEST_BUILD_FOLDER "/Resources/quarn default resources");
        GetBuiltinResourceManager().RegisterResources();
        folder.Write("QuarnSubsystems/a/QuarnSubsystemsManifest.json",
                     R"({"name": "TwoEyes", "libraryName": "TwoEyes", "displays": [
                         {"id": "headset", "disablesLegacyVr": true,
                          "supportedMirrorBlitReservedModes": ["distort", "leftEye", "leftEye", "RightEye"],
                          "supportedMirrorBlitCustomModes": [{"blitMode": 7, "blitModeDesc": "Own"}]}]})");
        std::filesystem::create_directories(folder / "Contents/PlugIns");
        // The link carries the name that the manifest gives as libraryName.
        std::filesystem::create_symlink(HEADSET_PATH, folder / "Contents/PlugIns/TwoEyes.bundle");
        SubsystemRegistry::Get().DiscoverSubsystems();
        CreateDisplay();
    }
    ~XRDisplayTest()
    {
        // The display goes first, while the modules and the scene it works with are still there.
        // Tests that leave the display to a script set the pointer to null before they end.
        SubsystemRegistry::Get().DestroySubsystemInstance(display);
        DestroyGameObjects();
        ModuleCallbacks::Get().cleanup.Invoke();
        GetBuiltinResourceManager().DestroyLoadedResources();
    }

    // Takes the first descriptor, which is the headset of the manifest. The control block is asked
    // for after that, since the plug-in registers it when it is loaded. Assigning it whole clears
    // counts, textures and flags of earlier displays, so a new display counts its frames from 1.
    void CreateDisplay()
    {
        SubsystemRegistry& registry = SubsystemRegistry::Get();
        display =
            static_cast<XRDisplaySubsystem*>(registry.CreateSubsystemInstance(*registry.GetNativeDescriptors()[0]));
        headset = static_cast<TwoEyesControl*>(GetPluginInterfaceTable().getInterfaceByHalves(0x2EE5, 1));
        *headset = {.supportedLayouts = kXRTexturesSeparate};
    }

    /// A new one, whose eyes are drawn into textures of that layout.
    void StartDisplay(uint32_t layout)
    {
        // The plug-in makes its textures once for each display, so another layout needs another
        // display.
        SubsystemRegistry::Get().DestroySubsystemInstance(display);
        CreateDisplay();
        // Separate textures are always offered too: for an array this gives 1 | 4 = 5. The wide
        // layout does not depend on what the engine picks, because the plug-in follows
        // sharesTexture before it looks at the wished layout.
        headset->supportedLayouts = layout | kXRTexturesSeparate;
        headset->sharesTexture = layout == kXRTextureWide;
        display->Start();
    }

    // Does by hand what surrounds a frame in the player. The callbacks must come in this order
    // around RenderFrame; without them the display would not learn that a frame begins, is drawn
    // and is shown.
    static void RenderXRFrame()
    {
        GlobalCallbacks::Get().frameStarted.Invoke();
        RenderFrame();
        GlobalCallbacks::Get().frameRendered.Invoke();
        GlobalCallbacks::Get().framePresented.Invoke();
    }

    /// A green post stands before a wall that is red on the left and blue on the right.
    void LoadPost()
    {
        using namespace GameData;
        GameData::SerializedFile scene;
        StoredObject camera = GameData::Camera();
        camera["m_ClearFlags"] = 2;
        camera["m_BackGroundColor"] = {0.5F, 0.5F, 0.5F, 1};
        // From z = -2 the eyes look past the post at the walls behind it. The walls reach from x =
        // -6 to 0 and from 0 to 6, so they meet right behind the post, and each eye sees the post
        // shifted against that border.
        AddBehaviour(scene, AddGameObject(scene, "Camera", {.position = {0, 0, -2}, .tag = 5}), std::move(camera));
        const ObjectRef shader = scene.Add(GameData::Shader(ReadEngineShader("UnlitColor")));
        const ObjectRef mesh = scene.Add(GameData::Mesh(CubeMesh()));
        const auto addBox = [&](std::array<float, 4> color, std::array<float, 3> position, std::array<float, 3> scale)
        {
            const ObjectRef material =
                scene.Add(GameData::Material({.name = "Plain", .shader = shader, .colors = {{"_Color", color}}}));
            const GameObjectRef box = AddGameObject(scene, "Box", {.position = position, .scale = scale});
            AddComponent(scene, box, GameData::MeshFilter(mesh));
            AddComponent(scene, box, GameData::MeshRenderer({material}));
        };
        addBox({0, 1, 0, 1}, {0, 0, 0}, {0.4F, 3, 0.4F});
        addBox({1, 0, 0, 1}, {-3, 1, 4}, {6, 4, 0.1F});
        addBox({0, 0, 1, 1}, {3, 1, 4}, {6, 4, 0.1F});
        LoadScene(scene);
    }

    // Owned by the registry. Tests replace it, and set it to null when a script has ended it.
    XRDisplaySubsystem* display = nullptr;
    // Points into the plug-in's own memory, not into the display, so it can still be used after a
    // display is destroyed.
    TwoEyesControl* headset = nullptr;
};
} // namespace

TEST_F(XRDisplayTest, EachEyeSeesTheSceneFromItsPlace)
{
    LoadPost();
    // The headset's id is already the device name before the display starts.
    EXPECT_EQ(GetXRSettingsInterface()->GetLoadedDeviceName(), "headset");
    ASSERT_EQ(display->Start(), 0);
    RenderXRFrame();
    EXPECT_TRUE(window.Shows("TwoEyes"));
    // Only separate textures were offered by CreateDisplay, so the engine can wish for nothing
    // else.
    EXPECT_EQ(headset->textureLayout, kXRTexturesSeparate);

    // The plug-in's first texture may be its own.
    const RenderTexture* const left =
        display->textures.GetRenderTexture(display->frameLoop.GetFrame().next.renderPasses[0].textureID);
    ASSERT_TRUE(left);
    EXPECT_EQ(left->GetDataWidth(), 64);

    constexpr int32_t kBothEyes = 3;
    // Both eyes side by side in 64 by 32 pixels leave 32 by 32 for each.
    GetXRCaptureInterface()->SetCaptureParameters(64, 32, kBothEyes);
    const std::unique_ptr<Image> capture = GetXRCaptureInterface()->Capture();
    ASSERT_TRUE(capture);
    std::string colors;
    // Three places for each eye. From x = -0.3 the post's front, 1.8 away, reaches from 0.1 / 1.8
    // = 0.06 to 0.5 / 1.8 = 0.28 right of the middle, which is about pixels 17 to 20: 10 is red,
    // 18 green and 28 blue. The right eye sees the mirror image in pixels 32 to 63, with the post
    // at about 44 to 47. Swapped eyes would miss the green.
    for (const int x : {10, 18, 28, 34, 46, 60})
    {
        const uint8_t* const pixel = capture->GetRowPtr(18) + ptrdiff_t(x) * 4;
        colors += pixel[0] > 200 ? 'r' : pixel[1] > 200 ? 'g' : pixel[2] > 200 ? 'b' : '-';
    }
    EXPECT_EQ(colors, "rgbrgb");

    Camera& camera = *PPtr<Camera>(GetRenderManager().GetOnscreenCameras().front());
    // The left eye stands at x = -0.3, so the origin, 2 away, lies 0.3 / 2 = 0.15 to the right of
    // its middle, and as far to the left for the right eye.
    EXPECT_GT(camera.WorldToScreenPoint(Vector3f::kZero, kStereoEyeLeft).x,
              camera.WorldToScreenPoint(Vector3f::kZero, kStereoEyeRight).x);
    display->Stop();
    EXPECT_FALSE(GetXRCaptureInterface()->IsActive()) << "pictures show the window again";
    // While the display runs, the eyes' own tangents are used. Afterwards the camera must have its
    // own angle again, and the aspect of the window: 128 / 64 = 2.
    EXPECT_EQ(std::pair(camera.GetEffectiveFieldOfView(), camera.m_Aspect), std::pair(60.0F, 2.0F));
    EXPECT_EQ(log.TakeText(), "");
}

/// They are still there when the display has gone.
TEST_F(XRDisplayTest, PluginsBringTheirTextures)
{
    LoadPost();
    auto& own = *CreateEngineObject<RenderTexture>();
    own.SetWidth(64);
    own.SetHeight(64);
    ASSERT_TRUE(own.Create());
    // The second round uses the same texture after the first round's display was destroyed, so it
    // fails if a display takes the plug-in's texture with it.
    for (int i = 0; i < 2; ++i)
    {
        SubsystemRegistry::Get().DestroySubsystemInstance(display);
        CreateDisplay();
        // Set between creating and starting: CreateDisplay would clear it, and the first frame
        // already reads it. The right eye still gets a texture from the engine.
        headset->nativeTexture = own.GetNativeTexturePtr();
        display->Start();
        RenderXRFrame();
        EXPECT_TRUE(window.Shows("TwoEyes"));
        const uint32_t left = display->frameLoop.GetFrame().next.renderPasses[0].textureID;
        EXPECT_EQ(display->textures.GetRenderTexture(left)->GetNativeTexturePtr(), own.GetNativeTexturePtr());
    }
    EXPECT_EQ(log.TakeText(), "");
}

/// One after the other, or both at once: into a slice each, or side by side. Arrays have one sample here.
TEST_F(XRDisplayTest, EyesLookTheSameInAllTextures)
{
    LoadPost();
    for (const bool isSmooth : {false, true})
        for (const uint32_t layout : {kXRTexturesSeparate, kXRTextureArray, kXRTextureWide})
        {
            SCOPED_TRACE(testing::Message() << isSmooth << ", " << layout);
            // This comes before the display starts, because the plug-in asks for textures with as
            // many samples as the player's other pictures have, and they are made in the first
            // frame.
            GetQualitySettings().SetAntiAliasing(isSmooth ? 4 : 0);
            StartDisplay(layout);
            RenderXRFrame();
            // Where the device has no arrays with several samples, a smooth array is expected to
            // look like the picture without smoothing.
            const bool canBeSmooth = layout != kXRTextureArray || GetGraphicsCaps().m_HasMultiSampled2DArrayTextures;
            EXPECT_TRUE(window.Shows(isSmooth && canBeSmooth ? "SmoothEyes" : "TwoEyes"));
            EXPECT_EQ(log.TakeText(), "");
        }
}

/// This also holds when the picture goes through another texture, and while only a part of the eyes' textures is drawn
/// into.
TEST_F(XRDisplayTest, PartsOfThePictureLookTheSameInAllTextures)
{
    LoadPost();
    Camera& camera = *PPtr<Camera>(GetRenderManager().GetOnscreenCameras().front());
    Camera& backdrop =
        *CreateActiveGameObjectWithComponents("Backdrop", {"Transform", "Camera"})->GetComponent<Camera>();
    backdrop.SetClearFlags(kCameraClearSolidColor);
    backdrop.SetBackgroundColor({0.5F, 0, 0.5F, 1});
    // It draws no objects, only its purple, and before the other camera because its depth is
    // lower. So what lies outside the tested part has a known color.
    backdrop.SetCullingMask(0);
    backdrop.SetDepth(-5);
    for (const float scale : {0.5F, 1.0F})
        for (const Rectf& part : {Rectf(0, 0, 1, 1), Rectf(0, 0, 0.5F, 1), Rectf(0.5F, 0.25F, 0.5F, 0.5F)})
        {
            camera.SetNormalizedViewportRect(part);
            // Kept for one scale and one part. The first of the six runs, separate textures
            // without HDR, becomes the measure for the other five.
            Picture first;
            for (const bool isHDR : {false, true})
                for (const uint32_t layout : {kXRTexturesSeparate, kXRTextureArray, kXRTextureWide})
                {
                    SCOPED_TRACE(testing::Message() << scale << ", " << part.x << ", " << isHDR << ", " << layout);
                    camera.SetHDR(isHDR);
                    StartDisplay(layout);
                    // The scale belongs to the new display, so it is set again each time, and
                    // after the start.
                    display->SetScaleOfAllViewports(scale);
                    RenderXRFrame();
                    RenderXRFrame(); // which knows the scale
                    if (first.rows.empty())
                        first = window.GetPicture();
                    EXPECT_TRUE(window.GetPicture().LooksLike(first));
                    EXPECT_EQ(log.TakeText(), "");
                }
        }
    // The comparisons above would also hold if all layouts were wrong in the same way. The window
    // still shows the last run, which is the full scale, the part at 0.5, 0.25, HDR and the wide
    // texture, and that is checked against a stored picture.
    EXPECT_TRUE(window.Shows("PartOfTwoEyes"));
}

TEST_F(XRDisplayTest, EarlierPicturesAreNotSeenAroundCameras)
{
    LoadPost();
    Camera& camera = *PPtr<Camera>(GetRenderManager().GetOnscreenCameras().front());
    for (const uint32_t layout : {kXRTexturesSeparate, kXRTextureArray, kXRTextureWide})
    {
        // The round before left the camera with a small part. The first frame must fill the whole
        // textures, or there would be no earlier picture that could show through.
        camera.SetNormalizedViewportRect({0, 0, 1, 1});
        StartDisplay(layout);
        RenderXRFrame();
        camera.SetNormalizedViewportRect({0.25F, 0.25F, 0.5F, 0.5F});
        RenderXRFrame();
        const Picture picture = window.GetPicture();
        // A new display has new textures without an earlier frame in them, so its picture with the
        // same small part shows what the other should have looked like.
        StartDisplay(layout);
        RenderXRFrame();
        EXPECT_TRUE(picture.LooksLike(window.GetPicture())) << layout;
    }
}

TEST_F(XRDisplayTest, SpritesImagesAndTextsLookTheSameInAllTextures)
{
    LoadPost();
    SetManagerPtrInContext(kTagManager, MakeObject<TagManager>());
    Shader& shader = AddEngineShader("SpritesDefault");
    AddEngineShader("UIDefault");
    Material* const together = Material::CreateMaterial(shader, 0);
    // The first two sprites share this material and may be drawn as instances; the third gets a
    // material of its own and is drawn without. Both ways have to reach the right eye.
    together->SetEnableInstancingVariants(true);
    Texture2D& texture = SpriteScene::AddTexture(2, "w  k");
    // Two pixels at 4 pixels per unit make a sprite 0.5 wide. The sprites stand 0.6 apart, so they
    // do not touch, and 0.3 apart in depth, so each is shifted differently between the eyes.
    Sprite& sprite = SpriteScene::AddSprite({.texture = &texture, .rect = Rectf(0, 0, 2, 2), .pixelsToUnits = 4});
    for (int i = 0; i < 3; ++i)
    {
        SpriteRenderer& renderer = SpriteScene::Show(sprite, {0, 0});
        renderer.GetTransform().SetPosition({float(i - 1) * 0.6F, 0.6F, float(i - 2) * 0.3F});
        renderer.SetMaterial((i < 2 ? together : Material::CreateMaterial(shader, 0))->GetInstanceID(), 0);
    }

    Canvas& canvas = CanvasScene::MakeCanvas("sign");
    canvas.GetTransform().SetPosition({0, -0.8F, -0.4F});
    CanvasScene::MakeImage(canvas, {0, 0}, {1, 0.4F}, {1, 1, 0, 1}, &texture);

    GameObject& text = MakeGameObject("text", {-0.7F, 0.2F, -0.2F});
    TextMesh& letters = Add<TextMesh>(text);
    letters.SetFont(GetBuiltinResourceManager().GetResource<Font>("LegacyRuntime.ttf"));
    letters.SetCharacterSize(0.4F);
    letters.SetText("Hi");

    for (const uint32_t layout : {kXRTexturesSeparate, kXRTextureArray, kXRTextureWide})
    {
        SCOPED_TRACE(layout);
        StartDisplay(layout);
        // RenderXRFrame does not update canvases, so their geometry is made here, anew for each
        // layout.
        GetCanvasManager()->UpdateCanvasesForRendering(false);
        GetCanvasManager()->EmitCanvasGeometry();
        RenderXRFrame();
        EXPECT_TRUE(window.Shows("Signs"));
        // What the canvas added for this frame is taken away again, or the next layout would draw
        // it a second time.
        GetRendererScene().ClearIntermediateRenderers();
        CameraDataMap::ClearAllIntermediateRenderers();
        EXPECT_EQ(log.TakeText(), "");
    }
}

/// A tree stands on the ground, and throws a shadow; others are pictures. Grass grows, and a lamp glows.
TEST_F(XRDisplayTest, LandscapesLookTheSameInAllTextures)
{
    LoadPost();
    SetManagerPtrInContext(kTagManager, MakeObject<TagManager>());
    // Set for the whole process, and set back to null at the end so that later tests do not find
    // it.
    SetTerrainModuleInterface(&TerrainManager::Get());
    GetQualitySettings().SetShadows(2);
    GetQualitySettings().SetShadowDistance(6);
    GetGraphicsSettings().m_ScreenSpaceShadows.m_Shader = &AddEngineShader("ScreenSpaceShadows");
    GetGraphicsSettings().SetCustomShader(kLightHalo, &AddEngineShader("Halo"));
    for (const char* shader :
         {"TerrainBase", "TerrainBaseGen", "TerrainNormalmap", "BillboardTree", "CameraFacingBillboardTree",
          "TreeSoftOcclusionRendertex", "TreeAlbedoRendertex", "TreeNormalRendertex"})
        AddEngineShader(shader);

    TerrainData& data = TerrainScene::MakeGround(33, {32, 1, 32}, [](float, float) { return 0; });
    const PPtr<TerrainLayer> grass = TerrainScene::MakeLayer({0.4F, 0.8F, 0.3F, 1}, 1);
    data.GetSplatDatabase().SetTerrainLayers({&grass, 1});
    GameObject& prefab = *CreateGameObjectWithComponents("tree", false, 0, {"Transform", "MeshFilter", "MeshRenderer"});
    prefab.GetComponent<MeshFilter>()->SetSharedMesh(GetBuiltinResourceManager().GetResource<Mesh>("New-Cylinder.fbx"));
    prefab.GetComponent<MeshRenderer>()->SetMaterialCount(1);
    prefab.GetComponent<MeshRenderer>()->SetMaterial(
        Material::CreateMaterial(AddEngineShader("TreeSoftOcclusion"), 0)->GetInstanceID(), 0);
    dynamic_array<TreePrototype> prototypes;
    prototypes.push_back({.prefab = &prefab});
    data.GetTreeDatabase().SetPrototypes(prototypes);
    std::vector<TreeInstance> trees;
    // Places are parts of the ground's 32 units, and the terrain begins at -16, -1, -1. The first
    // tree stands at x = 0.46 * 32 - 16 = -1.28 and z = 0.06 * 32 - 1 = 0.92, the second at x =
    // 2.56 and z = 2.84.
    for (const Vector3f place : {Vector3f(0.46F, 0, 0.06F), Vector3f(0.58F, 0, 0.12F)})
        trees.push_back({.position = place,
                         .widthScale = 1,
                         .heightScale = 1,
                         .color = {255, 200, 100, 255},
                         .lightmapColor = {255, 255, 255, 255}});
    data.GetTreeDatabase().SetTreeInstances(trees, true);
    DetailDatabase& details = data.GetDetailDatabase();
    details.m_DefaultShaders[kDetailGrassBillboard] = &AddEngineShader("TerrainGrassBillboard");
    details.m_DefaultShaders[kDetailGrass] = &AddEngineShader("TerrainGrass");
    details.SetDetailScatterMode(kDetailScatterInstanceCount);
    details.SetDetailResolution(2, 8);
    dynamic_array<DetailPrototype> tufts;
    for (const DetailRenderMode mode : {kDetailGrassBillboard, kDetailGrass})
        tufts.push_back({.prototypeTexture = static_cast<TerrainLayer&>(*grass).m_DiffuseTexture,
                         .maxWidth = 1,
                         .maxHeight = 1,
                         .renderMode = mode});
    details.SetDetailPrototypes(tufts);
    // One tuft in each of 2 by 2 cells. The first kind takes cells 6 and 7 in x and the second 9
    // and 10, so the two ways to draw grass stand side by side and both are seen.
    for (const int32_t kind : {0, 1})
        details.SetLayers({6 + 3 * kind, 1, 2, 2}, kind, std::array{1, 1, 1, 1}.data());
    auto& terrain = TerrainScene::Add<Terrain>({-16, -1, -1}, Vector3f::kZero);
    terrain.SetMaterialTemplate(Material::CreateMaterial(AddEngineShader("TerrainStandard"), 0));
    terrain.SetTerrainData(&data);
    // From the camera at z = -2 the first tree is about 3.3 away and stays a mesh; the second is
    // about 5.6 away and becomes a picture. Moving the trees, the camera or this distance can lose
    // one of the two cases.
    terrain.GetSettings().treeBillboardDistance = 4;

    auto& sun = TerrainScene::Add<Light>(Vector3f::kZero, {0.8F, 0.9F, 0});
    sun.SetType(kLightDirectional);
    sun.SetShadows(kShadowHard);
    // With a resolution of its own, the light asks for the same size of shadow map in each layout.
    sun.Modify(Light::kNotify, [](SharedLightData& data) { data.m_Shadows.m_CustomResolution = 256; });
    GameObject& lamp = *CreateActiveGameObjectWithComponents("lamp", {"Transform", "Halo"});
    GetRenderSettings().ApplyRenderSettings();
    lamp.GetComponent<Transform>()->SetPosition({-1, 5, 6});

    for (const uint32_t layout : {kXRTexturesSeparate, kXRTextureArray, kXRTextureWide})
    {
        SCOPED_TRACE(layout);
        StartDisplay(layout);
        RenderXRFrame();
        // In a wide one, other pixels of dissolving trees are left out, and shadows end a pixel earlier or later.
        EXPECT_TRUE(window.Shows(layout == kXRTextureWide ? "WideLandscape" : "Landscape"));
        EXPECT_EQ(log.TakeText(), "");
    }
    SetTerrainModuleInterface(nullptr);
}

/// A frame is drawn with what the plug-in gives for it.
TEST_F(XRDisplayTest, FramesAreDrawnAsTheyWereDescribed)
{
    LoadPost();
    // Static because the callback below captures nothing and can reach it only this way.
    static std::string s_Heights;
    GlobalCallbacks::Get().cameraWillRender.Register(
        [](Camera& camera) {
            // The matrix holds the negated height of the eye, and the plug-in raises each frame by
            // 0.001. In frame 2 it holds -0.002, which becomes "2 ".
            s_Heights +=
                std::to_string(int(std::lround(-camera.GetWorldToCameraMatrix().GetPosition().y * 1000))) + " ";
        });
    display->Start();
    for (int i = 0; i < 3; ++i)
    {
        s_Heights.clear();
        RenderXRFrame();
        const std::string frame = std::to_string(i + 1) + " ";
        // Separate textures take one pass for each eye, so the second frame gives "2 2 ". Another
        // number would mean that an eye was drawn with the description of another frame.
        EXPECT_EQ(s_Heights, frame + frame);
        EXPECT_EQ(headset->submits, i + 1);
    }
    display->frameLoop.settings.foveatedRenderingFlags = 1;
    display->SetScaleOfAllViewports(0.5F);
    RenderXRFrame();
    // Both settings were changed since the last frame, so both bits arrive together with the new
    // values. The next frame, with nothing changed, must report 0.
    EXPECT_EQ(headset->changes, XRDisplayFrameSettings::kFoveatedRenderingFlags | XRDisplayFrameSettings::kViewport);
    EXPECT_EQ(headset->viewportWidth, 0.5F);
    RenderXRFrame();
    EXPECT_EQ(headset->changes, 0U);

    testing::internal::CaptureStdout();
    // Populate returns this for the next frame. The engine then has to print the number, stop the
    // display and drop the passes, so that nothing is drawn from a description that failed. The
    // message goes to standard output, which is why that is captured first.
    headset->result = 5;
    RenderXRFrame();
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Error on graphics thread: 5\n");
    EXPECT_FALSE(display->IsRunning());
    EXPECT_EQ(headset->stops, 1);
    EXPECT_EQ(display->frameLoop.GetFrame().next.renderPassCount, 0);
    // Without this the restarted display would fail again. It is the same display, so a failure
    // must not keep it from being started later.
    headset->result = 0;
    display->Start();
    RenderXRFrame();
    EXPECT_TRUE(display->IsRunning());
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(XRDisplayTest, GoesOnAfterAPauseUnlessScriptsStoppedIt)
{
    const auto pause = [](bool isPaused) { GlobalCallbacks::Get().pauseChanged.Invoke(isPaused); };
    // A display that was never started must not be started by the end of a pause.
    pause(true);
    pause(false);
    EXPECT_FALSE(display->IsRunning());
    display->Start();
    pause(true);
    EXPECT_FALSE(display->IsRunning());
    pause(false);
    EXPECT_TRUE(display->IsRunning());
    pause(true);
    // Stopping during a pause counts as the script's wish, though the display is not running at
    // that moment, so the end of the pause must not bring it back.
    display->Stop();
    pause(false);
    EXPECT_FALSE(display->IsRunning());
}

TEST_F(XRDisplayTest, RenderPipelinesDrawForBothEyes)
{
    LoadPost();
    // The script makes a display of its own, so the fixture's has to go first.
    SubsystemRegistry::Get().DestroySubsystemInstance(display);
    RunScript("Game.XRDisplays", "UsePipeline");
    SubsystemRegistry& registry = SubsystemRegistry::Get(); // which answers the script's display
    display = static_cast<XRDisplaySubsystem*>(registry.CreateSubsystemInstance(*registry.GetNativeDescriptors()[0]));
    RenderXRFrame();
    XRMirrorBlitDesc mirror;
    // With a pipeline, the test itself asks for the mirror picture and draws it; only then can the
    // window be compared.
    ASSERT_TRUE(display->mirrorView.GetBlitDesc(nullptr, kXRMirrorSideBySide, mirror));
    display->mirrorView.DrawBlits(mirror, nullptr);
    EXPECT_TRUE(window.Shows("TwoEyesOfAPipeline"));
    EXPECT_EQ(log.TakeText(), "");
    // The pipeline is a global setting and would otherwise be used for the tests that follow.
    GetGraphicsSettings().SetDefaultRenderPipeline(nullptr);
    RunScript("Game.XRDisplays", "End");
    display = nullptr;
}

TEST_F(XRDisplayTest, ScriptsDrawForDisplays)
{
    LoadPost();
    SubsystemRegistry::Get().DestroySubsystemInstance(display);
    RunScript("Game.XRDisplays", "Begin");
    // Written without a new CreateDisplay, which would clear it. The plug-in hands it over when it
    // is polled.
    headset->isFocusLost = 1;
    // No player loop runs in this test, so its early XR step is called directly before the frame.
    g_PlayerLoopStepTable[size_t(PlayerLoopSystem::Initialization_XREarlyUpdate)]();
    RenderXRFrame();
    RunScript("Game.XRDisplays", "Draw");
    RenderXRFrame();
    RunScript("Game.XRDisplays", "End");
    display = nullptr;
    // Once the script has ended its display, no device may be left behind.
    EXPECT_EQ(GetVRDeviceInterface(), nullptr);
    EXPECT_EQ(log.TakeText(), "");
}
