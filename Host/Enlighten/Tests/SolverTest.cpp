/*
 * Runs the whole solver on a small scene and checks the light in the lightmaps, in the probes and
 * at single points. The fixture writes generated lighting data to a temporary folder and loads
 * them from there; Start then builds a manager with a white floor, a red wall and two probes. A
 * test changes lights, sky or glow, calls Solve or Update, and reads the results from memory that
 * the fixture owns. SetSky and Solve look up both systems without checking for null, so they need
 * Start first.
 */
#include "GameData/Illumination.h"
#include "Host/Enlighten/MultithreadCpuUpdateManager.h"
#include "Modules/GlobalIllumination/Data/GIKit.h"
#include "Modules/GlobalIllumination/Data/GISceneData.h"
#include "Modules/GlobalIllumination/Data/RadiosityDataManager.h"
#include "Runtime/Math/SphericalHarmonicsL2.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/TemporaryFileSystem.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>

using namespace Enlighten;

namespace
{
/// A lightmap that the game would own.
struct Lightmap final : IGpuTexture, IGpuTextureUpdater
{
    Lightmap(uint32_t width, uint32_t height, uint32_t texelFormat = kTexelRGB9E5)
        : width(width), format(texelFormat), texels(width * height)
    {
    }
    // Nothing to free: the lightmaps are members of the fixture or locals of a test.
    void Release() override {}
    IGpuTextureUpdater* GetUpdater() override { return this; }
    void* GetData() override { return texels.data(); }
    uint32_t GetRowPitch() const override { return width * 4; }
    bool HasFormat(uint32_t texelFormat) const override { return texelFormat == format; }

    /// The mean light of the whole lightmap.
    std::array<float, 3> GetMean() const
    {
        std::array<float, 3> mean = {};
        for (const uint32_t texel : texels)
            for (int channel = 0; channel < 3; ++channel)
            {
                // RGB9E5 has three mantissas of 9 bits and a common exponent: 256 with exponent 16
                // is 256 * 2^(16 - 24) = 1. In the other format alpha is a multiplier up to 5: a
                // channel of 255 with alpha 51 is 1 * 0.2 * 5 = 1.
                const float value = format == kTexelRGB9E5
                                        ? std::ldexp(float(texel >> (9 * channel) & 511), int(texel >> 27) - 24)
                                        : float(texel >> (8 * channel) & 255) / 255 * (float(texel >> 24) / 255) * 5;
                mean[size_t(channel)] += value / float(texels.size());
            }
        return mean;
    }

    uint32_t width, format;
    std::vector<uint32_t> texels;
};
} // namespace

/// A floor that faces up, and a wall beside it. Both are 2 wide.
struct SolverTest : testing::Test, TemporaryFileSystem
{
    // A corner, two edges and the size of the lightmap. The floor covers x from -1 to 1 and z from
    // 0 to 2; the wall rises from its edge at z = 2 to a height of 2.
    const GameData::LitRectangle floor{"floor", {-1, 0, 0}, {2, 0, 0}, {0, 0, 2}, 16, 16};
    const GameData::LitRectangle wall{"wall", {-1, 0, 2}, {2, 0, 0}, {0, 2, 0}, 16, 16};
    // One probe is close above the middle of the floor, the other so high that it sees nothing but
    // the sky.
    const GameData::LitProbes probes{"probes", {{0, 0.5F, 1}, {0, 5000, 0}}};

    GIKit kit;
    RadiosityDataManager data;
    Lightmap floorMap{16, 16}, wallMap{16, 16};
    float probeOutput[2][27] = {};
    // Declared after the data and the lightmaps, so that it is destroyed before them: its solvers
    // keep views of the data and pointers to the textures.
    std::unique_ptr<MultithreadCpuUpdateManager> manager;

