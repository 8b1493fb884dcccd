#pragma once

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashSet.h"
#include "Runtime/Core/String.h"

#include <map>

/// The assets that scripts load by a path, and what else must be in memory for each. Main thread only; it never changes
/// once it is loaded.
///
///     auto [first, last] = GetResourceManager().FindPath("enemies/bat");
///     if (first != last)
///         GetResourceManager().PreloadDependencies(first->second.GetInstanceID());
class ResourceManager : public GlobalGameManager
{
    DECLARE_NATIVE_CLASS(ResourceManager, GlobalGameManager, 147)
    DECLARE_OBJECT_TRANSFER()

public:
    /// Several assets may have the same path.
    using Container = std::multimap<core::string, PPtr<Object>>;

    using GlobalGameManager::GlobalGameManager;

    const Container& GetContainer() const { return m_Container; }
    std::pair<Container::const_iterator, Container::const_iterator> FindPath(const core::string& path) const
    {
        return m_Container.equal_range(path);
    }

    /// Loads everything that the object needs, but not the object: first the scripts, since others cannot be read
    /// without them.
    void PreloadDependencies(int32_t instanceID) const;
    /// Adds the object and everything that it needs.
    void CollectDependencies(int32_t instanceID, core::hash_set<int32_t>& instanceIDs) const;

private:
    struct Dependency
    {
        PPtr<Object> m_Object;
        dynamic_array<PPtr<Object>> m_Dependencies;

        static const char* GetTypeString() { return "ResourceManager_Dependency"; }
        template <class TransferFunction>
        void Transfer(TransferFunction& transfer)
        {
            transfer.Transfer(m_Object, "m_Object");
            transfer.Transfer(m_Dependencies, "m_Dependencies");
        }
    };

    const dynamic_array<PPtr<Object>>& GetDependencies(int32_t instanceID) const;
    void Preload(int32_t instanceID, bool scriptsOnly, core::hash_set<int32_t>& visited) const;

    Container m_Container;
    dynamic_array<Dependency> m_DependentAssets; // by instance ID
};

inline ResourceManager& GetResourceManager()
{
    return *static_cast<ResourceManager*>(GetManagerFromContext(kResourceManager));
}
