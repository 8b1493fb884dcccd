/*
 * Loads texture data through the AsyncUploadManager, in steps that share one pooled
 * AsyncTextureLoadData. BeginAsyncTextureLoad fills the record and queues the read.
 * TextureReadCompleteCallback then schedules jobs that unpack crunched data or drop a cube's large
 * levels, and that may create the texture early. TextureProcessingUploadCallback uploads or
 * registers the result and returns the record to its pool. Deleting uses the same queue, with a
 * record that waits for the load and for a device fence. The mutex of s_Loads also guards the
 * settings and textureToNotify of records in use.
 */
#include "Runtime/Files/AsyncTextureLoad.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/TextureUpload.h"
#include "Runtime/Graphics/CubeFaces.h"
#include "Runtime/Graphics/Cubemap.h"
#include "Runtime/Graphics/Packing/CrunchDecompression.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <bit>

namespace
{
ProfilerMarker s_UploadTextureBegin("Async.UploadTextureBegin", kProfilerLoading);
ProfilerMarker s_UploadTexture("Async.UploadTexture", kProfilerLoading);
ProfilerMarker s_DirectTextureRequestGPU("Async.DirectTextureRequestGPU", kProfilerLoading);
ProfilerMarker s_DirectTextureEndWrite("Async.DirectTextureEndWrite", kProfilerLoading);
ProfilerMarker s_DecrunchTexture("Async.DecrunchTexture", kProfilerLoading);
ProfilerMarker s_CubemapMipSkipping("Async.CubemapMipSkipping", kProfilerLoading);
ProfilerMarker s_PrecreateTextureJob("Async.PrecreateTextureJob", kProfilerLoading);
ProfilerMarker s_ReadComplete("Async.TextureReadCompleteCallback", kProfilerLoading);
ProfilerMarker s_ProcessingUpload("Async.TextureProcessingUploadCallback", kProfilerLoading);
ProfilerMarker s_CopyTextureData("Async.DoCopyTextureDataJob", kProfilerLoading);

struct DeferredDelete
{
    AsyncTextureLoadHandle load;
    uint32_t deviceFence = 0;
    TextureID texture = kNoTextureID;
};

/// Keeps records for the next loads. The engine's end may drop uploads that nobody finishes: it frees their records,
/// too.
template <class Record>
class RecordPool
{
public:
    RecordPool()
        : m_Record(
              nullptr, [](void* pool) { static_cast<RecordPool*>(pool)->Free(); }, 0, this)
    {
    }

    // Adds one record when none is unused. Records are allocated singly, so their addresses hold
    // while m_Records grows; jobs and callbacks keep them as plain pointers.
    Record& Take()
    {
        Mutex::AutoLock lock(m_Mutex);
        if (m_Unused.empty())
        {
            m_Records.push_back(NewWithLabel<Record>(kMemGfxDevice));
            m_Unused.push_back(m_Records.back());
        }
        Record& record = *m_Unused.back();
        m_Unused.pop_back();
        return record;
    }
    void Return(Record& record)
    {
        Mutex::AutoLock lock(m_Mutex);
        // Drops what the last use left, including a load's unpacked data. It happens under the
        // lock because ChangeSettingsOfAsyncLoad and DeleteTextureAfterAsyncLoad walk through
        // unused records, too.
        record = Record();
        m_Unused.push_back(&record);
    }
    Mutex& GetMutex() { return m_Mutex; }
    const dynamic_array<Record*>& GetRecords() const { return m_Records; } ///< under the lock

private:
    void Free()
    {
        for (Record* record : m_Records)
            DeleteWithLabel(record, kMemGfxDevice);
        m_Records.clear_dealloc();
        m_Unused.clear_dealloc();
    }

