/*
 * Takes one system through the solver manager's whole cycle: its data are written, loaded and
 * committed, the system is allocated, added and lit by a white sky, then solved and removed. Two
 * Output objects stand in for the atlas's textures, so the test can read the texels and count the
 * releases. Commands are queued by the system's id and take effect in Update.
 */
#include "Modules/GlobalIllumination/HLRTManager.h"

#include "GameData/Illumination.h"
#include "Modules/GlobalIllumination/Data/GISceneData.h"
#include "Modules/GlobalIllumination/Data/RadiosityDataManager.h"
#include "Modules/GlobalIllumination/EnlightenThreadGroup.h"
#include "Modules/GlobalIllumination/Systems/AtlasTextureSet.h"
#include "Modules/GlobalIllumination/Systems/AtlasedSystem.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/TemporaryFileSystem.h"

#include <gtest/gtest.h>

using namespace Enlighten;

namespace
{
/// The system's part of an atlas.
struct Output final : IGpuTexture, IGpuTextureUpdater
{
    // The outputs live on the test's stack, so this only counts and deletes nothing.
    void Release() override { ++releaseCount; }
    IGpuTextureUpdater* GetUpdater() override { return this; }
    void* GetData() override { return texels; }
    uint32_t GetRowPitch() const override { return sizeof(texels[0]); }
    bool HasFormat(uint32_t) const override { return true; }

    uint32_t texels[32][32] = {};
    int releaseCount = 0;
};

struct HLRTManagerTest : testing::Test, ObjectSystem, TemporaryFileSystem
{
};
} // namespace

TEST_F(HLRTManagerTest, AnAtlasHearsOfItsSystems)
{
    const GameData::LitRectangle wall{"wall", {0, 0, 0}, {1, 0, 0}, {0, 1, 0}, 32, 32};
    const auto hash = std::bit_cast<Hash128>(wall.DataHash()), guid = std::bit_cast<Hash128>(wall.SystemGuid());
    const TemporaryFolder files;
    for (const auto& [path, bytes] : GameData::Illumination({wall}))
        files.Write(path, bytes);
    const GIKit kit;
    RadiosityDataManager data;
    SortedHashSet<Hash128> systems;
    systems.Add(hash);
    LoadSystemData(data, 0, files.GetPath().c_str(), systems);
    // Loaded data are pending until this call, so the lookup comes after it.
    data.CommitPending(0);
    const RadiosityData& radiosity = *data.FindRadiosityData(hash);

    HLRTManager* manager = HLRTManager::Create({kOutputRGB9E5, true, NewWithLabel<EnlightenThreadGroup>(kMemGI, 3U)});
    Output outputs[2];
    AtlasTextureSet atlas;
    auto* system =
        static_cast<AtlasedSystem*>(manager->AllocateSystem(radiosity.inputWorkspace, radiosity.visibilityData));
    ASSERT_TRUE(manager->AllocateSystemSolutionSpace(*system, radiosity.systemCore, {&outputs[0], &outputs[1]}));
    // The atlas and outputs must be set before the system is added, as later updates write and
    // flag them.
    system->atlas = &atlas;
    system->outputs[0] = &outputs[0];
    system->outputs[1] = &outputs[1];
    ASSERT_TRUE(manager->AddSystem(system));

    // Six faces of one texel, with four floats each.
    const std::vector<float> sky(6UL * 4, 1.0F);
    const Geo::GeoGuid environment{{0, 1}};
    manager->SetEnvironment(environment, 1, sky.data());
    manager->EnqueueSystemCommand(Hash128(), &CpuSystem::SetEnvironment, environment); // there is none
    manager->EnqueueSystemCommand(guid, &CpuSystem::SetEnvironment, environment);
    manager->EnqueueSystemCommand(guid, &CpuSystem::SetRequiredUpdates, 2U);
    manager->Update();
    EXPECT_FALSE(system->IsConverged());
    EXPECT_EQ(system->GetRequiredUpdates(), 2U);
    // The count falls from 2 to 0 as passes are completed, which may take several updates. The
    // limit keeps a stuck solver from hanging the test.
    for (int i = 0; i < 20 && system->GetRequiredUpdates() > 0; ++i)
        manager->Update();
    EXPECT_EQ(system->GetRequiredUpdates(), 0U);
    for (const int output : {AtlasTextureSet::kIrradiance, AtlasTextureSet::kDirectionality})
        EXPECT_TRUE(atlas.isDirty[output] && atlas.isValid[output]) << output;
    // The solver wrote only the two outputs, so the third texture must not be flagged.
    EXPECT_FALSE(atlas.isDirty[AtlasTextureSet::kSurfaces]);
    for (const auto& row : outputs[0].texels)
        for (const uint32_t texel : row)
            ASSERT_NE(texel, 0U) << "every part was solved";

    // Removing the system must release each output once, before the manager itself goes.
    manager->RemoveSystem(ToGeoGuid(guid));
    EXPECT_EQ(outputs[0].releaseCount + outputs[1].releaseCount, 2);
    manager->Release();
}
