#pragma once

#include "Runtime/Graphics/VertexFormat.h"

/// The device's declarations for the formats that were asked for last, so that draws need not search all of them.
class VertexDeclarationCache
{
public:
    VertexDeclaration* Find(GfxDevice& device, const VertexFormat& format);

private:
    struct Entry
    {
        VertexFormat format;
        VertexDeclaration* declaration;
    };
    static constexpr uint32_t kSize = 4;

    Entry m_Entries[kSize]; // the latest first
    uint32_t m_Count = 0;
};
