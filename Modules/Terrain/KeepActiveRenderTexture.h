#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Graphics/RenderTexture.h"

/// Restores the present target when it ends.
class KeepActiveRenderTexture
{
public:
    KeepActiveRenderTexture() = default;
    KeepActiveRenderTexture(const KeepActiveRenderTexture&) = delete;
    ~KeepActiveRenderTexture() { Activate(m_Texture); }

    static void Activate(RenderTexture* texture)
    {
        if (RenderTexture::GetActive() != texture)
            RenderTexture::SetActive(texture);
    }

private:
    const PPtr<RenderTexture> m_Texture = RenderTexture::GetActive(); // which scripts may destroy meanwhile
};
