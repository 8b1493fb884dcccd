/*
 * Makes the texture in two steps: OnContentReceived decodes the file to m_Image, then
 * CompleteContent makes a texture of it on the main thread. A GC root holds the texture while the
 * handler lives.
 */
#include "Modules/WebRequestTexture/DownloadHandlerTexture.h"

#include "Modules/ImageConversion/ImageLoading.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Player/UnusedAssets.h"

DownloadHandlerTexture::DownloadHandlerTexture(MemLabelId label, bool isReadable)
    : DownloadHandlerBuffer(label), m_IsReadable(isReadable)
{
}

DownloadHandlerTexture::~DownloadHandlerTexture()
{
    if (m_TextureID == 0)
        return;
    RemoveAssetGCRoot(m_TextureID);
    BackgroundJobQueue* const queue = GetBackgroundJobQueue();
    // The task gets the ID instead of a pointer, so it does nothing if the texture is gone by the
    // time it runs.
    if (!m_IsTaken && queue)
        queue->ScheduleTask(
            [](void* id)
            {
                if (Object* const texture = Object::FindLoaded(int32_t(intptr_t(id))))
                    DestroyObjectHighLevel(texture);
            },
            reinterpret_cast<void*>(intptr_t(m_TextureID)));
}

void DownloadHandlerTexture::OnContentReceived()
{
    if (GetReceivedBytes() > 0)
        m_Image = DecodeImageFile({GetData(), GetDataLength()});
}

void DownloadHandlerTexture::CompleteContent()
{
    if (m_Image)
    {
        m_TextureID = CreateTextureFromImage(*m_Image, {.markNonReadable = !m_IsReadable})->GetInstanceID();
        AddAssetGCRoot(m_TextureID);
        m_Image = nullptr;
    }
    // Comes last, because HasFailed takes a handler that is done but has no texture ID for a
    // failed one.
    m_IsDone = true;
}

Texture2D* DownloadHandlerTexture::TakeTexture()
{
    m_IsTaken = true;
    return static_cast<Texture2D*>(Object::FindLoaded(m_TextureID));
}