    SolverTest()
    {
        SortedHashSet<Hash128> systems, sets;
        for (const auto& [path, bytes] : GameData::Illumination({floor, wall}, {probes}))
            m_Files.Write(path, bytes);
        for (const GameData::LitRectangle* rectangle : {&floor, &wall})
            systems.Add(std::bit_cast<Hash128>(rectangle->DataHash()));
        sets.Add(std::bit_cast<Hash128>(probes.DataHash()));
        LoadSystemData(data, 0, m_Files.GetPath().c_str(), systems);
        LoadProbeSetData(data, 0, m_Files.GetPath().c_str(), sets);
        data.CommitPending(0);
    }

    // Can be called again for a fresh manager. A failed ASSERT_TRUE leaves only this function, not
    // the test that called it.
    void Start(OutputFormat format = kOutputRGB9E5)
    {
        manager = std::make_unique<MultithreadCpuUpdateManager>(UpdateManagerProperties{format});
        manager->SetProperties({1, 1, 0.1F});
        ASSERT_TRUE(AddSystem(floor, floorMap, {255, 255, 255}));
        ASSERT_TRUE(AddSystem(wall, wallMap, {255, 0, 0}));
        ProbeSet* set =
            manager->AllocateProbeSet(data.FindProbeSetData(std::bit_cast<Hash128>(probes.DataHash()))->core,
                                      probeOutput[0], sizeof(probeOutput));
        ASSERT_TRUE(set && manager->AddProbeSet(set));
    }

    RadiosityData& GetData(const GameData::LitRectangle& rectangle)
    {
        return *data.FindRadiosityData(std::bit_cast<Hash128>(rectangle.DataHash()));
    }

    CpuSystem* AddSystem(const GameData::LitRectangle& rectangle, Lightmap& map, std::array<uint8_t, 3> albedo)
    {
        RadiosityData& radiosity = GetData(rectangle);
        CpuSystem* system = manager->AllocateSystem(radiosity.inputWorkspace, radiosity.visibilityData);
        if (!system)
            return nullptr;
        // There is no texture for directions, which is fine while hasDirectionality is off. A
        // system that is refused still belongs to the caller and must be released.
        if (!manager->AllocateSystemSolutionSpace(*system, radiosity.systemCore, {&map, nullptr}) ||
            !manager->AddSystem(system))
        {
            manager->ReleaseSystem(system);
            return nullptr;
        }
        uint32_t width = 0, height = 0;
        radiosity.GetAlbedoTextureSize(width, height);
        uint8_t* texels = radiosity.GetAlbedoTextureData();
        for (uint32_t i = 0; i < width * height * 4; ++i)
            texels[i] = i % 4 == 3 ? 255 : albedo[i % 4];
        EXPECT_TRUE(InitialiseAlbedoBufferFromTexture(radiosity.materialData, {texels, width, height, width * 4},
                                                      radiosity.GetAlbedoBuffer()));
        system->SetMaterialInput(radiosity.GetAlbedoBuffer(), nullptr);
        return system;
    }

    /// Updates the light until nothing changes any more. Returns how many updates that took.
    int Solve()
    {
        int count = 0;
        const auto isConverged = [this] {
            return manager->FindSystem(GetGuid(floor))->IsConverged() &&
                   manager->FindSystem(GetGuid(wall))->IsConverged();
        };
        // Updates at least once, since a system may count as converged before it has looked at a
        // change. A result of 100 means that the light never settled.
        do
            manager->Update();
        while (++count < 100 && !isConverged());
        return count;
    }

    static GeoGuid GetGuid(const GameData::LitRectangle& rectangle)
    {
        return std::bit_cast<GeoGuid>(rectangle.SystemGuid());
    }

    void SetSky(float brightness)
    {
        // Six faces of 8 * 8 texels with four floats each. Handing the sky to the manager isn't
        // enough: each system and probe set must also be told its guid.
        std::vector<float> texels(8UL * 8 * 6 * 4, brightness);
        manager->SetEnvironment({{0, 8}}, 8, texels.data());
        for (const GameData::LitRectangle* rectangle : {&floor, &wall})
            manager->FindSystem(GetGuid(*rectangle))->SetEnvironment({{0, 8}});
        manager->FindProbeSet(std::bit_cast<GeoGuid>(probes.SetGuid()))->SetEnvironment({{0, 8}});
    }

private:
    const TemporaryFolder m_Files;
};

