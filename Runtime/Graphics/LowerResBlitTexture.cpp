#include "Runtime/Graphics/LowerResBlitTexture.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"

#include <algorithm>

REGISTER_NATIVE_CLASS(LowerResBlitTexture, "Core")

LowerResBlitTexture* LowerResBlitTexture::Create()
{
    return CreateEngineObject<LowerResBlitTexture>(kHiddenAndNeverSaved);
}

void LowerResBlitTexture::SetSize(int width, int height)
{
    m_Width = width;
    m_Height = height;
    m_TexelSizeX = 1.0F / std::max(width, 1);
    m_TexelSizeY = 1.0F / std::max(height, 1);
}

void LowerResBlitTexture::MainThreadCleanup()
{
    if (GfxDevice* device = GetUncheckedGfxDevice())
        device->ReleaseTextureResource(GetTextureID()); // which is not the texture's own
    Super::MainThreadCleanup();
}
