#pragma once

#include "Runtime/GfxDevice/VertexChannelLayout.h"

class GfxDevice;
class VertexDeclaration;

/// Whose vertices a declaration is for. Each kind has a cache of its own, since it has only a few layouts.
enum VertexDeclarationKind : uint32_t
{
    kMeshVertices,
    kBatchVertices,
    kSpriteVertices, ///< and those of canvases
    kPanelVertices,  ///< of the interface toolkit
    kVertexDeclarationKindCount
};

/// The device's declarations for the layouts that were asked for last, so that draws need not search all of them.
class VertexDeclarationCache
{
public:
    VertexDeclaration* Find(GfxDevice& device, const VertexChannelLayout& layout);

private:
    struct Entry
    {
        VertexChannelLayout layout;
        VertexDeclaration* declaration;
    };
    static constexpr uint32_t kSize = 4;

    Entry m_Entries[kSize]; // the latest first
    uint32_t m_Count = 0;
};