TEST_F(SolverTest, ARedWallMakesTheFloorReddish)
{
    Start();
    InputLight sun;
    sun.kind = kDirectionalLight;
    // It runs parallel to the floor, so whatever light the floor gets has come by way of the wall.
    std::ranges::copy(std::array{0.0F, 0.0F, 1.0F}, sun.direction); // onto the wall alone
    std::ranges::fill(sun.color, 1.0F);
    manager->AddLight(sun);
    EXPECT_FALSE(manager->FindSystem(GetGuid(floor))->IsConverged());
    EXPECT_LT(Solve(), 30);
    const auto [red, green, blue] = floorMap.GetMean();
    // Two squares that meet at a right angle each fill 0.2 of the other's surroundings. The wall
    // sends about 1, so about 0.2 arrives, and a little more from further bounces.
    EXPECT_GT(red, 0.1F);
    EXPECT_LT(red, 0.3F) << "the part of the floor's surroundings that the wall is";
    // Exactly 0, as the wall's albedo has neither green nor blue.
    EXPECT_EQ(green + blue, 0);
    // The lightmap holds only received light, not the sun's own, and a flat wall can't light
    // itself. So this takes a second bounce.
    EXPECT_GT(wallMap.GetMean()[0], 0) << "the floor's light comes back";
    EXPECT_GT(std::abs(probeOutput[0][0]), 0.02F);

    const std::vector<uint32_t> before = floorMap.texels;
    for (int i = 0; i < 3; ++i)
        manager->Update();
    EXPECT_EQ(floorMap.texels, before);
    manager->RemoveLight(sun.guid);
    Solve();
    // Not exactly 0: changes too small for EndShining to pass on may leave a trace.
    EXPECT_LT(floorMap.GetMean()[0] + wallMap.GetMean()[0], 1e-5F);
}

TEST_F(SolverTest, EachKindOfLightReachesWhatItSees)
{
    const float falloff[16] = {0, 0, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1};
    // It hangs 1 above the middle of the floor and looks down. All cases share its guid and none
    // is removed, so the zeros hold only if AddLight replaces the light before.
    const InputLight lamp{.guid = {{1, 1}},
                          .color = {1, 1, 1},
                          .position = {0, 1, 1},
                          .direction = {0, -1, 0},
                          .range = 3,
                          .falloff = falloff,
                          .coneAngle = 1,
                          .innerConeAngle = 0.8F,
                          .axes = {{1, 0, 0}, {0, 0, 1}},
                          .size = {0.1F, 0.1F}};
    const auto with = [&](LightKind kind, auto&& change)
    {
        InputLight light = lamp;
        light.kind = kind;
        change(light);
        return light;
    };
    const auto same = [](InputLight&) {};
    const struct
    {
        const char* name;
        InputLight light;
        // The window has an area of 0.1 * 0.1 = 0.01 and is 1 away, which gives 0.01 / pi. The
        // lamp behind the wall is hidden because its ray to the middle crosses z = 2 at a height
        // of 0.5, where the wall stands.
        float expected; // on the middle of the floor
    } cases[] = {
        {"a lamp above", with(kPointLight, same), 1},
        {"too far away", with(kPointLight, [](InputLight& light) { light.range = 0.5F; }), 0},
        {"below", with(kPointLight, [](InputLight& light) { light.position[1] = -1; }), 0},
        {"behind the wall", with(kPointLight, [](InputLight& light) { light.position[2] = 3; }), 0},
        {"a spot", with(kSpotLight, same), 1},
        {"a spot that looks away", with(kSpotLight, [](InputLight& light) { light.direction[1] = 1; }), 0},
        {"beside the cone", with(kSpotLight, [](InputLight& light) { light.position[0] = 0.9F; }), 0},
        {"the sun", with(kDirectionalLight, same), 1},
        {"the sun behind the wall",
         with(kDirectionalLight, [](InputLight& light) { light.direction[1] = -0.6F, light.direction[2] = -0.8F; }), 0},
        {"a small window", with(kRectangleLight, same), 0.01F / 3.1416F},
        {"nothing", with(kPointLight, [](InputLight& light) { light.position[0] = NAN; }), 0},
    };
    Start();
    for (const auto& test : cases)
    {
        manager->AddLight(test.light);
        manager->Update();
        float color[3];
        // Row 4, column 4, with eight points in a row. Green is compared because the red wall
        // sends none back, so only the lamp counts. Where 0 is expected the tolerance is 0 too,
        // and a NaN would fail.
        manager->GetLitPoint(GetGuid(floor), 4 * 8 + 4, color);
        EXPECT_NEAR(color[1], test.expected, test.expected * 0.1F) << test.name;
    }
}

