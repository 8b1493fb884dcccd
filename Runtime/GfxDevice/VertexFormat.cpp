/*
 * Matches the channels that a shader pass reads with those that a mesh has, and fills gaps from
 * default vertex buffers. A VertexFormat sorts passes into classes and remembers one declaration
 * for each, so later draws skip building a layout. Extra vertex streams bypass the classes, since
 * the result then depends on other formats too. The last two functions serve vertices without a
 * VertexFormat: one binds the default buffers, the other declares them, and both number the
 * streams through ForEachDefaultChannel.
 */
#include "Runtime/GfxDevice/VertexFormat.h"

#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"

#include <cstring>

namespace
{
// Also marks a default buffer that has no place yet in ForEachDefaultChannel, as real places stay
// below it.
constexpr uint32_t kMaxStreams = 8;

constexpr uint32_t kSurfaceChannels = 1 << kChannelNormal | 1 << kChannelTangent | 1 << kChannelColor;
constexpr uint32_t kTexCoords = 0xFF << kChannelTexCoord0;

// The number of a class: what its declaration has besides the mesh's own channels.
constexpr uint32_t kClassSurface = 1;
constexpr uint32_t kClassTexCoordsShift = 1; // two bits, for one of the masks
constexpr uint32_t kClassBlend = 8;          // without it, the mesh's own weights and bones are left out
// Masks for none, two, four or eight texture coordinates.
constexpr uint32_t kTexCoordsOfClass[] = {0, 3, 15, 255};

/// The smallest class that has all that a pass reads.
uint32_t FindClass(uint32_t requiredMask, uint32_t meshMask)
{
    // If the mesh has position and TexCoord0 and the pass also reads the normal and TexCoord2, the
    // loop stops at mask 15, index 2, and the class is 1 | 2 << 1 = 5. The last mask covers all
    // eight bits, so the loop ends.
    const uint32_t missing = requiredMask & ~meshMask;
    uint32_t texCoords = 0;
    while (missing >> kChannelTexCoord0 & 0xFF & ~kTexCoordsOfClass[texCoords])
        ++texCoords;
    return (missing & kSurfaceChannels ? kClassSurface : 0) | texCoords << kClassTexCoordsShift |
           (requiredMask & kBlendChannels ? kClassBlend : 0);
}

LazyStaticObject<MeshVertexFormatManager> s_Manager(kMemManager, "Managers", "MeshVertexFormatManager");

/// Where the device's first default vertex buffer has the channel.
ChannelInfo GetDefaultChannel(uint32_t channel, uint8_t stream)
{
    // Each channel is four bytes: color at 4, normal at 8, tangent at 12, blend weights at 16.
    // Position, texture coordinates and bone indices share the bytes at 0.
    constexpr uint8_t kOffsets[kShaderChannelCount] = {0, 8, 12, 4, 0, 0, 0, 0, 0, 0, 0, 0, 16, 0};
    return {stream, kOffsets[channel], channel == kChannelBlendIndices ? kVertexUInt8 : kVertexUNorm8, 4};
}

// Numbers the additional streams after those already counted: with two streams so far, its stream
// 0 becomes 2. A channel present in both is taken from the additional format. Channels that would
// land in stream 8 or above are skipped, which leaves the layout's own in place.
void AddStreams(VertexChannelLayout& layout, const VertexFormat& additional, uint32_t& streamCount)
{
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
    {
        ChannelInfo channel = additional.GetLayout().channels[i];
        const uint32_t stream = channel.stream + streamCount;
        if (!channel.IsPresent() || stream >= kMaxStreams)
            continue;
        channel.stream = uint8_t(stream);
        layout.channels[i] = channel;
    }
    streamCount += additional.GetStreamCount();
}
} // namespace

