/*
 * Runs a small kernel through the device's compute interface and reads its buffers back, then
 * feeds it damaged program data. MakeKernel puts a header before the source, and Create hands both
 * to the device.
 */
#include "Count.metal.h"
#include "MetalDrawFixture.h"

#include <cstring>

using testing::ElementsAre;

namespace
{
/// As compute shaders' data have it.
std::string MakeKernel(const char* source, uint32_t threads)
{
    // The third word is 20, the size of this header and so the place where the source begins. The
    // thread counts are packed in halves: 4 threads give 0x00010004.
    const uint32_t words[] = {0xDEADCAFE, 0, 20, threads | 1 << 16, 1 | 1 << 16};
    return std::string(reinterpret_cast<const char*>(words), sizeof(words)) + source;
}
} // namespace

struct MetalComputeTest : MetalDrawFixture
{
    ComputeProgramHandle Create(const std::string& data)
    {
        return m_Device.CreateComputeProgram(data.data(), data.size(), "Count");
    }
};

TEST_F(MetalComputeTest, KernelsGetTheirNumbersBuffersAndCounters)
{
    ComputeProgramHandle program = Create(MakeKernel(kCountShader, 4));
    ASSERT_TRUE(program);
    const uint32_t numbers[8] = {0, 1, 2, 3, 4, 5, 6, 7};
    const uint32_t groups[] = {9, 1, 1, 1};
    CreateBuffer(numbers, 4, kGfxBufferStructured, GfxBufferID(7));
    CreateBuffer(numbers, 4, kGfxBufferStructured, GfxBufferID(8));
    CreateBuffer(numbers, 4, kGfxBufferStructured, GfxBufferID(9));
    CreateBuffer(groups, 4, kGfxBufferIndirectArguments, GfxBufferID(10));

    // The second entry isn't a real pointer but the ID of buffer 9, which is to stand in for
    // constants.
    ConstantBuffer* const constants[] = {nullptr, reinterpret_cast<ConstantBuffer*>(uintptr_t(9))};
    const uint32_t data[] = {0, 100};
    const auto prepare = [&](int32_t own, int32_t replaced)
    {
        // The kernel's own constants are the 4 bytes at offset 4 of the data, which hold 100. For
        // buffer 9, offset 12 selects the fourth word. A binding of -1 leaves that entry out.
        const uint32_t sizes[] = {4, 4}, offsets[] = {4, 12};
        const int32_t bindings[] = {own, replaced};
        m_Device.PrepareComputeProgram(program);
        m_Device.UpdateComputeConstantBuffers(2, constants, 3, sizeof(data), data, sizes, offsets, bindings);
        const uint32_t sources[] = {7}, sourceBindings[] = {1};
        const uint32_t targets[] = {8, 9}, none[] = {0, 0}, targetBindings[] = {2, 3};
        const uint8_t mips[2] = {};
        const uint64_t counters[2] = {};
        m_Device.UpdateComputeResources(
            {{}, {}, {1, sources, sourceBindings, counters}, {2, targets, none, none, mips, targetBindings, counters}});
    };
    const auto read = [this](GfxBufferID buffer)
    {
        std::array<uint32_t, 8> result = {};
        m_Device.ReadBufferData(buffer, result.data(), sizeof(result), 0);
        return result;
    };
    prepare(0, -1);
    m_Device.DispatchComputeProgram(program, 2, 1, 1);
    // Two groups of 4 threads write 8 numbers, with 100 added, and each thread raises the counter
    // in buffer 9 by one.
    EXPECT_THAT(read(GfxBufferID(8)), ElementsAre(100, 101, 102, 103, 104, 105, 106, 107));
    EXPECT_EQ(read(GfxBufferID(9))[0], 8U);

    // Another buffer takes the place of the constants: its fourth word counts. The GPU says how often it runs.
    prepare(-1, int32_t(0x80000000));
    // An offset of 4 bytes skips the 9 and reads 1, 1, 1. So one group of 4 threads runs, and the
    // last four results stay from the dispatch before.
    m_Device.DispatchComputeProgramIndirect(program, GfxBufferID(10), 4);
    EXPECT_THAT(read(GfxBufferID(8)), ElementsAre(3, 4, 5, 6, 104, 105, 106, 107));

    m_Device.DestroyComputeProgram(program);
    EXPECT_FALSE(program);
    // The handle is empty by now, and both calls have to put up with that.
    m_Device.DestroyComputeProgram(program);
    m_Device.DispatchComputeProgram(program, 1, 1, 1);
}

TEST_F(MetalComputeTest, DamagedKernelsFail)
{
    const std::string good = MakeKernel(kCountShader, 4);
    std::string beyond = good;
    // This is the highest byte of the third word, which turns 20 into 16777236, far behind the end
    // of the data.
    beyond[11] = 1;
    const std::string noThreads(12, '\0');
    // In turn: nothing, one byte less than three thread counts, a header without source, a source
    // that begins too far on, and thread counts of 0.
    for (const std::string& data : {std::string(), good.substr(0, 11), good.substr(0, 20), beyond, noThreads})
        EXPECT_FALSE(Create(data));
    EXPECT_FALSE(Create(MakeKernel(kDrawsShader, 4)));

    // Older data end with the number of threads.
    const uint32_t threads[] = {4, 1, 1};
    ComputeProgramHandle old =
        Create(kCountShader + std::string(reinterpret_cast<const char*>(threads), sizeof(threads)));
    EXPECT_TRUE(old);
    m_Device.DestroyComputeProgram(old);
}
