#include "Runtime/Lighting/LightProbes/LightProbes.h"

#include "GameData/Lighting.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/LightProbeContext.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

namespace
{
int s_ChangeCount;

struct LightProbesTest : testing::Test, JobThreads, ScriptingSystem
{
    LightProbesTest()
    {
        SetManagerPtrInContext(kGraphicsSettings, MakeObject<GraphicsSettings>());
        auto* const settings = MakeObject<RenderSettings>();
        settings->Reset();
        SetManagerPtrInContext(kRenderSettings, settings);
        GlobalCallbacks::Get().lightProbesChanged.Register(&CountChange);
        s_ChangeCount = 0;
    }
    ~LightProbesTest() override
    {
        GetCurrentLightProbes().Clear();
        GlobalCallbacks::Get().lightProbesChanged.Unregister(&CountChange);
    }

    static void CountChange() { ++s_ChangeCount; }

    /// The corners of a cube, with a set of their own and one brightness.
    static LightProbes& MakeCube(float x, float brightness, uint32_t hash, float size = 1)
    {
        std::vector<std::array<float, 3>> positions;
        for (int i = 0; i < 8; ++i)
            positions.push_back({x + (i & 1 ? size : 0), i & 2 ? size : 0, i & 4 ? size : 0});
        GameData::StoredObject stored = GameData::LightProbes(positions);
        GameData::Field& set = stored["m_Data"]["m_ProbeSets"].Append();
        set["m_Hash"]["bytes[0]"] = hash;
        set["m_Size"] = 8;
        for (int i = 0; i < 8; ++i)
        {
            stored["m_BakedCoefficients"].Append()["sh[ 0]"] = brightness;
            GameData::Field& occlusion = stored["m_BakedLightOcclusion"].Append();
            occlusion["m_ProbeOcclusionLightIndex"][1] = 7;
            occlusion["m_Occlusion"][1] = i & 1 ? 1.0F : 0.0F;
            occlusion["m_OcclusionMaskChannel"][1] = 2;
        }
        LightProbes& probes = *MakeObject<LightProbes>();
        ReadStored(probes, stored);
        return probes;
    }

    /// The red that comes from everywhere, at a place.
    static float GetLight(const Vector3f& position, LightProbeMode mode = kLightProbesAll)
    {
        LightProbeContext context;
        context.Init();
        LightProbeSample sample;
        context.FindTetrahedron(position, -1, sample);
        return context.GetInterpolatedProbe(sample, mode).sh[0];
    }
};
} // namespace

TEST_F(LightProbesTest, AreStored)
{
    LightProbes& probes = *MakeObject<LightProbes>();
    GameData::StoredObject stored = GameData::LightProbes();
    EXPECT_EQ(DescribeLayout(probes), DescribeLayout(stored));
    FillWithDistinctValues(stored);
    GameData::Field& data = stored["m_Data"];
    GameData::Field& cells = data["m_Tetrahedralization"]["m_Tetrahedra"];
    for (size_t i = 0; i < cells.Size(); ++i)
        for (const char* neighbor : {"neighbors[0]", "neighbors[1]", "neighbors[2]", "neighbors[3]"})
            cells[i][neighbor] = 1 - int(i);
    for (size_t i = 0; i < data["m_ProbeSets"].Size(); ++i)
    {
        data["m_ProbeSets"][i]["m_Offset"] = i;
        data["m_ProbeSets"][i]["m_Size"] = 1;
    }
    data["m_NonTetrahedralizedProbeSetIndexMap"][0]["second"] = 1;
    for (const char* list : {"m_ProbeOcclusionLightIndex", "m_Occlusion", "m_OcclusionMaskChannel"})
        for (size_t i = 0; i < 2; ++i)
            EXPECT_EQ(stored["m_BakedLightOcclusion"][i][list].Size(), 4);
    ReadStored(probes, stored);
    EXPECT_EQ(WriteStored(probes), StoredBytes(stored));

    // Two of four values; the others stay.
    stored["m_BakedLightOcclusion"][0]["m_Occlusion"] = std::vector<float>{0.25F, 0.5F};
    ReadStoredWithTypeTree(probes, stored);
    EXPECT_EQ(probes.GetBakedLightOcclusion()[0].m_Occlusion[1], 0.5F);
    EXPECT_EQ(probes.GetBakedLightOcclusion()[0].m_Occlusion[3], 1);

    Hash128 key;
    memcpy(key.GetBytes(), StoredBytes({.fields = {data["m_NonTetrahedralizedProbeSetIndexMap"][0]["first"]}}).data(),
           16);
    EXPECT_EQ(probes.FindNonTetrahedralizedProbeSet(key), std::pair(1, 1));
    EXPECT_EQ(probes.FindNonTetrahedralizedProbeSet({}), std::pair(-1, 0));
}

