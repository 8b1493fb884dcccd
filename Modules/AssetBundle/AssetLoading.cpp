#include "Modules/AssetBundle/AssetLoading.h"

#include "Modules/AssetBundle/AssetBundleManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/ManagedHostAttribute.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Serialize/PersistentManager.h"

static bool IsOfClass(ScriptingClassPtr scriptClass, ScriptingClassPtr wanted)
{
    return scriptClass && wanted && scripting_class_is_subclass_of(scriptClass, wanted);
}

static void WarnOfOtherClass(const AssetBundle& bundle, const AssetBundle::Container::value_type& entry,
                             ScriptingClassPtr wanted)
{
    const auto& [path, info] = entry;
    const NativeTypeRecord* type = bundle.GetStoredTypeOfAsset(info.asset.GetInstanceID());
    LogWarningObject(bundle.GetInstanceID(), "'%s' in the AssetBundle '%s' is a %s, and was asked for as a %s.",
                     path.c_str(), bundle.GetName(), type ? type->className : "thing unknown here",
                     scripting_class_get_name(wanted));
}

AssetSelection::AssetSelection(const AssetBundle& bundle, AssetBundle::Range range, ScriptingClassPtr scriptClass,
                               AssetChoice choice)
{
    for (const auto& [path, info] : range)
    {
        const NativeTypeRecord* type = bundle.GetStoredTypeOfAsset(info.asset.GetInstanceID());
        if (!type || type->isAbstract)
            continue;
        const bool isOfClass = IsOfClass(GetScriptingClassForNativeType(*type), scriptClass);
        if (!isOfClass && !ManagedHostAttribute::Of(*type))
            continue;
        assets.push_back(info.asset.GetInstanceID());
        for (const PPtr<Object>& object : bundle.GetPreloadRange(info))
            needed.push_back(object.GetInstanceID());
        if (isOfClass && choice == kFirstAsset)
            break;
    }
    if (assets.empty() && choice == kFirstAsset && scriptClass && range.begin() != range.end())
        WarnOfOtherClass(bundle, *range.begin(), scriptClass);
}

dynamic_array<Object*> FilterAssets(const dynamic_array<int32_t>& assets, ScriptingClassPtr scriptClass,
                                    AssetChoice choice)
{
    dynamic_array<Object*> found;
    for (const int32_t instanceID : assets)
    {
        Object* asset = Object::IDToPointer(instanceID);
        if (!asset || !IsOfClass(GetScriptingClassOfObject(*asset), scriptClass))
            continue;
        found.push_back(asset);
        if (choice == kFirstAsset)
            break;
    }
    return found;
}

/// The assets that name scripts come first: what has a script needs them to awake.
static void LoadWithDependencies(const AssetBundle& bundle, dynamic_array<int32_t> needed)
{
    erase_if(needed, [](int32_t instanceID) { return Object::FindLoaded(instanceID) != nullptr; });
    if (needed.empty())
        return;
    for (const bool scriptsOnly : {true, false})
    {
        dynamic_array<int32_t> instanceIDs(needed, kMemTempAlloc);
        GetAssetBundleManager().CollectLoadSet(&bundle, bundle.GetDependencies(), instanceIDs, scriptsOnly);
        GetPersistentManager()->LoadObjects(instanceIDs.data(), instanceIDs.size());
    }
}

dynamic_array<Object*> LoadAssets(const AssetBundle& bundle, AssetBundle::Range range, ScriptingClassPtr scriptClass,
                                  AssetChoice choice)
{
    const AssetSelection selection(bundle, range, scriptClass, choice);
    LoadWithDependencies(bundle, selection.needed);
    return FilterAssets(selection.assets, scriptClass, choice);
}

Object* LoadMainAsset(const AssetBundle& bundle)
{
    const AssetInfo& mainAsset = bundle.GetMainAsset();
    if (Object* loaded = Object::FindLoaded(mainAsset.asset.GetInstanceID()))
        return loaded;
    dynamic_array<int32_t> needed(kMemTempAlloc);
    for (const PPtr<Object>& object : bundle.GetPreloadRange(mainAsset))
        needed.push_back(object.GetInstanceID());
    LoadWithDependencies(bundle, needed);
    return mainAsset.asset;
}
