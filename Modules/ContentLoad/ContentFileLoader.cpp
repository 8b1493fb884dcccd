/*
 * Loads one serialized file in jobs: it makes all objects empty first and fills each as soon as
 * the blocks that contain it are there. Start schedules OpenFile, which requests the file;
 * ReceiveBlock collects the blocks on the reading thread and wakes TakeBlocks, and what doesn't
 * fit into the blocks is left to ReadInBackground. The paths end in Finish, which hands the result
 * to the request. m_Mutex guards what the reading thread shares with the jobs, while m_Blocks and
 * the objects need no lock because one job at a time works on them.
 */
#include "Modules/ContentLoad/ContentFileLoader.h"

#include "Modules/ContentLoad/ContentFileRecord.h"
#include "Modules/ContentLoad/FileStreamReader.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/AsyncReadManager.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Graphics/CollisionMeshBaking.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/GlobalIlluminationInterface.h"
#include "Runtime/Mono/ManagedHostAttribute.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Player/GraphicsUploads.h"
#include "Runtime/Player/Loading/AssetTypes.h"
#include "Runtime/Player/Loading/SceneLighting.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Serialize/FileBlockCacheReader.h"
#include "Runtime/Serialize/PersistentManager.h"

#include <algorithm>
#include <optional>

namespace
{
ProfilerMarker s_InitializeSerializedFile("ContentLoad.InitializeSerializedFile", kProfilerLoading);
ProfilerMarker s_GetProduceData("ContentLoad.GetProduceData", kProfilerLoading);
ProfilerMarker s_AllocateInstanceIDs("ContentLoad.AllocateInstanceIDs", kProfilerLoading);
ProfilerMarker s_ProduceObjects("ContentLoad.ProduceObjects", kProfilerLoading);
ProfilerMarker s_ReadObjects("ContentLoad.ReadObjects", kProfilerLoading);
ProfilerMarker s_ProcessObject("ContentLoad.ProcessObject", kProfilerLoading);
ProfilerMarker s_ReadObject("ContentLoad.ReadObject", kProfilerLoading);
ProfilerMarker s_AddToIntegrateQueue("ContentLoad.AddToIntegrateQueue", kProfilerLoading);

// As an offset, it lies behind every block and object: all blocks are released, and no object is
// held back.
constexpr uint64_t kEverything = ~uint64_t(0);

// Makes a plain function out of a method, since a job takes a function pointer and one argument.
// The method is a template argument because a function pointer can't carry it.
template <auto kMethod>
void RunJob(void* loader)
{
    (static_cast<ContentFileLoader*>(loader)->*kMethod)();
}
} // namespace

ContentLoadRequest::ContentLoadRequest(ContentFileRecord& record) : record(record) {}
ContentLoadRequest::~ContentLoadRequest() = default;

ContentFileLoader::ContentFileLoader(ContentLoadRequest& request, ContentBlockReader& blocks,
                                     void (*finished)(void* userData), void* userData)
    : m_Request(request)
    , m_BlockReader(blocks)
    , m_Finished(finished)
    , m_UserData(userData)
    , m_Loaded(CreateManualJobFence())
    , m_References(request.record)
{
    // The record gets the fence here and not in Start, so that a file depending on this one can
    // wait for it even if it starts first. It needs this loader to exist by then.
    request.record.loaded = m_Loaded;
}

ContentFileLoader::~ContentFileLoader()
{
    // The reading thread may still be about to let go of it.
    Mutex::AutoLock lock(m_Mutex);
}

void ContentFileLoader::Start()
{
    dynamic_array<JobFence> fences(kMemTempAlloc);
    fences.push_back(m_Request.dependency);
    // Objects of this file may refer to those of its dependencies, whose records must be filled
    // before the references are resolved.
    for (const ContentFileRecord* dependency : m_Request.record.dependencies)
        if (dependency)
            fences.push_back(dependency->loaded);
    JobFence fence;
    ScheduleJobMultipleDependencies(fence, &RunJob<&ContentFileLoader::OpenFile>, this, fences.data(), fences.size());
}