TEST_F(LightProbesTest, SeveralAssetsLightTogetherOnceAsked)
{
    LightProbesManager& manager = GetCurrentLightProbes();
    EXPECT_EQ(GetLight({0, 0, 0}), GetRenderSettings().GetFinalAmbientProbe().sh[0]);
    const LightProbes& left = MakeCube(0, 1, 1);
    const LightProbes& right = MakeCube(10, 3, 2);
    manager.AddLightProbes(left);
    manager.AddLightProbes(left);
    EXPECT_EQ(s_ChangeCount, 1);
    manager.AddLightProbes(right);
    EXPECT_EQ(manager.GetSharedData().data.GetProbeCount(), 8);
    EXPECT_FALSE(manager.GetSharedData().data.HasCells()); // this asset was baked without

    TetrahedralizeCurrentLightProbes(false);
    EXPECT_EQ(manager.GetSharedData().data.GetProbeCount(), 16);
    EXPECT_NEAR(GetLight({0.5F, 0.5F, 0.5F}), 1, 1e-5F);
    EXPECT_NEAR(GetLight({5.5F, 0.5F, 0.5F}), 2, 1e-4F);
    EXPECT_NEAR(GetLight({10.5F, 0.5F, 0.5F}), 3, 1e-5F);

    manager.RemoveLightProbes(ComputeLightProbesHash(left));
    TetrahedralizeCurrentLightProbes(false);
    EXPECT_EQ(manager.GetSharedData().data.GetProbeCount(), 16);
    manager.RemoveLightProbes(ComputeLightProbesHash(left));
    manager.RemoveLightProbes(ComputeLightProbesHash(left));
    EXPECT_EQ(manager.GetSharedData().data.GetProbeCount(), 16);
    TetrahedralizeCurrentLightProbes(false);
    EXPECT_EQ(manager.GetSharedData().data.GetProbeCount(), 8);
    EXPECT_NEAR(GetLight({10.5F, 0.5F, 0.5F}), 3, 1e-5F) << "the last one has cells, too";
}

TEST_F(LightProbesTest, LaterProbesReplaceThoseAtTheSamePlace)
{
    LightProbesManager& manager = GetCurrentLightProbes();
    manager.AddLightProbes(MakeCube(0, 1, 1));
    manager.AddLightProbes(MakeCube(1.01F, 3, 2)); // has a side in common with the first
    manager.AddLightProbes(MakeCube(0.02F, 5, 3));
    TetrahedralizeCurrentLightProbes(false);
    const SharedLightProbeData& all = manager.GetSharedData();
    ASSERT_EQ(all.data.GetProbeCount(), 12);
    EXPECT_EQ(all.coefficients[0].sh[0], 5);
    EXPECT_EQ(all.coefficients[11].sh[0], 3);
    ASSERT_EQ(all.data.m_ProbeSets.size(), 2);
    EXPECT_EQ(all.data.m_ProbeSets[1].m_Offset, 8);
    EXPECT_EQ(all.data.m_ProbeSets[1].m_Size, 4);
}

TEST_F(LightProbesTest, TheSamePlaceHasAnotherLightByNight)
{
    LightProbesManager& manager = GetCurrentLightProbes();
    const LightProbes& day = MakeCube(0, 5, 1);
    manager.AddLightProbes(day);
    manager.AddLightProbes(MakeCube(0, 1, 1));
    TetrahedralizeCurrentLightProbes(false);
    EXPECT_NEAR(GetLight({0.5F, 0.5F, 0.5F}), 1, 1e-5F);
    manager.RemoveLightProbes(ComputeLightProbesHash(day));
    TetrahedralizeCurrentLightProbes(false);
    EXPECT_NEAR(GetLight({0.5F, 0.5F, 0.5F}), 1, 1e-5F);
}

TEST_F(LightProbesTest, LateCellsDoNotBringBackOldScenes)
{
    LightProbesManager& manager = GetCurrentLightProbes();
    manager.AddLightProbes(MakeCube(0, 1, 1));
    manager.AddLightProbes(MakeCube(10, 3, 2));
    TetrahedralizeCurrentLightProbes(true);
    manager.Clear();
    manager.AddLightProbes(MakeCube(20, 7, 3));
    GetBackgroundJobQueue()->CompleteAllJobs();
    GetBackgroundJobQueue()->ExecuteMainThreadTasks();
    EXPECT_EQ(manager.GetSharedData().coefficients[0].sh[0], 7);

    manager.AddLightProbes(MakeCube(30, 9, 4));
    TetrahedralizeCurrentLightProbes(true);
    GetBackgroundJobQueue()->CompleteAllJobs();
    EXPECT_EQ(manager.GetSharedData().data.GetProbeCount(), 8);
    GetBackgroundJobQueue()->ExecuteMainThreadTasks();
    EXPECT_EQ(manager.GetSharedData().data.GetProbeCount(), 16);
}

