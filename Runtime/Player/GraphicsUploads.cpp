#include "Runtime/Player/GraphicsUploads.h"

#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <chrono>
#include <thread>

void UploadToGraphicsDevice(uint32_t milliseconds)
{
    GfxDevice* device = GetUncheckedGfxDevice();
    const QualitySettings* settings = GetQualitySettingsPtr();
    if (!device || !settings)
        return;
    const QualitySetting& quality = settings->GetCurrent();
    device->QueueAsyncUpload(milliseconds,
                             {uint32_t(quality.asyncUploadBufferSize), quality.asyncUploadPersistentBuffer});
}

void UploadToGraphicsDevice()
{
    if (const QualitySettings* settings = GetQualitySettingsPtr())
        UploadToGraphicsDevice(settings->GetCurrent().asyncUploadTimeSlice);
}

void UploadInSpareTime(double end)
{
    constexpr double kMargin = 0.002; // the last upload ends late
    constexpr std::chrono::microseconds kTimeToRead(500);
    AsyncUploadManager* const manager = GetAsyncUploadManagerPtr();
    while (manager && GetTimeSinceStartup() < end - kMargin && manager->IsBusy())
    {
        manager->SetSpareTime(end - kMargin);
        UploadToGraphicsDevice(0);
        std::this_thread::sleep_for(kTimeToRead);
    }
}

bool IsUploadPending(const AsyncUploadHandle& upload)
{
    return upload.request && !GetAsyncUploadManager().IsDone(upload);
}

AsyncUploadHandle GetPendingUpload(Object& object)
{
    AsyncUploadHandle upload;
    if (const auto* texture = dynamic_object_cast<Texture>(&object))
        upload = texture->GetUploadHandle();
    else if (const auto* mesh = dynamic_object_cast<Mesh>(&object))
        upload = mesh->GetUploadHandle();
    return IsUploadPending(upload) ? upload : AsyncUploadHandle();
}
