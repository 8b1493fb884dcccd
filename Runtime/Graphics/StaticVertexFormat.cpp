#include "Runtime/Graphics/StaticVertexFormat.h"

#include <utility>

namespace
{
constinit StaticVertexFormat* s_First = nullptr;

VertexChannelLayout BuildLayout(uint32_t channels)
{
    VertexChannelLayout layout;
    BuildSingleStreamChannels(layout, channels);
    return layout;
}
} // namespace

StaticVertexFormat::StaticVertexFormat(uint32_t channels) : StaticVertexFormat(BuildLayout(channels)) {}

StaticVertexFormat::StaticVertexFormat(const VertexChannelLayout& layout)
    : m_Layout(layout), m_Next(std::exchange(s_First, this))
{
}

void ResolveStaticVertexFormats()
{
    for (StaticVertexFormat* format = s_First; format; format = format->m_Next)
        format->m_Format = GetMeshVertexFormatManager().GetVertexFormat(format->m_Layout);
}

void ClearStaticVertexFormats()
{
    for (StaticVertexFormat* format = s_First; format; format = format->m_Next)
        format->m_Format = nullptr;
}
