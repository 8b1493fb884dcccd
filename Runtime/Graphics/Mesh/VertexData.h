#pragma once

#include "Runtime/Core/StrideIterator.h"
#include "Runtime/GfxDevice/VertexChannelLayout.h"

#include <array>
#include <cstddef>

struct GraphicsCaps;

/// A run of equal vertices, with some of the channels.
struct StreamInfo
{
    uint32_t channelMask = 0;
    uint32_t stride = 0; ///< of one vertex, in bytes
    size_t offset = 0;   ///< of the first vertex in the data

    bool operator==(const StreamInfo&) const = default;
};

/// For each place the stream in the high four bits, and in the low ones the channel that comes next in it.
using VertexChannelOrder = std::array<uint8_t, kShaderChannelCount>;

/// How vertices lie in their bytes: up to four streams, each with its channels back to back. A stream begins at the
/// next multiple of 16 behind the one before it.
class VertexDataLayout
{
public:
    static constexpr uint32_t kMaxStreams = 4;

    uint32_t GetVertexCount() const { return m_VertexCount; }
    uint32_t GetChannelMask() const { return m_ChannelMask; }
    bool HasChannel(uint32_t channel) const { return m_ChannelMask >> channel & 1; }
    const VertexChannelLayout& GetChannels() const { return m_Channels; }
    const ChannelInfo& GetChannel(uint32_t channel) const { return m_Channels.channels[channel]; }
    const StreamInfo& GetStream(uint32_t stream) const { return m_Streams[stream]; }
    const StreamInfo& GetStreamOfChannel(uint32_t channel) const { return m_Streams[GetChannel(channel).stream]; }
    /// The size of a vertex in all streams together.
    uint32_t GetVertexSize() const { return m_VertexSize; }
    uint64_t GetDataSize() const { return m_DataSize; }
    /// Where the first vertex has this channel.
    size_t GetChannelOffset(uint32_t channel) const
    {
        return GetStreamOfChannel(channel).offset + GetChannel(channel).offset;
    }
    /// Whether position, normal and tangent are floats at the beginning of stream 0, followed by colour and texture
    /// coordinates.
    bool HasStandardLayout() const { return m_HasStandardLayout; }
    bool HasSameChannels(const VertexDataLayout& other) const;

    // The uses of the buffers besides draws: GfxBufferTarget bits.
    uint32_t GetVertexBufferTarget() const { return m_VertexBufferTarget; }
    uint32_t GetIndexBufferTarget() const { return m_IndexBufferTarget; }
    void SetVertexBufferTarget(uint32_t target);
    void SetIndexBufferTarget(uint32_t target);

    /// The same order always gives the same layout.
    VertexChannelOrder GetChannelOrder() const;
    VertexAttributeFormats GetAttributeFormats() const;

    /// Removes the channels of `clearMask`, and gives those of `setMask` these formats, adding them if need be. All
    /// others keep theirs, and may move.
    void SetLayout(uint32_t vertexCount, uint32_t setMask, uint32_t clearMask, const VertexChannelOrder& order,
                   const VertexAttributeFormats& formats);
    /// Lays out a single channel, whose values lie back to back.
    void InitSingleChannelLayout(uint32_t vertexCount, uint32_t channel, VertexAttributeFormats::Attribute attribute);
    /// Finds streams and sizes again, after the channels were read from a file.
    void UpdateStreams();
    void CopyLayout(VertexDataLayout& destination) const { destination = *this; }

protected:
    VertexChannelLayout m_Channels;
    StreamInfo m_Streams[kMaxStreams];
    uint32_t m_VertexSize = 0;
    uint32_t m_ChannelMask = 0;
    uint32_t m_VertexCount = 0;
    uint64_t m_DataSize = 0;
    uint32_t m_VertexBufferTarget = 1;
    uint32_t m_IndexBufferTarget = 2;
    bool m_HasStandardLayout = true;
};

/// A mesh's vertices, which are read and written in place:
///
///     VertexData vertices;
///     vertices.Resize(count, 1 << kChannelPosition, 0, vertices.GetChannelOrder(), kDefaultVertexChannelFormats);
///     StrideIterator<Vector3f> positions = vertices.GetChannelData<Vector3f>(kChannelPosition);
///
/// 16 zero bytes follow the last vertex, so that 16 bytes may be read wherever a channel begins. The bytes may be
/// missing when only the graphics device has them. Vertices may be changed only while there is a single reference to
/// their record.
class VertexData : public VertexDataLayout
{
public:
    VertexData() = default;
    /// A copy with other channels, in this order and these formats. What the source lacks is zero.
    VertexData(const VertexData& source, uint32_t channels, const VertexChannelOrder& order,
               const VertexAttributeFormats& formats);
    explicit VertexData(const VertexData& source, bool copyData = true);
    VertexData& operator=(const VertexData&) = delete;
    ~VertexData() { Deallocate(); }

    uint8_t* GetData() { return m_Data; }
    const uint8_t* GetData() const { return m_Data; }
    /// Gives nothing when the vertices lack the channel, or have no bytes. The caller must know the type of the values.
    template <class T>
    StrideIterator<T> GetChannelData(uint32_t channel)
    {
        if (!m_Data || !HasChannel(channel))
            return {};
        return {m_Data + GetChannelOffset(channel), GetStreamOfChannel(channel).stride};
    }
    template <class T>
    StrideIterator<const T> GetChannelData(uint32_t channel) const
    {
        return const_cast<VertexData*>(this)->GetChannelData<const T>(channel);
    }

    /// Does the same as SetLayout, and converts the data. New channels and vertices hold anything until somebody writes
    /// them.
    void Resize(uint32_t vertexCount, uint32_t setMask, uint32_t clearMask, const VertexChannelOrder& order,
                const VertexAttributeFormats& formats);
    /// Frees the bytes, and keeps the layout.
    void Deallocate();
    /// Reads bytes that lie elsewhere, until null is set. Only for vertices without bytes of their own.
    void SetBorrowedData(uint8_t* data) { m_Data = data; }
    /// Exchanges all but the buffer targets, which belong to the owner.
    void Swap(VertexData& other);

    /// Makes colours of four bytes opaque white, and all else zero.
    void InitChannelsToDefault(uint32_t firstVertex, uint32_t count, uint32_t channels);
    /// Copies the channels of the first `vertexCount` vertices, and converts them as needed.
    static void CopyChannels(uint32_t vertexCount, uint32_t channels, const VertexData& source,
                             VertexData& destination);

    /// Call it after reading floats from a file of the other byte order.
    void SwapByteOrder();

    static const char* GetTypeString() { return "VertexData"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);
    /// Whether the file's data was damaged, so that there are no vertices.
    bool IsDamaged() const { return m_IsDamaged; }

private:
    void Allocate(size_t dataSize);
    void ClearPadding();

    uint8_t* m_Data = nullptr;
    bool m_IsDamaged = false;
};

/// Vertex i becomes a copy of the old vertex indices[i].
void RemapVertexDataChannels(const uint32_t* indices, uint32_t count, VertexData& vertices);

/// The formats that the device can read in place of the vertices' own. `changedMask` gets the channels that differ.
VertexAttributeFormats GetDeviceSupportedVertexFormats(const GraphicsCaps& caps, const VertexDataLayout& vertices,
                                                       uint32_t& changedMask);
