/*
 * Lays out vertex channels in up to four streams, and owns, converts and rearranges the bytes that
 * follow such a layout. The channels and the vertex count are the source; UpdateStreams derives
 * strides, offsets, masks and sizes from them, and must run after each change to either. SetLayout
 * places the channels, and Resize calls it and then moves the old bytes to their new places, which
 * is why it keeps a copy of the old layout. The last functions pick formats that a device can
 * read.
 */
#include "Runtime/Graphics/Mesh/VertexData.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GfxBuffer.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Mesh/ConvertVertexAttributes.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <new>
#include <utility>

namespace
{
constexpr size_t kAlignment = 32;
constexpr size_t kTail = 16; // for reads of 16 bytes at the last value

// Absent channels take no room in the expected offsets. Position, normal and tangent must be at 0,
// 12 and 24; without the normal the tangent must be at 12.
bool HasStandardSurface(const VertexChannelLayout& layout)
{
    constexpr uint8_t kDimensions[] = {3, 3, 4};
    uint32_t offset = 0;
    for (uint32_t i = kChannelPosition; i <= kChannelTangent; ++i)
    {
        const ChannelInfo& channel = layout.channels[i];
        if (!channel.IsPresent())
            continue;
        if (channel.stream != 0 || channel.offset != offset || channel.format != kVertexFloat ||
            channel.dimension != kDimensions[i])
            return false;
        offset += channel.GetSize();
    }
    return true;
}

// The first channel present may begin anywhere in stream 0, and the others must follow without
// gaps. A colour of four UNorm8 and two floats make 4 + 8 = 12 bytes, which passes the test for
// multiples of 4.
bool HasStandardColors(const VertexChannelLayout& layout)
{
    uint32_t begin = ~0U, end = 0;
    for (uint32_t i = kChannelColor; i <= kChannelTexCoord7; ++i)
    {
        const ChannelInfo& channel = layout.channels[i];
        if (!channel.IsPresent())
            continue;
        if (begin == ~0U)
            begin = end = channel.offset;
        if (channel.stream != 0 || channel.offset != end)
            return false;
        end += channel.GetSize();
    }
    return begin == ~0U || (end - begin) % 4 == 0;
}
} // namespace

// --- The layout ---

bool VertexDataLayout::HasSameChannels(const VertexDataLayout& other) const
{
    // The streams' offsets are compared as well. A different vertex count therefore makes no
    // difference with a single stream, but does as soon as it moves a later one. Resize relies on
    // this to keep bytes in place.
    return m_Channels == other.m_Channels && std::ranges::equal(m_Streams, other.m_Streams);
}

void VertexDataLayout::SetVertexBufferTarget(uint32_t target)
{
    // The vertex bit is added to whatever the caller asks for, so it cannot get lost.
    m_VertexBufferTarget = target | kGfxBufferVertex;
}

void VertexDataLayout::SetIndexBufferTarget(uint32_t target)
{
    m_IndexBufferTarget = target | kGfxBufferIndex;
}

// The stream numbers of present channels must be below kMaxStreams, as they are used as indices
// here.
void VertexDataLayout::UpdateStreams()
{
    std::ranges::fill(m_Streams, StreamInfo());
    m_VertexSize = 0;
    m_ChannelMask = 0;
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
    {
        const ChannelInfo& channel = m_Channels.channels[i];
        if (!channel.IsPresent())
            continue;
        m_VertexSize += channel.GetSize();
        m_ChannelMask |= 1 << i;
        m_Streams[channel.stream].channelMask |= 1 << i;
        m_Streams[channel.stream].stride += channel.GetSize();
    }
    m_DataSize = 0;
    for (StreamInfo& stream : m_Streams)
    {
        if (stream.stride == 0)
            continue;
        // With 3 vertices, a stream of 12 bytes per vertex ends at 36, so the next begins at 48.
        // If that has 8 bytes per vertex, the data size is 72. Unused streams are skipped and add
        // no padding.
        stream.offset = RoundUp(m_DataSize, 16);
        m_DataSize = stream.offset + size_t(m_VertexCount) * stream.stride;
    }
    m_HasStandardLayout = HasStandardSurface(m_Channels) && HasStandardColors(m_Channels);
}

