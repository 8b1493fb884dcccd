/*
 * Records which objects depend on which others and loads them ahead of use. The table is sorted by
 * instance ID when it is read, so GetDependencies can search it by halves. The two recursive walks
 * follow dependencies of dependencies: one only collects IDs, the other loads the objects.
 */
#include "Runtime/Player/ResourceManager.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/WeakReferencesAttribute.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Serialize/SerializeOrderedMap.h"

#include <algorithm>

template <class TransferFunction>
void ResourceManager::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Container, "m_Container");
    transfer.Transfer(m_DependentAssets, "m_DependentAssets");
    // Instance IDs are known only after reading, so the order in the file cannot be relied on;
    // without this sort the binary search would miss entries.
    if constexpr (TransferFunction::kIsReading)
        std::ranges::sort(m_DependentAssets, {},
                          [](const Dependency& dependency) { return dependency.m_Object.GetInstanceID(); });
}
IMPLEMENT_OBJECT_TRANSFER(ResourceManager)
REGISTER_NATIVE_CLASS(ResourceManager, "Core", {}, "", {&kWeakReferencesAttribute, 1})

const dynamic_array<PPtr<Object>>& ResourceManager::GetDependencies(int32_t instanceID) const
{
    // Shared empty list, so that a reference can be returned for an object without an entry.
    static const dynamic_array<PPtr<Object>> s_None;
    const auto found =
        std::ranges::lower_bound(m_DependentAssets, instanceID, {},
                                 [](const Dependency& dependency) { return dependency.m_Object.GetInstanceID(); });
    return found != m_DependentAssets.end() && found->m_Object.GetInstanceID() == instanceID ? found->m_Dependencies
                                                                                             : s_None;
}

void ResourceManager::CollectDependencies(int32_t instanceID, core::hash_set<int32_t>& instanceIDs) const
{
    // An ID that is in the set already ends the walk. If 10 needs 20 and 20 needs 10, the second
    // visit to 10 stops, leaving both in the set.
    if (!instanceIDs.insert(instanceID).second)
        return;
    for (const PPtr<Object>& dependency : GetDependencies(instanceID))
        CollectDependencies(dependency.GetInstanceID(), instanceIDs);
}

void ResourceManager::PreloadDependencies(int32_t instanceID) const
{
    // Scripts are loaded in a first pass, so they are there before the objects that use them. Each
    // pass needs a fresh set, or the second would stop at once.
    for (const bool scriptsOnly : {true, false})
    {
        core::hash_set<int32_t> visited(kMemTempAlloc);
        Preload(instanceID, scriptsOnly, visited);
    }
}

static bool IsScript(int32_t instanceID)
{
    const Object* object = Object::FindLoaded(instanceID);
    // For an object that is not loaded the type comes from the persistent manager, so asking does
    // not load it.
    const NativeTypeRecord* type = object ? &object->GetType() : GetPersistentManager()->GetSerializedType(instanceID);
    return type && type->IsDerivedFrom(MonoScript::GetClassType());
}

void ResourceManager::Preload(int32_t instanceID, bool scriptsOnly, core::hash_set<int32_t>& visited) const
{
    if (!visited.insert(instanceID).second)
        return;
    for (const PPtr<Object>& dependency : GetDependencies(instanceID))
    {
        if (!scriptsOnly || IsScript(dependency.GetInstanceID()))
            Object::IDToPointer(dependency.GetInstanceID());
        // Descend even through dependencies that the script pass skipped, because scripts may lie
        // below them.
        Preload(dependency.GetInstanceID(), scriptsOnly, visited);
    }
}
