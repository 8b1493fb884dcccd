#include "Modules/VFX/Batches/VFXBatchedEffect.h"
#include "Modules/VFX/Tests/EffectSystem.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"

#include <cmath>

namespace
{
struct VFXManagerTest : testing::Test, EffectSystem
{
    static VisualEffectAsset& MakeAssetWithMode(int32_t updateMode)
    {
        GameData::StoredObject stored = GameData::VisualEffectAsset("Lanterns");
        stored["m_Infos"]["m_UpdateMode"] = updateMode;
        stored["m_Infos"]["m_CullingFlags"] = 0; // nobody sees them
        return MakeAsset(stored);
    }
};
} // namespace

TEST_F(VFXManagerTest, IsStoredWhole)
{
    GameData::StoredObject stored = GameData::DefaultVFXManager();
    VFXManager& loaded = *MakeObject<VFXManager>();
    ExpectStoredAs(loaded, stored);

    const struct
    {
        float step, delta, scrub;
        uint32_t stepCount;
        float resultingScrub;
    } cases[] = {
        {0, 0.05F, 30, 500, 30}, {0, 0.05F, 0.001F, 500, 0.05F}, {0.1F, 0.05F, 30, 1, 30}, {0.01F, 1, 0.5F, 100, 1}};
    for (const auto& [step, delta, scrub, stepCount, resultingScrub] : cases)
    {
        SCOPED_TRACE(scrub);
        stored["m_FixedTimeStep"] = step;
        stored["m_MaxDeltaTime"] = delta;
        stored["m_MaxScrubTime"] = scrub;
        ReadStored(loaded, stored);
        EXPECT_EQ(loaded.GetMaxStepCount(), stepCount);
        EXPECT_FLOAT_EQ(loaded.GetMaxScrubTime(), resultingScrub);
    }
    loaded.SetFixedTimeStep(-1);
    EXPECT_EQ(loaded.GetFixedTimeStep(), 0.0001F);
}

TEST_F(VFXManagerTest, TimeRunsInFixedSteps)
{
    VisualEffect& effect = MakeEffect(MakeAssetWithMode(kVFXExactFixedTimeStep));
    constexpr float kStep = 1.0F / 60;
    float last = effect.GetTime();
    const auto count = [&](double delta)
    {
        Frame(delta);
        const float steps = (effect.GetTime() - last) / kStep;
        last = effect.GetTime();
        return int(steps + 0.5F);
    };
    // Rounded, and what is left or was too much counts in the next frame.
    for (const int steps : {1, 2, 1, 2, 1})
        EXPECT_EQ(count(0.024), steps);
    EXPECT_EQ(count(0.3), 3); // as many as there may be
    effect.SetPaused(true);
    EXPECT_EQ(count(0.05), 0);
    effect.AdvanceOneFrame();
    EXPECT_GE(count(0.05), 3);
    EXPECT_EQ(count(0.05), 0);
    effect.SetPaused(false);
    manager.SetFixedTimeStep(INFINITY);
    EXPECT_EQ(count(0.05), 0);
    manager.SetFixedTimeStep(kStep);
    EXPECT_GE(count(0.05), 3);
    effect.SetPlayRate(INFINITY); // by a script that divides by 0
    EXPECT_EQ(count(0.05), 0);
    effect.SetPlayRate(2);
    EXPECT_EQ(count(kStep) % 2, 0);
    EXPECT_LT(effect.GetTime(), 10);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(VFXManagerTest, EffectsGoOnWhateverThreadUpdatesThem)
{
    VisualEffectAsset& asset = MakeAssetWithMode(kVFXDeltaTime);
    std::vector<VisualEffect*> effects;
    for (int i = 0; i < 100; ++i)
        effects.push_back(&MakeEffect(asset));
    for (int i = 0; i < 10; ++i)
        Frame(0.01);
    for (const VisualEffect* effect : effects)
        EXPECT_EQ(effect->GetTime(), effects[0]->GetTime());
    EXPECT_GT(effects[0]->GetTime(), 0.08F);

    // Without its asset an effect has nothing to play.
    DestroyObjectHighLevel(&asset);
    EXPECT_FALSE(effects[0]->HasInstance());
    EXPECT_TRUE(manager.GetBatchedEffects().empty());
    Frame(0.01);
}

TEST_F(VFXManagerTest, TakesBuffersOfTheMainCameraAlone)
{
    Camera& camera = Add<Camera>(MakeGameObject("Eye", Vector3f::kZero));
    manager.SetCameraBuffer(camera, 3, nullptr, 0, 0, 4, 4); // nobody needs it
    EXPECT_EQ(log.TakeText(), "");
    EXPECT_EQ(VFXCameraRecord::GetBufferIndex(4), 2u);
    EXPECT_EQ(log.TakeText(), "");
    EXPECT_EQ(VFXCameraRecord::GetBufferIndex(0x1B), VFXCameraRecord::kBufferCount);
    EXPECT_EQ(log.TakeText(), "Invalid value for bufferType: 1b. One and only one type bit should be set\n");
}
