#pragma once

#include "Modules/ContentLoad/ContentBlockReader.h"
#include "Modules/ContentLoad/ContentReferenceResolver.h"
#include "Runtime/Serialize/SerializedFile.h"

struct ContentLoadRequest;
struct ManagedHostAttribute;

/// Reads a content file: creates all its objects, and fills each as soon as the blocks with its data have come.
///
/// All this happens in jobs that never wait, one at a time for each file. Only a file with objects that don't fit into
/// the memory for blocks is read by a background job, which may wait for the disk.
class ContentFileLoader
{
public:
    /// Makes a loader. `finished` is called when all is done; the loader may be destroyed from then on.
    ContentFileLoader(ContentLoadRequest& request, ContentBlockReader& blocks, void (*finished)(void* userData),
                      void* userData);
    ContentFileLoader(const ContentFileLoader&) = delete;
    ~ContentFileLoader();

    /// Loads the file, as soon as the request's job and the files that this one depends on are done.
    void Start();

private:
    void OpenFile();
    static void ReceiveBlock(void* loader, ContentReadBlock& block, bool isLast);
    void TakeBlocks();
    void ReadInBackground();

    bool ReadFromBlocks();
    void ReleaseBlocksBefore(uint64_t offset);
    bool MakeObjects(std::unique_ptr<CacheReaderBase> reader);
    void ListObjects();
    void AllocateInstanceIDs();
    void ProduceObjects();
    void ReadObjectsUpTo(uint64_t end);
    void SetScript(const ManagedHostAttribute& host, Object& object, const LocalSerializedObjectIdentifier& script);

    void Finish();
    void QueueObjects();
    void LoadLighting();
    void GiveUpObjects();

    ContentLoadRequest& m_Request;
    ContentBlockReader& m_BlockReader;
    void (*const m_Finished)(void* userData);
    void* const m_UserData;

    // Handed on from job to job.
    JobFence m_Loaded; // manual: others wait for this file
    ContentFileReadRequest m_ReadRequest;
    dynamic_array<ContentReadBlock*> m_Blocks{kMemSerialization}; // from the block of the next object on
    bool m_NeedsNoMore = false;
    bool m_ReadsInBackground = false;
    SerializedFile m_File{kMemSerialization};
    ContentReferenceResolver m_References;
    dynamic_array<ObjectInfo> m_Objects{kMemSerialization}; // as they lie in the file
    bool m_HasObjects = false;
    size_t m_ReadCount = 0; // how many objects have been read

    Mutex m_Mutex; // guards what follows
    dynamic_array<ContentReadBlock*> m_NewBlocks{kMemSerialization};
    bool m_AreAllBlocksRead = false;
    bool m_IsAwake = false; // a job takes the blocks, or is about to
};