VertexFormat::VertexFormat(const VertexChannelLayout& layout)
    : m_Layout(layout), m_ChannelMask(layout.GetChannelMask()), m_StreamCount(layout.GetStreamCount())
{
    // Which classes need the default buffer depends only on the layout, so it is worked out here
    // once, without a device, and GetVertexDeclaration just reads the bit.
    for (uint32_t i = 0; i < kClassCount; ++i)
    {
        bool usesDefaultStream;
        BuildChannelLayout(m_Layout, GetClassMask(i), m_StreamCount, usesDefaultStream);
        m_ClassesWithDefaultStream |= uint16_t(usesDefaultStream << i);
    }
}

// Starts from everything the mesh has, so passes that read different parts of it can share a
// class. Class 5 adds normal, tangent, color and TexCoord0 to TexCoord3.
uint32_t VertexFormat::GetClassMask(uint32_t classIndex) const
{
    const uint32_t mask = m_ChannelMask | (classIndex & kClassSurface ? kSurfaceChannels : 0) |
                          kTexCoordsOfClass[classIndex >> kClassTexCoordsShift & 3] << kChannelTexCoord0;
    return classIndex & kClassBlend ? mask | kBlendChannels : mask & ~kBlendChannels;
}

VertexDeclaration* VertexFormat::GetVertexDeclaration(GfxDevice& device, uint32_t requiredMask, bool& usesDefaultStream,
                                                      const VertexFormat* additional,
                                                      const VertexFormat* secondAdditional) const
{
    if (additional || secondAdditional)
    {
        // Here the layout is built for the exact mask of the pass. The default buffer's stream
        // follows the additional ones, so they must be counted first.
        VertexChannelLayout combined = m_Layout;
        uint32_t streamCount = m_StreamCount;
        for (const VertexFormat* format : {additional, secondAdditional})
            if (format)
                AddStreams(combined, *format, streamCount);
        return device.GetVertexDeclaration(BuildChannelLayout(combined, requiredMask, streamCount, usesDefaultStream),
                                           kMeshVertices);
    }
    const uint32_t classIndex = FindClass(requiredMask, m_ChannelMask);
    usesDefaultStream = m_ClassesWithDefaultStream >> classIndex & 1;
    // Pairs with the release store below: a thread that sees the pointer also sees the finished
    // declaration. Several threads may find null at once; each then asks the device and stores the
    // answer.
    VertexDeclaration* declaration = m_Declarations[classIndex].load(std::memory_order_acquire);
    if (!declaration)
    {
        bool unused;
        declaration = device.GetVertexDeclaration(
            BuildChannelLayout(m_Layout, GetClassMask(classIndex), m_StreamCount, unused), kMeshVertices);
        m_Declarations[classIndex].store(declaration, std::memory_order_release);
    }
    return declaration;
}

bool MeshVertexFormatManager::Less::operator()(const VertexChannelLayout& a, const VertexChannelLayout& b) const
{
    return memcmp(&a, &b, sizeof(a)) < 0;
}

// Equal layouts share one VertexFormat; try_emplace constructs it only if the map has none yet.
const VertexFormat* MeshVertexFormatManager::GetVertexFormat(const VertexChannelLayout& layout)
{
    return &m_Formats.try_emplace(layout, layout).first->second;
}

// The formats and their class bits stay valid, as they don't depend on the device. Only the
// pointers are dropped, so that the next draw asks for declarations again instead of using
// destroyed ones.
void MeshVertexFormatManager::ForgetDeclarations()
{
    for (auto& [layout, format] : m_Formats)
        for (auto& declaration : format.m_Declarations)
            declaration = nullptr;
}

MeshVertexFormatManager& GetMeshVertexFormatManager()
{
    return s_Manager.Get();
}

// A missing texture coordinate reads the nearest present one before it: with TexCoord0 and
// TexCoord1 in the mesh, TexCoord3 reads TexCoord1. Later ones are not considered, so a missing
// TexCoord0 comes from the default buffer.
VertexChannelLayout BuildChannelLayout(const VertexChannelLayout& vertices, uint32_t requiredMask,
                                       uint32_t defaultStream, bool& usesDefaultStream)
{
    usesDefaultStream = false;
    VertexChannelLayout read;
    const ChannelInfo* lastTexCoord = nullptr;
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
    {
        const ChannelInfo& channel = vertices.channels[i];
        const bool isTexCoord = kTexCoords >> i & 1;
        // Must precede the mask test, because a coordinate that the pass doesn't read can still
        // stand in for a later one.
        if (isTexCoord && channel.IsPresent())
            lastTexCoord = &channel;
        if (!(requiredMask >> i & 1))
            continue;
        if (channel.IsPresent())
            read.channels[i] = channel;
        else if (isTexCoord && lastTexCoord)
            read.channels[i] = *lastTexCoord;
        else
        {
            read.channels[i] = GetDefaultChannel(i, uint8_t(defaultStream));
            usesDefaultStream = true;
        }
    }
    return read;
}

