/*
 * Tests the way of GI data from files to the manager. The fixture generates the files of one lit
 * rectangle and one set of two probes in memory, where a test can damage them. Load then writes
 * them to a temporary folder, reads them and commits them under a scene. What is expected follows
 * from the sizes and hashes of the generated objects, and from the text of the captured log.
 */
#include "GameData/Illumination.h"
#include "Modules/GlobalIllumination/Data/GIFileStream.h"
#include "Modules/GlobalIllumination/Data/GIKit.h"
#include "Modules/GlobalIllumination/Data/GISceneData.h"
#include "Modules/GlobalIllumination/Data/RadiosityDataManager.h"
#include "Runtime/Files/File.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/TemporaryFileSystem.h"

#include <gtest/gtest.h>

static Hash128 ToHash(const GameData::Hash128& guid)
{
    // This compiles only while both types have the same size and can be copied bytewise.
    return std::bit_cast<Hash128>(guid);
}

struct GIDataTest : testing::Test, TemporaryFileSystem
{
    const GameData::LitRectangle wall{"wall", {0, 0, 1}, {2, 0, 0}, {0, 1, 0}, 6, 4};
    const GameData::LitProbes probes{"probes", {{0, 0, 0}, {1, 0.5F, 0}}};
    // Built from `wall` and `probes`, which must therefore be declared before it.
    std::map<std::string, std::string> files = GameData::Illumination({wall}, {probes});
    GIKit kit;
    RadiosityDataManager manager;

    void Write()
    {
        for (const auto& [path, bytes] : files)
            m_Files.Write(path, bytes);
    }

    // Writes `files` anew each time, so changes to them take effect with the next call. The result
    // tells only about the system: it is null if that couldn't be read and no earlier call has
    // loaded it.
    RadiosityData* Load(int32_t scene = 1)
    {
        Write();
        SortedHashSet<Hash128> systems, sets;
        systems.Add(ToHash(wall.DataHash()));
        sets.Add(ToHash(probes.DataHash()));
        LoadSystemData(manager, scene, m_Files.GetPath().c_str(), systems);
        LoadProbeSetData(manager, scene, m_Files.GetPath().c_str(), sets);
        manager.CommitPending(scene);
        return manager.FindRadiosityData(ToHash(wall.DataHash()));
    }

    // Returns a reference, so that a test can change the bytes in place. If several paths match,
    // it is the first in the map's order.
    std::string& FindFile(std::string_view extension)
    {
        for (auto& [path, bytes] : files)
            if (path.ends_with(extension))
                return bytes;
        throw std::runtime_error("no such file");
    }

    const TemporaryFolder m_Files;
};

TEST_F(GIDataTest, ReadsWhatBelongsToASystemAndToItsProbes)
{
    const CapturedLog log;
    RadiosityData* data = Load();
    ASSERT_TRUE(data) << log.GetText();
    EXPECT_EQ(log.GetText(), "");
    EXPECT_EQ(ToHash128(data->systemCore->guid), ToHash(wall.SystemGuid()));
    EXPECT_EQ(data->systemCore->outputWidth, 6);
    EXPECT_TRUE(data->systemCore->blocks[0].data && data->systemCore->blocks[2].data);
    EXPECT_FALSE(data->systemCore->blocks[1].data || data->systemCore->blocks[3].data) << "of no use to games";
    // The input has half of the wall's 6 by 4 texels in each direction, hence 3 by 2 points.
    EXPECT_EQ(Enlighten::GetNumberOfPointsInInputWorkspace(data->inputWorkspace), 3 * 2);
    EXPECT_EQ(data->rgbxTexture->GetTexels()[2], 0) << "it faces the viewer, who looks along z";
    EXPECT_EQ(data->texelGroupMap->width * data->texelGroupMap->height, 24U);
    // The last of the 6 * 4 = 24 texels, so the whole map must have been read.
    EXPECT_EQ(data->texelGroupMap->values[23], 7U);

    const ProbeSetData* set = manager.FindProbeSetData(ToHash(probes.DataHash()));
    ASSERT_TRUE(set);
    EXPECT_EQ(set->core->probeCount, 2);
    EXPECT_EQ(set->positions->Get()[1].x, 1);
}

TEST_F(GIDataTest, FilesThatAreDamagedInAnyPlaceAreRefused)
{
    const auto complete = files;
    for (const auto& [path, bytes] : complete)
    {
        // Load would still return the system if a file of the probe set, such as pos, were
        // damaged.
        if (path.ends_with("rpc.sse") || path.ends_with("pos"))
            continue;
        // Nothing at all, a few bytes, half of the file, and all but the last byte.
        for (const size_t length : {size_t(0), size_t(6), bytes.size() / 2, bytes.size() - 1})
        {
            // Only one file is damaged at a time. The loop runs over `complete`, so `files` can be
            // replaced meanwhile.
            files = complete;
            files[path].resize(length);
            CapturedLog log;
            // This holds only as long as no load in this test has succeeded, since the manager
            // would still find that system.
            ASSERT_FALSE(Load()) << path << " of " << length << " bytes";
            EXPECT_NE(log.GetText().find("Failed reading from: '" + path + "'."), std::string::npos);
        }
    }
    files = complete;
    FindFile("caw")[4] = 11; // an older version
    // With both files changed, the log has to begin with the input workspace and must not mention
    // the cluster albedo.
    FindFile("iws.sse")[0] = 0;
    CapturedLog log;
    EXPECT_FALSE(Load());
    EXPECT_EQ(log.GetText().find("ReadInputWorkspace failed : invalid data format"), 0U) << log.GetText();
    EXPECT_EQ(log.GetText().find("ReadClusterAlbedo"), std::string::npos) << log.GetText();

    // Written straight to the folder, past `files`: another Load would put the complete file back.
    m_Files.Write(GetGIFileRelativePath(ToHash(probes.DataHash()), "pos").c_str(), "\xFF\xFF\xFF\x7F");
    SortedHashSet<Hash128> sets;
    sets.Add(ToHash(probes.DataHash()));
    LoadProbeSetData(manager, 7, m_Files.GetPath().c_str(), sets);
    manager.CommitPending(7);
    EXPECT_EQ(manager.GetProbeSetHashes().GetCount(), 1U) << "the one that was loaded before";
}

