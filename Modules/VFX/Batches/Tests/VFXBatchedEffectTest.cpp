/*
 * Checks how effects that share an asset are put into batches, how long empty batches stay, how a
 * frame is cut into steps, and how temporary buffers are reused. The fixture reads an asset whose
 * batches hold two effects, and the tests add and remove effects by handle and look at slots,
 * buffer words and totals. The last test needs no batch and works on a buffer alone.
 */
#include "Modules/VFX/Batches/VFXBatchedEffect.h"

#include "GameData/VisualEffects.h"
#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

namespace
{
/// Two effects to a batch, each with two words in a buffer.
struct VFXBatchedEffectTest : testing::Test, ObjectSystem
{
    VFXBatchedEffectTest()
    {
        GetGraphicsCaps() = GraphicsCaps();
        SetGfxDevice(&device);
        SetManagerPtrInContext(kTimeManager, MakeObject<TimeManager>());
        SetManagerPtrInContext(kVFXManager, &manager);
        GameData::StoredObject stored = GameData::VisualEffectAsset("Lanterns");
        GameData::Field& infos = stored["m_Infos"];
        infos["m_InstancingMode"] = int(kVFXInstancingCustomCapacity);
        infos["m_InstancingCapacity"] = 2;
        infos["m_UpdateMode"] = int(kVFXExactFixedTimeStep);
        GameData::Field& buffer = infos["m_CPUBuffers"].Append();
        buffer["capacity"] = 1;
        buffer["stride"] = 2;
        // These are the words that an effect starts with. A batch of two holds 7, 8, 7, 8.
        buffer["initialData"]["data"] = std::vector<uint32_t>{7, 8};
        ReadStored(asset, stored);
    }
    ~VFXBatchedEffectTest() override
    {
        // Objects go while the device is still set, as they may hold buffers of it.
        DestroyAllObjects();
        SetGfxDevice(nullptr);
    }

    VFXBatchInfo GetBatch(uint32_t index) const { return effect.GetBatchInfo(index); }

    NullGfxDevice device{kMemGfxDevice};
    VFXManager& manager = *MakeObject<VFXManager>();
    VisualEffectAsset& asset = *MakeObject<VisualEffectAsset>();
    // Member initializers run before the constructor's body, so the effect is made while the asset
    // is still unread. It has to pick up the capacity and the buffers later, when the first effect
    // is added.
    VFXBatchedEffect& effect = manager.GetOrCreateBatchedEffect(asset);
};
} // namespace

TEST_F(VFXBatchedEffectTest, GivesEachEffectASlot)
{
    const uint32_t first = effect.AddInstance(true);
    EXPECT_EQ(first, 1013904223u); // as games have always had it
    const uint32_t second = effect.AddInstance(true), third = effect.AddInstance(true);
    EXPECT_EQ(effect.FindInstance(first).batch, effect.FindInstance(second).batch);
    // The first batch is full with two, so the third effect opens another.
    EXPECT_NE(effect.FindInstance(first).batch, effect.FindInstance(third).batch);

    VFXCPUBuffer& buffer = effect.FindInstance(first).batch->GetCPUBuffers()[0];
    // Changes both slots, so that the check below can tell the one that is reset from the one that
    // must be left alone.
    buffer.GetRecord(0)[0] = buffer.GetRecord(1)[0] = 100;
    EXPECT_TRUE(effect.RemoveInstance(first));
    // A handle is good for one removal; the second finds nothing.
    EXPECT_FALSE(effect.RemoveInstance(first));
    // The freed slot is used again before the second batch's free one. Its two words go back to 7
    // and 8, while the neighbour in slot 1 keeps its 100.
    const VFXBatchedEffect::Location fourth = effect.FindInstance(effect.AddInstance(true));
    EXPECT_EQ(fourth.slot, 0u);
    EXPECT_EQ(buffer.GetWords(), (dynamic_array<uint32_t>{7, 8, 100, 8})); // begins anew

    // An effect that is not to be batched gets a batch of its own with room for one. With it there
    // are 3 batches with room for 2 + 2 + 1 = 5, and second, third, fourth and this one make 4
    // effects. Each place takes two words, or 8 bytes.
    effect.AddInstance(false);
    VFXBatchedEffectInfo info;
    effect.GetInfo(info);
    EXPECT_EQ(info.activeBatchCount, 3u);
    EXPECT_EQ(info.activeInstanceCount, 4u);
    EXPECT_EQ(info.unbatchedInstanceCount, 1u);
    EXPECT_EQ(info.totalInstanceCapacity, 5u);
    EXPECT_EQ(info.totalCPUSizeInBytes, 5u * 8);
}

