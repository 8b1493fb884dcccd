/*
 * Lets scripts find loaded objects, turn instance IDs into objects, and unload assets. Unloading
 * one asset happens at once, after checks that it is persistent and stands on its own; unloading
 * all unused ones is queued, and the script gets an operation to follow. The calls for many IDs
 * work on the script's own list or buffer and keep the order of the IDs.
 */
#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/Export/AsyncOperationWrapper.h"
#include "Runtime/Export/FindObjects.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/AssetBundleModuleInterface.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Player/Loading/UnloadOperations.h"

#include <algorithm>

namespace
{
bool IsIndividualAsset(const Object& object)
{
    // Script objects are settled here, by their host: scriptable objects count as individual
    // assets, other behaviours don't.
    if (object.Is<MonoBehaviour>())
        return static_cast<const MonoBehaviour&>(object).GetScriptHost().IsScriptableObject();
    // The module may be absent. The bundle test is then skipped, and the other tests decide.
    const AssetBundleModuleInterface* assetBundles = GetAssetBundleModuleInterface();
    return !object.Is<GameObject>() && !object.Is<Component>() && !object.Is<GameManager>() &&
           !(assetBundles && assetBundles->IsAssetBundle(object.GetType()));
}

/// Its file still has it: who asks for it again gets it loaded again.
void UnloadAsset(Object* asset)
{
    if (!asset)
        return;
    // Misuse is logged against the object, which stays loaded; no exception reaches the script.
    if (!asset->IsPersistent())
        LogErrorObject(asset->GetInstanceID(), "UnloadAsset can only be used on assets;");
    else if (!IsIndividualAsset(*asset))
        LogErrorObject(asset->GetInstanceID(), "UnloadAsset may only be used on individual assets and can not be used "
                                               "on GameObject's / Components / AssetBundles or GameManagers");
    else
    {
        // Unregistering must come first, as the delete expects an object that is no longer
        // registered.
        UnregisterObject(asset);
        DeleteUnregisteredObject(asset);
    }
}

void InstanceIDsToObjectList(const int32_t* instanceIDs, int32_t count, ScriptingObjectPtr list)
{
    // A negative count empties the list. Without the clamp, -1 would become a request for
    // 4294967295 elements.
    const ScriptingArrayPtr items = ResizeScriptingList(list, uint32_t(std::max(count, 0)));
    for (int32_t i = 0; i < count; ++i)
        SetScriptingArrayElement(items, uint32_t(i), ScriptingWrapperForInstanceID(instanceIDs[i]));
}

void InstanceIDsToValidArray(const int32_t* instanceIDs, int32_t count, uint8_t* areValid)
{
    // Writes one byte for each ID, so areValid needs room for count entries.
    for (int32_t i = 0; i < count; ++i)
        areValid[i] = DoesObjectWithInstanceIDExist(instanceIDs[i]);
}

// Provisional: scripts cannot load resources by their paths, nor built-in ones, nor find shaders. The resource manager
// and the shaders are missing.
const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall(
            "QuarnEngine.ResourcesAPIInternal::FindObjectsOfTypeAll", [](ScriptingObjectPtr type)
            { return FindObjectsOfTypeForScripting(type, kFindEverything, false, kSortObjectsByInstanceID); });
        BindInternalCall<&UnloadAsset>("QuarnEngine.ResourcesAPIInternal::UnloadAsset");
        BindInternalCall<&UnloadAsset>("QuarnEngine.Resources::UnloadAssetImplResourceManager");
        BindInternalCall("QuarnEngine.Resources::UnloadUnusedAssets",
                         [] { return CreateAsyncOperationWrapper(QueueUnloadUnusedAssetsOperation()); });
        BindInternalCall<&Object::IDToPointer>("QuarnEngine.Resources::InstanceIDToObject");
        BindInternalCall<&InstanceIDsToObjectList>("QuarnEngine.Resources::InstanceIDToObjectList");
        BindInternalCall<&InstanceIDsToValidArray>("QuarnEngine.Resources::InstanceIDsToValidArray_Internal");
    });
} // namespace