    Mutex m_Mutex;
    dynamic_array<Record*> m_Records{kMemGfxDevice};
    dynamic_array<Record*> m_Unused{kMemGfxDevice};
    // Declared last, so that the mutex and the arrays used by Free exist before it is registered.
    InitializeCleanupRecord m_Record;
};
RecordPool<AsyncTextureLoadData> s_Loads;
RecordPool<DeferredDelete> s_DeferredDeletes;

// Textures that are made early are made one after the other. The reading thread's.
JobFence s_LastEarlyTexture;
InitializeCleanupRecord s_ForgetLastEarlyTexture(nullptr, [](void*) { s_LastEarlyTexture = JobFence(); });

AsyncTextureLoadData& GetLoad(void* userData)
{
    return *static_cast<AsyncTextureLoadData*>(userData);
}

// --- Processing, in jobs ---

/// The sizes for one face, without the levels to drop.
TextureUploadSizes GetFaceSizes(const AsyncTextureLoadData& load)
{
    // A face counts as a 2D texture here, so uploadSize is the bytes of one face's remaining
    // levels.
    TextureUploadSizes sizes;
    CalculateTextureUploadLevels(kTexDim2D, load.format, load.mipsToDrop, load.mipCount, load.width, load.height,
                                 sizes);
    return sizes;
}

// UploadCubeData is given no number of levels to drop, so a cube's must be gone from the data
// before. A 2D texture hands mipsToDrop on as mipOffset instead.
bool SkipsFaceLevels(const AsyncTextureLoadData& load)
{
    return load.dimension == kTexDimCube && load.mipsToDrop > 0;
}

// Room for CubemapMipSkipping to pack the remaining levels of all faces: with 1000 bytes for each
// face, 6000.
uint64_t GetExtraSize(const AsyncTextureLoadData& load)
{
    return SkipsFaceLevels(load) ? kCubeFaceCount * GetFaceSizes(load).uploadSize : 0;
}

/// The smallest levels of a face are its last bytes.
void CubemapMipSkipping(void* userData)
{
    ProfilerMarker::AutoSample sample(s_CubemapMipSkipping);
    AsyncTextureLoadData& load = GetLoad(userData);
    const TextureUploadSizes sizes = GetFaceSizes(load);
    const uint64_t faceSize = load.dataSize / kCubeFaceCount;
    // Without this check, the copy for the first face would start before the data.
    if (sizes.uploadSize > faceSize)
    {
        load.isDamaged = true;
        return;
    }
    // With a faceSize of 1400 and an uploadSize of 400, face 1 is copied from 2 * 1400 - 400 =
    // 2400 to 400. The faces then lie end to end without gaps.
    for (int face = 0; face < kCubeFaceCount; ++face)
        memcpy(static_cast<char*>(load.extra) + face * sizes.uploadSize,
               static_cast<char*>(load.data) + (face + 1) * faceSize - sizes.uploadSize, sizes.uploadSize);
    // From here on the record describes the smaller cube, as the upload takes its sizes from it.
    // With a firstMip of 2, ten levels become eight.
    load.data = load.extra;
    load.width = sizes.width;
    load.height = sizes.height;
    load.mipCount -= sizes.firstMip;
    load.faceSize = sizes.uploadSize;
    load.dataSize = kCubeFaceCount * load.faceSize;
}

/// Leaves the levels to drop packed, also those of a cube.
void DoDeCruncherJob(void* userData)
{
    ProfilerMarker::AutoSample sample(s_DecrunchTexture);
    AsyncTextureLoadData& load = GetLoad(userData);
    const int firstMip = CalculateFirstUploadMip(load.mipsToDrop, load.mipCount, load.width, load.height);
    const int faceCount = load.dimension == kTexDim2D ? 1 : kCubeFaceCount;
    GraphicsFormat format = load.format;
    load.unpacked.reset(DecompressCrunch(load.data, load.dataSize, format, load.mipCount, load.width, load.height,
                                         faceCount, kMemTempJobAsync, firstMip));
    if (!load.unpacked)
    {
        LogError("DoDeCruncherJob failed.");
        load.isDamaged = true;
        return;
    }
    load.data = load.unpacked.get();
    // DecompressCrunch works on a copy of the format, so load.format still tells here whether the
    // texture is sRGB.
    load.format = GetLinearOrSRGBFormat(format, IsSRGBFormat(load.format));
    load.textureFormat = kTextureFormatNone;
    load.faceSize = load.dataSize / faceCount;
    // Neither side may become 0: with a firstMip of 3, 1024 x 4 becomes 128 x 1, since 4 >> 3 is
    // 0.
    load.width = std::max(load.width >> firstMip, 1);
    load.height = std::max(load.height >> firstMip, 1);
    load.mipCount -= firstMip;
}

// Name and data are pointers into the record, so the request must not outlive it. Build it after
// the processing jobs, which replace the data, the sizes and the format.
TextureCreateRequest GetCreateRequest(const AsyncTextureLoadData& load)
{
    return {.textureID = load.textureID,
            .name = load.name.c_str(),
            .data = load.data,
            .dataSize = load.dataSize,
            .dimension = load.dimension,
            .width = load.width,
            .height = load.height,
            .mipCount = load.mipCount,
            .mipOffset = load.mipsToDrop,
            .format = load.format,
            .flags = load.uploadFlags,
            .mipmapLimit = load.mipmapLimit};
}

void PrecreateTextureJob(void* userData)
{
    ProfilerMarker::AutoSample sample(s_PrecreateTextureJob);
    AsyncTextureLoadData& load = GetLoad(userData);
    // The fence only says that processing has ended, not that it went well. A damaged load gets no
    // early texture, and AsyncResourceUpload skips it as well.
    if (load.isDamaged)
        return;
    load.earlyTexture = Texture::CreateFromRequest(GetCreateRequest(load), load.earlyDesc);
    if (!load.earlyTexture)
        LogError("AsyncResourceUpload failed.");
}

/// A texture that goes takes its name off under the same lock.
void NotifyTexture(const AsyncTextureLoadData& load)
{
    Mutex::AutoLock lock(s_Loads.GetMutex());
    if (load.textureToNotify)
        Texture::SignalAsyncUploadDone(*load.textureToNotify);
}

/// Called on the reading thread.
JobFence TextureReadCompleteCallback(bool success, const AsyncUploadInfo& info)
{
    ProfilerMarker::AutoSample sample(s_ReadComplete);
    AsyncTextureLoadData& load = GetLoad(info.userData);
    // Done for failed reads, too, and before Return, which resets textureToNotify with the rest of
    // the record.
    NotifyTexture(load);
    if (!success)
    {
        LogError("async texture load: failed to load %s from %s\n", load.name.c_str(), load.path.c_str());
        // A failed load gives its record back here instead of in AsyncResourceUpload. No job was
        // scheduled, so the fence is empty.
        s_Loads.Return(load);
        return JobFence();
    }
    load.data = info.buffer;
    load.extra = info.extra;

    JobFence processing;
    // A crunched cube with levels to drop takes this branch as well, because DoDeCruncherJob
    // leaves those levels out itself.
    if (IsCrunchedTextureFormat(load.textureFormat))
        ScheduleJob(processing, &DoDeCruncherJob, &load);
    else if (SkipsFaceLevels(load))
        ScheduleJob(processing, &CubemapMipSkipping, &load);
    if (!load.createsEarly)
        return processing;

    // The array copies the old fence before s_LastEarlyTexture is reset for the new job. For loads
    // A, B and C in this order, C waits for its own processing and for B, and B for A. With
    // createsAtOnce only the first dependency is passed: that load does not wait for the one
    // before it, but the next one still waits for it.
    const JobFence dependencies[] = {processing, s_LastEarlyTexture};
    s_LastEarlyTexture = JobFence();
    ScheduleJobMultipleDependencies(s_LastEarlyTexture, &PrecreateTextureJob, &load, dependencies,
                                    load.createsAtOnce ? 1 : 2);
    return s_LastEarlyTexture;
}

// --- On the thread that owns the device ---

void ApplySettings(GfxDevice& device, const AsyncTextureLoadData& load)
{
    // Taken from the sizes after levels were dropped. 256 x 64 counts as a power of two, 256 x 100
    // does not.
    const bool isPowerOfTwo = std::has_single_bit(uint32_t(load.width)) && std::has_single_bit(uint32_t(load.height));
    GLTextureSettings settings;
    {
        // ChangeSettingsOfAsyncLoad may write the settings meanwhile. Copying them keeps the lock
        // short, and the restricted filter mode stays out of the record.
        Mutex::AutoLock lock(s_Loads.GetMutex());
        settings = load.settings;
    }
    settings.RestrictFilterModeForFormat(load.format);
    settings.Apply(load.textureID, load.dimension, load.hasMipMaps, IsSRGBFormat(load.format), kShadowSamplingNone,
                   !isPowerOfTwo, &device);
}

bool RegisterEarlyTexture(GfxDevice& device, AsyncTextureLoadData& load)
{
    if (load.earlyTexture)
        device.RegisterNativeTexture(load.textureID, reinterpret_cast<void*>(load.earlyTexture), load.uploadFlags);
    // The contents move to the new id, and the load goes on under it, so that the settings below
    // and the name set later reach the texture that stays. The settings are applied to the old id
    // before the copy.
    if (load.newTextureID != load.textureID)
    {
        ApplySettings(device, load);
        device.CopyTextureResource(0, load.newTextureID, load.textureID);
        load.textureID = load.newTextureID;
    }
    ApplySettings(device, load);
    // Without an early texture the settings are still applied, but the caller logs the failure.
    return load.earlyTexture != 0;
}

bool UploadTexture(GfxDevice& device, AsyncTextureLoadData& load)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    bool success = true;
    switch (load.dimension)
    {
    case kTexDim2D:
        device.DeleteTexture(load.textureID);
        success = Texture::UploadFromRequest(device, GetCreateRequest(load));
        break;
    case kTexDimCube:
        device.DeleteTexture(load.textureID);
        success = Cubemap::UploadCubeData(load.textureID, load.data, load.dataSize, load.faceSize, load.width,
                                          load.mipCount, load.format, load.uploadFlags, device);
        break;
    case kTexDim3D:
        // A device that lacks this kind of texture is no failure: nothing is uploaded, no settings
        // are applied and no error is logged. The two array cases below do the same.
        if (!caps.m_Has3DTextures)
            return true;
        device.UploadTexture3D(load.textureID, load.data, load.dataSize, load.width, load.height, load.depth,
                               load.format, load.mipCount, load.uploadFlags);
        break;
    case kTexDim2DArray:
        if (!caps.HasShaderCapabilities(kShaderCaps2DArray))
            return true;
        device.UploadTexture2DArray(load.textureID, load.data, load.sliceSize, load.width, load.height, load.depth,
                                    load.format, load.mipCount, load.uploadFlags);
        break;
    case kTexDimCubeArray:
        if (!caps.HasShaderCapabilities(kShaderCapsCubeArray))
            return true;
        device.UploadTextureCubeArray(load.textureID, load.data, load.sliceSize, load.width, load.depth, load.format,
                                      load.mipCount, load.uploadFlags);
        break;
    default:
        return false;
    }
    ApplySettings(device, load);
    return success;
}

