#include "Platform/Metal/Programs/MetalStateObjects.h"
#include "Tests/Support/GpuMachine.h"

#include <random>
#include <thread>

using Compare = Gpu::CompareFunction;

TEST(StateObjectCacheTest, MakesEachObjectOnceWhoeverAsks)
{
    constexpr uint32_t kKeys = 5000;
    StateObjectCache<uint64_t, std::string> cache;
    std::atomic<uint32_t> made{0};
    std::vector<const std::string*> found[4];
    std::vector<std::thread> threads;
    for (auto& results : found)
        threads.emplace_back(
            [&]
            {
                std::mt19937 random(uint32_t(&results - found));
                results.resize(kKeys);
                for (uint32_t i = 0; i < 4 * kKeys; ++i)
                {
                    const uint64_t key = random() % kKeys;
                    const std::string& value = cache.GetOrCreate(key,
                                                                 [&](uint64_t key)
                                                                 {
                                                                     ++made;
                                                                     return std::to_string(key);
                                                                 });
                    ASSERT_EQ(value, std::to_string(key));
                    ASSERT_TRUE(!results[key] || results[key] == &value) << "objects stay where they are";
                    results[key] = &value;
                }
            });
    for (std::thread& thread : threads)
        thread.join();
    uint32_t asked = 0;
    for (uint64_t key = 0; key < kKeys; ++key)
        asked += cache.Find(key) != nullptr;
    EXPECT_EQ(made, asked);
    EXPECT_EQ(cache.Find(kKeys), nullptr);
    cache.Clear();
    EXPECT_EQ(cache.Find(0), nullptr);
    EXPECT_EQ(cache.InsertIfAbsent(0, "new"), "new");
}

TEST(MetalStateObjectsTest, DepthsAreReversedAndWhatTheTargetLacksIsLeftOut)
{
    const GpuMachine machine;
    MetalStateObjects objects;
    const DeviceDepthState* const depth = objects.Get(GfxDepthState{true, kFuncLessEqual});
    EXPECT_EQ(depth, objects.Get(GfxDepthState{true, kFuncLessEqual}));
    EXPECT_NE(depth, objects.Get(GfxDepthState{false, kFuncLessEqual}));
    GfxStencilState description = {.enabled = true, .readMask = 3, .writeMask = 5};
    description.front = {kFuncGreater, kStencilOpReplace, kStencilOpInvert, kStencilOpIncrementWrap};
    const DeviceStencilState* const stencil = objects.Get(description);

    const auto& all = objects.Get(DepthStencilKey{depth, stencil, true, true})->GetDescriptor();
    EXPECT_EQ(all.depthCompareFunction, Compare::GreaterEqual);
    EXPECT_TRUE(all.isDepthWriteEnabled);
    ASSERT_TRUE(all.frontFaceStencil && all.backFaceStencil);
    EXPECT_EQ(all.frontFaceStencil->compareFunction, Compare::Greater);
    EXPECT_EQ(all.frontFaceStencil->depthStencilPassOperation, Gpu::StencilOperation::Replace);
    EXPECT_EQ(all.frontFaceStencil->stencilFailureOperation, Gpu::StencilOperation::Invert);
    EXPECT_EQ(all.frontFaceStencil->depthFailureOperation, Gpu::StencilOperation::IncrementWrap);
    EXPECT_EQ(all.frontFaceStencil->readMask, 3u);
    EXPECT_EQ(all.backFaceStencil->writeMask, 5u);
    EXPECT_EQ(all.backFaceStencil->compareFunction, Compare::Always);

    const auto& none = objects.Get(DepthStencilKey{depth, stencil, false, false})->GetDescriptor();
    EXPECT_EQ(none.depthCompareFunction, Compare::Always);
    EXPECT_FALSE(none.isDepthWriteEnabled || none.frontFaceStencil || none.backFaceStencil);
}