TEST_F(LightProbesTest, LightAndShadowsAreBlended)
{
    LightProbesManager& manager = GetCurrentLightProbes();
    manager.AddLightProbes(MakeCube(0, 1, 1));
    manager.AddLightProbes(MakeCube(10, 1, 2));
    TetrahedralizeCurrentLightProbes(false);
    auto realtime = Adopt(NewWithLabel<RealtimeProbeLight>(kMemGI, 16, kMemGI));
    for (SphericalHarmonicsL2& probe : realtime->coefficients)
        probe.sh[0] = 0.5F;
    EXPECT_EQ(GetLight({0.5F, 0.5F, 0.5F}, kLightProbesRealtime), 0);
    manager.SetRealtimeLight(realtime.Get(), false);
    EXPECT_NEAR(GetLight({0.5F, 0.5F, 0.5F}, kLightProbesRealtime), 0.5F, 1e-5F);
    EXPECT_NEAR(GetLight({0.5F, 0.5F, 0.5F}, kLightProbesAll), 1.5F, 1e-5F);
    EXPECT_EQ(GetLight({0.5F, 0.5F, 0.5F}, kLightProbesAmbient), 0);
    manager.SetRealtimeLight(nullptr, false);
    EXPECT_TRUE(manager.GetRealtimeLight());

    GetRenderSettings().SetAmbientSkyColor({1, 1, 1, 1});
    LightProbeContext frame;
    frame.Init();
    const CapturedLog log;
    manager.SetBakedCoefficients(dynamic_array<SphericalHarmonicsL2>(3));
    EXPECT_EQ(log.GetText(), "Trying to set 3 coefficients, but number of probes is 16.\n");
    EXPECT_EQ(manager.GetSharedData().coefficients[2].sh[0], 0);
    EXPECT_EQ(manager.GetSharedData().coefficients[3].sh[0], 1);

    LightProbeSample sample;
    ASSERT_TRUE(frame.FindTetrahedron({0.25F, 0.5F, 0.5F}, -1, sample));
    EXPECT_NEAR(frame.GetInterpolatedProbe(sample, kLightProbesBaked).sh[0], 1, 1e-5F);
    manager.ForgetRealtimeLight();
    realtime = {};
    EXPECT_NEAR(frame.GetInterpolatedProbe(sample, kLightProbesRealtime).sh[0], 0.5F, 1e-5F) << "scripts keep it, too";
    const Vector4f occlusion = frame.GetInterpolatedProbeOcclusion(sample);
    EXPECT_NEAR(occlusion.z, 0.25F, 1e-5F);
    EXPECT_EQ(occlusion.x, 1);
    EXPECT_NEAR(frame.GetOcclusionForLight(sample, 7), 0.25F, 1e-5F);
    EXPECT_NEAR(frame.GetOcclusionForLight(sample, 8), 1, 1e-5F);

    EXPECT_FALSE(frame.FindTetrahedron({0, 5, 0}, -1, sample)); // above all probes
    EXPECT_EQ(frame.GetOcclusionForLight(sample, 7), 1);
    EXPECT_NEAR(frame.GetInterpolatedProbe(sample, kLightProbesAll).sh[0], 1, 1e-4F) << "the ambient light";
    GetGraphicsSettings().m_LightProbeOutsideHullStrategy = 0;
    frame.Init();
    EXPECT_TRUE(frame.FindTetrahedron({0, 5, 0}, -1, sample));
    EXPECT_NEAR(frame.GetInterpolatedProbe(sample, kLightProbesBaked).sh[0], 1, 1e-4F);
}

TEST_F(LightProbesTest, LightOfScriptsStaysWhenScenesCome)
{
    LightProbesManager& manager = GetCurrentLightProbes();
    const auto setLight = [&](float brightness)
    {
        dynamic_array<SphericalHarmonicsL2> light(manager.GetSharedData().coefficients, kMemTempAlloc);
        for (SphericalHarmonicsL2& probe : light)
            probe.sh[0] = brightness;
        manager.SetBakedCoefficients(light);
    };
    manager.AddLightProbes(MakeCube(0, 1, 1));
    setLight(0.25F);
    manager.AddLightProbes(MakeCube(10, 3, 2));
    TetrahedralizeCurrentLightProbes(true);
    setLight(0.5F); // while the cells are made
    GetBackgroundJobQueue()->CompleteAllJobs();
    GetBackgroundJobQueue()->ExecuteMainThreadTasks();
    EXPECT_NEAR(GetLight({0.5F, 0.5F, 0.5F}), 0.5F, 1e-5F);
    EXPECT_NEAR(GetLight({10.5F, 0.5F, 0.5F}), 3, 1e-5F);
    TetrahedralizeCurrentLightProbes(false);
    EXPECT_NEAR(GetLight({0.5F, 0.5F, 0.5F}), 0.5F, 1e-5F);

    manager.AddLightProbes(MakeCube(1.01F, 3, 3)); // has a side in common with the first
    TetrahedralizeCurrentLightProbes(false);
    setLight(0.125F);
    TetrahedralizeCurrentLightProbes(false);
    for (const SphericalHarmonicsL2& probe : manager.GetSharedData().coefficients)
        EXPECT_EQ(probe.sh[0], 0.125F);
}