/// Returns false when it must be asked again in the next update.
bool WriteDirectly(GfxDevice& device, AsyncTextureLoadData& load)
{
    // The record keeps the progress between updates. Without a writeTarget the texture has yet to
    // be mapped; with one, the copy job is running or done.
    if (!load.writeTarget)
    {
        ProfilerMarker::AutoSample sample(s_DirectTextureRequestGPU);
        // There are three outcomes. False gives up on writing, and the load goes on to be
        // registered. True with a null target means that the memory is not ready, so it is asked
        // for again. True with a target starts the copy.
        if (!Texture::MapForWrite(device, load.earlyTexture, load.writeTarget))
            return true;
        if (!load.writeTarget)
            return false;
        // The job uses the record and the mapped memory, so neither may be given up before
        // load.written is done.
        ScheduleJob(
            load.written,
            [](void* userData)
            {
                ProfilerMarker::AutoSample sample(s_CopyTextureData);
                Texture::CopyData(GetLoad(userData).writeTarget, *GetLoad(userData).earlyDesc);
            },
            &load);
    }
    // Also reached right after scheduling, so a quick copy can finish in the same update.
    if (!IsFenceDone(load.written))
        return false;
    ProfilerMarker::AutoSample sample(s_DirectTextureEndWrite);
    Texture::FinishWrite(device, *load.earlyDesc, load.writeTarget);
    return true;
}

