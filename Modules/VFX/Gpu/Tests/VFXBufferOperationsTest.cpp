/*
 * Runs the compute kernels for effect buffers on real devices and compares what they leave in the
 * buffers with results worked out on the processor. The fixture sets up a device, a manager and
 * the game's shaders. Run records operations into a command buffer and executes it, while
 * operations called outside Run find no commands and take effect at once. Tests of the fixture run
 * once on OpenGL and once on Metal; the test of dispatch sizes needs no device.
 */
#include "Modules/VFX/Gpu/VFXBufferOperations.h"

#include "GameData/VisualEffects.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/CommandBuffers/ExecuteCommandBuffer.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <algorithm>
#include <bit>
#include <optional>
#include <random>

namespace
{
ComputeShader* MakeShader(const GameData::StoredObject& stored)
{
    auto* shader = MakeObject<ComputeShader>();
    ReadStored(*shader, stored);
    shader->AwakeFromLoad(kAwakeFromFile);
    return shader;
}

/// The kernels do the same on both devices.
struct OnBothDevices : testing::TestWithParam<bool>
{
    OnBothDevices()
    {
        if (GetParam())
            m_Metal.emplace();
        else
            m_OpenGL.emplace();
    }

private:
    std::optional<OffscreenCompute> m_OpenGL;
    std::optional<OffscreenMetal> m_Metal;
};
struct VFXBufferOperationsTest : OnBothDevices, RenderingSystem
{
    VFXBufferOperationsTest()
    {
        // Sort passes ask GetVFXManager() for the operations when they run, so the context has to
        // hold this manager.
        SetManagerPtrInContext(kVFXManager, &manager);
        const GameData::EffectShaders shaders(EFFECT_SHADERS);
        operations.indirectShader = MakeShader(shaders.indirect);
        operations.copyBufferShader = MakeShader(shaders.copyBuffer);
        operations.sortShader = MakeShader(shaders.sort);
    }
    ~VFXBufferOperationsTest() override { commands->Release(); }

    static GraphicsBuffer MakeBuffer(size_t wordCount)
    {
        return GraphicsBuffer(wordCount, 4, kGfxBufferStructured, kGfxBufferModeImmutable);
    }
    static std::vector<uint32_t> Read(const GraphicsBuffer& buffer)
    {
        std::vector<uint32_t> words(buffer.GetCount());
        buffer.GetData(words.data(), words.size() * 4, 0);
        return words;
    }
    static void Write(GraphicsBuffer& buffer, const std::vector<uint32_t>& words)
    {
        buffer.SetData(words.data(), words.size() * 4, 0);
    }
    // Executes what `record` adds to the commands. They are taken away from the operations first,
    // so that later calls work at once again, and cleared at the end, so that the next Run doesn't
    // repeat them.
    template <class Record>
    void Run(Record record)
    {
        operations.SetCommands(commands);
        record();
        operations.SetCommands(nullptr);
        ExecuteCommandBufferNow(*commands, kGraphicsQueue);
        commands->Clear();
    }

    VFXManager& manager = *MakeObject<VFXManager>();
    VFXBufferOperations& operations = manager.GetBufferOperations();
    RenderingCommandBuffer* commands = NewWithLabel<RenderingCommandBuffer>(kMemVFX, kMemVFX);
};
INSTANTIATE_TEST_SUITE_P(Devices, VFXBufferOperationsTest, testing::Bool(),
                         [](const auto& device) { return device.param ? "Metal" : "OpenGL"; });
} // namespace

TEST(VFXDispatchTest, StaysWithinWhatDevicesCanDo)
{
    using Size = std::pair<uint32_t, uint32_t>;
    EXPECT_EQ(ComputeDispatchSize(1, 64), Size(1, 1));
    EXPECT_EQ(ComputeDispatchSize(65, 64), Size(2, 1));
    EXPECT_EQ(ComputeDispatchSize(65534 * 64, 64), Size(65534, 1));
    // 65535 groups need 65535 / 65535 + 1 = 2 rows, and 65535 / 2 gives 32767 columns. That makes
    // 65534 groups, one too few.
    EXPECT_EQ(ComputeDispatchSize(65535 * 64, 64), Size(32767, 2));
    EXPECT_EQ(ComputeDispatchSize(65535 * 64 + 1, 64), Size(32768, 2));
    EXPECT_EQ(ComputeWholeDispatchSize(65535 * 64), Size(32768, 2)); // nobody is left out
}

