/*
 * Writes single commands into a stream and compares what lies there, word by word, with layouts
 * worked out by hand, then sends large data through a queue that is too small for it. GetWords
 * does the first part on one thread: it writes a command, submits it and reads the stream back as
 * 32-bit numbers, which the IsWord matcher compares with a table. The second part runs the same
 * calls without and with a render thread and expects equal logs. A change to a command's record or
 * to how its data is packed shows up in the table first.
 */
#include "Runtime/GfxDevice/RenderThread/Tests/RecordingDevice.h"

#include <gmock/gmock.h>

namespace
{
constexpr int64_t kAny = -1; ///< the command goes on where its next item wants to lie

MATCHER(IsWord, "")
{
    const auto& [word, expected] = arg;
    // Words are widened to 64 bits so that kAny cannot be mistaken for content: a stored -1 reads
    // back as 0xFFFFFFFF, which is 4294967295 here and not -1.
    return expected == kAny || word == expected;
}

template <GfxCommandID ID>
std::vector<int64_t> GetWords(GfxCommand<ID> command)
{
    ThreadedStreamBuffer stream(ThreadedStreamBuffer::kGrowable, 4096, kMemGfxThread);
    WriteGfxCommand(stream, command);
    // Has to come before the first HasData, since the same thread writes and then reads.
    stream.SubmitWrite();
    std::vector<int64_t> words;
    while (stream.HasData())
        words.push_back(stream.ReadValue<uint32_t>());
    return words;
}

template <class T>
T* MakePointer(uintptr_t value)
{
    return reinterpret_cast<T*>(value);
}
} // namespace

// Worked out by hand: 4-byte items, 8-byte items at multiples of 8, records like structs.
TEST(GfxCommandTest, PayloadsLieAsTheyAlwaysDid)
{
    constexpr int64_t _ = kAny;
    const Vector3f position(0, 0, 0);
    const uint32_t numbers[2] = {11, 12};
    const uint64_t large[2] = {21, 22};
    const uint8_t bytes[8] = {1, 2, 3, 4, 5};
    const GfxBufferRange ranges[3] = {{0, 4, bytes}, {10, 0, bytes}, {20, 5, bytes}};
    GfxBuffer* const streams[2] = {MakePointer<GfxBuffer>(31), MakePointer<GfxBuffer>(32)};
    GfxBufferDesc desc;
    // UpdateBuffer is given no size, so the 5 set here decides how many bytes its command carries:
    // one full word and a second one of which a single byte counts.
    desc.size = 5;
    GfxBuffer buffer(desc);
    const auto low = [](const void* pointer) { return int64_t(uint32_t(uintptr_t(pointer))); };
    const auto high = [](const void* pointer) { return int64_t(uintptr_t(pointer) >> 32); };

    // Padding after the id depends on the record: SetStereoConstantBuffers holds 8-byte values, so
    // it starts at offset 8 and leaves a gap, while SetOpaqueDeviceValue splits its value into the
    // words 4 and 5 and needs none. Text includes its terminator: "abc" with size 4 becomes
    // 0x00636261, lowest byte first.
    const struct
    {
        // Data can also travel as a bare pointer: UpdateBuffer does so with kUploadTakeOverData,
        // and InsertCustomMarkerCallback does when its size is 0, hence the 9.
        std::vector<int64_t> words;
        // Ranges are packed without gaps: 4, 0 and 5 bytes make 9, so the second 0x04030201
        // follows the first at once and the last word has one byte that counts.
        std::vector<int64_t> expected;
    } cases[] = {
        {GetWords<kGfxCmd_BeginFrame>({}), {10097}},
        {GetWords(GfxCommand<kGfxCmd_SetOddNegativeScale>(true)), {10027, 1}},
        {GetWords(GfxCommand<kGfxCmd_SetStereoConstantBuffers>(1, 2, 3, 4)), {10044, _, 1, 2, 3, 0, 4, 0}},
        {GetWords(GfxCommand<kGfxCmd_SetRenderSurfaceFlags>(nullptr, 7)), {10079, _, 0, 0, 7, 0}},
        {GetWords<kGfxCmd_MarkLateLatchMatrixShaderPropertyID>({1, 2}), {10206, 2, 1}},
        {GetWords(GfxCommand<kGfxCmd_SetOpaqueDeviceValue>(5ULL << 32 | 4)), {10226, 4, 5}},
        {GetWords<kGfxCmd_SetLateLatchData>({}), {10203, 0}},
        {GetWords<kGfxCmd_SetLateLatchData>({1, 0, nullptr, 2, numbers, {7, 8, 9}}),
         {10203, 1, 0, 0, 2, 0, 11, 12, 7, 8, 9}},
        {GetWords<kGfxCmd_PresentFrame>({true, -1, 3}), {10100, 1, 0xFFFFFFFF, 3}},
        {GetWords<kGfxCmd_ImmediateVertices>({&position, nullptr, nullptr, 1}), {10112, 1, 0, 0, 0, 0, 0}},
        {GetWords<kGfxCmd_ImmediateVertices>({}), {10112, 0}},
        {GetWords<kGfxCmd_SetTextureName>({TextureID(5), 4, "abc"}), {10216, 5, 4, 0x00636261}},
        {GetWords<kGfxCmd_BeginFrameCapture>({2, 4, "abc"}), {10231, 2, 4, 0x00636261}},
        {GetWords<kGfxCmd_BeginFrameCapture>({1}), {10231, 1}},
        {GetWords<kGfxCmd_InsertCustomMarkerCallback>({nullptr, 1, 2, bytes, 5}),
         {10166, _, 0, 0, 1, 2, 5, 0, 0x04030201, _}},
        {GetWords<kGfxCmd_InsertCustomMarkerCallback>({nullptr, 1, 2, MakePointer<void>(9), 0}),
         {10166, _, 0, 0, 1, 2, 0, 0, 9, 0}},
        {GetWords<kGfxCmd_UpdateComputeResources>({}), {10188, 0, 0, 0, 0}},
        {GetWords<kGfxCmd_UpdateComputeResources>(
             {{{}, {}, {2, numbers, numbers, large}, {1, numbers, numbers, numbers, bytes, numbers, large}}}),
         {10188, 0, 0, 2, 11, 12, 11, 12, 21, 0, 22, 0, 1, 11, 11, 11, _, 11, 21, 0}},
        {GetWords<kGfxCmd_DrawBuffersWithArgsByID>({{GfxBufferID(1), 2, streams, numbers, 2, nullptr, 0, nullptr}}),
         {10135, _, 1, 0x00020102, 0, 0, 0, 0, 31, 0, 32, 0, 11, 12}},
        {GetWords<kGfxCmd_UpdateBuffer>({&buffer, nullptr, 3}), {10127, _, low(&buffer), high(&buffer), 0, 3}},
        {GetWords<kGfxCmd_UpdateBuffer>({&buffer, bytes, 2}),
         {10127, _, low(&buffer), high(&buffer), 1, 2, 0x04030201, _}},
        {GetWords<kGfxCmd_UpdateBuffer>({&buffer, bytes, kUploadTakeOverData}),
         {10127, _, low(&buffer), high(&buffer), 1, 1, low(bytes), high(bytes)}},
        {GetWords<kGfxCmd_UpdateBufferRanges>({nullptr, 3, 1, 2, ranges, 33}),
         {10131, _, 0, 0, 0, 3, 1, 0, 2, 0, 33, 0, 0, 4, 10, 0, 20, 5, 0x04030201, 0x04030201, _}},
        {GetWords<kGfxCmd_UploadTexture2D>(
             {TextureID(1), kTexDim2D, nullptr, 6, 2, 3, kFormatRGBA8_UNorm, 5, kUploadWithoutData}),
         {10084, _, 1, kTexDim2D, 6, 0, 2, 3, kFormatRGBA8_UNorm, 5, 0x20, 0}},
    };
    // Pointwise also requires equal lengths, so a missing or surplus word fails as well.
    for (const auto& [words, expected] : cases)
        EXPECT_THAT(words, testing::Pointwise(IsWord(), expected));
}

