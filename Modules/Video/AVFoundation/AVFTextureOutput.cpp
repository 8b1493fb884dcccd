/*
 * Uploads a decoded picture into one hidden RGBA texture that is kept between calls, then blits it
 * through a flipping shader into the caller's render texture. Show rejects an unusable target
 * before Upload spends any work, and Upload makes or resizes the texture as needed. The pixels
 * stay owned by the picture, so a reference to it travels through the device's queue behind the
 * upload.
 */
#include "Modules/Video/AVFoundation/AVFTextureOutput.h"

#include "Modules/Video/Frames/VideoShaders.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Texture2D.h"

AVFTextureOutput::~AVFTextureOutput()
{
    DeleteObjectInternal(static_cast<Texture2D*>(m_Texture));
}

Texture2D* AVFTextureOutput::Upload(const std::shared_ptr<const Host::MediaPicture>& picture)
{
    Texture2D* texture = m_Texture;
    if (!texture)
    {
        texture = Texture2D::Create();
        texture->SetHideFlags(kHiddenAndNeverSaved);
        texture->SetFilterMode(kTexFilterPoint);
        texture->SetWrapMode(kTexWrapClamp);
        m_Texture = PPtr<Texture2D>(texture);
    }
    // Storage is allocated only when the size differs, so a film of constant size reuses it from
    // picture to picture. It starts without data because the upload below fills it.
    if ((texture->GetDataWidth() != picture->width || texture->GetDataHeight() != picture->height) &&
        !texture->InitTextureFromGraphicsFormat(picture->width, picture->height, kFormatRGBA8_UNorm,
                                                {.flags = kTextureCreateWithoutData}))
        return nullptr;

    const ImageReference image(picture->width, picture->height, picture->planes[0].rowBytes, kFormatRGBA8_UNorm,
                               const_cast<uint8_t*>(picture->planes[0].pixels));
    const bool isUploaded = texture->UpdateFromImage(image, kUploadReadable | kUploadTakeOverData);
    // The device may read the pixels later, on its own thread. The picture is released there, once it has done so.
    using Picture = std::shared_ptr<const Host::MediaPicture>;
    // The heap copy of the shared pointer keeps the pixels alive even if the caller drops the
    // picture at once. It is queued after the upload, and also when the upload failed.
    GetGfxDevice()->InvokeWithDevice(new Picture(picture),
                                     [](GfxDevice*, uint32_t isRenderThread, void* picture)
                                     {
                                         if (isRenderThread)
                                             delete static_cast<Picture*>(picture);
                                     });
    return isUploaded ? texture : nullptr;
}

bool AVFTextureOutput::Show(const std::shared_ptr<const Host::MediaPicture>& picture, bool splitAlpha, Texture* target,
                            bool toLinear)
{
    if (!target || !target->IsRenderTexture())
        return false;
    const Texture2D* const texture = Upload(picture);
    // A failed upload ends here with false, before the shader is used.
    return texture && video_YUV420_convert::Blit(splitAlpha ? kFlipRGBASplit : kFlipRGBA, {texture},
                                                 *static_cast<RenderTexture*>(target), toLinear);
}