// The end of each load whose data was read. Whether the upload worked or not, the record goes back
// to the pool, so the load must not be touched afterwards.
void AsyncResourceUpload(GfxDevice& device, AsyncTextureLoadData& load)
{
    ProfilerMarker::AutoSample sample(s_UploadTexture);
    if (!load.isDamaged && !(load.createsEarly ? RegisterEarlyTexture(device, load) : UploadTexture(device, load)))
        LogError("AsyncResourceUpload failed.");
    if (!load.name.empty())
        device.SetTextureName(load.textureID, load.name.c_str());
    s_Loads.Return(load);
}

AsyncUploadResult TextureProcessingUploadCallback(GfxDevice& device, const AsyncUploadInfo& info)
{
    ProfilerMarker::AutoSample sample(s_ProcessingUpload);
    AsyncTextureLoadData& load = GetLoad(info.userData);
    // When the early texture could not be made, there is nothing to write to; the load goes on to
    // AsyncResourceUpload, which logs the failure.
    if (load.writesDirectly && load.earlyTexture && !WriteDirectly(device, load))
        return kUploadAgainNextUpdate;
    AsyncResourceUpload(device, load);
    return kUploadFinished;
}

AsyncUploadResult DeleteTextureCallback(GfxDevice& device, const AsyncUploadInfo& info)
{
    DeferredDelete& record = *static_cast<DeferredDelete*>(info.userData);
    // Both must be over. A load still under way could upload to the id after it was freed, and the
    // device may not have got past the work it was given before the fence.
    if (!GetAsyncUploadManager().IsDone(record.load.upload) || !device.HasCPUFencePassed(record.deviceFence))
        return kUploadAgainNextUpdate;
    if (record.texture != kNoTextureID)
    {
        // Deleted before the id is freed: a freed id may be given out again, and the delete would
        // then hit its new owner.
        device.DeleteTexture(record.texture);
        device.FreeTextureID(record.texture);
    }
    s_DeferredDeletes.Return(record);
    return kUploadFinished;
}
} // namespace