TEST_P(VFXBufferOperationsTest, SortsAnyNumberOfPairs)
{
    ASSERT_TRUE(operations.InitializeKernels()) << log.GetText();
    std::mt19937 random(1);
    // 1 and 100 use the kernel for 128 elements, 129 the one for 1024, 2000 the one for 2048 and
    // 4096 the one for 4096. 5000 and 10000 need merges as well.
    for (const uint32_t count : {1U, 100U, 129U, 2000U, 4096U, 5000U, 10000U})
    {
        constexpr uint32_t kEffects = 2;
        std::vector<std::pair<float, uint32_t>> pairs(count * kEffects);
        std::vector<uint32_t> words;
        for (auto& [key, index] : pairs)
        {
            // The keys are multiples of 1/8 from -62.5 to 62.375, which a float holds exactly.
            // There are only 1000 of them, so the larger counts must contain equal keys.
            key = float(int(random() % 1000) - 500) / 8;
            // Each pair adds two words, so the indices are 0, 2, 4 and so on. As they all differ,
            // equal keys have one right order: by index.
            index = uint32_t(words.size());
            words.insert(words.end(), {std::bit_cast<uint32_t>(key), index});
        }
        GraphicsBuffer input = MakeBuffer(words.size()), scratch = MakeBuffer(words.size()),
                       output = MakeBuffer(words.size() + 2 * kEffects);
        Write(input, words);
        const std::vector<uint32_t> drawn = {7, 0, 9, 0}; // stands before them
        Write(output, drawn);
        VFXTaskCommandList list(kMemVFX);
        const uint32_t passes = operations.ScheduleSort(list, 9,
                                                        {.input = input,
                                                         .scratch = scratch,
                                                         .output = output,
                                                         .elementCount = count,
                                                         .instanceCount = kEffects,
                                                         .totalInstanceCount = kEffects},
                                                        nullptr);
        // Expects blocks of 4096, so a device with at least 32768 bytes of shared memory. 5000
        // then takes one merge after the first pass, 10000 takes two.
        EXPECT_EQ(passes, count <= 4096 ? 1U : count <= 8192 ? 2U : 3U);
        Run(
            [&]
            {
                // kNoKey starts the walk, and each key returned goes into the next call until
                // kNoKey comes back. This has to happen within Run, because each pass is recorded
                // into the current commands.
                for (uint32_t key = VFXTaskCommandList::kNoKey;
                     (key = list.ExecuteStep(key, nullptr)) != VFXTaskCommandList::kNoKey;)
                    ;
            });

        // The four words in front must have survived the sort; the sorted pairs begin at word 4.
        words = drawn;
        for (uint32_t effect = 0; effect < kEffects; ++effect)
        {
            const auto first = pairs.begin() + effect * count;
            std::sort(first, first + count);
            for (auto pair = first; pair != first + count; ++pair)
                words.insert(words.end(), {std::bit_cast<uint32_t>(pair->first), pair->second});
        }
        EXPECT_TRUE(Read(output) == words) << count;
    }
    EXPECT_EQ(log.GetText(), "");
}

