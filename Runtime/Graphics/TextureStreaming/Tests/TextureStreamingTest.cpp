/*
 * Follows streamed textures through the whole engine: the file, the uploads, the manager and the
 * pixels on the screen. A test usually puts a texture on a cube, moves the camera, lets frames run
 * and then asks the manager for the level. From the starting distance of 20 units level 2 is
 * enough, and from 1 unit level 0 is needed, so these two numbers tell whether a change was
 * noticed. Where a larger level might merely be left over, tests make the manager discard what is
 * unused. Other tests cover lost files, upload timing, requests by scripts, memory counts and
 * limits.
 */
#include "Runtime/Graphics/TextureStreaming/Tests/StreamedPicture.h"

#include "Runtime/Graphics/RenderTextures/CopyTexture.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Player/FramePacing.h"
#include "Runtime/Player/TimeManager.h"

#include <filesystem>

namespace
{
using Pixel = OffscreenDevice::Pixel;
// The colours of levels 0, 1 and of all from 2 on.
constexpr Pixel kRed = {255, 0, 0, 255}, kGreen = {0, 255, 0, 255}, kBlue = {0, 0, 255, 255};

struct TextureStreamingTest : testing::Test, StreamedPicture
{
};
} // namespace

TEST_F(TextureStreamingTest, WhatComesNearGetsItsLargeLevels)
{
    SwitchOn();
    Texture2D& texture = LoadTexture();
    Show(texture);
    RunFrames();
    EXPECT_EQ(manager.GetLoadedMipmapLevel(texture), 2) << "the settings allow no smaller one";
    // Memory with level 2 and smaller, to compare with below.
    const uint64_t far = manager.GetCurrentTextureMemory();

    eye.GetTransform()->SetPosition({0, 0, -1});
    // The camera is near already, but no frames have run to load anything, so the small level is
    // still drawn.
    EXPECT_EQ(Look(), kBlue);
    RunFrames();
    EXPECT_EQ(Look(), kRed);
    // Exactly levels 0 and 1 were added, at four bytes a pixel, which makes 20480 bytes.
    EXPECT_EQ(manager.GetCurrentTextureMemory(), far + 4 * (64 * 64 + 32 * 32));
    // Both levels came in a single upload, not one after the other.
    EXPECT_EQ(manager.GetMipmapUploadCount(), 1);
    EXPECT_EQ(manager.GetPendingLoadCount(), 0);

    eye.GetTransform()->SetPosition({0, 0, -20});
    RunFrames();
    EXPECT_EQ(manager.GetLoadedMipmapLevel(texture), 0) << "there is room for it";
    manager.SetDiscardUnusedMips(true);
    RunFrames();
    EXPECT_EQ(manager.GetCurrentTextureMemory(), far);
    eye.GetTransform()->SetPosition({0, 0, -1});
    // The large levels are really gone from the device, and not just from the count.
    EXPECT_EQ(Look(), kBlue);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(TextureStreamingTest, RenderersMayGetTheirMeshesAndTexturesLater)
{
    SwitchOn();
    eye.GetTransform()->SetPosition({0, 0, -1});
    Texture2D& texture = LoadTexture();
    Material& material = Show(texture);
    MeshFilter& filter = *FindGameObject("shape").GetComponent<MeshFilter>();
    const PPtr<Mesh> mesh = filter.GetSharedMesh();
    // Taken away before the first frame, so the manager first meets the renderer without a mesh.
    filter.SetSharedMesh({});
    RunFrames();
    // The camera is near, but a renderer that draws nothing needs no large levels.
    EXPECT_EQ(manager.GetLoadedMipmapLevel(texture), 2);
    filter.SetSharedMesh(mesh);
    RunFrames();
    EXPECT_EQ(manager.GetLoadedMipmapLevel(texture), 0);

    // Its own material, from now on
    Renderer& renderer = *FindGameObject("shape").GetComponent<Renderer>();
    // The renderer has a copy now, and changes to the shared material would no longer reach it.
    Material& own = *renderer.GetAndAssignInstantiatedMaterial(0, true);
    ASSERT_NE(&own, &material);
    Texture2D& other = LoadTexture();
    RunFrames();
    // Nothing shows this texture yet.
    EXPECT_EQ(manager.GetLoadedMipmapLevel(other), 2);
    own.SetTexture(FastPropertyName("_MainTex"), &other);
    RunFrames();
    EXPECT_EQ(manager.GetLoadedMipmapLevel(other), 0);
    own.SetTextureScale(FastPropertyName("_MainTex"), {8, 8}); // it is seen many times, but smaller
    manager.SetDiscardUnusedMips(true);
    RunFrames();
    // Eight repeats each way make the texture eight times smaller on the screen, which is three
    // levels less. Level 2 is the smallest that the settings allow.
    EXPECT_EQ(manager.GetLoadedMipmapLevel(other), 2);
}

TEST_F(TextureStreamingTest, SharedMaterialsMayGetTheirTexturesLater)
{
    SwitchOn();
    eye.GetTransform()->SetPosition({0, 0, -1});
    Material& material = Show(LoadTexture());
    // The manager has to know the material with its first texture, so that the exchange below is a
    // change and not a beginning.
    RunFrames();
    Texture2D& other = LoadTexture();
    RunFrames();
    EXPECT_EQ(manager.GetLoadedMipmapLevel(other), 2);
    // The renderer itself isn't touched; only the material it shares changes.
    material.SetTexture(FastPropertyName("_MainTex"), &other);
    RunFrames();
    EXPECT_EQ(manager.GetLoadedMipmapLevel(other), 0);
}

TEST_F(TextureStreamingTest, MaterialsMayBeLentAndCopied)
{
    SwitchOn();
    eye.GetTransform()->SetPosition({0, 0, -1});
    Material& material = Show(LoadTexture());
    // Found before the second cube is added, while there is only one object to find.
    Renderer& lender = *FindGameObject("shape").GetComponent<Renderer>();
    Material& own = *lender.GetAndAssignInstantiatedMaterial(0, true);
    AddMeshObject(MakeMesh(GameData::CubeMesh()), own, Vector3f::kZero, Vector3f::kOne);
    // From now on the copy made for one renderer is used only by another one. A change to it must
    // still be noticed, though its first owner is off.
    lender.SetEnabled(false);
    RunFrames();
    Texture2D& other = LoadTexture();
    own.SetTexture(FastPropertyName("_MainTex"), &other);
    RunFrames();
    EXPECT_EQ(manager.GetLoadedMipmapLevel(other), 0);

    Texture2D& copied = LoadTexture();
    material.SetTexture(FastPropertyName("_MainTex"), &copied);
    // The texture arrives along with the other properties, without a call to SetTexture on this
    // material.
    own.CopyPropertiesFromMaterial(material);
    RunFrames();
    EXPECT_EQ(manager.GetLoadedMipmapLevel(copied), 0);
}

TEST_F(TextureStreamingTest, TilingConcernsOneMaterial)
{
    SwitchOn();
    manager.SetDiscardUnusedMips(true);
    eye.GetTransform()->SetPosition({0, 0, -1});
    Texture2D& texture = LoadTexture();
    Show(texture);
    // A second cube with the same texture, but with a material of its own.
    Material& tiled = Show(texture);
    RunFrames();
    tiled.SetTextureScale(FastPropertyName("_MainTex"), {8, 8});
    RunFrames();
    // The untiled material still needs level 0, and the largest need among the users of a texture
    // decides. Since unused levels are discarded, this can't be a remainder from before the
    // tiling.
    EXPECT_EQ(manager.GetLoadedMipmapLevel(texture), 0);
}

TEST_F(TextureStreamingTest, MeshesMayGetTheirCoordinatesLater)
{
    SwitchOn();
    manager.SetDiscardUnusedMips(true);
    eye.GetTransform()->SetPosition({0, 0, -1});
    Texture2D& texture = LoadTexture();
    Show(texture);
    Mesh& mesh = *FindGameObject("shape").GetComponent<MeshFilter>()->GetSharedMesh();
    // Removes the coordinates; without them no place of the texture is shown and the large levels
    // aren't wanted.
    mesh.SetUv(0, nullptr, 2, 0);
    RunFrames();
    EXPECT_EQ(manager.GetLoadedMipmapLevel(texture), 2);
    // Two numbers for each vertex. That they are all zero doesn't matter: the mesh has coordinates
    // again, and this must be noticed.
    const std::vector<float> coordinates(2 * mesh.GetVertexCount());
    mesh.SetUv(0, coordinates.data(), 2, mesh.GetVertexCount());
    RunFrames();
    EXPECT_EQ(manager.GetLoadedMipmapLevel(texture), 0);

    eye.GetTransform()->SetPosition({0, 0, -9});
    RunFrames();
    // Far enough for a small level, so that the change of the metric alone has to bring back the
    // large one.
    EXPECT_EQ(manager.GetLoadedMipmapLevel(texture), 2);
    // The larger the metric, the more of the scene one copy of the texture covers, and the more
    // pixels it gets from the same distance.
    mesh.SetUVDistributionMetric(0, 400); // the texture covers a large wall
    RunFrames();
    EXPECT_EQ(manager.GetLoadedMipmapLevel(texture), 0);
}

TEST_F(TextureStreamingTest, LightmapsMayBeExchanged)
{
    LightmapSettings& settings = *MakeObject<LightmapSettings>();
    SetManagerPtrInContext(kLightmapSettings, &settings);
    SwitchOn();
    eye.GetTransform()->SetPosition({0, 0, -1});
    Show(LoadTexture());
    // The renderer uses entry 0 of the list and keeps that number when the list is exchanged.
    FindGameObject("shape").GetComponent<Renderer>()->SetLightmapIndex(0, kStaticLightmap);
    // The first round sets a lightmap, the second replaces it. The new one must be found through a
    // renderer that didn't change.
    for (int i = 0; i < 2; ++i)
    {
        Texture2D& lightmap = LoadTexture();
        settings.SetLightmaps({{.m_Lightmap = PPtr<Texture2D>(&lightmap)}});
        RunFrames();
        EXPECT_EQ(manager.GetLoadedMipmapLevel(lightmap), 0) << i;
    }
    // The settings object is destroyed with the fixture, so the context must not keep pointing to
    // it.
    SetManagerPtrInContext(kLightmapSettings, nullptr);
}

TEST_F(TextureStreamingTest, TexturesOutliveTheirFile)
{
    SwitchOn();
    Texture2D& texture = LoadTexture();
    Show(texture);
    RunFrames();
    // The level in use is on the device already; only larger ones still need the file.
    std::filesystem::rename(folder / "wall.resource", folder / "gone");
    eye.GetTransform()->SetPosition({0, 0, -1});
    RunFrames();
    EXPECT_EQ(Look(), kBlue);
    EXPECT_EQ(manager.GetLoadedMipmapLevel(texture), 2);
    // A load that failed doesn't count as pending, or RunFrames and its callers could wait for it
    // in vain.
    EXPECT_EQ(manager.GetPendingLoadCount(), 0);
    // Without streaming all levels are wanted, but they still can't be read, and the texture keeps
    // what it has.
    SwitchOn(false);
    RunFrames();
    EXPECT_EQ(manager.GetLoadedMipmapLevel(texture), 2);

    SwitchOn();
    std::filesystem::rename(folder / "gone", folder / "wall.resource");
    RunFrames();
    // Nothing in the scene changed since the failure, so the manager has to try again by itself.
    EXPECT_EQ(manager.GetLoadedMipmapLevel(texture), 0);
    // Neither the failed reads nor the new attempts may write to the log.
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(TextureStreamingTest, FilesComeBackToAllTextures)
{
    SwitchOn();
    std::vector<Texture2D*> textures;
    // Each texture has its own load to fail, although they all read the same file.
    for (int i = 0; i < 20; ++i)
        Show(*textures.emplace_back(&LoadTexture()));
    RunFrames();
    std::filesystem::rename(folder / "wall.resource", folder / "gone");
    eye.GetTransform()->SetPosition({0, 0, -1});
    RunFrames();
    std::filesystem::rename(folder / "gone", folder / "wall.resource");
    // Only updates, without uploads or pauses: five are enough to ask again for all twenty, rather
    // than for one at a time.
    for (int frame = 0; frame < 5; ++frame)
        manager.Update();
    for (const Texture2D* const texture : textures)
        EXPECT_EQ(manager.GetLoadingMipmapLevel(*texture), 0);
    // Lets the loads end before the fixture takes everything down.
    RunFrames();
}

/// Else a level would come at the pace of the frames.
TEST_F(TextureStreamingTest, UploadsGoOnWhileFramesWait)
{
    // Vertical sync would set the pace instead of the target of 20 frames a second, at which a
    // frame lasts 50 ms.
    GetQualitySettings().SetVSyncCount(0);
    SetTargetFrameRate(20);
    Texture2D& texture = *MakeObject<Texture2D>();
    ReadStored(texture, StoredTexture());
    // Starts the upload but leaves out AwakeFromLoad, so that the texture can be watched while it
    // is pending.
    texture.AwakeFromLoadThreaded();
    EXPECT_TRUE(texture.IsAsyncUploadPending());
    // UploadToGraphicsDevice is never called here; the upload can only go on inside the phases of
    // a frame, where the pacing waits. The count of 200 keeps a failure from running forever.
    for (int frame = 0; frame < 200 && texture.IsAsyncUploadPending(); ++frame)
        for (const FramePhase phase : {FramePhase::TimeUpdate, FramePhase::LoopEnd})
            GetTimeManager().NotifyFramePhase(phase);
    // The target is global, and other tests shall not wait.
    SetTargetFrameRate(-1);
    EXPECT_FALSE(texture.IsAsyncUploadPending());
    // The second half of the load, which LoadTexture would have done at once.
    texture.AwakeFromLoad(kAwakeFromFile);
}

TEST_F(TextureStreamingTest, ScriptsAskForLevels)
{
    SwitchOn();
    Texture2D& texture = LoadTexture();
    const Material& material = Show(texture);
    eye.GetTransform()->SetPosition({0, 0, -1});
    const Pixel colors[] = {kRed, kGreen, kBlue};
    // From this near the camera wants level 0, so levels 2 and 1 can only come from the request.
    // The order goes down and up again, which needs both dropping and loading.
    for (const int level : {2, 0, 1})
    {
        SCOPED_TRACE(level);
        manager.SetRequestedMipmapLevel(texture, level);
        manager.SetDiscardUnusedMips(true);
        RunFrames();
        EXPECT_TRUE(manager.IsRequestedMipmapLevelLoaded(texture));
        EXPECT_EQ(manager.GetLoadedMipmapLevel(texture), level);
        EXPECT_EQ(Look(), colors[level]);
    }
    // Requests are cut to the range the settings allow: 5 becomes 2 and -3 becomes 0.
    for (const auto& [asked, given] : {std::pair(5, 2), {-3, 0}})
    {
        manager.SetRequestedMipmapLevel(texture, asked);
        EXPECT_EQ(manager.GetRequestedMipmapLevel(texture), given);
    }
    manager.ClearRequestedMipmapLevel(texture);
    // Means that there is no request.
    EXPECT_EQ(manager.GetRequestedMipmapLevel(texture), -1);

    manager.SetMaterialDebugProperties();
    const ColorRGBAf info = material.GetColor(FastPropertyName("_MainTex_MipInfo"));
    // No frame has run since the request was cleared, so the texture still wants and has level 1,
    // the last one asked for.
    EXPECT_EQ(info, ColorRGBAf(2, 7, 1, 1)) << "may lose, has, wants, is at";
}

TEST_F(TextureStreamingTest, WithoutStreamingAllComesBack)
{
    QualitySettings& quality = GetQualitySettings();
    // Three ways to turn streaming off, each with its way back. The functions capture nothing, so
    // they can be plain pointers.
    const struct
    {
        const char* what;
        void (*off)(QualitySettings&);
        void (*on)(QualitySettings&);
    } switches[] = {
        {"inactive", [](QualitySettings& q) { q.SetStreamingMipmapsActive(false); },
         [](QualitySettings& q) { q.SetStreamingMipmapsActive(true); }},
        {"no budget", [](QualitySettings& q) { q.SetStreamingMipmapsMemoryBudget(0); },
         [](QualitySettings& q) { q.SetStreamingMipmapsMemoryBudget(64); }},
        {"forced", [](QualitySettings&) { GetTextureStreamingManager().SetForceLoadAll(true); },
         [](QualitySettings&) { GetTextureStreamingManager().SetForceLoadAll(false); }},
    };
    SwitchOn();
    manager.SetDiscardUnusedMips(true);
    Texture2D& texture = LoadTexture();
    Show(texture);
    // The camera stays far away throughout, so that level 0 can only come from the switch.
    for (const auto& each : switches)
    {
        RunFrames();
        EXPECT_EQ(manager.GetLoadedMipmapLevel(texture), 2) << each.what;
        each.off(quality);
        // Already true before a frame has run: the switch itself makes the load count as pending.
        EXPECT_EQ(manager.GetPendingLoadCount(), 1) << each.what;
        RunFrames();
        EXPECT_EQ(manager.GetLoadedMipmapLevel(texture), 0) << each.what;
        EXPECT_EQ(manager.GetPendingLoadCount(), 0) << each.what;
        // With all levels there, the current memory is as much as there could be.
        EXPECT_EQ(manager.GetCurrentTextureMemory(), manager.GetTotalTextureMemory()) << each.what;
        each.on(quality);
    }
}

TEST_F(TextureStreamingTest, CountsWhatThereIs)
{
    Texture2D& early = LoadTexture();
    // The same question gives the full sum further down, without a frame in between.
    EXPECT_EQ(manager.GetTotalTextureMemory(), 0) << "nobody has asked for it";
    const uint64_t others = manager.GetNonStreamingTextureCount();
    EXPECT_EQ(manager.GetStreamingTextureCount(), 1);
    // The counts before this test adds anything of its own; other textures may exist, so later
    // checks are relative to them.
    const uint64_t memory = manager.GetNonStreamingTextureMemory();

    Texture2D& plain = MakeTexture({.width = 4, .height = 4, .pixels = std::string(64, 'a')});
    Texture2D& late = LoadTexture();
    // The plain texture takes 4 * 4 pixels of four bytes, which is 64. The streamed one must not
    // be added here.
    EXPECT_EQ(manager.GetNonStreamingTextureMemory(), memory + 64);
    DestroyObjectHighLevel(&early);
    Texture2D& next = LoadTexture();
    // One texture went and one came, so late and next are left.
    EXPECT_EQ(manager.GetStreamingTextureCount(), 2);
    // Streamed textures count with all their levels, whether loaded or not, and with 8 bytes more
    // each.
    EXPECT_EQ(manager.GetTotalTextureMemory(), memory + 64 + 2 * (4 * 5461 + 8));
    // Pixels that are no longer those of the file can't be loaded from it again, so the texture
    // moves over to the ones that don't stream.
    next.ForgetStoredPixels(); // somebody gives it others
    EXPECT_EQ(manager.GetStreamingTextureCount(), 1);
    // The two are plain and next.
    EXPECT_EQ(manager.GetNonStreamingTextureCount(), others + 2);
    DestroyObjectHighLevel(&plain);
    DestroyObjectHighLevel(&next);
    EXPECT_EQ(manager.GetNonStreamingTextureMemory(), memory);
    // The textures that came and went must not have disturbed the record of this one.
    EXPECT_EQ(manager.GetRequestedMipmapLevel(late), -1);
}

TEST_F(TextureStreamingTest, TheLimitMayChangeWhileATextureComes)
{
    eye.GetTransform()->SetPosition({0, 0, -1});
    // Both kinds of texture have to notice the change, each by its own path.
    for (const bool isStreamed : {false, true})
    {
        SCOPED_TRACE(isStreamed);
        Texture::SetGlobalMipmapLimit(1);
        GameData::StoredObject stored = StoredTexture();
        stored["m_StreamingMipmaps"] = isStreamed;
        Texture2D& texture = *MakeObject<Texture2D>();
        ReadStored(texture, stored);
        texture.AwakeFromLoadThreaded();
        // The threaded part began with level 0 left out, and the main thread finishes without a
        // limit. The result must follow the later setting, so level 0 and its red have to come.
        Texture::SetGlobalMipmapLimit(0);
        texture.AwakeFromLoad(kAwakeFromFile);
        Show(texture);
        RunFrames();
        EXPECT_EQ(Look(), kRed);
        // The cube of the first round would still be in view during the second and could hide a
        // failure.
        DestroyObjectHighLevel(&FindGameObject("shape"));
    }
}

/// The device gets levels of at least 8 pixels each way, however few the settings allow.
TEST_F(TextureStreamingTest, NarrowTexturesAreCopiedWhole)
{
    // Levels of a 64 by 4 texture, where the height stays at 1 once it gets there: 351 pixels, or
    // 1404 bytes. The file starts with 4096 red pixels, so all these levels are red.
    constexpr int kSize = 4 * (64 * 4 + 32 * 2 + 16 + 8 + 4 + 2 + 1);
    SwitchOn();
    GameData::StoredObject stored = StoredTexture();
    stored["m_Height"] = 4;
    stored["m_CompleteImageSize"] = stored["m_StreamData"]["size"] = kSize;
    Texture2D& ramp = *MakeObject<Texture2D>();
    ReadStored(ramp, stored);
    ramp.AwakeFromLoadThreaded();
    ramp.AwakeFromLoad(kAwakeFromFile);
    // Nothing shows the texture, so streaming would like to keep only a small level. Level 2 would
    // be 16 by 1.
    RunFrames();
    // Filled with zeros, so the red below can only come from the copy. The size equals that of
    // level 0, which therefore has to be on the device.
    Texture2D& copy = MakeTexture({.width = 64, .height = 4, .pixels = std::string(4 * 64 * 4, 0)});
    EXPECT_TRUE(Graphics::CopyTextureSlice({&ramp}, {&copy}));
    Show(copy);
    eye.GetTransform()->SetPosition({0, 0, -1});
    EXPECT_EQ(Look(), kRed);
    EXPECT_EQ(log.GetText(), "");
}