void ContentFileLoader::OpenFile()
{
    const core::string& path = m_Request.record.path;
    m_ReadRequest = {core::string(ResolvePath(path)), 0, &ReceiveBlock, this};
    GetAsyncReadManager().CloseCachedFile(m_ReadRequest.path); // another file may have taken its place
    const bool isThere = IsFileCreated(m_ReadRequest.path);
    m_ReadRequest.fileSize = isThere ? GetFileLength(m_ReadRequest.path) : 0;
    // The block reader needs a size above 0. Once the file is requested, blocks may arrive and
    // other threads may finish the loading, so nothing of the loader is touched after this call.
    if (m_ReadRequest.fileSize > 0)
        return m_BlockReader.RequestFile(m_ReadRequest);

    if (isThere)
        LogError("Error loading the file '%s'. File is either empty or corrupted, please verify the file contents.",
                 path.c_str());
    else
        LogError("Could not find file %s (%s)", path.c_str(), m_ReadRequest.path.c_str());
    Finish();
}

/// Called on the reading thread.
void ContentFileLoader::ReceiveBlock(void* userData, ContentReadBlock& block, bool isLast)
{
    auto& loader = *static_cast<ContentFileLoader*>(userData);
    Mutex::AutoLock lock(loader.m_Mutex);
    loader.m_NewBlocks.push_back(&block);
    loader.m_AreAllBlocksRead = isLast;
    // Only the block that finds the loader asleep schedules a job. Two jobs at once would both
    // change m_Blocks.
    if (!std::exchange(loader.m_IsAwake, true))
        ScheduleJob(&RunJob<&ContentFileLoader::TakeBlocks>, userData);
}

void ContentFileLoader::TakeBlocks()
{
    while (true)
    {
        {
            // The lock covers just the handover. While objects are being read, the reading thread
            // can deliver more blocks.
            Mutex::AutoLock lock(m_Mutex);
            if (m_NewBlocks.empty())
            {
                // Falling asleep and finding the list empty must happen under the same lock. A
                // block that came in between would see the loader awake, schedule nothing and be
                // left lying.
                m_IsAwake = false;
                return;
            }
            m_Blocks.insert(m_Blocks.end(), m_NewBlocks.begin(), m_NewBlocks.end());
            m_NewBlocks.clear();
        }
        bool isOver = false;
        // Once the file needs no more, blocks that were already on their way go straight back to
        // the reader.
        if (!m_NeedsNoMore)
            m_NeedsNoMore = ReadFromBlocks();
        if (m_NeedsNoMore)
        {
            ReleaseBlocksBefore(kEverything);
            // Called without m_Mutex: the reader holds its own lock when it calls ReceiveBlock,
            // which then takes this one. The opposite order here could block both threads.
            isOver = m_BlockReader.StopReading(m_ReadRequest);
        }
        Mutex::AutoLock lock(m_Mutex);
        // The last block may have arrived while the objects were being read, so the list is
        // checked again. If blocks are still to come, the loop goes on and falls asleep until they
        // do.
        if ((isOver || m_AreAllBlocksRead) && m_NewBlocks.empty())
            break;
    }
    // No more blocks come: nobody else knows the loader now.
    ReleaseBlocksBefore(kEverything);
    if (m_ReadsInBackground)
        GetBackgroundJobQueue()->ScheduleJob(&RunJob<&ContentFileLoader::ReadInBackground>, this);
    else
        Finish();
}

/// Reads objects that are too large for the blocks, wherever they lie. It may wait for the disk.
void ContentFileLoader::ReadInBackground()
{
    auto reader = std::make_unique<FileBlockCacheReader>(kMemSerialization, m_ReadRequest.path,
                                                         m_BlockReader.GetBlockSize(), true);
    // If a single object was too large, the objects have been made and only the source of their
    // bytes changes. If the metadata were too large, nothing has been made yet. Should that fail
    // now, the list stays empty, the reading below does nothing, and Finish reports the failure.
    if (m_HasObjects)
        m_File.SwapReader(std::move(reader));
    else
        MakeObjects(std::move(reader));
    ReadObjectsUpTo(kEverything);
    Finish();
}