/// Half of the queue goes in one piece, more in chunks.
TEST(GfxCommandTest, DataOfAllSizesPassThroughASmallQueue)
{
    constexpr uint32_t kQueueSize = 16384;
    std::string expected;
    for (const GfxThreadingMode mode : {kGfxThreadingModeNonThreaded, kGfxThreadingModeThreaded})
    {
        SCOPED_TRACE(mode);
        RenderThreadSystem system(mode, kQueueSize);
        GfxDevice& device = *system.client;
        for (uint32_t round = 0; round < 300; ++round)
        {
            // Zero to six small commands shift the place in the queue where the large data begins.
            for (uint32_t i = 0; i < round % 7; ++i)
                device.SetViewport(RectInt(int(round), 0, 0, 0));
            // The sizes are 8191, 8192 and 8193 in turn, on both sides of the limit, and the
            // letter changes each round so that stale bytes would show.
            const std::string data(kQueueSize / 2 - 1 + round % 3, char('a' + round % 26));
            device.UpdateConstantBuffer(nullptr, data.data(), data.size());
            // Grows to 2991 positions of 12 bytes, 35892 in all, which is more than twice the
            // whole queue.
            const std::vector<Vector3f> positions(round * 10 + 1, Vector3f(1, 2, float(round)));
            const std::vector<ColorRGBAf> colors(positions.size(), ColorRGBAf(1, 0, 0, 1));
            device.ImmediateVertices(positions.data(), nullptr, colors.data(), int32_t(positions.size()));
        }
        const std::string calls = system.Finish();
        // The run without a render thread comes first and becomes the reference for the threaded
        // one.
        if (expected.empty())
            expected = calls;
        EXPECT_EQ(calls, expected);
    }
}
