/*
 * Reads and writes vertices in files, and brings the channels of older versions into today's order
 * and numbering. Reading runs in a fixed sequence: the channels are converted, then checked, and
 * only then are streams and sizes derived from them, which in turn tell whether the file has
 * enough bytes. If a check fails, the result is a layout without vertices or channels that is
 * marked as damaged.
 */
#include "Runtime/Graphics/Mesh/VertexData.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"

#include <algorithm>

namespace
{
/// The channels as files of version 1 order them: the tangent comes last.
constexpr uint32_t kOldChannels[] = {kChannelPosition,  kChannelNormal,        kChannelColor,
                                     kChannelTexCoord0, kChannelTexCoord0 + 1, kChannelTangent};

/// The oldest files tell only which channels there are.
void BuildLegacyChannelsFromMask(uint32_t mask, dynamic_array<ChannelInfo>& channels)
{
    channels.resize(std::size(kOldChannels));
    uint32_t offset = 0;
    for (uint32_t i = 0; i < std::size(kOldChannels); ++i)
    {
        // Bit i means kOldChannels[i], not the channel with number i. A mask of 33 has bits 0 and
        // 5, which are position and tangent, with the tangent right behind the position.
        if (!(mask >> i & 1))
            continue;
        const auto& attribute = kDefaultVertexChannelFormats.channels[kOldChannels[i]];
        channels[i] = {0, uint8_t(offset), attribute.format, attribute.dimension};
        offset += channels[i].GetSize();
    }
}

/// Files of version 1 have the tangent behind all others, and colours of one component.
void ConvertLegacyChannelOrder(dynamic_array<ChannelInfo>& channels)
{
    // Position, normal, colour, two texture coordinates and tangent become position, normal,
    // tangent, colour and the two coordinates. Only then does kChannelColor find the colour.
    std::rotate(channels.begin() + kChannelTangent, channels.end() - 1, channels.end());
    if (channels[kChannelColor].format == kVertexUNorm8)
        channels[kChannelColor].dimension = 4;
}

/// Readers of vertices trust their layout.
bool IsSound(const VertexChannelLayout& layout)
{
    // Each channel must end within its stream's stride, or the last vertex would reach past the
    // stream. Two channels of 12 bytes at 0 and 16 give a stride of 24, but the second ends at 28
    // and is refused.
    uint32_t strides[VertexDataLayout::kMaxStreams] = {};
    for (const ChannelInfo& channel : layout.channels)
    {
        if (!channel.IsPresent())
            continue;
        // These come first because the stream is an index into the strides, and the size depends
        // on format and dimension.
        if (channel.stream >= VertexDataLayout::kMaxStreams || channel.format >= kVertexAttributeFormatCount ||
            channel.dimension < 1 || channel.dimension > 4)
            return false;
        strides[channel.stream] += channel.GetSize();
    }
    return std::ranges::all_of(
        layout.channels, [&](const ChannelInfo& channel)
        { return !channel.IsPresent() || channel.offset + channel.GetSize() <= strides[channel.stream]; });
}
} // namespace

template <class TransferFunction>
void ChannelInfo::Transfer(TransferFunction& transfer)
{
    uint8_t formatByte = format;
    // Two numbers share the byte: a floatDimension of 3 and a dimension of 4 give 3 << 4 | 4 = 52.
    // When writing, unpacking below yields the same values again.
    uint8_t dimensions = uint8_t(floatDimension << 4 | dimension);
    transfer.Transfer(stream, "stream");
    transfer.Transfer(offset, "offset");
    transfer.Transfer(formatByte, "format");
    transfer.Transfer(dimensions, "dimension");
    format = VertexAttributeFormat(formatByte);
    dimension = dimensions & 15;
    floatDimension = dimensions >> 4;
}

template <class TransferFunction>
void VertexData::Transfer(TransferFunction& transfer)
{
    if constexpr (TransferFunction::kIsRemapping)
        return;
    transfer.SetVersion(3);
    transfer.Transfer(m_VertexCount, "m_VertexCount", kMetaHidden);
    // A list is used since older files may hold another number of channels than m_Channels.
    dynamic_array<ChannelInfo> channels(kMemTempAlloc);
    channels.assign(std::begin(m_Channels.channels), std::end(m_Channels.channels));
    transfer.Transfer(channels, "m_Channels", kMetaHidden);
    if constexpr (TransferFunction::kIsReading)
    {
        if (transfer.IsVersionSmallerOrEqual(1))
        {
            // Without a list of channels in the file, the mask has to stand in for it.
            if (!transfer.DidReadLastField())
            {
                uint32_t mask = 0;
                transfer.Transfer(mask, "m_CurrentChannels");
                BuildLegacyChannelsFromMask(mask, channels);
            }
            if (channels.size() >= std::size(kOldChannels))
                ConvertLegacyChannelOrder(channels);
        }
        // The copy below needs exactly as many channels as m_Channels holds, whatever the file
        // had.
        channels.resize(kShaderChannelCount);
        for (ChannelInfo& channel : channels)
            if (transfer.IsVersionSmallerOrEqual(2) && channel.format > kVertexUNorm8)
                channel.format = VertexAttributeFormat(channel.format - 1);
        std::copy(channels.begin(), channels.end(), m_Channels.channels);
        m_IsDamaged = !IsSound(m_Channels);
        // UpdateStreams uses the stream numbers as indices, so bad channels have to be gone before
        // it runs.
        if (m_IsDamaged)
            m_Channels = {};
        UpdateStreams();
    }

    uint32_t size = m_Data ? uint32_t(m_DataSize) : 0;
    transfer.TransferTypelessData(size, "m_DataSize", kMetaHidden);
    if constexpr (TransferFunction::kIsReading)
    {
        Deallocate();
        // A size of 0 is no damage: such vertices just have no bytes here. More bytes than the
        // layout needs are accepted too.
        m_IsDamaged = m_IsDamaged || (size != 0 && size < m_DataSize);
        if (size != 0 && !m_IsDamaged)
            Allocate(size);
    }
    transfer.TransferTypelessDataData(size, m_Data);
    if constexpr (TransferFunction::kIsReading)
    {
        // The file's bytes have overwritten the padding that Allocate cleared, so it is zeroed
        // again.
        if (m_Data)
            ClearPadding();
        // This also sets the vertex count to 0, which came from the file and would otherwise
        // promise vertices that are not there.
        if (m_IsDamaged)
            SetLayout(0, 0, m_ChannelMask, GetChannelOrder(), kDefaultVertexChannelFormats);
    }
}

// The template is defined only in this source file, so each transfer class that is used with
// vertices needs its line here.
template void VertexData::Transfer(StreamedBinaryWrite&);
template void VertexData::Transfer(StreamedBinaryRead&);
template void VertexData::Transfer(PPtrRemapTransfer&);
template void VertexData::Transfer(TypeTreeGenerator&);
template void VertexData::Transfer(SafeBinaryRead&);