// Missing texture coordinates are reported as TexCoord0 alone, and not at all if that is
// available. Position and blend channels are never reported.
uint32_t GetMissingVertexChannels(uint32_t requiredMask, uint32_t availableMask)
{
    constexpr uint32_t kTexCoord0 = 1 << kChannelTexCoord0;
    const uint32_t missing = requiredMask & ~availableMask;
    const bool needsTexCoord0 = missing & kTexCoords && !(availableMask & kTexCoord0);
    return (missing & kSurfaceChannels) | (needsTexCoord0 ? kTexCoord0 : 0);
}

namespace
{
/// Calls `function` with each missing channel, the default buffer that has it, and which of those in use this is.
template <class Function>
uint32_t ForEachDefaultChannel(uint32_t missing, bool wantsFloatNormals, Function function)
{
    // Places are given in the order in which buffers are first needed. If normal and color are
    // missing and float normals are wanted, buffer 1 gets place 0 and buffer 0 place 1; otherwise
    // both channels share buffer 0 at place 0.
    uint32_t places[2] = {kMaxStreams, kMaxStreams};
    uint32_t count = 0;
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
    {
        if (!(missing >> i & 1))
            continue;
        const uint32_t buffer = wantsFloatNormals && (i == kChannelNormal || i == kChannelTangent);
        if (places[buffer] == kMaxStreams)
            places[buffer] = count++;
        function(i, buffer, places[buffer]);
    }
    return count;
}
} // namespace

// Needs room for up to two more entries in `streams`, and returns the new count. The declaration
// fits these streams only if it is made with the same masks and flag, and with `streamCount` as
// its first default stream.
uint32_t AddDefaultVertexStreamsForChannels(GfxDevice& device, GfxBuffer** streams, uint32_t streamCount,
                                            uint32_t requiredMask, uint32_t availableMask, bool wantsFloatNormals)
{
    return streamCount + ForEachDefaultChannel(requiredMask & ~availableMask, wantsFloatNormals,
                                               [&](uint32_t, uint32_t buffer, uint32_t place) {
                                                   streams[streamCount + place] = device.GetDefaultVertexBuffer(buffer);
                                               });
}

// Unlike BuildChannelLayout, it takes every missing channel from a default buffer, even a texture
// coordinate that has a present one before it.
VertexDeclaration* CreateVertexDeclarationWithDefaults(const VertexChannelLayout& vertices, GfxDevice& device,
                                                       uint32_t requiredMask, uint32_t firstDefaultStream,
                                                       bool wantsFloatNormals)
{
    const uint32_t available = vertices.GetChannelMask();
    VertexChannelLayout read;
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
        if (requiredMask & available & 1U << i)
            read.channels[i] = vertices.channels[i];
    ForEachDefaultChannel(requiredMask & ~available, wantsFloatNormals,
                          [&](uint32_t channel, uint32_t buffer, uint32_t place)
                          {
                              // Buffer 1 has the normal as three floats, 12 bytes, and the tangent
                              // right behind it.
                              const auto stream = uint8_t(firstDefaultStream + place);
                              if (buffer == 0)
                                  read.channels[channel] = GetDefaultChannel(channel, stream);
                              else if (channel == kChannelNormal)
                                  read.channels[channel] = {stream, 0, kVertexFloat, 3};
                              else
                                  read.channels[channel] = {stream, 12, kVertexFloat, 4};
                          });
    return device.GetVertexDeclaration(read, kSpriteVertices);
}
