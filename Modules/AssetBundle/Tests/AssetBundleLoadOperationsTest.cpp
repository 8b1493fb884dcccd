#include "GameData/Mesh.h"
#include "GameData/SceneComponents.h"
#include "Modules/AssetBundle/AssetBundle.h"
#include "Modules/AssetBundle/AssetBundleLoadFromDownloadOperation.h"
#include "Modules/AssetBundle/AssetBundleManager.h"
#include "Modules/AssetBundle/AssetBundleRecompressOperation.h"
#include "Modules/AssetBundle/AssetBundleRequest.h"
#include "Modules/AssetBundle/AssetLoading.h"
#include "Modules/AssetBundle/Tests/AssetBundleSystem.h"
#include "Modules/AssetBundle/UnloadAssetBundle.h"
#include "Modules/WebRequestAssetBundle/DownloadHandlerAssetBundle.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Files/BundleCache/CacheLayout.h"
#include "Runtime/Files/BundleCache/CachingManager.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Modules/AssetBundleModuleInterface.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Player/Loading/PreloadManager.h"
#include "Runtime/Player/Loading/UnloadOperations.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Tests/Support/Stories.h"

#include <gtest/gtest.h>
#include <random>
#include <thread>

using GameData::BlockKind;

namespace
{
struct AssetBundleLoadOperationsTest : testing::Test, AssetBundleSystem
{
    AssetBundle* LoadFile(const std::string& bytes, uint32_t crc = 0, uint64_t offset = 0)
    {
        folder.Write("bundle", bytes);
        return Load(NewWithLabel<AssetBundleLoadFromFileOperation>(kMemFile, kMemFile, "bundle", offset, crc));
    }
    static AssetBundle* LoadMemory(const std::string& bytes, uint32_t crc = 0)
    {
        const auto* begin = reinterpret_cast<const uint8_t*>(bytes.data());
        return Load(NewWithLabel<AssetBundleLoadFromMemoryOperation>(
            kMemFile, kMemFile, dynamic_array<uint8_t>(begin, begin + bytes.size()), crc));
    }
    static AssetBundle* Load(AssetBundleLoadFromAsyncOperation* operation)
    {
        AssetBundle* bundle = operation->LoadNow();
        operation->Release();
        return bundle;
    }
};
} // namespace

TEST_F(AssetBundleLoadOperationsTest, ChecksumsAreCompared)
{
    // Of two blocks, and of one that has to be converted.
    GameData::Archive archive;
    archive.nodes = {{"CAB-check", "123456789", 4}};
    archive.blockSize = 5;
    for (const BlockKind kind : {BlockKind::LZ4, BlockKind::StreamedLZMA})
    {
        archive.blockKinds = {kind};
        EXPECT_FALSE(LoadFile(archive.Bytes(), 0xCBF43927));
        EXPECT_FALSE(LoadMemory(archive.Bytes(), 0xCBF43927));
        EXPECT_EQ(log.TakeText(), "CRC Mismatch. Provided cbf43927, calculated cbf43926 from data. Will not load "
                                  "AssetBundle 'bundle'\n"
                                  "CRC Mismatch. Provided cbf43927, calculated cbf43926 from data. Will not load "
                                  "AssetBundle 'Memory'\n");
        EXPECT_FALSE(LoadFile(archive.Bytes(), 0xCBF43926)); // it is no serialized file
        EXPECT_EQ(log.TakeText().find("CRC"), std::string::npos);
    }
}

