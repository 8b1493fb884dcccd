#pragma once

#include "Runtime/Player/Loading/PreloadManagerOperation.h"

/// Unloads a scene once everything that was queued before it is loaded.
class UnloadSceneOperation final : public PreloadManagerOperation
{
public:
    UnloadSceneOperation(MemLabelId label, int32_t sceneHandle, bool destroySceneObjects)
        : PreloadManagerOperation(label), m_SceneHandle(sceneHandle), m_DestroySceneObjects(destroySceneObjects)
    {
    }

    void Perform() override {}
    void IntegrateMainThread() override;

private:
    int32_t m_SceneHandle;
    bool m_DestroySceneObjects;
};

/// Destroys the assets that nothing refers to, and closes files that nobody needs. Nothing is loaded meanwhile.
class UnloadUnusedAssetsOperation final : public PreloadManagerOperation
{
public:
    using PreloadManagerOperation::PreloadManagerOperation;

    void Perform() override;
    void IntegrateMainThread() override;
    bool MayPerformDuringPendingIntegration() const override { return false; }
    bool MayContinueBeforeIntegration() const override { return false; }
};

/// The caller releases it.
UnloadUnusedAssetsOperation* QueueUnloadUnusedAssetsOperation();