void AsyncTextureLoadData::FreeUnpacked::operator()(void* data) const
{
    // The label has to be the one that DoDeCruncherJob passes to DecompressCrunch.
    FreeWithLabel(data, kMemTempJobAsync);
}

// A background job counts as done when there is no queue for it, so that nobody waits for one that
// cannot run.
bool AsyncTextureLoadHandle::IsDone() const
{
    const BackgroundJobQueue* background = GetBackgroundJobQueue();
    return (backgroundJob.IsEmpty() || !background || background->IsFenceDone(backgroundJob)) && IsFenceDone(job) &&
           GetAsyncUploadManager().IsDone(upload);
}

AsyncTextureLoadHandle BeginAsyncTextureLoad(Texture& texture, int mipsToDrop)
{
    ProfilerMarker::AutoSample sample(s_UploadTextureBegin);
    AsyncTextureLoadData& load = s_Loads.Take();
    texture.FillAsyncUploadDescCommon(load, mipsToDrop);
    if (load.isForCertainPlatform)
        LogWarning("The texture '%s' was built for a specific target platform and may not load correctly in the "
                   "editor.",
                   load.name.c_str());
    AsyncTextureLoadHandle handle;
    // The callbacks may use the record, and even return it, before QueueUpload returns. It must
    // not be touched after this call.
    handle.upload =
        GetAsyncUploadManager().QueueUpload({.path = load.path,
                                             .offset = load.fileOffset,
                                             .size = load.dataSize * load.imageCount,
                                             .extraSize = GetExtraSize(load)},
                                            {&TextureReadCompleteCallback, &TextureProcessingUploadCallback, &load});
    return handle;
}

// Changes a load until ApplySettings has copied the settings. The search goes by newTextureID, the
// id that the texture has in the end.
void ChangeSettingsOfAsyncLoad(TextureID texture, const GLTextureSettings& settings)
{
    Mutex::AutoLock lock(s_Loads.GetMutex());
    for (AsyncTextureLoadData* load : s_Loads.GetRecords())
        if (load->newTextureID == texture)
            load->settings = settings;
}

AsyncTextureLoadHandle DeleteTextureAfterAsyncLoad(TextureID texture, const AsyncTextureLoadHandle& pending)
{
    {
        // Once this block is left, NotifyTexture no longer reaches the texture object through
        // these loads. The loads themselves go on.
        Mutex::AutoLock lock(s_Loads.GetMutex());
        for (AsyncTextureLoadData* load : s_Loads.GetRecords())
            if (load->newTextureID == texture)
                load->textureToNotify = nullptr;
    }
    DeferredDelete& record = s_DeferredDeletes.Take();
    // The fence is inserted now, so it stands behind the device work given up to this call. The
    // pending handle is copied into the record, which lives on until the delete is done.
    record = {pending, GetUncheckedGfxDevice()->InsertCPUFence(), texture};
    AsyncTextureLoadHandle handle;
    // There is nothing to read: the empty request only gets DeleteTextureCallback called with the
    // device, update after update, until it can delete. The returned handle is done after that.
    handle.upload = GetAsyncUploadManager().QueueUpload({}, {nullptr, &DeleteTextureCallback, &record});
    return handle;
}
