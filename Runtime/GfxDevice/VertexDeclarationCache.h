#pragma once

#include "Runtime/GfxDevice/VertexChannelLayout.h"

class GfxDevice;
class VertexDeclaration;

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