TEST_F(SolverTest, TellsFromWhereTheLightComes)
{
    Lightmap directions(16, 16, kTexelRGBA8);
    manager = std::make_unique<MultithreadCpuUpdateManager>(UpdateManagerProperties{kOutputRGB9E5, true});
    const RadiosityData& radiosity = GetData(floor);
    CpuSystem* system = manager->AllocateSystem(radiosity.inputWorkspace, radiosity.visibilityData);
    ASSERT_TRUE(manager->AllocateSystemSolutionSpace(*system, radiosity.systemCore, {&floorMap, &directions}));
    ASSERT_TRUE(manager->AddSystem(system));
    std::vector<float> sky(6UL * 4);
    // The second face has a single texel here, and only its red is set.
    sky[1 * 4] = 1; // from the left
    manager->SetEnvironment({{0, 1}}, 1, sky.data());
    system->SetEnvironment({{0, 1}});
    // Solve would ask for the wall, which isn't there. One update is enough, as the sky reaches
    // the lightmap without a bounce.
    manager->Update();
    // A texel beside the middle. Its bytes stand for -1 to 1, so x is far to the left and z, at
    // about 128, is near 0.
    const uint32_t texel = directions.texels[8 * 16 + 8];
    EXPECT_LT(texel & 255, 40U);
    EXPECT_NEAR(texel >> 16 & 255, 128, 16);
    EXPECT_EQ(texel >> 24, 255U);
}

TEST_F(SolverTest, SurfacesGlowAsTheyAreTold)
{
    Start();
    RadiosityData& radiosity = GetData(wall);
    const auto setGlow = [&](float brightness)
    {
        const GeoGuid surface = std::bit_cast<GeoGuid>(wall.SurfaceGuid());
        uint32_t width = 0, height = 0;
        radiosity.GetAlbedoTextureSize(width, height);
        EXPECT_TRUE(SetMaterialEmissiveColour(radiosity.GetDynamicMaterialWorkspace(), radiosity.materialData, surface,
                                              {brightness, 0, brightness, 1}));
        EXPECT_TRUE(InitialiseEmissiveBufferFromTexture(radiosity.GetDynamicMaterialWorkspace(), radiosity.materialData,
                                                        {radiosity.GetEmissiveTextureData(), width, height, width * 8},
                                                        radiosity.GetEmissiveBuffer()));
        // Null keeps the red albedo that AddSystem has set.
        manager->FindSystem(GetGuid(wall))->SetMaterialInput(nullptr, radiosity.GetEmissiveBuffer());
        Solve();
        return floorMap.GetMean();
    };
    const std::array<float, 3> dim = setGlow(1), bright = setGlow(3);
    EXPECT_GT(dim[0], 0.1F);
    // The glow is as red as it is blue, but only red survives the way from the floor back to the
    // wall and out again.
    EXPECT_GE(dim[0], dim[2]) << "the red wall reflects red alone";
    // Light adds up, so three times the glow must give three times the light.
    EXPECT_NEAR(bright[0], 3 * dim[0], dim[0] * 0.02F);
    // The guid of the system instead of that of the surface, which the material data don't know.
    EXPECT_FALSE(SetMaterialEmissiveColour(radiosity.GetDynamicMaterialWorkspace(), radiosity.materialData,
                                           GetGuid(wall), {1, 1, 1, 1}));
}