VertexChannelOrder VertexDataLayout::GetChannelOrder() const
{
    VertexChannelOrder order;
    // Sorts by stream first and by offset within it; the offset is below 256 and so stays clear of
    // the stream's bits.
    const auto getPlace = [&](uint8_t entry) { return uint32_t(entry >> 4) << 8 | GetChannel(entry & 15).offset; };
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
        order[i] = uint8_t(GetChannel(i).stream << 4 | i);

    // Holds the offset of the last channel seen in each stream. If offsets never fall while
    // channel numbers rise, the plain order by number describes the layout already.
    uint32_t ends[kMaxStreams] = {};
    bool isAscending = true;
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
    {
        const ChannelInfo& channel = GetChannel(i);
        if (!channel.IsPresent())
            continue;
        isAscending = isAscending && channel.offset >= ends[channel.stream];
        ends[channel.stream] = channel.offset;
    }
    if (isAscending)
        return order;
    // Absent channels have no place of their own, so they go to the back and are left out of the
    // sort. If TexCoord0 lies at 0 and position at 8 in stream 0, the order starts with 4, 0.
    const auto absent =
        std::stable_partition(order.begin(), order.end(), [&](uint8_t entry) { return HasChannel(entry & 15); });
    std::stable_sort(order.begin(), absent, [&](uint8_t a, uint8_t b) { return getPlace(a) < getPlace(b); });
    return order;
}

VertexAttributeFormats VertexDataLayout::GetAttributeFormats() const
{
    VertexAttributeFormats formats;
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
        formats.channels[i] = {GetChannel(i).format, GetChannel(i).dimension};
    return formats;
}

// The order must name each channel once, with a stream below kMaxStreams. A kept channel that it
// left out would not be moved to a new offset.
void VertexDataLayout::SetLayout(uint32_t vertexCount, uint32_t setMask, uint32_t clearMask,
                                 const VertexChannelOrder& order, const VertexAttributeFormats& formats)
{
    m_VertexCount = vertexCount;
    // A channel in both masks stays: it is emptied first and then gets its new format.
    const uint32_t mask = (m_ChannelMask & ~clearMask) | setMask;
    uint32_t strides[kMaxStreams] = {};
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
        if (clearMask >> i & 1)
            m_Channels.channels[i] = {};
    for (const uint8_t entry : order)
    {
        const uint32_t index = entry & 15;
        if (!(mask >> index & 1))
            continue;
        ChannelInfo& channel = m_Channels.channels[index];
        channel.stream = entry >> 4;
        // The offset fits in a byte: even 15 channels of four 4-byte values before this one take
        // only 240 bytes.
        channel.offset = uint8_t(strides[channel.stream]);
        // Kept channels hold on to their format, but their stream and offset come from the order
        // like all others.
        if (setMask >> index & 1)
        {
            channel.format = formats.channels[index].format;
            channel.dimension = formats.channels[index].dimension & 15;
        }
        strides[channel.stream] += channel.GetSize();
    }
    UpdateStreams();
}

// Everything else goes back to its default, including the buffer targets.
void VertexDataLayout::InitSingleChannelLayout(uint32_t vertexCount, uint32_t channel,
                                               VertexAttributeFormats::Attribute attribute)
{
    *this = VertexDataLayout();
    m_VertexCount = vertexCount;
    m_Channels.channels[channel] = {0, 0, attribute.format, attribute.dimension};
    UpdateStreams();
}

// --- The vertices ---

