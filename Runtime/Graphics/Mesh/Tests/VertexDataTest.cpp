/*
 * Checks how vertex data is converted between formats, laid out in streams, resized, remapped and
 * fitted to what a device can read. Small helpers build format tables and channel orders from the
 * defaults with a few changes, and others read or write the first component of a channel, so a
 * test can follow values through a change of layout. Most expectations are exact bits or byte
 * offsets, so a change of rounding, alignment or channel order shows here at once.
 */
#include "Runtime/Graphics/Mesh/VertexData.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Mesh/ConvertVertexAttributes.h"
#include "Runtime/Math/Vector3f.h"
#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <vector>

namespace
{
constexpr uint32_t kPosition = 1 << kChannelPosition;
constexpr uint32_t kNormal = 1 << kChannelNormal;
constexpr uint32_t kColor = 1 << kChannelColor;

using Values = std::vector<double>;

/// Writes the numbers in one format, converts them, and reads them in the other.
Values Convert(VertexAttributeFormat from, Values values, VertexAttributeFormat to, uint8_t toDimension, float fill = 0)
{
    // Formats other than kVertexFloat take raw numbers, halves included: 1 as a half is passed as
    // 0x3C00. The way through int64_t lets negative numbers wrap, -1 to 0xFF in one byte, where a
    // direct cast from double to an unsigned type would be undefined.
    const auto write = [](VertexAttributeFormat format, double value, uint8_t* place)
    {
        const auto put = [&](auto number) { memcpy(place, &number, sizeof(number)); };
        if (format == kVertexFloat)
            put(float(value));
        else if (GetVertexFormatSize(format) == 4)
            put(uint32_t(int64_t(value)));
        else if (GetVertexFormatSize(format) == 2)
            put(uint16_t(int64_t(value)));
        else
            put(uint8_t(int64_t(value)));
    };
    const auto read = [](VertexAttributeFormat format, const uint8_t* place) -> double
    {
        const auto get = [&](auto number) -> double
        {
            memcpy(&number, place, sizeof(number));
            return number;
        };
        // Indexed by the format's number, so it needs an entry in the right place for each format.
        // Halves count as unsigned, which makes their bits compare as plain numbers such as
        // 0xBC00.
        constexpr bool kIsSigned[] = {true, false, false, true, false, true, false, true, false, true, false, true};
        if (format == kVertexFloat)
            return get(float());
        if (GetVertexFormatSize(format) == 4)
            return kIsSigned[format] ? get(int32_t()) : get(uint32_t());
        if (GetVertexFormatSize(format) == 2)
            return kIsSigned[format] ? get(int16_t()) : get(uint16_t());
        return kIsSigned[format] ? get(int8_t()) : get(uint8_t());
    };
    // The source has room for four components of four bytes. The destination starts as zeros, so
    // components that are not written read as 0.
    uint8_t source[16], destination[64] = {};
    for (size_t i = 0; i < values.size(); ++i)
        write(from, values[i], source + i * GetVertexFormatSize(from));
    // One vertex only, so the strides of 16 and 64 are simply the sizes of the buffers.
    ConvertVertexAttributes(1, {source, 16, from, uint8_t(values.size())}, {destination, 64, to, toDimension}, fill);
    Values result;
    for (uint32_t i = 0; i < toDimension; ++i)
        result.push_back(read(to, destination + i * GetVertexFormatSize(to)));
    return result;
}

VertexAttributeFormats With(std::initializer_list<std::pair<uint32_t, VertexAttributeFormats::Attribute>> changes)
{
    // Channels that are not named keep their default format.
    VertexAttributeFormats formats = kDefaultVertexChannelFormats;
    for (const auto& [channel, attribute] : changes)
        formats.channels[channel] = attribute;
    return formats;
}

// The low four bits of an entry name the channel and the high four its stream: channel 3 in stream
// 1 becomes 0x13. Channels that are not named stay in stream 0. The stream is added with an or, so
// a channel may be named only once.
VertexChannelOrder OrderInStreams(std::initializer_list<std::pair<uint32_t, uint32_t>> streams)
{
    VertexChannelOrder order;
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
        order[i] = uint8_t(i);
    for (const auto& [channel, stream] : streams)
        order[channel] |= stream << 4;
    return order;
}

std::vector<float> GetX(const VertexData& vertices, uint32_t channel)
{
    std::vector<float> result;
    // The channel must be stored as floats, since the values are reinterpreted and not converted.
    const auto values = vertices.GetChannelData<float>(channel);
    for (uint32_t i = 0; i < vertices.GetVertexCount(); ++i)
        result.push_back(values[i]);
    return result;
}

void SetX(VertexData& vertices, uint32_t channel, std::vector<float> values)
{
    // There may be no more values than vertices.
    for (size_t i = 0; i < values.size(); ++i)
        vertices.GetChannelData<float>(channel)[i] = values[i];
}
} // namespace