// --- Reading ---

/// Returns true when the file needs no further blocks.
bool ContentFileLoader::ReadFromBlocks()
{
    // Missing bytes are zeros and would be read as valid values. Stopping here leaves objects
    // unread, which Finish counts as a failure.
    if (std::any_of(m_Blocks.begin(), m_Blocks.end(), [](const ContentReadBlock* block) { return !block->isComplete; }))
    {
        LogError("The content file '%s' could not be read", m_Request.record.path.c_str());
        return true;
    }
    // Blocks come in the order of the file, so everything from the first kept block up to this
    // offset is in memory.
    const uint64_t available = m_Blocks.back()->GetEnd();
    if (!m_HasObjects)
    {
        const uint64_t needed = SerializedFile::GetMetadataEnd(m_Blocks[0]->data, m_ReadRequest.fileSize);
        // No block is released before the metadata is complete. If it were larger than all blocks
        // together, the loader would wait for a block and the reader for a free one, forever.
        m_ReadsInBackground = needed > m_BlockReader.GetMemorySize();
        if (m_ReadsInBackground || needed > available)
            return m_ReadsInBackground;
        if (!MakeObjects(std::make_unique<FileStreamReader>(m_Blocks, m_ReadRequest.path, m_ReadRequest.fileSize,
                                                            m_BlockReader.GetBlockSize())))
            return true;

        // With four blocks of 1000 bytes, the limit is 3000. An object of that size that begins at
        // byte 999 of its block ends at 3999 and fits; one of 3500 would need a fifth block.
        uint64_t largest = 0;
        for (const ObjectInfo& info : m_Objects)
            largest = std::max<uint64_t>(largest, info.byteSize);
        // It may begin anywhere in its first block.
        m_ReadsInBackground = largest > m_BlockReader.GetMemorySize() - m_BlockReader.GetBlockSize();
        if (m_ReadsInBackground)
            return true;
    }
    ReadObjectsUpTo(available);
    if (m_ReadCount == m_Objects.size())
        return true;
    // The objects are sorted by position, so nothing before the next unread one is needed again.
    ReleaseBlocksBefore(m_Objects[m_ReadCount].byteStart);
    return false;
}

void ContentFileLoader::ReleaseBlocksBefore(uint64_t offset)
{
    // The end of a block is exclusive: one that covers the bytes 1000 to 1999 ends at 2000 and is
    // released for the offset 2000.
    const auto kept = std::find_if(m_Blocks.begin(), m_Blocks.end(),
                                   [=](const ContentReadBlock* block) { return block->GetEnd() > offset; });
    for (auto block = m_Blocks.begin(); block != kept; ++block)
        m_BlockReader.ReleaseBlock(**block);
    m_Blocks.erase(m_Blocks.begin(), kept);
}

/// Makes the objects. They are empty at first but have their instance IDs, so that those that are read later can refer
/// to them.
bool ContentFileLoader::MakeObjects(std::unique_ptr<CacheReaderBase> reader)
{
    {
        ProfilerMarker::AutoSample sample(s_InitializeSerializedFile);
        if (m_File.InitializeRead({.path = m_Request.record.path, .reader = std::move(reader)}) !=
            kSerializedFileNoError)
            return false;
    }
    m_File.streamedDataPrefix = DeleteLastPathNameComponent(m_Request.record.path); // files name their neighbours
    // These three steps depend on their order. They share one index: the same number finds an
    // object in m_Objects, its instance ID and its pointer in the record.
    ListObjects();
    AllocateInstanceIDs();
    ProduceObjects();
    m_References.SetUp(m_File.GetExternals());
    m_HasObjects = true;
    return true;
}