VertexData::VertexData(const VertexData& source, uint32_t channels, const VertexChannelOrder& order,
                       const VertexAttributeFormats& formats)
{
    m_VertexBufferTarget = source.m_VertexBufferTarget;
    m_IndexBufferTarget = source.m_IndexBufferTarget;
    SetLayout(source.m_VertexCount, channels, 0, order, formats);
    // Without bytes or vertices in the source, only the layout is taken over.
    if (!source.m_Data || m_VertexCount == 0)
        return;
    Allocate(m_DataSize);
    // This has to come before the copy, which fills only the channels that the source has. When it
    // has them all, the copy writes every value and clearing would be wasted.
    if (channels & ~source.m_ChannelMask)
        memset(m_Data, 0, m_DataSize);
    CopyChannels(m_VertexCount, channels & source.m_ChannelMask, source, *this);
}

VertexData::VertexData(const VertexData& source, bool copyData) : VertexDataLayout(source)
{
    if (!source.m_Data || !copyData)
        return;
    Allocate(m_DataSize);
    // Both layouts are equal, so the streams and the padding between them can be copied as one
    // block.
    memcpy(m_Data, source.m_Data, m_DataSize);
}

// The size must be at least m_DataSize, because ClearPadding goes by the layout and not by this
// argument. Bytes held before are not freed here, so m_Data must be null or belong to somebody
// else.
void VertexData::Allocate(size_t dataSize)
{
    m_Data = static_cast<uint8_t*>(AllocateWithLabel(dataSize + kTail, kAlignment, kMemVertexData));
    if (!m_Data)
        throw std::bad_alloc();
    ClearPadding();
}

// Zeroes the gaps between streams and the tail behind the last one. With streams at 0 to 36 and 48
// to 72 these are bytes 36 to 47 and 72 to 87. It must run again whenever the vertex count or the
// layout changes.
void VertexData::ClearPadding()
{
    size_t end = 0;
    for (const StreamInfo& stream : m_Streams)
    {
        if (stream.stride == 0)
            continue;
        memset(m_Data + end, 0, stream.offset - end);
        end = stream.offset + size_t(m_VertexCount) * stream.stride;
    }
    memset(m_Data + end, 0, kTail);
}

void VertexData::Deallocate()
{
    // Borrowed bytes would be freed here too, even by the destructor, so their owner has to set
    // null first.
    FreeWithLabel(m_Data, kMemVertexData);
    m_Data = nullptr;
}

void VertexData::Resize(uint32_t vertexCount, uint32_t setMask, uint32_t clearMask, const VertexChannelOrder& order,
                        const VertexAttributeFormats& formats)
{
    // The old layout is needed to find the old values, and to go back to if memory runs out.
    const VertexDataLayout old = *this;
    SetLayout(vertexCount, setMask, clearMask, order, formats);
    if (vertexCount == 0)
        return Deallocate();
    const auto require = [&](void* data)
    {
        if (!data) // scripts may go on without it
        {
            // m_Data is not assigned yet at this point, so the old layout fits it again once it is
            // restored.
            static_cast<VertexDataLayout&>(*this) = old;
            throw std::bad_alloc();
        }
        return static_cast<uint8_t*>(data);
    };
    // Each stream still begins where it did, so the vertices can stay. One stream of 12 bytes
    // growing from 10 to 20 vertices goes from 136 to 256 bytes, tail included.
    if (m_Data && HasSameChannels(old))
    {
        if (m_DataSize != old.GetDataSize())
            m_Data = require(ReallocateWithLabel(m_Data, m_DataSize + kTail, kAlignment, kMemVertexData));
        return ClearPadding();
    }
    // The allocation is evaluated before the exchange, so a failure leaves the old pointer in
    // place.
    uint8_t* const oldData =
        std::exchange(m_Data, require(AllocateWithLabel(m_DataSize + kTail, kAlignment, kMemVertexData)));
    ClearPadding();
    if (!oldData)
        memset(m_Data, 0, m_DataSize);
    // The smaller count keeps the copy within both blocks. Only channels on both sides are copied;
    // added ones are not initialised here.
    for (uint32_t i = 0; oldData && i < kShaderChannelCount; ++i)
        if (HasChannel(i) && old.HasChannel(i))
            CopyVertexChannel(std::min(vertexCount, old.GetVertexCount()), {old, oldData, i}, {*this, m_Data, i});
    FreeWithLabel(oldData, kMemVertexData);
}

