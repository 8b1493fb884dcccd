/*
 * Drives the manager directly, with an offscreen Metal device and no game around it. Start brings
 * the manager up in the order it needs, Tick stands in for frames, and MakeTileSet gives the bytes
 * of a small file with two stacks. The tests follow handles from opening to release, through files
 * that are cut short, full tables and a lost device, then let scripts make tiles and let a
 * material hold a stack. Many checks read the log, which TakeText empties, so the place of each
 * such call decides which messages a later check can see.
 */
#include "Modules/VirtualTexturing/VirtualTexturingManager.h"

#include "GameData/Material.h"
#include "GameData/ShaderSource.h"
#include "GameData/TileSet.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <filesystem>

namespace
{
// The destructor runs before the bases are torn down, so the device and the scripting system are
// still there while objects and manager go.
struct VirtualTexturingManagerTest : testing::Test, OffscreenMetal, RenderingSystem, TestScripts
{
    ~VirtualTexturingManagerTest() override
    {
        DestroyGameObjects();
        DestroyAllObjects(); // materials give back what they have of the manager
        DestroyVirtualTexturingManager();
    }

    // The setting comes before the manager is created, and the device is announced after
    // Initialize. A test that wants to see what happens without a manager has to do so before this
    // call.
    void Start()
    {
        GetPlayerSettings().virtualTexturingSupportEnabled = true;
        CreateVirtualTexturingManager();
        GetVirtualTexturingManager()->Initialize();
        GlobalCallbacks::Get().gfxDeviceReady.Invoke();
        log.TakeText(); // there are no built-in shaders here: the processor writes the tables
    }
    // The short sleep after each update gives other threads time to get on with loading.
    static void Tick(int count)
    {
        for (int i = 0; i < count; ++i)
        {
            GetVirtualTexturingManager()->Update();
            Thread::Sleep(0.001);
        }
    }

    // A layer of 40 by 20 texels with four bytes each takes 3200 bytes. Both stacks have the same
    // contents, so a test can tell them apart only by name and by place in the atlas.
    static std::string MakeTileSet()
    {
        const GameData::TileStack one = {.name = "one", .width = 40, .height = 20, .layers = {std::string(3200, 'a')}};
        GameData::TileStack other = one;
        other.name = "other";
        return GameData::TileSetFile({.stacks = {one, other}, .innerTileSize = 16, .border = 4});
    }
};
} // namespace

TEST_F(VirtualTexturingManagerTest, TileSetsOpenAndCloseInOneFrame)
{
    Start();
    VirtualTexturingManager& manager = *GetVirtualTexturingManager();
    const std::string bytes = MakeTileSet();
    const core::string path = folder.Write("ground.gts", bytes).c_str();
    const core::string broken = folder.Write("broken.gts", bytes.substr(0, bytes.size() / 2)).c_str();

    // Handles count from 1, as 0 means none. Both stacks come from one path and thus share one
    // tile set, which is why their translation tables are equal below while their atlas parameters
    // differ.
    const TextureStackHandle one = manager.FindTextureStackHandle(path, "one");
    const TextureStackHandle other = manager.FindTextureStackHandle(path, "other");
    EXPECT_EQ(one, 1U);
    EXPECT_EQ(other, 2U);
    TextureStackBindingParams params, otherParams;
    EXPECT_TRUE(manager.GetShaderParametersHandle(one, params));
    EXPECT_TRUE(manager.GetShaderParametersHandle(other, otherParams));
    EXPECT_EQ(params.layerCount, 1);
    EXPECT_EQ(params.translationTable, otherParams.translationTable);
    EXPECT_NE(params.atlasParams[0].x, otherParams.atlasParams[0].x);
    manager.ReleaseTextureStackHandle(one);
    EXPECT_FALSE(manager.GetShaderParametersHandle(one, params));
    EXPECT_TRUE(manager.GetShaderParametersHandle(other, params));
    // The file is open here but has no such stack, so the reference taken for the search must be
    // given back. Otherwise the release of the other stack would not bring the cache memory down
    // to 0.
    EXPECT_EQ(manager.FindTextureStackHandle(path, "third"), 0U);
    EXPECT_EQ(manager.FindTextureStackHandle("nowhere.gts", "one"), 0U);
    manager.ReleaseTextureStackHandle(other);
    EXPECT_EQ(manager.GetPreloadedTextureCount(), 0);
    EXPECT_EQ(manager.GetGPUCacheMemory(), 0U);

    // Each has one of 64 numbers as long as it is open, also when its tiles can't be read.
    for (int i = 0; i < 200; ++i)
    {
        // With 200 rounds, a slot that wasn't given back would use up the 64 long before the end.
        // Odd rounds take the whole file and even ones the broken one, and every third round
        // ticks, so both are closed with and without an update in between.
        const TextureStackHandle handle = manager.FindTextureStackHandle(i % 2 ? path : broken, "one");
        ASSERT_EQ(handle, 1U) << i;
        if (i % 3 == 0)
            Tick(1);
        manager.ReleaseTextureStackHandle(handle);
    }
    EXPECT_NE(log.TakeText().find("Failed to load tileset"), std::string::npos);

    // A cache that no memory can hold is none, until there is a smaller one.
    ScriptingExceptionPtr exception = nullptr;
    // The manager takes the size without an exception, and the failure shows up later in the log.
    // Handles are still given out meanwhile.
    manager.SetCPUCacheSize(kTileCacheStreamed, ~0U, &exception);
    EXPECT_EQ(manager.FindTextureStackHandle(path, "one"), 1U);
    Tick(1);
    EXPECT_EQ(manager.GetCPUCacheMemory(), 0U);
    EXPECT_NE(log.TakeText().find("there isn't enough memory"), std::string::npos);
    // No tick is needed before the next check, because GetCPUCacheMemory waits for the render
    // thread. Two megabytes are 2 << 20 = 2097152 bytes.
    manager.SetCPUCacheSize(kTileCacheStreamed, 2, &exception);
    EXPECT_EQ(manager.GetCPUCacheMemory(), 2U << 20);
    manager.ReleaseTextureStackHandle(1);

    for (int i = 0; i < 65; ++i)
    {
        // Tile sets are told apart by path, so each copy takes a slot of its own although the
        // bytes are the same. Copies 0 to 63 fill the table and copy 64 is refused.
        const std::string copy = folder.Write("ground" + std::to_string(i) + ".gts", bytes);
        EXPECT_EQ(manager.FindTextureStackHandle(copy.c_str(), "one") != 0, i < 64) << i;
    }
    EXPECT_EQ(manager.GetNumHandles(), 64);
    EXPECT_NE(log.TakeText().find("there are 64 already"), std::string::npos);
    Tick(2);

    // The device goes, and with it all that was open.
    GlobalCallbacks::Get().gfxResourcesReleased.Invoke();
    // Handle 5 was open until the device went. Materials may still hold such numbers, so asking
    // for it must fail and releasing it must do nothing.
    EXPECT_FALSE(manager.GetShaderParametersHandle(5, params));
    manager.ReleaseTextureStackHandle(5);
    EXPECT_EQ(manager.FindTextureStackHandle(path, "one"), 0U);
    GlobalCallbacks::Get().gfxResourcesRecreated.Invoke();
    EXPECT_EQ(manager.FindTextureStackHandle(path, "one"), 1U);
    EXPECT_EQ(manager.GetCPUCacheMemory(), 2U << 20) << "what was set stays";
}

