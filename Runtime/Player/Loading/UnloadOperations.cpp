#include "Runtime/Player/Loading/UnloadOperations.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Player/Loading/PreloadManager.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/UnusedAssets.h"
#include "Runtime/Serialize/PersistentManager.h"

void UnloadSceneOperation::IntegrateMainThread()
{
    if (RuntimeScene* scene = GetSceneManager().GetSceneByHandle(m_SceneHandle))
    {
        GetSceneManager().UnloadSceneContents(*scene, m_DestroySceneObjects);
        GetSceneManager().RemoveScene(*scene);
    }
    SetProgress(1);
}

void UnloadUnusedAssetsOperation::Perform()
{
    GetPersistentManager()->UnloadUnusedStreams();
}

void UnloadUnusedAssetsOperation::IntegrateMainThread()
{
    UnloadUnusedAssets();
    SetProgress(1);
}

UnloadUnusedAssetsOperation* QueueUnloadUnusedAssetsOperation()
{
    auto* operation = NewWithLabel<UnloadUnusedAssetsOperation>(kMemDefault, kMemDefault);
    GetPreloadManager().AddToQueue(*operation);
    return operation;
}