void VertexData::Swap(VertexData& other)
{
    std::swap(static_cast<VertexDataLayout&>(*this), static_cast<VertexDataLayout&>(other));
    // The layouts were swapped as a whole, targets included, so a second swap gives each side its
    // own targets back.
    std::swap(m_VertexBufferTarget, other.m_VertexBufferTarget);
    std::swap(m_IndexBufferTarget, other.m_IndexBufferTarget);
    std::swap(m_Data, other.m_Data);
}

// The vertices must have bytes, and the range must lie within them. Channels that they lack are
// skipped.
void VertexData::InitChannelsToDefault(uint32_t firstVertex, uint32_t count, uint32_t channels)
{
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
    {
        if (!(channels >> i & 1) || !HasChannel(i))
            continue;
        const ChannelInfo& channel = GetChannel(i);
        // As UNorm8 a byte of 0xFF means 1. In other formats such bytes would not, so colours in
        // those become zero.
        const int value = i == kChannelColor && channel.format == kVertexUNorm8 ? 0xFF : 0;
        const size_t stride = GetStreamOfChannel(i).stride;
        uint8_t* data = m_Data + GetChannelOffset(i) + firstVertex * stride;
        for (uint32_t vertex = 0; vertex < count; ++vertex, data += stride)
            memset(data, value, channel.GetSize());
    }
}

// Both sides need bytes, the channels of the mask and at least that many vertices.
void VertexData::CopyChannels(uint32_t vertexCount, uint32_t channels, const VertexData& source,
                              VertexData& destination)
{
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
        if (channels >> i & 1)
            CopyVertexChannel(vertexCount, {source, source.m_Data, i}, {destination, destination.m_Data, i});
}

void RemapVertexDataChannels(const uint32_t* indices, uint32_t count, VertexData& vertices)
{
    VertexData remapped;
    // The same order and formats give each stream the same stride and the same places within a
    // vertex, so the loop below can copy whole vertices of a stream without looking at channels.
    remapped.Resize(count, vertices.GetChannelMask(), 0, vertices.GetChannelOrder(), vertices.GetAttributeFormats());
    for (uint32_t i = 0; i < count; ++i)
        if (indices[i] >= vertices.GetVertexCount())
            for (int channel = std::popcount(vertices.GetChannelMask()); channel > 0; --channel)
                LogError("Index out of range in RemapVertexDataChannels()");
    // Unused streams have a stride of 0 and copy nothing. With a count of 0 there are no bytes to
    // point into.
    for (uint32_t i = 0; i < VertexDataLayout::kMaxStreams && count > 0; ++i)
    {
        const size_t stride = vertices.GetStream(i).stride;
        const uint8_t* source = vertices.GetData() + vertices.GetStream(i).offset;
        uint8_t* destination = remapped.GetData() + remapped.GetStream(i).offset;
        for (uint32_t vertex = 0; vertex < count; ++vertex, destination += stride)
            if (indices[vertex] < vertices.GetVertexCount())
                memcpy(destination, source + indices[vertex] * stride, stride);
            else
                memset(destination, 0, stride);
    }
    // The vertices keep their buffer targets, and the old bytes are freed along with the temporary
    // object.
    vertices.Swap(remapped);
}