TEST_F(GIDataTest, NamesFilesByHashAndProcessor)
{
    const Hash128 hash = StringToHash128("3a07000000000000000000000000000f");
    EXPECT_EQ(GetGIFileRelativePath(hash, "iws.sse"), "3a/3a07000000000000000000000000000f.iws.sse");
    EXPECT_EQ(GetGIFileRelativePath(hash, ""), "3a/3a07000000000000000000000000000f");
    // The first name belongs to platform -2, so 0 gives "ref" and 5 gives "neo".
    const char* const names[] = {"nil", "sse", "ref", "sse", "nil", "nil", "nil", "neo", "nil"};
    for (int32_t platform = -2; platform <= 6; ++platform)
        EXPECT_STREQ(GetGIPlatformName(platform), names[platform + 2]) << platform;

    CapturedLog log;
    File file;
    // The file is missing in both calls; the last argument decides whether that is logged.
    EXPECT_FALSE(OpenGIFile(file, "GI", "3a/x", true));
    EXPECT_EQ(log.GetText(), "");
    EXPECT_FALSE(OpenGIFile(file, "GI", "3a/x", false));
    EXPECT_EQ(
        log.GetText(),
        ("Failed opening GI file at relative path: '3a/x'. Absolute path: '" + m_Folder + "/GI/3a/x'.\n\n").c_str());
}

TEST_F(GIDataTest, MaterialMemoryComesAndGoes)
{
    RadiosityData* data = Load();
    ASSERT_TRUE(data);
    EXPECT_FALSE(data->HasMaterialMemory());
    uint8_t* albedo = data->GetAlbedoTextureData();
    ASSERT_TRUE(albedo && data->GetAlbedoBuffer() && data->GetEmissiveBuffer() && data->GetDynamicMaterialWorkspace());
    uint32_t width = 0, height = 0;
    EXPECT_TRUE(data->GetAlbedoTextureSize(width, height));
    // Checks both sizes at once: 3 * 10 + 2.
    EXPECT_EQ(width * 10 + height, 32U);
    // The last of 6 texels with 4 bytes each, index 23. The emissive texture has as many values,
    // so its last one has the same index.
    albedo[3 * 2 * 4 - 1] = 9;
    data->GetEmissiveTextureData()[3 * 2 * 4 - 1] = 9;

    manager.ReleaseAllAlbedoData();
    EXPECT_FALSE(data->HasMaterialMemory());
    EXPECT_TRUE(data->systemCore);
    // `albedo` points to freed memory by now, so the data are asked for again. The new memory has
    // to be zero where 9 was written.
    EXPECT_EQ(data->GetAlbedoTextureData()[3 * 2 * 4 - 1], 0);

    // Without a system core there is no size from which the memory could be made.
    RadiosityData incomplete;
    EXPECT_FALSE(incomplete.GetAlbedoTextureData());
    EXPECT_FALSE(incomplete.GetAlbedoTextureSize(width, height));
}

TEST_F(GIDataTest, RegistryKeepsWhatIsWanted)
{
    RadiosityData* first = Load(1);
    EXPECT_EQ(Load(2), first) << "what came first stays";
    // The scene's group is gone after the first commit, so this does nothing.
    manager.CommitPending(2);

    const auto add = [&](uint64_t number)
    {
        // Only the hash is set; the registry needs nothing else to tell items apart.
        RadiosityData data;
        data.systemHash = {{number, 0}};
        manager.AddRadiosityData(3, data);
    };
    for (const uint64_t number : {5, 1, 3, 5})
        add(number);
    EXPECT_EQ(manager.GetSystemHashes().GetCount(), 1U) << "others wait for their scene";
    manager.CommitPending(3);
    // The wall and 1, 3 and 5; the second 5 was a duplicate.
    EXPECT_EQ(manager.GetSystemHashes().GetCount(), 4U);

    SortedHashSet<Hash128> wanted;
    // 8 isn't loaded. It makes the sets differ, but mustn't count as purged.
    for (const uint64_t number : {5, 3, 1, 8})
        wanted.Add({{number, 0}});
    wanted.Add(ToHash(wall.DataHash()));
    EXPECT_EQ(manager.PurgeSystems(wanted), 0U);
    wanted.Erase({{1, 0}});
    EXPECT_EQ(manager.PurgeSystems(wanted), 1U);
    // 5 and the wall go, 3 stays.
    manager.RemoveUnusedSystems([](const Hash128& hash) { return hash.words[0] == 3; });
    ASSERT_EQ(manager.GetSystemHashes().GetCount(), 1U);
    EXPECT_EQ(manager.GetSystemHashes().GetEntries()[0].words[0], 3U);
    EXPECT_EQ(manager.PurgeSystems(SortedHashSet<Hash128>()), 1U);
    EXPECT_FALSE(manager.FindRadiosityData(ToHash(wall.DataHash())));
    add(4); // never committed: freed with the manager
}