TEST(ConvertVertexAttributesTest, RoundsAndFills)
{
    const double nan = NAN;
    // Ties go away from zero: 65520, midway between 65504 and 65536, becomes infinity as a half,
    // and -0.5 * 127 = -63.5 becomes -64. NaN becomes 0. Values out of range are clamped for
    // normalized formats, to -127 and not -128, but -128 reads back as -128 / 127. Integers keep
    // their low bits: 300 becomes 44. The fill goes to the fourth component alone, and the integer
    // case with a fill gets zeros.
    const struct
    {
        VertexAttributeFormat from;
        Values values;
        VertexAttributeFormat to;
        Values expected;
        float fill = 0;
    } cases[] = {
        {kVertexFloat, {65504, 65519, 65520, 1 + 0x1p-11}, kVertexFloat16, {0x7BFF, 0x7BFF, 0x7C00, 0x3C01}},
        {kVertexFloat, {0x1p-25, nan, -1}, kVertexFloat16, {1, 0, 0xBC00, 0x3C00}, 1},
        {kVertexFloat, {0.5, 2, -1, nan}, kVertexUNorm8, {128, 255, 0, 0}},
        {kVertexFloat, {1, -1, -2, 0.5}, kVertexSNorm8, {127, -127, -127, 64}},
        {kVertexFloat, {-0.5, -1.5F / 127, nan}, kVertexSNorm8, {-64, -2, 0, 127}, 1},
        {kVertexFloat16, {0x3C00, 0xFE00, 1}, kVertexFloat, {1, 0, 0x1p-24, 1, 0}, 1},
        {kVertexFloat16, {0x3800, 0xBC00}, kVertexUNorm8, {128, 0}},
        {kVertexFloat16, {0x3800, 0xBC00}, kVertexSNorm8, {64, -127}},
        {kVertexUNorm8, {255, 51}, kVertexFloat, {1, 0.2F, 0, 0}},
        {kVertexUNorm8, {255, 0}, kVertexFloat16, {0x3C00, 0}},
        {kVertexSNorm8, {-128, 127}, kVertexFloat, {-1.0078740F, 1}},
        {kVertexSNorm8, {-128, 127}, kVertexFloat16, {0xBC08, 0x3C00}},
        {kVertexUNorm16, {65535, 13107}, kVertexFloat, {1, 0.2F}},
        {kVertexSNorm16, {-32768, 32767}, kVertexFloat, {-1.0000305F, 1}},
        {kVertexSInt8, {-1}, kVertexUInt16, {65535, 0, 0, 0}, 1},
        {kVertexSInt8, {-1}, kVertexSInt32, {-1}},
        {kVertexUInt16, {300}, kVertexUInt8, {44}},
        {kVertexUInt8, {200}, kVertexSInt8, {-56}},
        {kVertexSInt32, {-1}, kVertexUInt8, {255}},
    };
    // The number of expected values sets the dimension of the destination, so longer lists test
    // the filling.
    for (const auto& [from, values, to, expected, fill] : cases)
        EXPECT_EQ(Convert(from, values, to, uint8_t(expected.size()), fill), expected) << int(from) << " " << int(to);

    CapturedLog log;
    // A pair of formats without a conversion must be reported and not produce garbage. The zeros
    // are what the destination held before.
    EXPECT_EQ(Convert(kVertexUNorm16, {7, 7}, kVertexFloat16, 2), (Values{0, 0}));
    EXPECT_EQ(log.TakeText(), "Unsupported conversion of vertex data (format 4 to 1, dimensions 2 to 2)\n");
}

