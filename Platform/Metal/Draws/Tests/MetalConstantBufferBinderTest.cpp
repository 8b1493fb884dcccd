/*
 * Checks where the binder puts constants and how few calls it makes to the encoder. The first test
 * writes values, takes snapshots around a bind and compares their addresses and contents. The
 * second fills buffer slots and reads the resulting calls from a trace. Both use the binder inside
 * the fixture's device, so each first resets the state it relies on.
 */
#include "MetalDrawFixture.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace
{
struct MetalConstantBufferBinderTest : MetalDrawFixture
{
    MetalConstantBufferBinderTest() { m_Device.EnsureRenderEncoder(); }

    /// What the encoder is told, without the number of the command buffer.
    std::vector<std::string> Take(Host::Gpu::Trace& trace)
    {
        std::vector<std::string> calls = trace.Take();
        // "7 SetBuffer" becomes "SetBuffer". Without a space, npos + 1 wraps to 0 and nothing is
        // erased.
        for (std::string& call : calls)
            call.erase(0, call.find(' ') + 1);
        return calls;
    }
    static uint64_t MakeKey(const char* name, uint32_t size)
    {
        return MetalConstantBufferBinder::MakeKey(FastPropertyName(name).index, size);
    }

    MetalConstantBufferBinder& m_Binder = m_Device.GetContext().binder;
};
} // namespace

TEST_F(MetalConstantBufferBinderTest, WhatADrawWasGivenStays)
{
    m_Binder.ResetConstantBufferEntries();
    for (const auto& [name, size] : {std::pair("A", 4U), {"B", 100U}, {"C", 300U}})
        m_Binder.AddConstantBuffer(MakeKey(name, size), false, Gpu::Stage::Vertex, -1);
    const int32_t a = m_Binder.FindConstantBuffer(MakeKey("A", 4)), c = m_Binder.FindConstantBuffer(MakeKey("C", 300));
    const uint32_t one = 1, two = 2;
    EXPECT_TRUE(m_Binder.SetConstantBufferData(a, 0, &one, 4));
    EXPECT_TRUE(m_Binder.SetConstantBufferData(c, 296, &two, 4));
    const MetalConstantBufferBinder::Snapshot first = m_Binder.SnapshotConstantBlocks();
    // Each buffer starts at a multiple of 256: A at 0, B at 256, C at 512. The 300 bytes of C take
    // up 512, which makes 1024 in all.
    EXPECT_EQ(first.sizes[0], 1024U);
    EXPECT_EQ(*reinterpret_cast<const uint32_t*>(first.data[0] + 512 + 296), 2U);

    m_Binder.BindConstantBuffers();
    EXPECT_FALSE(m_Binder.SetConstantBufferData(a, 0, &one, 4)) << "nothing new";
    EXPECT_EQ(m_Binder.SnapshotConstantBlocks().data[0], first.data[0]);
    // The bound block may still be read by a draw, so a changed value goes into a copy 1024 bytes
    // further on.
    EXPECT_TRUE(m_Binder.SetConstantBufferData(a, 0, &two, 4));
    const MetalConstantBufferBinder::Snapshot second = m_Binder.SnapshotConstantBlocks();
    EXPECT_EQ(second.data[0], first.data[0] + 1024);
    EXPECT_EQ(*reinterpret_cast<const uint32_t*>(first.data[0]), 1U);
    EXPECT_EQ(*reinterpret_cast<const uint32_t*>(second.data[0] + 512 + 296), 2U) << "the others come along";

    // Shaders' data may say anything.
    EXPECT_FALSE(m_Binder.SetConstantBufferData(a, 256, &one, 4));
    // Offset plus size wraps round to 3 here, so a check of the sum alone would let it pass.
    EXPECT_FALSE(m_Binder.SetConstantBufferData(a, ~0U, &one, 4));
    EXPECT_FALSE(m_Binder.SetConstantBufferData(3, 0, &one, 4));
}

TEST_F(MetalConstantBufferBinderTest, EncodersAreToldOnceAndTogether)
{
    const Gpu::Ref<Gpu::Buffer> a = GetMetalDevice()->NewBuffer(64, 0), b = GetMetalDevice()->NewBuffer(64, 0);
    a->label = "A";
    m_Binder.ResetStageBindings(Gpu::Stage::Compute, Gpu::Stage::Fragment);
    const auto apply = [this](bool isAccumulated)
    { m_Binder.ApplyBufferBindings(isAccumulated, Gpu::Stage::Vertex, Gpu::Stage::Fragment); };
    m_Device.FinishRendering();
    Host::Gpu::Trace trace; // of newer command buffers
    m_Device.EnsureRenderEncoder();
    Take(trace);

    m_Binder.SetBoundBuffer(Gpu::Stage::Vertex, 2, a, 0);
    m_Binder.SetBoundBuffer(Gpu::Stage::Vertex, 5, b, 0);
    m_Binder.SetBoundBuffer(Gpu::Stage::Fragment, 3, a, 16);
    m_Binder.SetBoundBuffer(Gpu::Stage::Fragment, 31, a, 16); // there is no such place
    // Vertex slots 2 to 5 go out as one range of four, including the empty 3 and 4.
    apply(false);
    EXPECT_THAT(Take(trace), ElementsAre("SetBuffers Vertex 2 4", "SetBuffer Fragment A 16 3"));
    m_Binder.SetBoundBuffer(Gpu::Stage::Vertex, 2, a, 32);
    m_Binder.SetBoundBuffer(Gpu::Stage::Vertex, 5, b, 0);
    // Slot 2 keeps its buffer and only moves its offset; slot 5 is unchanged and causes no call.
    apply(false);
    EXPECT_THAT(Take(trace), ElementsAre("SetBufferOffset Vertex 32 2"));
    // With accumulation everything bound is sent again, though nothing has changed.
    apply(true);
    EXPECT_THAT(Take(trace), ElementsAre("SetBuffers Vertex 2 4", "SetBuffer Fragment A 16 3"));
}
