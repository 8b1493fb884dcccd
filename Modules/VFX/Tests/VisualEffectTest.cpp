#include "GameData/StoredEffect.h"
#include "Modules/VFX/Renderer/VFXRenderer.h"
#include "Modules/VFX/Tests/EffectSystem.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Serialize/PPtrRemapTransfer.h"
#include "Tests/Support/ScriptingSystem.h"

#include <set>

using GameData::StoredEffect;

namespace
{
struct VisualEffectTest : testing::Test, EffectSystem, TestScripts
{
    VisualEffectTest() { log.TakeText(); }

    /// Exposes a number, which is 20, and a buffer.
    static VisualEffectAsset& MakeAssetWithRate(uint32_t preWarmStepCount = 0, int cullingFlags = 0,
                                                int32_t instanceID = 0)
    {
        GameData::StoredObject stored = GameData::VisualEffectAsset("Lanterns");
        GameData::Field& infos = stored["m_Infos"];
        infos["m_UpdateMode"] = int(kVFXDeltaTime);
        infos["m_PreWarmStepCount"] = preWarmStepCount;
        infos["m_CullingFlags"] = cullingFlags; // nobody sees it
        const auto expose = [&](const char* name, VFXValueType type, int valueIndex)
        {
            GameData::Field& expressions = infos["m_Expressions"]["m_Expressions"];
            GameData::Field& expression = expressions.Append();
            expression["op"] = int(kVFXExternalValue);
            expression["valueIndex"] = valueIndex;
            expression["data[3]"] = int(type);
            GameData::Field& mapping = infos["m_ExposedExpressions"].Append();
            mapping["nameId"] = name;
            mapping["index"] = valueIndex; // it comes as the first, and the other as the second
        };
        expose("Rate", kVFXValueFloat, 0);
        expose("Points", kVFXValueGraphicsBuffer, 1);
        GameData::Field& value = infos["m_PropertySheet"]["m_Float"]["m_Array"].Append();
        value["m_ExpressionIndex"] = 0;
        value["m_Value"] = 20;
        return MakeAsset(stored, instanceID);
    }
    static void SetRate(VisualEffect& effect, float rate)
    {
        VFXExposedValues& values = effect.GetExposedValues();
        values.rows[0].isOverridden = true;
        values.values.Set(values.rows[0].valueIndex, rate);
    }
    static float GetRate(VisualEffect& effect) { return effect.GetValueStore().Get<float>(0); }
};
} // namespace

TEST_F(VisualEffectTest, IsStoredWhole)
{
    VisualEffect& effect = *MakeObject<VisualEffect>();
    GameData::StoredObject stored = GameData::VisualEffect({});
    stored.fields.insert(stored.fields.begin(), {GameData::Reference("m_GameObject", "GameObject", {}, 0x41),
                                                 GameData::UInt8("m_Enabled", 0, 0x101).Align()});
    EXPECT_EQ(DescribeLayout(effect), DescribeLayout(stored));
    FillWithDistinctValues(stored);
    stored["m_GameObject"] = GameData::ObjectRef();
    for (const char* flag : {"m_InitialEventNameOverriden", "m_ResetSeedOnPlay", "m_AllowInstancing"})
        stored[flag] = 1;
    GameData::Field& gradients = stored["m_PropertySheet"]["m_Gradient"]["m_Array"];
    for (size_t i = 0; i < gradients.Size(); ++i)
        for (const char* count : {"m_NumColorKeys", "m_NumAlphaKeys"})
            gradients[i]["m_Value"][count] = 8;
    ReadStored(effect, stored);
    EXPECT_EQ(WriteStored(effect), StoredBytes(stored));
}

TEST_F(VisualEffectTest, KeepsWhatScriptsHaveSet)
{
    VisualEffect& effect = MakeEffect(MakeAssetWithRate());
    SetRate(effect, 5);
    effect.Reinit(true);
    EXPECT_EQ(GetRate(effect), 5);
    effect.SetVisualEffectAsset(&MakeAssetWithRate());
    EXPECT_EQ(GetRate(effect), 5);
    effect.ResetOverride(FastPropertyName("Rate"));
    EXPECT_EQ(GetRate(effect), 20);
    SetRate(effect, 5);
    effect.RecreateData();
    EXPECT_EQ(GetRate(effect), 20);
}

TEST_F(VisualEffectTest, TellsWhichAssetsItUses)
{
    StoredEffect stored;
    StoredEffect::Map(stored.infos["m_ExposedExpressions"], "Shape", stored.AddExpression(kVFXValueMesh));
    VisualEffect& effect = MakeEffect(MakeAsset(stored.stored));
    const int32_t mesh = Mesh::Create()->GetInstanceID();
    effect.GetValueStore().SetObject(effect.GetExposedValues().rows[0].valueIndex, mesh); // as scripts do

    struct Collector final : InstanceIDRemapper
    {
        int32_t Remap(int32_t instanceID, uint32_t) override { return *used.insert(instanceID).first; }

        std::set<int32_t> used;
    } collector;
    PPtrRemapTransfer transfer(kTransferForUnusedAssets, collector, false);
    effect.VirtualTransferRemapPPtrs(transfer);
    EXPECT_TRUE(collector.used.contains(mesh));
    EXPECT_TRUE(collector.used.contains(effect.GetVisualEffectAsset().GetInstanceID()));
}

