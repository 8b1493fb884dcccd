/*
 * Backs the script calls that load, look up and unload assets; the table at the end ties the
 * functions to the names that scripts use. Loads by path first bring the path into one form, find
 * the matching entries in the ResourceManager and hand them to LoadAs, which brings in the
 * dependencies before the asset itself. Bad arguments are reported through the exception pointer
 * with a null result, so null alone does not tell "not found" from "failed". The unload and
 * instance ID calls work on objects directly and need no path.
 */
#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/GameCode/ComponentQuery.h"
#include "Runtime/GameCode/FindObjects.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/AssetBundleModuleInterface.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Player/AsyncOperationWrapper.h"
#include "Runtime/Player/BuiltinResourceManager.h"
#include "Runtime/Player/Loading/ResourceRequestOperation.h"
#include "Runtime/Player/Loading/UnloadOperations.h"
#include "Runtime/Player/ResourceManager.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"

#include <algorithm>

namespace
{
// --- Assets by their paths ---

core::string ToResourcePath(core::string path)
{
    // Works in place on the by-value parameter, so the caller's string stays as it was:
    // "enemies\bat" is looked up as "enemies/bat".
    ConvertBackslashes(path.data());
    return path;
}

/// The asset with all that it needs, if it is of the type. Of a game object, its component of the type. Null otherwise.
ScriptingObjectPtr LoadAs(const PPtr<Object>& resource, ScriptingObjectPtr type, ScriptingExceptionPtr* exception)
{
    // Has to come before the conversion to a pointer below, which fetches the asset itself: an
    // object can only be read properly once the scripts it needs are there.
    GetResourceManager().PreloadDependencies(resource.GetInstanceID());
    Object* asset = resource;
    const ScriptingObjectPtr wrapper = GetOrCreateScriptingWrapper(asset);
    const ScriptingClassPtr wanted = scripting_class_from_system_type(type);
    // The asset's own class is tried first, so a game object is searched for a component only when
    // the game object itself does not fit the type.
    if (wrapper && wanted && scripting_class_is_subclass_of(scripting_object_get_class(wrapper), wanted))
        return wrapper;
    const GameObject* gameObject = dynamic_object_cast<GameObject>(asset);
    return gameObject ? ComponentQueryFastPath(*gameObject, type, exception) : nullptr;
}

ScriptingObjectPtr Load(core::string path, ScriptingObjectPtr type, ScriptingExceptionPtr* exception)
{
    // Checked before the lookup, since LoadAs needs a type to compare with. An empty path is no
    // error here; it is looked up like others.
    if (!type)
    {
        *exception = CreateArgumentNullException("systemTypeInstance");
        return nullptr;
    }
    const auto [first, last] = GetResourceManager().FindPath(ToResourcePath(std::move(path)));
    // Entries with the same path come in the order in which they were inserted, and the first that
    // fits the type wins. With a texture and then a sprite under "ui/icon", a request for the
    // sprite gets null from the first entry and returns the second. An exception ends the search,
    // so later entries are not loaded after a failure.
    for (auto entry = first; entry != last && !*exception; ++entry)
        if (const ScriptingObjectPtr asset = LoadAs(entry->second, type, exception))
            return asset;
    return nullptr;
}

ScriptingArrayPtr LoadAll(const core::string* path, ScriptingObjectPtr type, ScriptingExceptionPtr* exception)
{
    // The path is named first: when both arguments are null, the exception speaks of "path".
    if (!path || !type)
    {
        *exception = CreateArgumentNullException(path ? "systemTypeInstance" : "path");
        return nullptr;
    }
    const core::string folder = ToResourcePath(*path);
    dynamic_array<ScriptingObjectPtr> assets(kMemTempAlloc);
    // Goes through the whole container, because it wants what lies under a folder and not one
    // exact key. The cost therefore grows with the number of entries, not with the number of
    // matches.
    for (const auto& [assetPath, resource] : GetResourceManager().GetContainer())
        if (IsPathUnder(assetPath, folder))
        {
            // An asset of another type is left out and leaves no null gap in the result, but it
            // has been loaded by then, as its type is only known afterwards.
            if (const ScriptingObjectPtr asset = LoadAs(resource, type, exception))
                assets.push_back(asset);
            // One failure gives up the whole call: the assets gathered so far are not returned.
            if (*exception)
                return nullptr;
        }
    // The elements are typed as Object whatever type was asked for. When nothing matches, the
    // length is 0.
    return CreateScriptingObjectArray(assets.data(), uint32_t(assets.size()), GetCoreScriptingClasses().Object);
}

ScriptingObjectPtr GetBuiltinResource(ScriptingObjectPtr typeObject, const core::string& path,
                                      ScriptingExceptionPtr* exception)
{
    const ScriptingClassPtr wanted = scripting_class_from_system_type(typeObject);
    const NativeTypeRecord* type = NativeTypeForScriptingClass(wanted);
    if (!wanted)
        *exception = CreateArgumentNullException("type");
    else if (path.empty())
        *exception = CreateArgumentException("Invalid path");
    // A script class without a native type behind it gives null quietly, unlike a missing type or
    // an empty path, which raise an exception.
    if (*exception || !type)
        return nullptr;
    // The old font name keeps working as an alias. Only this exact spelling is replaced; other
    // paths go through unchanged.
    const bool isOldFontName = path == "Arial.ttf";
    Object* resource = GetBuiltinResourceManager().GetResource(*type, isOldFontName ? "LegacyRuntime.ttf" : path);
    const ScriptingObjectPtr wrapper = GetOrCreateScriptingWrapper(resource);
    // The lookup above knew only the native type, so the wrapper's class is compared with the
    // script class that was asked for as well.
    return wrapper && scripting_class_is_subclass_of(scripting_object_get_class(wrapper), wanted) ? wrapper : nullptr;
}

// --- Letting assets go ---

bool IsIndividualAsset(const Object& object)
{
    // A MonoBehaviour is judged by its script alone and never reaches the tests below: one whose
    // script is a scriptable object counts as an asset, others do not.
    if (object.Is<MonoBehaviour>())
        return static_cast<const MonoBehaviour&>(object).GetScriptHost().IsScriptableObject();
    // Only the module can tell which type an asset bundle has. When the module is absent, that
    // test is passed over.
    const AssetBundleModuleInterface* assetBundles = GetAssetBundleModuleInterface();
    return !object.Is<GameObject>() && !object.Is<Component>() && !object.Is<GameManager>() &&
           !(assetBundles && assetBundles->IsAssetBundle(object.GetType()));
}

/// Unloads an asset. It is loaded again from its file when somebody asks for it.
void UnloadAsset(Object* asset)
{
    if (!asset)
        return;
    // The checks run from the cheapest to the one with effects: PrepareForUnload is asked last,
    // and only of a MonoBehaviour that has passed the others. If it returns false, the asset
    // stays.
    if (!asset->IsPersistent())
        LogErrorObject(asset->GetInstanceID(), "UnloadAsset can only be used on assets;");
    else if (!IsIndividualAsset(*asset))
        LogErrorObject(asset->GetInstanceID(), "UnloadAsset may only be used on individual assets and can not be used "
                                               "on GameObject's / Components / AssetBundles or GameManagers");
    else if (CheckDestroyAllowedNow(*asset) &&
             (!asset->Is<MonoBehaviour>() || static_cast<MonoBehaviour*>(asset)->PrepareForUnload()))
    {
        // The delete call takes an object that is out of the registry already, so these two lines
        // cannot change places.
        UnregisterObject(asset);
        DeleteUnregisteredObject(asset);
    }
}

// --- Objects by their instance IDs ---

void InstanceIDsToObjectList(const int32_t* instanceIDs, int32_t count, ScriptingObjectPtr list)
{
    // A negative count is taken as 0; cast directly, -1 would ask for a list of 4294967295 items.
    // The loop below does not run for it either.
    const ScriptingArrayPtr items = ResizeScriptingList(list, uint32_t(std::max(count, 0)));
    for (int32_t i = 0; i < count; ++i)
        SetScriptingArrayElement(items, uint32_t(i), ScriptingWrapperForInstanceID(instanceIDs[i]));
}

// Writes one byte for each ID, at the same index, so `areValid` must have room for `count` of
// them. With a count of 0 or less it writes nothing.
void InstanceIDsToValidArray(const int32_t* instanceIDs, int32_t count, uint8_t* areValid)
{
    for (int32_t i = 0; i < count; ++i)
        areValid[i] = DoesObjectWithInstanceIDExist(instanceIDs[i]);
}

ScriptingObjectPtr LoadAsync(const core::string& path, ScriptingObjectPtr type)
{
    return CreateAsyncOperationWrapper(CreateResourceRequest(ToResourcePath(path)),
                                       GetCoreScriptingClasses().ResourceRequest);
}

const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall<&Load>("QuarnEngine.ResourcesAPIInternal::Load");
        BindInternalCall<&LoadAll>("QuarnEngine.ResourcesAPIInternal::LoadAll");
        BindInternalCall<&LoadAsync>("QuarnEngine.ResourcesAPIInternal::LoadAsyncInternal");
        BindInternalCall(
            "QuarnEngine.ResourcesAPIInternal::FindObjectsOfTypeAll", [](ScriptingObjectPtr type)
            { return FindObjectsOfTypeForScripting(type, kFindEverything, false, kSortObjectsByInstanceID); });
        BindInternalCall("QuarnEngine.ResourcesAPIInternal::FindShaderByName",
                         [](const core::string& name) { return GetShaderNameRegistry().FindShader(name); });
        BindInternalCall<&GetBuiltinResource>("QuarnEngine.Resources::GetBuiltinResource");
        // Two script names lead to the same function, so a change to UnloadAsset affects both.
        BindInternalCall<&UnloadAsset>("QuarnEngine.ResourcesAPIInternal::UnloadAsset");
        BindInternalCall<&UnloadAsset>("QuarnEngine.Resources::UnloadAssetImplResourceManager");
        // The work is only queued here; the script gets an operation that it can wait for.
        BindInternalCall("QuarnEngine.Resources::UnloadUnusedAssets",
                         [] { return CreateAsyncOperationWrapper(QueueUnloadUnusedAssetsOperation()); });
        BindInternalCall<&Object::IDToPointer>("QuarnEngine.Resources::InstanceIDToObject");
        BindInternalCall<&InstanceIDsToObjectList>("QuarnEngine.Resources::InstanceIDToObjectList");
        BindInternalCall<&InstanceIDsToValidArray>("QuarnEngine.Resources::InstanceIDsToValidArray_Internal");
    });
} // namespace