TEST_F(VFXBatchedEffectTest, KeepsEmptyBatchesForAWhile)
{
    const uint32_t handle = effect.AddInstance(true);
    const VFXBatch* const batch = effect.FindInstance(handle).batch;
    effect.RemoveInstance(handle);
    // An emptied batch is no longer among the active ones, so index 0 has nothing to tell. It is
    // kept aside, and the next effect gets the same batch back.
    EXPECT_EQ(GetBatch(0).capacity, 0u);
    const uint32_t next = effect.AddInstance(true);
    EXPECT_EQ(effect.FindInstance(next).batch, batch);
    effect.RemoveInstance(next);

    const auto count = [&]
    {
        VFXBatchedEffectInfo info;
        effect.GetInfo(info);
        return info.inactiveBatchCount;
    };
    // The limit is tested on both sides: after 300 updates the empty batch is still kept, and one
    // update more lets it go.
    for (int frame = 0; frame < 300; ++frame)
        GetTimeManager().Update(frame);
    effect.CleanupEmptyBatches(false);
    EXPECT_EQ(count(), 1u);
    GetTimeManager().Update(300);
    effect.CleanupEmptyBatches(false);
    EXPECT_EQ(count(), 0u);
}

TEST_F(VFXBatchedEffectTest, TellsHowManyStepsAFrameTakes)
{
    // The scaled and unscaled times differ in every value, so that a mode which reads the wrong
    // one is noticed.
    const VFXFrameTime time = {.scaled = {.delta = 0.05F, .stepCount = 3, .fixedTotal = 0.06F},
                               .unscaled = {.delta = 0.1F, .stepCount = 0, .fixedTotal = 0}};
    // Without exact steps a frame is one step, of the fixed total or of the plain delta. With them
    // it takes 3 steps of 1 / 60, a length that is not worked out from the total, as 0.06 / 3
    // would be 0.02. Where no fixed step is due, there is still one step, of length 0.
    const struct
    {
        int32_t mode;
        uint32_t steps;
        float delta;
    } cases[] = {{0, 1, 0.06F},
                 {kVFXDeltaTime, 1, 0.05F},
                 {kVFXDeltaTime | kVFXIgnoreTimeScale, 1, 0.1F},
                 {kVFXExactFixedTimeStep, 3, 1.0F / 60},
                 {kVFXExactFixedTimeStep | kVFXIgnoreTimeScale, 1, 0}};
    for (const auto& [mode, steps, delta] : cases)
    {
        // The mode is read when a frame begins, so it has to be set before BeginFrame.
        const_cast<VisualEffectInfo&>(asset.GetInfo()).updateMode = mode;
        effect.BeginFrame(time);
        EXPECT_EQ(effect.GetStepCount(), steps) << mode;
        EXPECT_EQ(effect.GetStepDelta(), delta) << mode;
    }
}

TEST_F(VFXBatchedEffectTest, RemembersTemporaryBuffersByFrame)
{
    VFXTemporaryGPUBuffer buffer(0);
    // Three frames' worth of buffers are used in turn.
    buffer.Init({.desc = {.type = 16, .size = 4, .stride = 4}, .frameCount = 3}, 1);
    buffer.SetKey(1);
    const auto select = [&](uint32_t frame, uint32_t past)
    {
        buffer.Select(frame, past);
        return buffer.GetBuffer();
    };
    GraphicsBuffer* const tenth = select(10, 0);
    EXPECT_NE(select(11, 0), tenth);
    // Frame 12 looking 2 back means frame 10 again. Frame 13 gets the same buffer because 13 and
    // 10 leave the same remainder when divided by 3.
    EXPECT_EQ(select(12, 2), tenth);
    EXPECT_EQ(select(13, 0), tenth);
    // Last used in frame 13, the buffer is still kept 3 frames later and expires after 4. Once its
    // key is free, it no longer counts as expired.
    EXPECT_FALSE(buffer.IsExpired(16));
    EXPECT_TRUE(buffer.IsExpired(17));
    buffer.SetKey(VFXTemporaryGPUBuffer::kFree);
    EXPECT_FALSE(buffer.IsExpired(17));
}