TEST_F(AssetBundleLoadOperationsTest, WhatIsNoBundleIsRefused)
{
    EXPECT_FALSE(LoadMemory("no bundle at all"));
    EXPECT_EQ(log.TakeText(), "Failed to decompress data for the AssetBundle 'Memory'.\n");
    EXPECT_FALSE(LoadFile(""));
    EXPECT_NE(log.TakeText().find("Failed to read data for the AssetBundle 'bundle'.\n"), std::string::npos);
    GameData::Archive pictures;
    pictures.nodes = {{"picture", "???"}};
    EXPECT_FALSE(LoadMemory(pictures.Bytes()));
    EXPECT_EQ(log.TakeText(), "The 'Memory' file is not a valid AssetBundle.\n");
    EXPECT_FALSE(LoadFile(pictures.Bytes()));
    EXPECT_EQ(log.TakeText(), "The AssetBundle 'bundle' can't be loaded because it doesn't have serialized data.\n");

    // Without a table of contents nobody knows for which engine it was built.
    GameData::SerializedFile plain;
    plain.typeTrees = true;
    plain.Add(GameData::MonoScript("Lamp", "Game"));
    GameData::Archive archive;
    archive.nodes = {{"CAB-plain", plain.Bytes(), 4}};
    EXPECT_FALSE(LoadFile(archive.Bytes()));
    EXPECT_NE(log.TakeText().find("is not compatible with this newer version of the Quarn runtime"), std::string::npos);
    EXPECT_TRUE(GetAssetBundleManager().GetAllLoadedAssetBundles().empty());
}

TEST_F(AssetBundleLoadOperationsTest, BundlesMayStandAnywhereInAFile)
{
    for (const BlockKind kind : {BlockKind::LZ4, BlockKind::StreamedLZMA})
    {
        GameData::Archive archive = MakeStreet();
        archive.blockKinds = {kind};
        AssetBundle* bundle = LoadFile("12345" + archive.Bytes() + "what follows", 0, 5);
        ASSERT_TRUE(bundle) << log.GetText();

        const AssetBundleModuleInterface& bundles = *GetAssetBundleModuleInterface();
        dynamic_array<int32_t> needed;
        EXPECT_TRUE(bundles.CollectAssetPreloadInstanceIDs(bundle, bundle->GetAllAssetNames()[0], needed));
        EXPECT_FALSE(needed.empty());
        EXPECT_FALSE(bundles.CollectAssetPreloadInstanceIDs(bundle, "none", needed));
        EXPECT_FALSE(bundles.CollectAssetPreloadInstanceIDs(nullptr, "none", needed));
        UnloadAssetBundle(*bundle, kDestroyLoadedObjects);
    }
}

TEST_F(AssetBundleLoadOperationsTest, DamagedBundlesEndInTheLog)
{
    std::mt19937 random(5);
    for (GameData::Archive archive : {MakeStreet(), MakeHarbour()})
        for (const BlockKind kind : {BlockKind::LZ4, BlockKind::StreamedLZMA, BlockKind::Stored})
        {
            archive.blockKinds = {kind};
            const std::string whole = archive.Bytes();
            for (int i = 0; i < 30; ++i)
            {
                std::string damaged = whole;
                if (i % 2)
                    damaged.resize(random() % whole.size());
                else
                    for (int byte = 0; byte < 3; ++byte)
                        damaged[random() % whole.size()] = char(random());
                AssetBundle* bundle = i % 4 < 2 ? LoadFile(damaged) : LoadMemory(damaged);
                EXPECT_TRUE(bundle || !log.TakeText().empty());
                if (bundle)
                    UnloadAssetBundle(*bundle, kDestroyLoadedObjects);
            }
        }
    log.TakeText();
    EXPECT_TRUE(GetAssetBundleManager().GetAllLoadedAssetBundles().empty());
}

