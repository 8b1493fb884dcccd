#include "Runtime/Director/Textures/CopyPicture.h"

#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/CopyTexture.h"
#include "Runtime/Graphics/RenderTextures/SavedRenderTargets.h"

/// Whether the bytes of both mean the same.
static bool AreAlike(const RenderTexture& a, const RenderTexture& b)
{
    return a.GetDataWidth() == b.GetDataWidth() && a.GetDataHeight() == b.GetDataHeight() &&
           a.GetGraphicsFormat() == b.GetGraphicsFormat() && a.GetDimension() == b.GetDimension() &&
           a.GetSliceCount() == b.GetSliceCount() && a.GetMipmapCount() == b.GetMipmapCount() &&
           a.GetDescriptor().antiAliasing == b.GetDescriptor().antiAliasing;
}

void CopyPicture(RenderTexture& source, RenderTexture& destination)
{
    if (AreAlike(source, destination))
    {
        Graphics::CopyTexture(&source, &destination);
        return;
    }
    const SavedRenderTargets saved(*GetGfxDevice());
    Graphics::BlitCopy(&source, &destination);
    saved.Restore();
}
