#pragma once

#include "Modules/ContentLoad/ContentBlockReader.h"
#include "Modules/ContentLoad/ContentFileRecord.h"
#include "Runtime/Mono/ScriptingException.h"

#include <functional>
#include <optional>
#include <span>

/// Loads content files for scripts. These are serialized files that come one by one, each with a list of the other
/// content files that it refers to. Jobs read them (ContentFileLoader); the main thread integrates the objects, a few
/// milliseconds a frame, one file after the other.
///
///     const uint64_t texts = frontend.LoadContentFileAsync(space, "texts.cf", {}, JobFence(), &exception);
///     const uint64_t level = frontend.LoadContentFileAsync(space, "level.cf", {&texts, 1}, JobFence(), &exception);
///     frontend.WaitForLoadCompletion(level, 0);
///
/// Each file has a number, which is never used again. Asking about a file that is gone does no harm. Main thread only.
class ContentLoadFrontend
{
public:
    static constexpr uint64_t kNoDependency = 1; ///< in place of a file that is not needed

    ContentLoadFrontend();
    ContentLoadFrontend(const ContentLoadFrontend&) = delete;
    ~ContentLoadFrontend();

    // --- Content files. Functions that take an exception may raise one, and return 0 or an empty value then. ---

    uint64_t LoadContentFileAsync(uint64_t contentNamespace, core::string_ref path,
                                  std::span<const uint64_t> dependencies, const JobFence& dependency,
                                  ScriptingExceptionPtr* exception);
    /// Unloads a file. That raises an exception while others depend on it. The job is done when the objects are gone.
    JobFence UnloadContentFile(uint64_t id, ScriptingExceptionPtr* exception);

    bool IsHandleValid(uint64_t id) const { return FindRecord(id) != nullptr; }
    ContentLoadingStatus GetLoadingStatus(uint64_t id) const;
    int32_t GetObject(uint64_t id, int64_t pathID) const; ///< its instance ID
    dynamic_array<int32_t> GetObjects(uint64_t id) const; ///< as they lie in the file
    dynamic_array<uint64_t> GetContentFiles(uint64_t contentNamespace) const { return List(contentNamespace, false); }

    // --- Scenes ---

    struct SceneParameters
    {
        int32_t loadMode; ///< 0: in place of all other scenes
        int32_t localPhysicsScenes;
        bool autoIntegrate;
    };
    /// Loads a scene. Unless it integrates by itself, it appears only after IntegrateSceneAtEndOfFrame.
    uint64_t LoadSceneAsync(uint64_t contentNamespace, core::string_ref path, core::string_ref sceneName,
                            const SceneParameters& parameters, std::span<const uint64_t> dependencies,
                            const JobFence& dependency, ScriptingExceptionPtr* exception);
    void IntegrateSceneAtEndOfFrame(uint64_t id, ScriptingExceptionPtr* exception);
    bool UnloadSceneAtEndOfFrame(uint64_t id); ///< false for the last scene

    bool IsSceneHandleValid(uint64_t id) const;
    RuntimeScene* GetScene(uint64_t id) const;
    SceneFileStatus GetSceneStatus(uint64_t id) const;
    dynamic_array<uint64_t> GetSceneFiles(uint64_t contentNamespace) const { return List(contentNamespace, true); }

    // --- Waiting. The timeout is in milliseconds, 0 for none. These return true when the work is over, even if it
    // failed. ---

    bool WaitForLoadCompletion(uint64_t id, int32_t timeout);
    bool WaitForJobCompletion(const JobFence& job, int32_t timeout);

    // --- Time ---

    /// The priority decides how much of a frame integration may take.
    int32_t GetLoadingPriority() const { return m_LoadingPriority; }
    void SetLoadingPriority(int32_t priority);

    void Update();    ///< called once a frame
    void FinishAll(); ///< called before the player ends

private:
    using Request = std::shared_ptr<ContentLoadRequest>;

    using Condition = std::function<bool()>;

    ContentFileRecord* FindRecord(uint64_t id) const;
    dynamic_array<uint64_t> List(uint64_t contentNamespace, bool scenes) const;

    bool ResolveDependencies(std::span<const uint64_t> ids, dynamic_array<ContentFileRecord*>& dependencies,
                             ScriptingExceptionPtr* exception) const;
    Request CreateRequest(uint64_t contentNamespace, core::string_ref path, std::span<const uint64_t> dependencies,
                          const JobFence& dependency, ScriptingExceptionPtr* exception);
    void StartLoading(const Request& request);

    bool WaitForCompletion(const Condition& isReached, int32_t timeout);

    void IntegrateUpdate(double milliseconds, const Condition* isReached);
    static bool IntegrateTimeSliced(ContentLoadRequest& request, double end);
    static void IntegrateNext(ContentLoadRequest& request);
    static void IntegrateTransforms(ContentLoadRequest& request);
    void FinishIntegration(const Request& request);
    static void UnloadContentFileObjects(ContentFileRecord& record);

    void FinishSceneIntegration(ContentLoadRequest& request);
    void UnloadQueuedScenes();
    void ForgetScene(ContentFileRecord& record);
    static void OnSceneUnloaded(void* self, int32_t sceneHandle);
    static bool CanUnloadScene(const RuntimeScene& scene, core::string& reason, void* self);
    static void CollectObjectIDs(void* self, dynamic_array<int32_t>& instanceIDs);

    core::hash_map<uint64_t, ContentFileRecord*> m_Records;
    uint64_t m_NextID = 2; // 0 is no file, and 1 is kNoDependency

    dynamic_array<Request> m_IntegrateQueue;           // in the order of the calls
    dynamic_array<ContentFileRecord*> m_UnloadQueue;   // no longer among m_Records
    core::hash_map<uint64_t, Request> m_WaitingScenes; // until they are told to appear
    dynamic_array<Request> m_ScenesToFinish;           // in the next update
    dynamic_array<uint64_t> m_ScenesToUnload;

    int32_t m_LoadingPriority = 1;
    double m_BudgetMilliseconds = 4;
    std::optional<ContentBlockReader> m_BlockReader; // from the first load on
};

ContentLoadFrontend& GetContentLoadFrontend();