TEST_F(AssetBundleLoadOperationsTest, TheEngineEndsWhatIsStillToBeUnloaded)
{
    AssetBundle* bundle = LoadFile(MakeStreet().Bytes());
    ASSERT_TRUE(bundle);
    auto* operation = NewWithLabel<AssetBundleUnloadOperation>(kMemFile, kMemFile, *bundle, true);
    GetPreloadManager().AddToQueue(*operation);
    GetPreloadManager().Stop();
    operation->Release();
    UnloadRemainingAssetBundles();
    EXPECT_TRUE(GetAssetBundleManager().GetAllLoadedAssetBundles().empty());
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(AssetBundleLoadOperationsTest, FilesMayBeLoadedAgainWhileTheirBundleEnds)
{
    auto* unload = NewWithLabel<AssetBundleUnloadOperation>(kMemFile, kMemFile, *LoadFile(MakeHarbour().Bytes()), true);
    unload->Perform();
    EXPECT_TRUE(LoadFile(MakeHarbour().Bytes()));
    unload->IntegrateMainThread();
    unload->Release();
    SceneFilePaths paths;
    EXPECT_TRUE(GetAssetBundleManager().GetSceneFilePaths("Harbour", paths));
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(AssetBundleLoadOperationsTest, FilesStayClosedWhenOthersReadThemUntilTheEnd)
{
    const std::string street = MakeStreet().Bytes();
    const core::string path = GameData::AssetBundle("street").SerializedPath().c_str();
    const std::jthread reader(
        [&](const std::stop_token& stop)
        {
            while (!stop.stop_requested())
                GetPersistentManager()->GetTypeOfStoredObject(path, 1);
        });
    for (int i = 0; i < 5000; ++i)
    {
        AssetBundle* bundle = LoadMemory(street);
        ASSERT_TRUE(bundle) << i << log.GetText();
        UnloadAssetBundle(*bundle, kDestroyLoadedObjects);
    }
}

TEST_F(AssetBundleLoadOperationsTest, AssetsKeepWhatTheyNeedWhenTheirBundlesGo)
{
    GameData::AssetBundle shapes("shapes"), lanterns("lanterns");
    const GameData::ObjectRef cube = shapes.assets.Add(GameData::Mesh(GameData::CubeMesh()));
    shapes.AddAsset("assets/cube.asset", cube);
    const int32_t shapesFile = lanterns.assets.AddExternal(shapes.SerializedPath());
    lanterns.Contents()["m_Dependencies"].Append() = "shapes";
    const GameData::GameObjectRef lantern = GameData::AddGameObject(lanterns.assets, "Lantern");
    const GameData::GameObjectRef glass = GameData::AddGameObject(lanterns.assets, "Glass", {.parent = lantern});
    GameData::AddComponent(lanterns.assets, glass,
                           GameData::MeshFilter(lanterns.assets.Add(GameData::Mesh(GameData::CubeMesh()))));
    GameData::AddComponent(lanterns.assets, lantern, GameData::MeshFilter({shapesFile, cube.pathID}));
    lanterns.AddAsset("assets/lantern.prefab", lantern);
    AssetBundle* other = LoadMemory(shapes.ToArchive().Bytes());
    AssetBundle* bundle = LoadMemory(lanterns.ToArchive().Bytes());
    LoadAssets(*bundle, bundle->GetPathRange("assets/lantern.prefab"), GetCoreScriptingClasses().GameObject,
               kFirstAsset);
    for (AssetBundle* each : {bundle, other})
        UnloadAssetBundle(*each, kKeepLoadedObjects);
    EXPECT_EQ(Object::CountObjectsOfType(Mesh::GetClassType()), 2u);
}

TEST_F(AssetBundleLoadOperationsTest, ScenesOfOneNameTakeEachOthersPlace)
{
    const auto load = [](const char* name, const char* scene)
    {
        GameData::SceneBundle bundle(name);
        AddGameObject(bundle.AddScene(scene, std::string("file of ") + name).objects, "Pier");
        return LoadMemory(bundle.ToArchive().Bytes());
    };
    AssetBundle* west = load("west", "Assets/West/Harbour.quarn");
    AssetBundle* east = load("east", "Assets/East/Harbour.quarn");
    AssetBundle* newEast = load("east again", "Assets/East/Harbour.quarn");
    EXPECT_NE(log.TakeText().find("is already registered with another AssetBundle"), std::string::npos);

    const auto find = [](const char* nameOrPath)
    {
        SceneFilePaths paths;
        return GetAssetBundleManager().GetSceneFilePaths(nameOrPath, paths) ? paths.levelFile : core::string();
    };
    const core::string first = find("East/Harbour");
    EXPECT_NE(find("Harbour"), first);
    UnloadAssetBundle(*west, kDestroyLoadedObjects);
    EXPECT_EQ(find("Harbour"), first);
    EXPECT_EQ(GetAssetBundleManager().GetAllLoadedAssetBundles().size(), 2);
    UnloadAssetBundle(*east, kDestroyLoadedObjects);
    EXPECT_NE(find("Harbour"), "");
    EXPECT_EQ(find("Harbour"), find("East/Harbour"));
    UnloadAssetBundle(*newEast, kDestroyLoadedObjects);
    EXPECT_EQ(find("Harbour"), "");
}

TEST_F(AssetBundleLoadOperationsTest, BundlesComeAndGoInAnyOrder)
{
    constexpr const char* kFiles[] = {"lamps", "street", "harbour"};
    const std::string bytes[] = {MakeLamps().Bytes(), MakeStreet().Bytes(), MakeHarbour().Bytes()};
    for (int i = 0; i < 3; ++i)
        folder.Write(kFiles[i], bytes[i]);
    const auto makeLoad = [&](uint32_t file, bool isDownload = false) -> AssetBundleLoadFromAsyncOperation*
    {
        if (!isDownload)
            return NewWithLabel<AssetBundleLoadFromFileOperation>(kMemFile, kMemFile, kFiles[file], uint64_t(0), 0u);
        auto* load = NewWithLabel<AssetBundleLoadFromDownloadOperation>(
            kMemFile, kMemFile, std::string("http://server/") + kFiles[file], "", Hash128{{1, 2}}, 0u);
        if (!load->OpenFromCache() && load->ReceiveData(bytes[file].data(), bytes[file].size()))
            load->FinishReceiving();
        return load;
    };
    const auto ask = [](const char* question)
    { return GetScriptingObjectData<bool>(RunScript("Game.AssetBundles", question)); };

    dynamic_array<PreloadManagerOperation*> operations;
    const auto queue = [&](PreloadManagerOperation* operation)
    {
        GetPreloadManager().AddToQueue(*operation);
        operations.push_back(operation);
    };
    const auto act = [&](std::mt19937 random)
    {
        dynamic_array<AssetBundle*> bundles = GetAssetBundleManager().GetAllLoadedAssetBundles();
        erase_if(bundles, [](const AssetBundle* bundle) { return bundle->IsUnloaded(); });
        AssetBundle* bundle = bundles.empty() ? nullptr : bundles[random() % bundles.size()];
        const bool flag = random() % 2;
        const uint32_t action = random() % 25;
        if (action < 4)
        {
            Load(makeLoad(random() % 3, flag));
        }
        else if (action < 8)
        {
            AssetBundleLoadFromAsyncOperation* load = makeLoad(random() % 3, flag);
            load->LoadInBackground();
            operations.push_back(load);
        }
        else if (action < 11 && bundle && !bundle->IsStreamedSceneAssetBundle())
        {
            queue(NewWithLabel<AssetBundleRequest>(kMemFile, kMemFile, *bundle, "", GetCoreScriptingClasses().Object,
                                                   kAllAssets));
        }
        else if (action < 14 && bundle)
        {
            bundle->SetUnloaded();
            UnloadAssetBundle(*bundle, flag);
        }
        else if (action < 17 && bundle)
        {
            bundle->SetUnloaded();
            queue(NewWithLabel<AssetBundleUnloadOperation>(kMemFile, kMemFile, *bundle, flag));
        }
        else if (action == 17)
        {
            operations.push_back(QueueUnloadUnusedAssetsOperation());
        }
        else if (action == 18 && flag)
        {
            GetPreloadManager().WaitForAllAsyncOperationsToComplete();
        }
        else if (action < 21)
        {
            RunScript("Game.AssetBundles", "ShowLamp");
        }
        else if (action == 24)
        {
            GetCachingManager().ClearCache();
        }
        else
        {
            GetPreloadManager().UpdatePreloading();
        }
    };
    const auto tell = [&](const Story& story)
    {
        std::string fault;
        for (size_t i = 0; i < story.size() && fault.empty(); ++i)
        {
            act(std::mt19937(story[i]));
            if (!ask("AreShownLampsSound"))
                fault = "a lamp is damaged after step " + std::to_string(i);
        }
        GetBackgroundJobQueue()->CompleteAllJobs();
        GetPreloadManager().WaitForAllAsyncOperationsToComplete();
        for (PreloadManagerOperation* operation : operations)
        {
            EXPECT_TRUE(operation->IsDone());
            operation->Release();
        }
        operations.clear();
        UnloadAllAssetBundles(true);
        for (uint32_t file = 0; file < 3; ++file)
            if (fault.empty() && !Load(makeLoad(file, file % 2)))
                fault = std::string(kFiles[file]) + " does not load again";
        if (fault.empty() && !ask("IsNewLampWhole"))
            fault = "the lamp is damaged in the end";
        UnloadAllAssetBundles(true);
        const std::string text = log.TakeText().c_str();
        return fault.empty() ? "" : fault + "\n" + text;
    };
    TellStories({.count = 10, .length = 200}, tell);
}

TEST_F(AssetBundleLoadOperationsTest, DownloadsAreKept)
{
    const Hash128 version = {{1, 2}};
    const auto start = [&](uint32_t crc = 0)
    {
        return NewWithLabel<AssetBundleLoadFromDownloadOperation>(kMemFile, kMemFile, "http://server/Street.bundle", "",
                                                                  version, crc);
    };
    const auto finish = [](AssetBundleLoadFromAsyncOperation* operation)
    {
        operation->LoadInBackground();
        AssetBundle* bundle = operation->GetAssetBundle();
        const bool isLoaded = bundle && bundle->Contains("rules");
        if (bundle)
            UnloadAssetBundle(*bundle, kDestroyLoadedObjects);
        operation->Release();
        return isLoaded;
    };

    GameData::Archive archive = MakeStreet();
    archive.nodes.push_back({"CAB-street.resS", std::string(3000000, 'x')}); // more than may wait to be converted
    archive.blockKinds = {BlockKind::Stored};
    const std::string bytes = archive.Bytes();
    const auto download = [&](AssetBundleLoadFromDownloadOperation* operation)
    {
        for (size_t position = 0; position < bytes.size(); position += 500000)
            EXPECT_TRUE(operation->ReceiveData(&bytes[position], std::min<size_t>(bytes.size() - position, 500000)));
        EXPECT_TRUE(operation->FinishReceiving());
    };
    const auto getMemory = [] { return GetMemoryManager().GetAllocator(kMemFile).GetAllocatedMemorySize(); };
    [[maybe_unused]] const uint64_t memoryBefore = getMemory();
    auto* first = start();
    EXPECT_FALSE(first->OpenFromCache());
    download(first);
#ifndef ENGINE_SANITIZER
    EXPECT_LT(getMemory(), memoryBefore + 1000000); // scripts may keep it until their garbage is collected
#endif
    EXPECT_TRUE(finish(first));

    auto* again = start();
    EXPECT_TRUE(again->OpenFromCache());
    EXPECT_TRUE(finish(again));
    EXPECT_EQ(log.TakeText(), "");

    const core::string data = GetCachingManager().GetDefaultCache()->GetVersionFolder(
                                  GetVersionFolderName("http://server/Street.bundle", "", version)) +
                              "/__data";
    ASSERT_TRUE(IsFileCreated(data));
    EXPECT_LT(GetFileLength(data), 200000u);

    // A power cut leaves zeros. A checksum tells at once, else the bundle's files do.
    uint32_t crc = CRC32Begin();
    for (const GameData::ArchiveNode& node : archive.nodes)
        crc = CRC32Update(crc, node.bytes.data(), node.bytes.size());
    for (const uint32_t expectedCRC : {CRC32End(crc), 0u})
    {
        SCOPED_TRACE(expectedCRC);
        core::string damaged;
        ASSERT_TRUE(ReadTextFile(damaged, data));
        std::fill_n(damaged.begin() + 300, 500, '\0');
        WriteBytesToFile(damaged.data(), damaged.size(), data);
        if (expectedCRC == 0)
        {
            auto* unchecked = start();
            EXPECT_TRUE(unchecked->OpenFromCache());
            EXPECT_FALSE(finish(unchecked));
        }
        // Two that come at once: one keeps its copy.
        AssetBundleLoadFromDownloadOperation* const twins[] = {start(expectedCRC), start(expectedCRC)};
        for (auto* twin : twins)
            EXPECT_FALSE(twin->OpenFromCache());
        for (auto* twin : twins)
            download(twin);
        for (auto* twin : twins)
            EXPECT_TRUE(finish(twin));
    }
    // They come in whole, however close together.
    for (int i = 0; i < 50; ++i)
    {
        GetCachingManager().ClearCache();
        AssetBundleLoadFromDownloadOperation* const twins[] = {start(), start()};
        {
            const std::jthread other(download, twins[0]);
            download(twins[1]);
        }
        for (auto* twin : twins)
            twin->Release();
    }
    WriteBytesToFile("damaged", 7, data);
    auto* damaged = start();
    EXPECT_FALSE(damaged->OpenFromCache());
    EXPECT_FALSE(IsFileCreated(data));
    damaged->ReceiveData(bytes.data(), bytes.size() / 2);
    damaged->Cancel();
    EXPECT_FALSE(damaged->ReceiveData(bytes.data(), 1));
#ifndef ENGINE_SANITIZER
    EXPECT_LT(getMemory(), memoryBefore + 1000000);
#endif
    damaged->Release();
}

TEST_F(AssetBundleLoadOperationsTest, CachedBundlesStayInUseWhenScriptsAskForThemAgain)
{
    const std::string bytes = MakeStreet().Bytes();
    const auto load = [&]
    {
        auto* operation = NewWithLabel<AssetBundleLoadFromDownloadOperation>(
            kMemFile, kMemFile, "http://server/Street.bundle", "", Hash128{{1, 2}}, 0);
        EXPECT_TRUE(operation->OpenFromCache() ||
                    (operation->ReceiveData(bytes.data(), bytes.size()) && operation->FinishReceiving()));
        operation->LoadInBackground();
        AssetBundle* bundle = operation->GetAssetBundle();
        operation->Release();
        return bundle;
    };
    AssetBundle* street = load();
    ASSERT_TRUE(street);
    EXPECT_FALSE(load());
    EXPECT_FALSE(GetCachingManager().ClearCache());
    UnloadAssetBundle(*street, kDestroyLoadedObjects);
    EXPECT_TRUE(GetCachingManager().ClearCache());
}

/// Otherwise, nobody could unload the bundle, and its files would be in use for good.
TEST_F(AssetBundleLoadOperationsTest, WhatAnAbortedRequestStillLoadsGoesWithItsHandler)
{
    const std::string bytes = MakeStreet().Bytes();
    auto* handler =
        NewWithLabel<DownloadHandlerAssetBundle>(kMemWebRequest, kMemWebRequest, "Street.bundle", "", Hash128(), 0u);
    handler->SetLoadsAutomatically(true);
    handler->OnStartDownload();
    handler->OnReceiveData(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
    handler->OnContentReceived();
    handler->OnAbort();
    handler->CompleteContent();
    handler->Release();
    GetBackgroundJobQueue()->ExecuteMainThreadTasks();
    AssetBundle* street = LoadMemory(bytes);
    ASSERT_TRUE(street);
    UnloadAssetBundle(*street, kDestroyLoadedObjects);
}

TEST_F(AssetBundleLoadOperationsTest, FilesAreRecompressed)
{
    const auto recompress = [&](const char* input, const char* output, ArchiveCompression compression, uint32_t crc = 0,
                                bool isInputBeside = false)
    {
        auto* operation = NewWithLabel<AssetBundleRecompressOperation>(
            kMemFile, kMemFile, input, output, AssetBundleRecompressOperation::Settings{compression, 0, 0}, crc);
        operation->Start();
        while (!operation->IsDone())
            Thread::YieldProcessor();
        GetBackgroundJobQueue()->CompleteAllJobs();
        GetBackgroundJobQueue()->ExecuteMainThreadTasks();
        const std::string result = operation->GetHumanReadableResult().c_str();
        EXPECT_EQ(operation->HasSucceeded(), result.empty());
        operation->Release();
        EXPECT_EQ(IsFileCreated(core::string(output) + ".tmp"), isInputBeside);
        return result;
    };

    GameData::Archive archive = MakeStreet();
    archive.blockKinds = {BlockKind::StreamedLZMA};
    folder.Write("street", archive.Bytes());
    EXPECT_EQ(recompress("street", "street", kArchiveLZ4), "");
    EXPECT_EQ(recompress("street", "plain", kArchiveStored), "");
    EXPECT_GT(GetFileLength("plain"), GetFileLength("street"));
    EXPECT_EQ(recompress("street", "other", kArchiveStored, 5), "AssetBundle 'street' has invalid crc!");
    EXPECT_FALSE(IsFileCreated("other"));

    dynamic_array<AssetBundleRecompressOperation*> together;
    for (int i = 0; i < 8; ++i)
    {
        together.push_back(NewWithLabel<AssetBundleRecompressOperation>(
            kMemFile, kMemFile, "street", "plain", AssetBundleRecompressOperation::Settings{kArchiveStored, 0, 0}, 0u));
        together.back()->Start();
    }
    GetBackgroundJobQueue()->CompleteAllJobs();
    GetBackgroundJobQueue()->ExecuteMainThreadTasks();
    for (AssetBundleRecompressOperation* operation : together)
    {
        EXPECT_TRUE(operation->HasSucceeded()) << operation->GetHumanReadableResult().c_str();
        operation->Release();
    }

    AssetBundle* bundle =
        Load(NewWithLabel<AssetBundleLoadFromFileOperation>(kMemFile, kMemFile, "plain", uint64_t(0), 0u));
    ASSERT_TRUE(bundle);
    const char* inUse = "The AssetBundle 'street' can't be loaded because of internal error.";
    EXPECT_EQ(recompress("street", "plain", kArchiveLZ4), inUse);
    EXPECT_EQ(recompress("street", "street", kArchiveLZ4), inUse); // has the same files
    UnloadAssetBundle(*bundle, kDestroyLoadedObjects);

    folder.Write("park.tmp", archive.Bytes());
    EXPECT_EQ(recompress("park.tmp", "park", kArchiveLZ4, 0, true), "");
    EXPECT_EQ(GetFileLength("park.tmp"), archive.Bytes().size());

    folder.Write("note", "no bundle");
    EXPECT_EQ(recompress("street", "note", kArchiveLZ4), inUse);
    EXPECT_EQ(recompress("note", "other", kArchiveLZ4), "Failed to decompress data for the AssetBundle 'note'.");
    EXPECT_EQ(recompress("none", "other", kArchiveLZ4), "Failed to read data for the AssetBundle 'none'.");
    EXPECT_EQ(log.GetText(), "");
}