TEST(VertexDataTest, LaysStreamsOutAndKeepsDataWhenTheyChange)
{
    VertexData vertices;
    // Positions take 3 * 12 = 36 bytes. The next stream starts at a multiple of 16, so at 48, and
    // its 3 * 4 bytes end at 60.
    vertices.Resize(3, kPosition | kColor, 0, OrderInStreams({{kChannelColor, 1}}), kDefaultVertexChannelFormats);
    EXPECT_EQ(vertices.GetStream(0), (StreamInfo{kPosition, 12, 0}));
    EXPECT_EQ(vertices.GetStream(1), (StreamInfo{kColor, 4, 48}));
    EXPECT_EQ(vertices.GetDataSize(), 60u);
    EXPECT_FALSE(vertices.HasStandardLayout());
    SetX(vertices, kChannelPosition, {1, 2, 3});
    // The default color is white, all bits set, unlike the zeros of the gap before it.
    vertices.InitChannelsToDefault(0, 3, kColor);
    // Bytes 36 to 47 are the gap between the streams. The 16 bytes behind the data must exist and
    // be zero too, though GetDataSize() does not count them.
    for (size_t i = 36; i < 60 + 16; ++i)
        EXPECT_EQ(vertices.GetData()[i], i >= 48 && i < 60 ? 0xFF : 0) << i;

    // To one stream, with a normal before the position, and halves.
    const VertexChannelOrder normalFirst = {1, 0, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13};
    // The first mask names channels to add or to give a new format, the second those to remove.
    // Color is in neither, so it stays and moves along: normal at 0, position at 12, color at 12 +
    // 8 = 20.
    vertices.Resize(2, kPosition | kNormal, 0, normalFirst, With({{kChannelPosition, {kVertexFloat16, 4}}}));
    EXPECT_EQ(vertices.GetChannel(kChannelPosition), (ChannelInfo{0, 12, kVertexFloat16, 4}));
    EXPECT_EQ(vertices.GetChannel(kChannelColor), (ChannelInfo{0, 20, kVertexUNorm8, 4}));
    // Channel 2 is missing, so color, which is channel 3, moves up before it.
    EXPECT_EQ(vertices.GetChannelOrder(), (VertexChannelOrder{1, 0, 3, 2, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13}));
    // 0x4000 is 2 as a half, the x of the second vertex, so the value survived the new format,
    // offset and stream.
    EXPECT_EQ(vertices.GetChannelData<uint16_t>(kChannelPosition)[1], 0x4000);
    // The index in brackets after the accessor steps by vertex, while the one after the address
    // steps within it: [3] is w, which the three floats did not have.
    EXPECT_EQ((&vertices.GetChannelData<uint16_t>(kChannelPosition)[1])[3], 0x3C00);
    EXPECT_EQ(vertices.GetChannelData<uint32_t>(kChannelColor)[1], ~0U);

    // Back to floats: the same format gets zeros for what is missing, another one 1 for w.
    const VertexData floats(vertices, kPosition, OrderInStreams({}), With({{kChannelPosition, {kVertexFloat, 3}}}));
    EXPECT_EQ(GetX(floats, kChannelPosition), (std::vector<float>{1, 2}));
    EXPECT_TRUE(floats.HasStandardLayout());
    const VertexData wide(floats, kPosition, OrderInStreams({}), With({{kChannelPosition, {kVertexFloat, 4}}}));
    EXPECT_EQ((&wide.GetChannelData<float>(kChannelPosition)[1])[3], 0);

    // Without normal and color the position remains, still as four halves of 8 bytes: the default
    // formats passed here apply only to channels in the first mask, which is empty.
    vertices.Resize(2, 0, kNormal | kColor, normalFirst, kDefaultVertexChannelFormats);
    EXPECT_EQ(vertices.GetVertexSize(), 8u);
    // No vertices means no memory either, although the position is still among the channels.
    vertices.Resize(0, 0, 0, normalFirst, kDefaultVertexChannelFormats);
    EXPECT_EQ(vertices.GetData(), nullptr);
    EXPECT_EQ(vertices.GetDataSize(), 0u);
}

TEST(VertexDataTest, StaysAsItIsWhenThereIsNoMemoryForMore)
{
    constexpr uint32_t kAll = (1U << kShaderChannelCount) - 1; // of four thousand million vertices: 400 GB
    const VertexChannelOrder order = OrderInStreams({});
    CapturedLog log; // tells of the memory
    // Once the new size comes with more channels and once with the same ones. Either way the
    // failure must leave count, layout and values as they were, so nothing may be changed before
    // the memory is there.
    for (const uint32_t channels : {kPosition, kAll})
    {
        VertexData vertices;
        vertices.Resize(2, channels, 0, order, kDefaultVertexChannelFormats);
        SetX(vertices, kChannelPosition, {1, 2});
        EXPECT_THROW(vertices.Resize(~0U, kAll, 0, order, kDefaultVertexChannelFormats), std::bad_alloc);
        EXPECT_EQ(vertices.GetVertexCount(), 2U);
        EXPECT_EQ(GetX(vertices, kChannelPosition), (std::vector<float>{1, 2}));
    }
}

