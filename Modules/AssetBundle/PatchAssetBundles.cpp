#include "Modules/AssetBundle/PatchAssetBundles.h"

#include "Modules/AssetBundle/AssetBundle.h"
#include "Modules/AssetBundle/AssetBundleLoadOperations.h"
#include "Modules/AssetBundle/UnloadAssetBundle.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Player/Loading/SortInstanceIDsForLoading.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Shaders/Material.h"

#include <algorithm>

namespace
{
/// Remembers what was loaded from the old bundles. While it lives, the script objects of old objects are given to the
/// new ones with their instance IDs.
class ReplacedObjects
{
public:
    explicit ReplacedObjects(const dynamic_array<AssetBundle*>& bundles);
    ReplacedObjects(const ReplacedObjects&) = delete;
    ~ReplacedObjects();

    const core::string& GetBundleName(size_t bundle) const { return m_BundleNames[bundle]; }
    /// Forgets a bundle that has no successor.
    void Drop(size_t bundle);
    void LoadAgain() const;

private:
    struct Record
    {
        size_t bundle;
        int64_t pathID;
        const NativeTypeRecord* type;
        core::string scriptName; // of a script component's class
        ScriptingGCHandle scriptingObject;
    };

    static ScriptingObjectPtr FindScriptingObject(Object& object, int32_t scriptID, void* self);
    void ReportOtherType(const Record& record, const char* before, const char* now) const;