/// Lists the objects whose classes this player has.
void ContentFileLoader::ListObjects()
{
    ProfilerMarker::AutoSample sample(s_GetProduceData);
    for (const ObjectInfo& info : m_File.GetObjects())
        if (const NativeTypeRecord* type = m_File.GetTypeOfObject(info.pathID); type && type->factory)
            m_Objects.push_back(info);
    // Blocks arrive from front to back, so the objects must be read in that order and not in the
    // one in which the file lists them.
    std::sort(m_Objects.begin(), m_Objects.end(),
              [](const ObjectInfo& a, const ObjectInfo& b) { return a.byteStart < b.byteStart; });
}

void ContentFileLoader::AllocateInstanceIDs()
{
    ProfilerMarker::AutoSample sample(s_AllocateInstanceIDs);
    ContentFileRecord& record = m_Request.record;
    // One range for the whole file lets an ID follow from the object's index.
    record.firstInstanceID = Object::AllocateInstanceIDs(uint32_t(m_Objects.size()));
    record.indexByPathID.reserve(m_Objects.size());
    for (size_t i = 0; i < m_Objects.size(); ++i)
        record.indexByPathID.insert(m_Objects[i].pathID, uint32_t(i));
}

void ContentFileLoader::ProduceObjects()
{
    ProfilerMarker::AutoSample sample(s_ProduceObjects);
    ContentFileRecord& record = m_Request.record;
    // An object that can't be made still takes its place in the list as null. Leaving it out would
    // shift the indices of those behind it.
    for (size_t i = 0; i < m_Objects.size(); ++i)
        record.objects.push_back(Object::Produce(Object::GetClassType(), *m_File.GetTypeOfObject(m_Objects[i].pathID),
                                                 record.GetInstanceID(i), kMemSerialization,
                                                 kCreateObjectFromLoadThread));
}

void ContentFileLoader::ReadObjectsUpTo(uint64_t end)
{
    ProfilerMarker::AutoSample sample(s_ReadObjects);
    ReferenceResolver::Scope references(&m_References);
    std::optional<ScopedThreadAttachCounted> scripts; // attached for as long as there may be scripts
    // The count is a member, so each call goes on where the one before stopped.
    for (; m_ReadCount < m_Objects.size(); ++m_ReadCount)
    {
        const ObjectInfo& info = m_Objects[m_ReadCount];
        // An object of 200 bytes at offset 900 ends at 1100. With 1000 bytes available, it waits
        // for the next block, and so do those behind it.
        if (info.byteStart + info.byteSize > end)
            return;
        Object* object = m_Request.record.objects[m_ReadCount];
        if (!object)
            continue;
        ProfilerMarker::AutoSample sampleOfObject(s_ProcessObject);
        const ManagedHostAttribute* host = ManagedHostAttribute::Of(object->GetType());
        if (!scripts && (host || object->Is<MonoScript>()))
            scripts.emplace();
        // The script comes before the object's data, because its class decides which fields there
        // are to fill.
        if (host)
            SetScript(*host, *object, m_File.GetScriptOfObject(info.pathID));
        {
            ProfilerMarker::AutoSample sampleOfRead(s_ReadObject);
            m_File.ReadObject(info.pathID, true, !m_Request.record.scene, *object);
        }
        object->AwakeFromLoadThreaded();
    }
}

void ContentFileLoader::SetScript(const ManagedHostAttribute& host, Object& object,
                                  const LocalSerializedObjectIdentifier& script)
{
    // A path ID of 0 means that the object names no script. It then stays without one, as it does
    // when the reference leads nowhere.
    const int32_t scriptID = script.pathID != 0 ? m_References.ResolveInstanceID(script) : 0;
    if (scriptID == 0)
        return;
    // The script must be there whole: it knows the class of the script object that is filled next.
    if (!Object::IDToPointerThreadSafe(scriptID))
        GetPersistentManager()->ReadObjectThreaded(scriptID);
    host.setScript(object, scriptID, nullptr);
}

// --- The end ---