TEST_F(VirtualTexturingManagerTest, ScriptsMakeTiles)
{
    // This script runs before Start, so it meets no manager.
    RunScript("Game.VirtualTexturingCalls", "UseNone");
    Start();
    RunScript("Game.VirtualTexturingCalls", "CheckArguments");
    RunScript("Game.VirtualTexturingCalls", "CreateStack");
    Tick(1);
    RunScript("Game.VirtualTexturingCalls", "MakeTiles");
    // The log is emptied here so that the message about callbacks can come only from DestroyStack.
    log.TakeText();
    RunScript("Game.VirtualTexturingCalls", "DestroyStack");
    EXPECT_NE(log.TakeText().find("Leaking callbacks..."), std::string::npos);
}

TEST_F(VirtualTexturingManagerTest, MaterialsAreWrittenWhileTheirShaderIsUnloaded)
{
    Start();
    // There is no game here: its folder is the current one.
    const std::filesystem::path before = std::filesystem::current_path();
    // The folder's name is needed twice. CreateTextureStackReference puts the streaming folder
    // before the file's name, and because that path is relative here, OpenTileSet puts it there
    // once more.
    const std::filesystem::path streamed = std::filesystem::path(folder.GetPath().c_str()) / "StreamingAssets";
    std::filesystem::create_directories(streamed / "StreamingAssets");
    folder.Write("StreamingAssets/StreamingAssets/ground.gts", MakeTileSet());
    std::filesystem::current_path(folder.GetPath().c_str());

    auto* const shader = MakeObject<Shader>();
    ReadStored(*shader, GameData::Shader(GameData::ReadShaderFile(TEST_SHADERS "/StreamedTiles.shader")));
    shader->AwakeFromLoad(kAwakeFromFile);
    auto* const material = MakeObject<Material>();
    GameData::StoredObject stored = GameData::Material({.name = "wall"});
    GameData::Field& stack = stored["m_BuildTextureStacks"].Append();
    stack["groupName"] = "ground";
    stack["itemName"] = "one";
    ReadStored(*material, stored);
    material->AwakeFromLoad(kAwakeFromFile);
    material->SetShader(shader);

    // The stack is looked up while the test's folder is the current one, so this must come before
    // the old folder is restored. The handle counted below shows that the material keeps its stack
    // after this reference is released.
    material->AcquireSharedMaterialData()->Release();
    std::filesystem::current_path(before);
    EXPECT_EQ(GetVirtualTexturingManager()->GetNumHandles(), 1);
    DestroyObjectHighLevel(shader);
    // This reference is held across SetFloat, so the data has a second owner during the write. It
    // has to be released at the end.
    SharedMaterialData* const drawn = material->AcquireSharedMaterialData();
    material->SetFloat(FastPropertyName("_Shine"), 2); // to a copy
    EXPECT_EQ(material->GetFloat(FastPropertyName("_Shine")), 2);
    drawn->Release();
}
