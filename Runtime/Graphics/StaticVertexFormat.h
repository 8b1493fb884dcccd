#pragma once

#include "Runtime/GfxDevice/VertexFormat.h"

/// A vertex format that a source file always draws with. It notes the layout while static objects are made, and gets
/// the format once the engine starts:
///
///     static StaticVertexFormat s_Format(1 << kChannelPosition | 1 << kChannelTexCoord0);
///     s_Format->GetVertexDeclaration(device, channelsOfThePass, usesDefaultStream);
class StaticVertexFormat
{
public:
    /// The channels in one stream, one after the other, as kDefaultVertexChannelFormats has them.
    explicit StaticVertexFormat(uint32_t channels);
    explicit StaticVertexFormat(const VertexChannelLayout& layout);
    StaticVertexFormat(const StaticVertexFormat&) = delete;

    /// Returns null before ResolveStaticVertexFormats and after ClearStaticVertexFormats.
    const VertexFormat* Get() const { return m_Format; }
    const VertexFormat* operator->() const { return m_Format; }

private:
    friend void ResolveStaticVertexFormats();
    friend void ClearStaticVertexFormats();

    VertexChannelLayout m_Layout;
    const VertexFormat* m_Format = nullptr;
    StaticVertexFormat* const m_Next;
};

// These are called when the engine starts and ends.
void ResolveStaticVertexFormats();
void ClearStaticVertexFormats();
