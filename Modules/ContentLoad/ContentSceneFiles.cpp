// Scenes in content files: read like other content files, they appear when scripts say so.

#include "Modules/ContentLoad/ContentLoadFrontend.h"

#include "Modules/ContentLoad/ContentFileLoader.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Player/Loading/SceneIntegration.h"
#include "Runtime/Player/PlayerSceneManager.h"

// Indexed by the scene status, so the order has to follow that enum.
static constexpr const char* kSceneStatusNames[] = {"InProgress", "WaitingToIntegrate", "IntegrateNextFrame",
                                                    "Complete", "Failed"};

uint64_t ContentLoadFrontend::LoadSceneAsync(uint64_t contentNamespace, core::string_ref path,
                                             core::string_ref sceneName, const SceneParameters& parameters,
                                             std::span<const uint64_t> dependencies, const JobFence& dependency,
                                             ScriptingExceptionPtr* exception)
{
    // Without a request nothing has been created yet, so there is no scene to take back.
    const Request request = CreateRequest(contentNamespace, path, dependencies, dependency, exception);
    if (!request)
        return 0;
    // Any mode other than 0 counts as additive.
    request->mode = parameters.loadMode == 0 ? kLoadSceneSingle : kLoadSceneAdditive;
    request->autoIntegrate = parameters.autoIntegrate;

    // The scene exists before its file has been read, so GetScene finds it from the start. Loading
    // starts last, because jobs may use the request from then on, and its mode and scene must be
    // in place.
    ContentFileRecord& record = request->record;
    record.scene = GetSceneManager().CreateSceneForContentFile(record.path);
    record.scene->SetName(sceneName);
    record.scene->CreateLocalPhysicsScenes(parameters.localPhysicsScenes);
    StartLoading(request);
    return record.id;
}

bool ContentLoadFrontend::IsSceneHandleValid(uint64_t id) const
{
    return GetScene(id) != nullptr;
}

RuntimeScene* ContentLoadFrontend::GetScene(uint64_t id) const
{
    const ContentFileRecord* record = FindRecord(id);
    return record ? record->scene : nullptr;
}

// A number that is unknown, or whose scene is gone, reads as failed.
SceneFileStatus ContentLoadFrontend::GetSceneStatus(uint64_t id) const
{
    const ContentFileRecord* record = FindRecord(id);
    return record ? record->sceneStatus : kSceneFileFailed;
}

// An unknown number is ignored without an exception; a scene in the wrong state raises one.
void ContentLoadFrontend::IntegrateSceneAtEndOfFrame(uint64_t id, ScriptingExceptionPtr* exception)
{
    ContentFileRecord* record = FindRecord(id);
    if (!record)
        return;
    if (record->sceneStatus != kSceneFileWaitingToIntegrate)
    {
        *exception = CreateInvalidOperationException(
            "Cannot integrate scene {%s} because it is not in the WaitingToIntegrate state. State: %s",
            record->path.c_str(), kSceneStatusNames[record->sceneStatus]);
        return;
    }
    // The new status makes a second call raise an exception instead of queueing the scene twice.
    // The lookup below relies on each waiting scene having an entry, since the brackets would
    // otherwise add an empty one. The request is copied to the queue before the erase, which keeps
    // it alive.
    record->sceneStatus = kSceneFileIntegrateNextFrame;
    m_ScenesToFinish.push_back(m_WaitingScenes[id]);
    m_WaitingScenes.erase(id);
}

void ContentLoadFrontend::FinishSceneIntegration(ContentLoadRequest& request)
{
    ContentFileRecord& record = request.record;
    record.status = kContentCompleted;
    // Kept apart because the record may be deleted during IntegrateScene. After that call, it must
    // be looked up again by number and not touched through the reference.
    const uint64_t id = record.id;
    IntegrateScene(*record.scene, request.sceneObjects, request.mode, 0);
    if (ContentFileRecord* remaining = FindRecord(id)) // scripts that awoke may have replaced the scene
        remaining->sceneStatus = kSceneFileComplete;
}

// --- Unloading ---

bool ContentLoadFrontend::UnloadSceneAtEndOfFrame(uint64_t id)
{
    ContentFileRecord* record = FindRecord(id);
    if (!record || !record->scene)
        return false;
    // A failed scene is removed at once, without waiting for the queue. The scene goes first,
    // since its pointer is read from the record that ForgetScene deletes.
    if (record->sceneStatus == kSceneFileFailed)
    {
        GetSceneManager().RemoveContentScene(*record->scene);
        ForgetScene(*record);
        return true;
    }
    if (!GetSceneManager().BeginContentSceneUnload(record->scene))
        return false;
    // The number is queued and not the record, which may be gone by the time the queue is worked
    // off.
    m_ScenesToUnload.push_back(id);
    return true;
}

void ContentLoadFrontend::UnloadQueuedScenes()
{
    // The queue is emptied before the loop. Scenes that are queued while others unload then wait
    // for the next run and do not change the array under the loop.
    const dynamic_array<uint64_t> ids = std::exchange(m_ScenesToUnload, {});
    for (const uint64_t id : ids)
        if (RuntimeScene* scene = GetScene(id)) // else it has been replaced meanwhile
        {
            // The scene pointer was taken beforehand and stays usable up to the removal below,
            // although the record is already gone by then.
            GetSceneManager().UnloadSceneContents(*scene, true); // this also ends the record
            GetSceneManager().RemoveContentScene(*scene);
        }
}

// Static, with the frontend passed as self, so that it can serve as a plain callback. It must
// return right after ForgetScene, because that erases from the map which the loop walks through.
void ContentLoadFrontend::OnSceneUnloaded(void* self, int32_t sceneHandle)
{
    auto& frontend = *static_cast<ContentLoadFrontend*>(self);
    for (const auto& [id, record] : frontend.m_Records)
        if (record->scene && record->scene->GetHandle() == sceneHandle)
            return frontend.ForgetScene(*record);
}

/// The objects were the scene manager's.
void ContentLoadFrontend::ForgetScene(ContentFileRecord& record)
{
    // Gives back the references to the files this scene depended on. Entries are null where no
    // file was given.
    for (ContentFileRecord* dependency : record.dependencies)
        if (dependency)
            --dependency->referenceCount;
    // Erasing comes first, as it still reads the number from the record.
    m_Records.erase(record.id);
    DeleteWithLabel(&record, kMemSerialization);
}

// Refuses scenes that have a record here and fills in the reason. If they were unloaded by the
// other route, the frontend's own checks and queue would be passed over. For other scenes the
// reason is left as it was.
bool ContentLoadFrontend::CanUnloadScene(const RuntimeScene& scene, core::string& reason, void* self)
{
    for (const auto& [id, record] : static_cast<ContentLoadFrontend*>(self)->m_Records)
        if (record->scene == &scene)
        {
            reason =
                core::Format("Cannot unload scene '%s' through the SceneManager APIs because it was loaded through "
                             "the ContentLoadManager. This scene should be unloaded with "
                             "ContentSceneFile.UnloadAtEndOfFrame.",
                             scene.GetName().c_str());
            return false;
        }
    return true;
}