void ContentFileLoader::Finish()
{
    // The failures before this point set no flag of their own: they show by objects that were
    // never made or read. A file without usable objects still succeeds, since 0 of 0 have been
    // read.
    m_Request.success = m_HasObjects && m_ReadCount == m_Objects.size();
    m_Request.usesPersistentManager = m_References.UsesPersistentManager();
    if (m_Request.success)
    {
        // The order matters: the lighting settings are looked for among the scene objects that are
        // queued here.
        QueueObjects();
        LoadLighting();
    }
    else
    {
        GiveUpObjects();
    }
    // Completed after a failure too, or the files that depend on this one would wait forever. It
    // comes after the objects are given up, so that they don't find half of them.
    CompleteManualJobFence(m_Loaded);

    // This call may destroy the loader.
    const auto finished = m_Finished;
    void* const userData = m_UserData;
    // The release order lets a thread that sees the flag with an acquiring load also see the lists
    // filled above.
    m_Request.isRead.store(true, std::memory_order_release);
    finished(userData);
}

/// Gives up the objects that were made before the file turned out to be damaged. Files that depend on this one don't
/// find them.
void ContentFileLoader::GiveUpObjects()
{
    ContentFileRecord& record = m_Request.record;
    // The request takes the objects over, so that they are not lost. The list may contain nulls
    // for those that could not be made.
    m_Request.objects = std::exchange(record.objects, {});
    record.indexByPathID.clear();
}

/// Queues the objects for their awakening, in the order of their classes. Those of a scene awake together, except for
/// the assets among them.
void ContentFileLoader::QueueObjects()
{
    ProfilerMarker::AutoSample sample(s_AddToIntegrateQueue);
    RuntimeScene* scene = m_Request.record.scene;
    AwakeFromLoadQueue queue;
    for (Object* object : m_Request.record.objects)
    {
        if (!object)
            continue;
        if (const auto* mesh = dynamic_object_cast<Mesh>(object); mesh && mesh->GetBaking())
            mesh->GetBaking()->Finish(); // otherwise, the main thread would have to
        // With a scene, only the types that are integrated early go to the local queue, and the
        // rest wait in sceneObjects. Without one, all of them go to the local queue.
        const NativeTypeRecord& type = object->GetType();
        if (scene && IsPlainAssetType(type))
            scene->GetLoadedObjectIDs().push_back(object->GetInstanceID());
        (scene && !IsEarlyIntegratedAssetType(type) ? m_Request.sceneObjects : queue).Add(*object);
    }
    // Objects with a pending upload come first, in the same order as their uploads, and the others
    // follow. If A and C of A, B, C have uploads, the request lists A, C, B.
    dynamic_array<Object*> ready(kMemTempAlloc);
    queue.ForEach(
        [&](Object& object)
        {
            const AsyncUploadHandle upload = GetPendingUpload(object);
            if (upload.request)
                m_Request.uploads.push_back(upload);
            (upload.request ? m_Request.objects : ready).push_back(&object);
        });
    m_Request.objects.insert(m_Request.objects.end(), ready.begin(), ready.end());
}

/// Loads the data for the lighting, which lie in the folder "GI" beside the file.
void ContentFileLoader::LoadLighting()
{
    const ContentFileRecord& record = m_Request.record;
    GlobalIlluminationInterface* illumination = GetGlobalIlluminationInterface();
    const LightmapSettings* lightmaps =
        record.scene && illumination ? FindLightmapSettings(m_Request.sceneObjects) : nullptr;
    if (!lightmaps)
        return;
    illumination->BeginLoading();
    // For "Data/Level.bin", this gives "Data/GI/Level".
    const core::string folder = AppendPathName(AppendPathName(DeleteLastPathNameComponent(record.path), "GI"),
                                               DeletePathNameExtension(GetLastPathNameComponent(record.path)));
    Object* lighting = record.FindObject(lightmaps->GetLightingSettings().GetInstanceID());
    LoadSceneLighting(record.scene->GetHandle(), folder, *lightmaps, dynamic_object_cast<LightingSettings>(lighting));
}
