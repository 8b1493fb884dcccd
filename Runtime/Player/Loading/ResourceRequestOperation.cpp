#include "Runtime/Player/Loading/ResourceRequestOperation.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Player/Loading/PreloadManager.h"
#include "Runtime/Player/ResourceManager.h"

ResourceRequestOperation* CreateResourceRequest(const core::string& path)
{
    const ResourceManager& resources = GetResourceManager();
    const ResourceManager::Container& container = resources.GetContainer();
    const auto [first, last] = path.empty() ? std::pair(container.begin(), container.end()) : resources.FindPath(path);
    core::hash_set<int32_t> instanceIDs(kMemTempAlloc);
    for (auto entry = first; entry != last; ++entry)
        resources.CollectDependencies(entry->second.GetInstanceID(), instanceIDs);

    auto* operation = NewWithLabel<ResourceRequestOperation>(kMemFile, kMemFile);
    operation->SetKeepOrder(false);
    for (const int32_t instanceID : instanceIDs)
        operation->GetInstanceIDs().push_back(instanceID);
    GetPreloadManager().AddToQueue(*operation);
    return operation;
}
