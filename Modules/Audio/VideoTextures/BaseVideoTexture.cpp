#include "Modules/Audio/VideoTextures/BaseVideoTexture.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/TextureCreateRequest.h"
#include "Runtime/Logging/LogEntry.h"

static dynamic_array<BaseVideoTexture*> s_Textures(kMemTexture);

REGISTER_ABSTRACT_CLASS(BaseVideoTexture, "Audio", {.cleanup = [] { s_Textures.clear_dealloc(); }})

BaseVideoTexture::~BaseVideoTexture() = default;

void BaseVideoTexture::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (!contains(s_Textures, this))
        s_Textures.push_back(this);
}

void BaseVideoTexture::MainThreadCleanup()
{
    erase(s_Textures, this);
    Super::MainThreadCleanup();
}

// --- All of them ---

void BaseVideoTexture::UpdateAll()
{
    for (BaseVideoTexture* const texture : s_Textures)
    {
        texture->m_DidUpdateThisFrame = false;
        if (texture->IsPlaying())
            texture->UpdateVideo();
    }
}

void BaseVideoTexture::PauseAll()
{
    for (BaseVideoTexture* const texture : s_Textures)
        texture->Pause();
}

void BaseVideoTexture::StopAll()
{
    for (BaseVideoTexture* const texture : s_Textures)
        texture->Stop();
}

// --- The picture ---

void BaseVideoTexture::InitVideoMemory(int width, int height)
{
    m_Picture.reset();
    if (width <= 0 || height <= 0)
        return;
    if (height == INT32_MAX || uint64_t(width) * (uint64_t(height) + 1) * 4 > INT32_MAX)
    {
        LogErrorObject(GetInstanceID(), "integer overflow in %s", height == INT32_MAX ? "addition" : "multiplication");
        return;
    }
    m_Width = width;
    m_Height = height;
    m_TexelSizeX = 1.0F / float(width);
    m_TexelSizeY = 1.0F / float(height);
    m_Picture = std::make_unique<Image>(width, height, GetGraphicsFormatOfPicture(), kMemTexture);
    m_Picture->ClearImage(ColorRGBA32(0, 0, 0, 255));
    m_IsUploaded = false;
    UploadPicture();
}

void BaseVideoTexture::UploadPicture()
{
    if (!m_Picture)
        return;
    IncrementUpdateCount();
    m_DidUpdateThisFrame = true;
    GfxDevice* const device = GetUncheckedGfxDevice();
    if (!device)
        return;
    const uint64_t size = uint64_t(m_Picture->GetRowBytes()) * uint64_t(m_Height);
    if (m_IsUploaded)
    {
        device->UploadTextureSubData2D(GetTextureID(), m_Picture->GetPixels(), size, 0, 0, 0, m_Width, m_Height,
                                       GetGraphicsFormat(), 0);
    }
    else
    {
        device->DeleteTexture(GetTextureID()); // it has another size
        m_IsUploaded = UploadFromRequest(*device, {.textureID = GetTextureID(),
                                                   .name = GetName(),
                                                   .data = m_Picture->GetPixels(),
                                                   .dataSize = size,
                                                   .dimension = kTexDim2D,
                                                   .width = m_Width,
                                                   .height = m_Height,
                                                   .mipCount = 1,
                                                   .format = GetGraphicsFormat()});
        RegisterTextureID();
        ApplySettings();
    }
}

bool BaseVideoTexture::ExtractImage(ImageReference& image, ImageBlitMode mode, bool, int) const
{
    if (m_Picture)
        image.SetImage(*m_Picture, mode);
    return m_Picture != nullptr;
}
