/*
 * Checks that commands run in the order of their keys, and that a camera leaves out the batches it
 * does not see. Each command notes its number in a shared trace, and RunAll adds each key as it is
 * reached, so one string shows the whole order.
 */
#include "Modules/VFX/Batches/VFXTaskCommandList.h"

#include "Modules/VFX/Manager/VFXCullVisibility.h"

#include <gtest/gtest.h>
#include <string>

namespace
{
std::string s_Trace;
void Note(const int& number)
{
    s_Trace += std::to_string(number) + " ";
}

// Each call runs the commands of the key it is given and returns the next key. Starting with
// kNoKey runs nothing and only fetches the first, and the loop ends when kNoKey comes back.
std::string RunAll(VFXTaskCommandList& list, const VFXCullVisibility* camera = nullptr)
{
    s_Trace.clear();
    uint32_t key = VFXTaskCommandList::kNoKey;
    while ((key = list.ExecuteStep(key, camera)) != VFXTaskCommandList::kNoKey)
        s_Trace += "k" + std::to_string(key) + " ";
    return s_Trace;
}
} // namespace

TEST(VFXTaskCommandListTest, RunsCommandsByTheirKeys)
{
    VFXTaskCommandList list(kMemVFX);
    EXPECT_EQ(RunAll(list), "");
    list.Add<&Note>(5, 1);
    list.Add<&Note>(3, 2);
    list.Add<&Note>(5, 3);
    // Keys run from low to high, and commands with the same key in the order they were added.
    EXPECT_EQ(RunAll(list), "k3 2 k5 1 3 ");
    EXPECT_EQ(RunAll(list), "k3 2 k5 1 3 "); // once more, for another camera

    // Nothing runs out of its turn.
    s_Trace.clear();
    list.ExecuteStep(VFXTaskCommandList::kNoKey, nullptr);
    // Key 3 is next, so a call with 4 runs nothing and is told 3 again.
    EXPECT_EQ(list.ExecuteStep(4, nullptr), 3u);
    EXPECT_EQ(s_Trace, "");

    list.Clear();
    // Clear drops the commands but the list still reports keys; only Reset below takes those away.
    EXPECT_TRUE(list.HasKeys());
    list.Add<&Note>(VFXTaskCommandList::MakeKey(2, 1), 4);
    EXPECT_EQ(list.GetLastStage(), 2u);
    // The stage is in the upper 16 bits: 2 * 65536 + 1 = 131073.
    EXPECT_EQ(RunAll(list), "k131073 4 ");
    list.Reset();
    EXPECT_FALSE(list.HasKeys());
}

TEST(VFXTaskCommandListTest, LeavesOutBatchesThatACameraDoesNotSee)
{
    // These addresses are only compared and never followed, so no batches need to exist.
    const auto* const seen = reinterpret_cast<const VFXBatch*>(8);
    const auto* const unseen = reinterpret_cast<const VFXBatch*>(16);
    VFXCullVisibility camera;
    camera.visibleInstances.try_emplace(seen, kMemVFX);
    VFXTaskCommandList list(kMemVFX);
    list.Add<&Note>(1, 1);
    list.Add<&Note>(1, 2, seen);
    list.Add<&Note>(1, 3, unseen);
    // A command without a batch runs for any camera. Without a camera nothing is left out.
    EXPECT_EQ(RunAll(list, &camera), "k1 1 2 ");
    EXPECT_EQ(RunAll(list), "k1 1 2 3 ");
}
