#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/String.h"
#include "Runtime/Files/AsyncUploadHandle.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Player/LoadSceneMode.h"
#include "Runtime/Serialize/AwakeFromLoadQueue.h"

#include <atomic>
#include <memory>

class ContentFileLoader;
class Object;
class RuntimeScene;

// Scripts know the numbers of these two.

enum ContentLoadingStatus : uint32_t
{
    kContentInProgress = 0,
    kContentCompleted = 1,
    kContentFailed = 2,
};

enum SceneFileStatus : uint32_t
{
    kSceneFileInProgress = 0,
    kSceneFileWaitingToIntegrate = 1,
    kSceneFileIntegrateNextFrame = 2,
    kSceneFileComplete = 3,
    kSceneFileFailed = 4,
};

/// A content file that scripts have a handle to. It belongs to the main thread. While the file is in progress, though,
/// its loader fills in the objects, and the loaders of files that depend on it read them afterwards.
struct ContentFileRecord
{
    uint64_t id;
    uint64_t contentNamespace;
    core::string path;

    std::atomic<ContentLoadingStatus> status{kContentInProgress};
    JobFence loaded;   ///< done when the file is read, or has failed to be
    JobFence unloaded; ///< manual; there from the call that unloads the file

    /// The content files that this file's references lead to, one by one; null for references that lead to no content
    /// file.
    dynamic_array<ContentFileRecord*> dependencies;
    int32_t referenceCount = 0; ///< files that depend on this one

    RuntimeScene* scene = nullptr; ///< null for a plain file
    SceneFileStatus sceneStatus = kSceneFileInProgress;

    // The objects, as they lie in the file. Each instance ID is 2 more than the one before.
    int32_t firstInstanceID = 0;
    dynamic_array<Object*> objects; ///< null for one that could not be made, or has been destroyed
    core::hash_map<int64_t, uint32_t> indexByPathID;

    int32_t GetInstanceID(size_t index) const { return firstInstanceID + 2 * int32_t(index); }
    Object* FindObject(int32_t instanceID) const
    {
        const uint32_t index = uint32_t(instanceID - firstInstanceID) / 2;
        return instanceID >= firstInstanceID && index < objects.size() ? objects[index] : nullptr;
    }
};

/// A content file on its way into memory. Its loader makes the objects, and the main thread integrates them.
struct ContentLoadRequest
{
    explicit ContentLoadRequest(ContentFileRecord& record);
    ~ContentLoadRequest();

    ContentFileRecord& record;
    JobFence dependency; ///< the file is not read before this job is done

    // These are for scenes.
    LoadSceneMode mode = kLoadSceneSingle;
    bool autoIntegrate = false;

    std::unique_ptr<ContentFileLoader> loader;

    // The loader writes these until `isRead` is true.
    std::atomic<bool> isRead{false};
    bool success = false;
    bool usesPersistentManager = false; ///< references have made the persistent manager load objects, too
    dynamic_array<Object*> objects;     ///< to awake one by one, in this order; without success, to destroy
    /// The uploads of the first objects: their data must be on the graphics device before they awake.
    dynamic_array<AsyncUploadHandle> uploads;
    AwakeFromLoadQueue sceneObjects; ///< to awake all at once

    size_t integratedCount = 0; ///< of `objects`
};
