#pragma once

#include "Runtime/BaseClasses/MessageIdentifier.h"
#include "Runtime/Core/String.h"
#include "Runtime/Player/LoadSceneMode.h"
#include "Runtime/Player/Loading/PreloadObjectsOperation.h"
#include "Runtime/Serialize/AwakeFromLoadQueue.h"

class RuntimeScene;

inline MessageIdentifier kOnLevelWasLoaded("OnLevelWasLoaded", kMessageToScripts, "int");

/// How long a scene took, in milliseconds.
struct SceneLoadTimings : PreloadManagerOperation::Timings
{
    int32_t buildIndex;
    const core::string& sceneName;
};

/// Loads a scene: first the assets that it needs, a few at a time, then its own objects, which awake all at once.
/// PlayerSceneManager::LoadScene makes one, and the PreloadManager calls:
///
///     Perform                 on the loading thread: reads the assets, then the scene's objects
///     IntegrateTimeSliced     in several frames, a few milliseconds each: the assets awake
///     IntegrateMainThread     in one frame: other scenes go, unless it joins them, and its objects awake
class LoadSceneOperation final : public PreloadObjectsOperation
{
public:
    struct Options
    {
        LoadSceneMode mode = kLoadSceneSingle;
        bool mustComplete = false; ///< in the next frame
        uint8_t awakeFlag = 0;     ///< for those who listen to sceneAwake
    };

    /// Keeps a reference to the scene.
    LoadSceneOperation(MemLabelId label, RuntimeScene& scene, core::string_ref sceneFile, const Options& options);

    void Perform() override;
    bool IntegrateTimeSliced(float budgetMilliseconds) override;
    void IntegrateMainThread() override;
    void ReportTimings(const Timings& timings) override;
    bool MustCompleteNextFrame() const override { return m_Options.mustComplete; }

    /// The scene is read, but does not appear before this is allowed. Neither does anything that is loaded after it.
    bool GetAllowSceneActivation() const override { return m_AllowSceneActivation; }
    void SetAllowSceneActivation(bool allow) override { m_AllowSceneActivation = allow; }

private:
    ~LoadSceneOperation() override;

    void CollectPreloadList(dynamic_array<int32_t>& instanceIDs);
    void CollectSceneObjects(dynamic_array<int64_t>& pathIDs);
    void LoadLighting();
    void LoadSceneObjects(LoadProgress& progress, const dynamic_array<int64_t>& pathIDs);

    RuntimeScene& m_Scene;
    core::string m_SceneFile;
    Options m_Options;
    AwakeFromLoadQueue m_LoadedObjects; // the scene's own, to awake together
    bool m_AllowSceneActivation = true;
    bool m_IsFinishedOnce = false;
};