void VertexData::SwapByteOrder()
{
    for (uint32_t i = 0; m_Data && i < kShaderChannelCount; ++i)
    {
        const ChannelInfo& channel = GetChannel(i);
        const size_t size = GetVertexFormatSize(channel.format);
        // Values of the other formats stay as they are, whatever their size.
        if (!HasChannel(i) || (channel.format != kVertexFloat && channel.format != kVertexFloat16))
            continue;
        const size_t stride = GetStreamOfChannel(i).stride;
        uint8_t* data = m_Data + GetChannelOffset(i);
        // Each value is reversed on its own, so a channel of three floats takes three reversals of
        // 4 bytes and keeps its components in order.
        for (uint32_t vertex = 0; vertex < m_VertexCount; ++vertex, data += stride)
            for (uint8_t* value = data; value < data + channel.GetSize(); value += size)
                std::reverse(value, value + size);
    }
}

namespace
{
/// The next format to try when the device cannot read one. The same one: there is none.
VertexAttributeFormat GetWiderFormat(VertexAttributeFormat format)
{
    // Integers widen only to integers of the same sign, up to 32 bits. Normalised bytes try
    // Float16 first, while 16-bit ones go straight to floats, as Float16 has just 11 significant
    // bits.
    switch (format)
    {
    case kVertexUInt8:
        return kVertexUInt16;
    case kVertexSInt8:
        return kVertexSInt16;
    case kVertexUInt16:
        return kVertexUInt32;
    case kVertexSInt16:
        return kVertexSInt32;
    case kVertexUNorm8:
    case kVertexSNorm8:
        return kVertexFloat16;
    case kVertexUInt32:
    case kVertexSInt32:
        return format;
    default:
        return kVertexFloat;
    }
}

VertexAttributeFormats::Attribute GetSupportedAttribute(const GraphicsCaps& caps, const ChannelInfo& channel)
{
    VertexAttributeFormats::Attribute attribute = {channel.format, channel.dimension};
    // Floats end the search without asking the device.
    while (attribute.format != kVertexFloat)
    {
        const uint32_t dimensions = caps.m_VertexFormatDimensions[attribute.format];
        // Bit n - 1 stands for n components. If a format has the mask 1010, it can be read with 2
        // or 4: a channel with 3 fails here and becomes one with 4 just below.
        if (dimensions >> (attribute.dimension - 1) & 1)
            break;
        if (attribute.dimension < 4 && dimensions >> attribute.dimension & 1)
        {
            ++attribute.dimension;
            break;
        }
        const VertexAttributeFormat wider = GetWiderFormat(attribute.format);
        // 32-bit integers have nothing wider, and stay even if the device does not list them.
        if (wider == attribute.format)
            break;
        attribute.format = wider;
        // A channel can note a separate number of components for floats: four Float16 with a
        // floatDimension of 3 become three floats.
        if (wider == kVertexFloat && channel.floatDimension != 0)
            attribute.dimension = channel.floatDimension;
    }
    return attribute;
}
} // namespace

VertexAttributeFormats GetDeviceSupportedVertexFormats(const GraphicsCaps& caps, const VertexDataLayout& vertices,
                                                       uint32_t& changedMask)
{
    // Absent channels keep these values, and so never count as changed in the comparison at the
    // end.
    VertexAttributeFormats formats = vertices.GetAttributeFormats();
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
        if (vertices.HasChannel(i))
            formats.channels[i] = GetSupportedAttribute(caps, vertices.GetChannel(i));
    // Skinning reads and writes floats.
    if (vertices.HasChannel(kChannelBlendIndices))
        for (const uint32_t i : {kChannelPosition, kChannelNormal, kChannelTangent})
            if (vertices.HasChannel(i))
                formats.channels[i] = kDefaultVertexChannelFormats.channels[i];

    changedMask = 0;
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
        if (formats.channels[i] !=
            VertexAttributeFormats::Attribute{vertices.GetChannel(i).format, vertices.GetChannel(i).dimension})
            changedMask |= 1 << i;
    return formats;
}
