/*
 * Takes the place of the graphics device while it lives, and appends a piece of text for each
 * texture call it overrides. A test creates it, runs the code that uploads, and compares the text
 * from TakeCalls. Device and capabilities are global, so two recorders must not overlap: the first
 * to go would unset them for the other.
 */
#pragma once

#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/GfxDevice/TextureSamplerDesc.h"

#include <sstream>
#include <string>
#include <utility>

/// The device of a test that writes down which textures it gets. It can do everything with every format.
class TextureRecorder : public NullGfxDevice
{
public:
    TextureRecorder() : NullGfxDevice(kMemGfxDevice)
    {
        // Starting from fresh capabilities keeps out what was set before; the loop then sets all
        // usage bits of each format.
        GraphicsCaps& caps = GetGraphicsCaps() = GraphicsCaps();
        for (uint32_t& usages : caps.m_FormatCaps)
            usages = ~0U;
        caps.m_MaxTextureSize = 16384;
        caps.m_NPOTSupport = 2;
        SetGfxDevice(this);
        SetRealGfxDevice(this);
    }
    ~TextureRecorder() override
    {
        SetRealGfxDevice(nullptr);
        SetGfxDevice(nullptr);
        GetGraphicsCaps() = GraphicsCaps();
    }

    // Leaves an empty stream behind, so the next call returns just what was recorded since.
    std::string TakeCalls() { return std::exchange(m_Calls, {}).str(); }

    void UploadTexture2D(TextureID, TextureDimension, const void* data, size_t size, int width, int height,
                         GraphicsFormat format, int mipCount, uint32_t) override
    {
        m_Calls << "flat " << width << " x " << height << " format " << format << ", " << mipCount << " levels, "
                << size << " bytes";
        // The cast to int prints a first byte of 65 as "65" and not as the letter A.
        if (data)
            m_Calls << " from " << int(*static_cast<const uint8_t*>(data));
        m_Calls << "; ";
    }
    void UploadTextureCube(TextureID, const void*, size_t size, size_t, int edge, GraphicsFormat format, int mipCount,
                           uint32_t) override
    {
        m_Calls << "cube " << edge << " format " << format << ", " << mipCount << " levels, " << size << " bytes; ";
    }
    void SetTextureParams(TextureID, const TextureSamplerDesc& desc) override
    {
        m_Calls << "filter " << desc.filterMode << " wrap " << desc.wrapU << "; ";
    }
    void SetTextureName(TextureID, const char* name) override { m_Calls << "'" << name << "'; "; }
    void DeleteTexture(TextureID) override { m_Calls << "gone; "; }

private:
    std::ostringstream m_Calls;
};