TEST_F(VisualEffectTest, DoesWhatItIsAskedForWithTheNextFrame)
{
    VisualEffect& effect = MakeEffect(MakeAssetWithRate(4));
    EXPECT_EQ(effect.GetState(), VisualEffect::kInitialEventQueued);
    Frame(0);
    EXPECT_EQ(effect.GetState(), VisualEffect::kPlayed);
    EXPECT_NEAR(effect.GetTime(), 4 * 0.05F, 0.0001F); // warmed up
    effect.Simulate(3, 0.5F);
    effect.Simulate(0, 0.5F);
    effect.SendEvent(FastPropertyName("OnNothing"), nullptr);
    EXPECT_TRUE(effect.IsForcedStepPending());
    Frame(0);
    EXPECT_NEAR(effect.GetTime(), 0.2F + 1.5F, 0.0001F);
    EXPECT_FALSE(effect.IsForcedStepPending());

    // It begins anew when it is switched on again.
    effect.SetEnabled(false);
    effect.SetEnabled(true);
    EXPECT_EQ(effect.GetTime(), 0);
    EXPECT_EQ(effect.GetState(), VisualEffect::kInitialEventQueued);

    // What would take too long goes on in the next frames, and so does what comes after it.
    effect.Simulate(4192, 0.5F);
    effect.Simulate(1, 1000);
    for (const double time : {2046.2, 2078.2, 3096.2, 3096.2}) // the first steps are the asset's own
    {
        Frame(0);
        EXPECT_NEAR(effect.GetTime(), time, 0.01);
    }
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(VisualEffectTest, StandsStillUnseenUntilAScriptSimulatesIt)
{
    VisualEffect& effect = MakeEffect(MakeAssetWithRate(0, kVFXCullSimulation | kVFXCullBoundsUpdate));
    Frame(0); // the first one counts as seen
    const double start = effect.GetTime();
    Frame(0.04);
    EXPECT_TRUE(effect.IsCulled());
    EXPECT_EQ(effect.GetTime(), start);
    effect.Simulate(3, 0.5F);
    for (int i = 0; i < 2; ++i)
    {
        Frame(0.04);
        EXPECT_NEAR(effect.GetTime(), start + 1.5, 1e-6);
        EXPECT_FALSE(effect.IsForcedStepPending());
    }
}

TEST_F(VisualEffectTest, GathersNoEventsWhileNobodySeesIt)
{
    VisualEffect& effect = MakeEffect(MakeAssetWithRate(0, kVFXCullSimulation | kVFXCullBoundsUpdate));
    for (int i = 0; i < 3; ++i)
        Frame(0.01);
    const auto sendMany = [&]
    {
        for (int i = 0; i < 2000; ++i)
            effect.SendEvent(FastPropertyName("OnNothing"), nullptr);
        return effect.IsForcedStepPending();
    };
    EXPECT_TRUE(sendMany());
    Frame(0.01);
    EXPECT_FALSE(effect.IsForcedStepPending());
    effect.SetEnabled(false);
    EXPECT_FALSE(sendMany());
}

TEST_F(VisualEffectTest, PlaysAnAssetThatGoesAndComesBack)
{
    VisualEffectAsset& asset = MakeAssetWithRate();
    const int32_t assetID = asset.GetInstanceID();
    VisualEffect& effect = MakeEffect(asset);
    SetRate(effect, 5);
    DestroyObjectHighLevel(&asset);
    for (int i = 0; i < 20; ++i)
        Frame(0.01);
    EXPECT_FALSE(effect.HasInstance());

    // Its bundle is loaded again.
    VisualEffectAsset& sameAsset = MakeAssetWithRate(0, 0, assetID);
    for (int i = 0; i < 20; ++i)
        Frame(0.01);
    EXPECT_EQ(effect.GetState(), VisualEffect::kPlayed);
    EXPECT_EQ(GetRate(effect), 5);

    DestroyObjectHighLevel(&sameAsset);
    MakeAssetWithRate(0, 0, assetID);
    effect.SetEnabled(false);
    effect.SetEnabled(true);
    EXPECT_TRUE(effect.HasInstance()); // at once
}

TEST_F(VisualEffectTest, HasARendererBesideIt)
{
    VisualEffect& effect = MakeEffect(MakeAssetWithRate());
    VFXRenderer* const renderer = effect.GetGameObject().GetComponent<VFXRenderer>();
    ASSERT_TRUE(renderer);
    EXPECT_EQ(effect.GetRenderer(), renderer);
    EXPECT_EQ(renderer->batch, effect.GetInstance().batch);
    effect.SetEnabled(false);
    EXPECT_FALSE(renderer->GetEnabled());
}

TEST_F(VisualEffectTest, ObeysScripts)
{
    MakeEffect(MakeAssetWithRate());
    RunScript("Game.VisualEffectCalls", "Values");
    EXPECT_EQ(log.GetText(), "Value type for 'Rate' is incorrect\n");
    RunScript("Game.VisualEffectCalls", "Asset");
}