    dynamic_array<core::string> m_BundleNames;
    core::hash_map<int32_t, Record> m_Records; // by instance ID
};

ReplacedObjects::ReplacedObjects(const dynamic_array<AssetBundle*>& bundles)
{
    PersistentManager& persistentManager = *GetPersistentManager();
    for (const AssetBundle* bundle : bundles)
    {
        m_BundleNames.emplace_back(bundle->GetName());
        dynamic_array<int32_t> instanceIDs(kMemTempAlloc);
        if (bundle->archive)
            for (const core::string& path : bundle->archive->GetFilePaths(BundleArchive::kSerializedFiles))
                persistentManager.GetLoadedInstanceIDsAtPath(path, instanceIDs);
        for (const int32_t instanceID : instanceIDs)
        {
            if (m_Records.contains(instanceID))
                continue; // the bundle was given twice
            const Object& object = *Object::FindLoaded(instanceID);
            SerializedObjectIdentifier identifier;
            persistentManager.InstanceIDToSerializedObjectIdentifier(instanceID, identifier);
            Record record = {m_BundleNames.size() - 1, identifier.pathID, &object.GetType()};
            if (object.Is<MonoBehaviour>())
                record.scriptName = static_cast<const MonoBehaviour&>(object).GetScriptHost().GetScriptFullClassName();
            if (const ScriptingObjectPtr scriptingObject = object.GetScriptingHandle().Resolve())
                record.scriptingObject.AcquireStrong(scriptingObject);
            m_Records.insert(instanceID, std::move(record));
        }
    }
    persistentManager.SetScriptingObjectHook(&FindScriptingObject, this);
}

ReplacedObjects::~ReplacedObjects()
{
    GetPersistentManager()->SetScriptingObjectHook(nullptr, nullptr);
    for (auto& [instanceID, record] : m_Records)
        if (record.scriptingObject.HasHandle())
            record.scriptingObject.ReleaseAndClear();
}

void ReplacedObjects::ReportOtherType(const Record& record, const char* before, const char* now) const
{
    LogError("Object at local file identifier %d in asset bundle with internal name '%s' was of type '%s', but in the "
             "patch asset bundle is of type '%s'",
             int(record.pathID), GetBundleName(record.bundle).c_str(), before, now);
}

ScriptingObjectPtr ReplacedObjects::FindScriptingObject(Object& object, int32_t scriptID, void* userData)
{
    const auto& self = *static_cast<const ReplacedObjects*>(userData);
    const auto found = self.m_Records.find(object.GetInstanceID());
    if (found == self.m_Records.end())
        return nullptr;
    const Record& record = found->second;
    if (&object.GetType() != record.type)
    {
        self.ReportOtherType(record, record.type->className, object.GetType().className);
        return nullptr;
    }
    if (object.Is<MonoBehaviour>())
    {
        const MonoScript* script = dynamic_object_cast<MonoScript>(Object::IDToPointerThreadSafe(scriptID));
        if (!script)
        {
            LogError("Could not find MonoScript for MonoBehavior or ScriptableObject at local file identifier %d in "
                     "asset bundle with internal name '%s'. Expected MonoScript of type '%s'",
                     int(record.pathID), self.GetBundleName(record.bundle).c_str(), record.scriptName.c_str());
            return nullptr;
        }
        const core::string scriptName = script->GetScriptFullClassName();
        if (scriptName != record.scriptName)
        {
            self.ReportOtherType(record, record.scriptName.c_str(), scriptName.c_str());
            return nullptr;
        }
    }
    return record.scriptingObject.HasHandle() ? record.scriptingObject.Resolve() : nullptr;
}

void ReplacedObjects::Drop(size_t bundle)
{
    for (auto record = m_Records.begin(); record != m_Records.end();)
    {
        if (record->second.bundle != bundle)
        {
            ++record;
            continue;
        }
        if (record->second.scriptingObject.HasHandle())
            record->second.scriptingObject.ReleaseAndClear();
        record = m_Records.erase(record);
    }
}

void ReplacedObjects::LoadAgain() const
{
    dynamic_array<int32_t> instanceIDs(kMemTempAlloc);
    for (const auto& [instanceID, record] : m_Records)
        instanceIDs.push_back(instanceID);
    SortInstanceIDsForLoading(instanceIDs, false);
    GetPersistentManager()->LoadObjects(instanceIDs.data(), instanceIDs.size());
}

/// Whether an object has values that no file knows, such as a terrain's own material. Its shader may know no such
/// properties, so that awaking it again would lose them. It finds replaced assets when it is drawn.
bool HasValuesOfItsOwn(const Object& object)
{
    return object.Is<Material>() && !object.IsPersistent();
}

/// Awakes all objects that keep something of what they refer to.
void RefreshUsers()
{
    dynamic_array<int32_t> instanceIDs(kMemTempAlloc);
    for (const char* className :
         {"Renderer", "Material", "LightmapSettings", "ParticleSystem", "Font", "Animator", "TilemapCollider2D"})
        if (const NativeTypeRecord* type = TypeRegistry::FindTypeByName(className))
            Object::FindAllDerivedObjectIDs(*type, instanceIDs, false);
    for (const int32_t instanceID : instanceIDs)
        if (Object* object = Object::FindLoaded(instanceID); object && !HasValuesOfItsOwn(*object))
            object->AwakeFromLoad(kAwakeDefault);
    if (GfxDevice* device = GetUncheckedGfxDevice())
        device->WaitForRenderJobs();
}

/// Returns false when the bundle is another one, or cannot be loaded.
bool LoadPatch(size_t index, const core::string& path, const core::string& bundleName)
{
    auto* operation = NewWithLabel<AssetBundleLoadFromFileOperation>(kMemFile, kMemFile, path, uint64_t(0), 0u);
    AssetBundle* patch = operation->LoadNow();
    operation->Release();
    if (!patch || bundleName == patch->GetName())
        return patch;
    LogError("Bundle at index %d has internal name '%s', but patch bundle has internal name '%s'", int(index),
             bundleName.c_str(), patch->GetName());
    UnloadAssetBundle(*patch, kDestroyLoadedObjects);
    return false;
}
} // namespace

void PatchAssetBundles(const dynamic_array<AssetBundle*>& bundles, const dynamic_array<core::string>& paths)
{
    if (bundles.size() != paths.size())
    {
        LogError("Incorrect number of patch bundles. %d asset bundles were provided, but %d patch bundles were",
                 int(bundles.size()), int(paths.size()));
        return;
    }
    ReplacedObjects objects(bundles);
    dynamic_array<int32_t> bundleIDs(kMemTempAlloc);
    for (const AssetBundle* bundle : bundles)
        bundleIDs.push_back(bundle->GetInstanceID());
    for (const int32_t bundleID : bundleIDs)
        if (auto* bundle = static_cast<AssetBundle*>(Object::FindLoaded(bundleID)))
            UnloadAssetBundle(*bundle, kDestroyLoadedObjects, kKeepIdentities);
    for (size_t i = 0; i < paths.size(); ++i)
        if (!LoadPatch(i, paths[i], objects.GetBundleName(i)))
            objects.Drop(i);
    objects.LoadAgain();
    RefreshUsers();
}