TEST_F(SolverTest, AWhiteSkyIsWhite)
{
    Start();
    SetSky(1);
    Solve();
    EXPECT_NEAR(floorMap.GetMean()[0], 1, 0.1F) << "what the wall hides, it gives back";
    // The wall takes the place of about 0.2 of the sky and sends back red alone, so green stays
    // near 0.8.
    EXPECT_LT(floorMap.GetMean()[1], 0.9F);
    SphericalHarmonicsL2 probe;
    std::ranges::copy(probeOutput[1], probe.sh);
    const Vector3f directions[] = {{0, 1, 0}, {1, 0, 0}, {0, -1, 0}, {0.6F, 0, 0.8F}};
    Vector4f colors[4];
    probe.Evaluate(directions, 4, colors);
    for (const Vector4f& color : colors)
        EXPECT_NEAR(color.x, 1, 0.02F) << "nothing is near";

    manager->RemoveEnvironment({{0, 8}});
    Solve();
    EXPECT_LT(floorMap.GetMean()[0], 1e-5F);
}

TEST_F(SolverTest, BothFormatsTellTheSame)
{
    Start();
    SetSky(1.5F);
    Solve();
    // Must be taken before the maps are replaced. The maps keep their addresses, and the old
    // manager isn't updated again before Start replaces it.
    const std::array<float, 3> expected = floorMap.GetMean();
    floorMap = Lightmap(16, 16, kTexelRGBA8);
    wallMap = floorMap;
    Start(kOutputRGBM);
    SetSky(1.5F);
    Solve();
    for (size_t channel = 0; channel < 3; ++channel)
        EXPECT_NEAR(floorMap.GetMean()[channel], expected[channel], 0.01F);
}

TEST_F(SolverTest, RefusesWhatDoesNotFit)
{
    Start();
    EXPECT_FALSE(AddSystem(floor, floorMap, {})) << "once more";
    Lightmap other(16, 16, kTexelRGBA8);
    // Otherwise the next attempt would be refused for being a duplicate, not for its format.
    manager->RemoveSystem(GetGuid(floor));
    {
        const CapturedLog log;
        EXPECT_FALSE(AddSystem(floor, other, {}));
        EXPECT_EQ(log.GetText(), "SetGpuTexture: incompatible texture format\n");
    }
    // These are the loaded data themselves, so every change below has to be undone.
    RadSystemCore& core = *GetData(floor).systemCore;
    core.outputHeight = 17;
    EXPECT_FALSE(AddSystem(floor, floorMap, {}));
    core.outputHeight = 16;
    std::swap(core.guid, GetData(wall).systemCore->guid);
    EXPECT_FALSE(AddSystem(floor, floorMap, {}));
    std::swap(core.guid, GetData(wall).systemCore->guid);

    // Numbers that lead out of the tables.
    for (DataBlock* block : {&core.blocks[0], &core.blocks[2], &GetData(floor).inputWorkspace->blocks[0]})
    {
        // One word at a time becomes the largest count or index, or a NaN where a float is read.
        // In the input points, 400 words cover the header's 4 and the 7 of each of the first 56
        // points.
        auto* const words = static_cast<uint32_t*>(block->data);
        for (int32_t i = 0; i < std::min(block->length / 4, 400); ++i)
        {
            const uint32_t before = std::exchange(words[i], 0xFFFFFFFF);
            // Some of these are rightly accepted, such as a texel that becomes kNoTexel. So the
            // result isn't checked; the update just has to get through.
            if (AddSystem(floor, floorMap, {}))
            {
                manager->Update();
                manager->RemoveSystem(GetGuid(floor));
            }
            words[i] = before;
        }
    }
    // With everything restored the floor fits again, so the refusals were due to the changes.
    EXPECT_TRUE(AddSystem(floor, floorMap, {}));
    const ProbeSetData& set = *data.FindProbeSetData(std::bit_cast<Hash128>(probes.DataHash()));
    // One float less than the 2 * 27 that the probes need.
    EXPECT_FALSE(manager->AllocateProbeSet(set.core, probeOutput[0], sizeof(probeOutput) - 4));
}