TEST(VertexDataTest, Remaps)
{
    VertexData vertices;
    // Stream 1 stays empty between the two, so remapping has to cope with a gap in the streams.
    vertices.Resize(3, kPosition | kNormal, 0, OrderInStreams({{kChannelNormal, 2}}), kDefaultVertexChannelFormats);
    SetX(vertices, kChannelPosition, {1, 2, 3});
    SetX(vertices, kChannelNormal, {4, 5, 6});
    vertices.SetVertexBufferTarget(16);
    CapturedLog log;
    // The result has one vertex for each index, so it grows from three to four. Index 5 is out of
    // range and gives zeros.
    const uint32_t indices[] = {2, 0, 5, 1};
    RemapVertexDataChannels(indices, 4, vertices);
    EXPECT_EQ(GetX(vertices, kChannelPosition), (std::vector<float>{3, 1, 0, 2}));
    EXPECT_EQ(GetX(vertices, kChannelNormal), (std::vector<float>{6, 4, 0, 5}));
    // 16 was set before and must be kept; the remapping adds bit 0.
    EXPECT_EQ(vertices.GetVertexBufferTarget(), 17u);
    // Twice for a single bad index, since each of the two channels is remapped on its own.
    EXPECT_EQ(log.TakeText(), "Index out of range in RemapVertexDataChannels()\n"
                              "Index out of range in RemapVertexDataChannels()\n");
}

TEST(VertexDataTest, FindsWhatTheDeviceReads)
{
    using Attribute = VertexAttributeFormats::Attribute;
    // A mask of 8 allows four components only, so three grow to four. Otherwise a wider format is
    // taken: kVertexSNorm8 goes to halves if the device has them, else to floats, and kVertexUInt8
    // to kVertexUInt32. Formats with nothing wider stay, even if the capabilities do not list
    // them.
    const struct
    {
        std::initializer_list<std::pair<VertexAttributeFormat, uint32_t>> dimensions;
        Attribute stored;
        Attribute supported;
    } cases[] = {
        {{{kVertexUNorm8, 8}}, {kVertexUNorm8, 3}, {kVertexUNorm8, 4}},
        {{{kVertexFloat16, 15}}, {kVertexSNorm8, 2}, {kVertexFloat16, 2}},
        {{}, {kVertexSNorm8, 2}, {kVertexFloat, 2}},
        {{}, {kVertexUInt32, 3}, {kVertexUInt32, 3}},
        {{{kVertexUInt32, 15}}, {kVertexUInt8, 3}, {kVertexUInt32, 3}},
        {{}, {kVertexFloat, 3}, {kVertexFloat, 3}},
    };
    for (const auto& [dimensions, stored, supported] : cases)
    {
        GraphicsCaps caps;
        for (const auto& [format, mask] : dimensions)
            caps.m_VertexFormatDimensions[format] = mask;
        VertexData vertices;
        vertices.SetLayout(1, kNormal, 0, OrderInStreams({}), With({{kChannelNormal, stored}}));
        uint32_t changed;
        EXPECT_EQ(GetDeviceSupportedVertexFormats(caps, vertices, changed).channels[kChannelNormal], supported);
        // The mask names just the channels whose format or dimension differs from the stored one.
        EXPECT_EQ(changed, stored == supported ? 0 : kNormal);
    }
    // Skinned vertices have their positions, normals and tangents as floats.
    GraphicsCaps caps;
    std::ranges::fill(caps.m_VertexFormatDimensions, 15);
    VertexData vertices;
    // The blend indices make these vertices skinned. The device could read the four halves of the
    // normal as they are, yet it has to become three floats; the position already has that form
    // and is not reported.
    vertices.SetLayout(1, kPosition | kNormal | 1 << kChannelBlendIndices, 0, OrderInStreams({}),
                       With({{kChannelNormal, {kVertexFloat16, 4}}}));
    uint32_t changed;
    const VertexAttributeFormats formats = GetDeviceSupportedVertexFormats(caps, vertices, changed);
    EXPECT_EQ(formats.channels[kChannelNormal], (Attribute{kVertexFloat, 3}));
    EXPECT_EQ(changed, kNormal);
}
