#pragma once

#include "Runtime/GfxDevice/VertexChannelLayout.h"

#include <atomic>
#include <map>

class GfxBuffer;
class GfxDevice;
class VertexDeclaration;

/// The vertices of a mesh as draws see them. Equal layouts share one object, which MeshVertexFormatManager keeps until
/// the engine ends, so that comparing pointers is enough:
///
///     const VertexFormat* format = GetMeshVertexFormatManager().GetVertexFormat(layout);
///     bool usesDefaultStream;
///     VertexDeclaration* declaration = format->GetVertexDeclaration(device, channelsOfThePass, usesDefaultStream);
class VertexFormat
{
public:
    explicit VertexFormat(const VertexChannelLayout& layout);

    const VertexChannelLayout& GetLayout() const { return m_Layout; }
    uint32_t GetChannelMask() const { return m_ChannelMask; }
    uint32_t GetStreamCount() const { return m_StreamCount; }

    /// The declaration for a pass that reads these channels. If `usesDefaultStream` becomes true, the device's first
    /// default vertex buffer must follow the other streams: it holds what the vertices lack. Additional formats add
    /// their streams, in this order; their channels go before the mesh's own.
    VertexDeclaration* GetVertexDeclaration(GfxDevice& device, uint32_t requiredMask, bool& usesDefaultStream,
                                            const VertexFormat* additional = nullptr,
                                            const VertexFormat* secondAdditional = nullptr) const;

private:
    friend class MeshVertexFormatManager;

    /// Passes that miss similar things share a declaration, which has all that any of them might read.
    static constexpr uint32_t kClassCount = 16;
    uint32_t GetClassMask(uint32_t classIndex) const;

    VertexChannelLayout m_Layout;
    uint32_t m_ChannelMask;
    uint32_t m_StreamCount;
    uint16_t m_ClassesWithDefaultStream = 0; // a bit for each
    mutable std::atomic<VertexDeclaration*> m_Declarations[kClassCount] = {};
};

/// Keeps all vertex formats. Main thread only.
class MeshVertexFormatManager
{
public:
    const VertexFormat* GetVertexFormat(const VertexChannelLayout& layout);

    /// Called when a graphics device ends, and its declarations with it.
    void ForgetDeclarations();

private:
    struct Less
    {
        bool operator()(const VertexChannelLayout& a, const VertexChannelLayout& b) const;
    };
    std::map<VertexChannelLayout, VertexFormat, Less> m_Formats;
};
MeshVertexFormatManager& GetMeshVertexFormatManager();

/// Finds the data that a pass reads of vertices that may lack some of them: a missing set of texture coordinates comes
/// from the nearest set before it, all else from the device's first default vertex buffer, which then is the given
/// stream.
VertexChannelLayout BuildChannelLayout(const VertexChannelLayout& vertices, uint32_t requiredMask,
                                       uint32_t defaultStream, bool& usesDefaultStream);

/// For those who write vertices just for a draw: the channels to write besides those that are there.
uint32_t GetMissingVertexChannels(uint32_t requiredMask, uint32_t availableMask);

// Sprites may want their missing normals and tangents as floats. The device's second default vertex buffer has them.

/// Adds the default buffers that the declaration below reads, and returns how many streams there are now.
uint32_t AddDefaultVertexStreamsForChannels(GfxDevice& device, GfxBuffer** streams, uint32_t streamCount,
                                            uint32_t requiredMask, uint32_t availableMask, bool wantsFloatNormals);
VertexDeclaration* CreateVertexDeclarationWithDefaults(const VertexChannelLayout& vertices, GfxDevice& device,
                                                       uint32_t requiredMask, uint32_t firstDefaultStream,
                                                       bool wantsFloatNormals);
