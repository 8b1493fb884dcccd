#pragma once

#include "Runtime/GfxDevice/VertexChannelLayout.h"
#include "Runtime/Threads/ReadWriteSpinLock.h"

#include <map>
#include <memory>

/// A device's own form of a vertex layout. Devices derive theirs.
class VertexDeclaration
{
public:
    explicit VertexDeclaration(const VertexChannelLayout& layout);
    VertexDeclaration(const VertexDeclaration&) = delete;
    virtual ~VertexDeclaration() = default;

    const VertexChannelLayout& GetLayout() const { return m_Layout; }
    uint32_t GetStreamMask() const { return m_StreamMask; } ///< a bit for each stream that some channel lies in

private:
    const VertexChannelLayout m_Layout;
    uint32_t m_StreamMask;
};

/// All declarations that a device has made, each once. Any thread may ask: the main thread does, beside the render
/// thread.
///
///     VertexDeclaration* declaration = m_Declarations.Get(layout);
///
/// They live as long as the table.
class VertexDeclarationTable
{
public:
    VertexDeclarationTable() = default;
    VertexDeclarationTable(const VertexDeclarationTable&) = delete;
    virtual ~VertexDeclarationTable() = default;

    VertexDeclaration* Get(const VertexChannelLayout& layout);
    void Clear();

protected:
    virtual std::unique_ptr<VertexDeclaration> Create(const VertexChannelLayout& layout) const;

private:
    struct CompareBytes
    {
        bool operator()(const VertexChannelLayout& a, const VertexChannelLayout& b) const;
    };

    ReadWriteSpinLock m_Lock; // guards the map; readers share it
    std::map<VertexChannelLayout, std::unique_ptr<VertexDeclaration>, CompareBytes> m_Declarations;
};
