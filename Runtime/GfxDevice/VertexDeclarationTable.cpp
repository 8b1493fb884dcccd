/*
 * Creates one declaration per distinct layout and hands out plain pointers, while the map keeps
 * ownership. Lookups share a read lock; a miss takes the write lock and looks again before
 * creating.
 */
#include "Runtime/GfxDevice/VertexDeclarationTable.h"

#include <cstring>

VertexDeclaration::VertexDeclaration(const VertexChannelLayout& layout) : m_Layout(layout), m_StreamMask(0)
{
    for (const ChannelInfo& channel : layout.channels)
        if (channel.IsPresent())
            m_StreamMask |= 1 << channel.stream % 32;
}

// Any fixed order will do for the map, and the members fill the layout without padding, so
// comparing raw bytes is enough.
bool VertexDeclarationTable::CompareBytes::operator()(const VertexChannelLayout& a, const VertexChannelLayout& b) const
{
    return memcmp(&a, &b, sizeof(VertexChannelLayout)) < 0;
}

VertexDeclaration* VertexDeclarationTable::Get(const VertexChannelLayout& layout)
{
    {
        ReadWriteSpinLock::AutoReadLock lock(m_Lock);
        const auto found = m_Declarations.find(layout);
        if (found != m_Declarations.end())
            return found->second.get();
    }
    ReadWriteSpinLock::AutoWriteLock lock(m_Lock);
    std::unique_ptr<VertexDeclaration>& declaration = m_Declarations[layout]; // somebody may have been quicker
    if (!declaration)
        declaration = Create(layout);
    return declaration.get();
}

// Destroys the declarations, so pointers from earlier Get calls must not be used afterwards.
void VertexDeclarationTable::Clear()
{
    ReadWriteSpinLock::AutoWriteLock lock(m_Lock);
    m_Declarations.clear();
}

std::unique_ptr<VertexDeclaration> VertexDeclarationTable::Create(const VertexChannelLayout& layout) const
{
    return std::make_unique<VertexDeclaration>(layout);
}