TEST_P(VFXBufferOperationsTest, CopiesAndFillsBuffers)
{
    GraphicsBuffer list = MakeBuffer(80);
    // 70 is more than the 64 threads of a group, so the kernel writes 69 down to 0 into words 5 to
    // 74.
    operations.InitializeDeadListBuffer(list, 70, 5, false);
    operations.InitializeDeadListBuffer(list, 3, 77, false); // so few come from the processor
    std::vector<uint32_t> words = Read(list);
    EXPECT_EQ(words[4], 0u);
    EXPECT_EQ(words[5], 69u);
    EXPECT_EQ(words[74], 0u);
    EXPECT_EQ(words[77], 2u);

    GraphicsBuffer copy = MakeBuffer(80);
    operations.CopyBuffer(copy, 10, list, 5, 70, true);
    EXPECT_EQ(Read(copy)[10], 69u);
    Run([&] { operations.CopyBuffer(copy, 0, list, 77, 1, false); });
    EXPECT_EQ(Read(copy)[0], 2u);

    // Word i holds 79 - i from word 10 on. This clears words 1 to 65, so word 66 keeps its 13; the
    // next call clears only word 70.
    operations.ZeroInitializeBuffer(copy, 65, 1, false, false);
    Run([&] { operations.ZeroInitializeBuffer(copy, 1, 70, false, true); });
    words = Read(copy);
    EXPECT_EQ(words[0], 2u);
    EXPECT_EQ(words[65], 0u);
    EXPECT_EQ(words[66], 13u);
    EXPECT_EQ(words[70], 0u);

    operations.InitializeBoundsBuffer(copy, 6);
    words = Read(copy);
    EXPECT_LT(words[3], words[0]); // the upper corner lies below the lower one
    EXPECT_EQ(log.GetText(), "");
}

TEST_P(VFXBufferOperationsTest, MakesArgumentsForDraws)
{
    ASSERT_TRUE(operations.InitializeKernels());
    VFXIndirectArgsBuilder builder;
    builder.ResizeSlots(3);
    builder.AddEntries(0, {{2, 0, 0, 0}}, 3); // quads
    const VFXIndirectArgsHandle meshes = builder.AddEntries(2, {{4, 36, 6, 8}}, 1);
    const VFXIndirectArgsHandle points = builder.AddEntries(2, {{0, 0, 0, 0}}, 1);
    builder.Upload();
    EXPECT_EQ(builder.GetTotalCount(), 5u);
    EXPECT_EQ(builder.GetCapacity(), 8u);
    // Slot 0 has the entries 0 to 2 and slot 1 has none, so those of slot 2 are 3 and 4.
    EXPECT_EQ(builder.ResolveHandle(meshes), 3u);
    EXPECT_EQ(builder.ResolveHandle(points), 4u);
    EXPECT_EQ(builder.ResolveHandle(kInvalidVFXIndirectArgs), 0u);

    GraphicsBuffer counts = MakeBuffer(5);
    Write(counts, {10, 16385, 0, 7, 9});
    Run(
        [&]
        {
            // Has to come first: the fill reads the counts that this copy puts into the builder's
            // buffer.
            operations.CopyIndirectCount(counts, *builder.GetGPUInput(), 0, false, 5);
            operations.FillIndirectRenderArgs(builder);
        });
    const std::vector<uint32_t> arguments = Read(*builder.GetArguments());
    // An entry becomes ten words: two sets of five, the second with twice the instances.
    const auto get = [&](uint32_t entry)
    { return std::vector<uint32_t>(&arguments[entry * 10], &arguments[entry * 10 + 10]); };
    using Words = std::vector<uint32_t>;
    EXPECT_EQ(get(0), (Words{60, 1, 0, 0, 0, 60, 2, 0, 0, 0}));
    // An instance has at most 2048 quads, which are 2048 * 6 = 12288 indices. 16385 / 2048,
    // rounded up, gives 9 instances.
    EXPECT_EQ(get(1), (Words{12288, 9, 0, 0, 0, 12288, 18, 0, 0, 0}));
    EXPECT_EQ(get(3), (Words{36, 7, 6, 8, 0, 36, 14, 6, 8, 0}));
    EXPECT_EQ(get(4), (Words{9, 1, 0, 0, 0, 9, 2, 0, 0, 0}));
    EXPECT_EQ(log.GetText(), "");
}

TEST_P(VFXBufferOperationsTest, DoesNothingWithoutItsKernels)
{
    GraphicsBuffer list = MakeBuffer(4);
    Write(list, {9, 9, 9, 9});
    // Must come before the first lookup, because its result is kept. Even the forced way through
    // the processor then leaves the list alone.
    operations.sortShader = {};
    operations.InitializeDeadListBuffer(list, 4, 0, true);
    EXPECT_EQ(Read(list)[0], 9u);
    EXPECT_FALSE(operations.AreKernelsReady());
}
