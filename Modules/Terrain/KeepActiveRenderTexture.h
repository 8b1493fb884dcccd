#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Graphics/RenderTexture.h"

/// Remembers the active render target, and restores it at the end of its scope.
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
