/*
 * Binds the managed navigation mesh builder methods to native functions. Source collection passes
 * its arguments on to CollectNavMeshSources, while the two update calls hand settings, sources and
 * bounds to the build queue of the navigation mesh manager, one directly and one through an async
 * operation wrapper. The remaining calls cancel a build or turn an instance ID into an object.
 * BindNavMeshBuilderCalls has to run before managed code uses any of them.
 */
#include "Modules/AI/AICalls.h"
#include "Modules/AI/Builder/NavMeshBuildQueue.h"
#include "Modules/AI/World/NavMeshManager.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GameCode/Component.h"
#include "Runtime/Mono/ScriptingClassTable.h"
#include "Runtime/Player/AsyncOperationWrapper.h"
#include "Runtime/Transform/Transform.h"

// A macro rather than a constant, because it is joined to the method names as adjacent string
// literals.
#define BUILDER "QuarnEngine.AI.NavMeshBuilder::"

namespace
{
struct BuilderScriptingClasses
{
    void Find()
    {
        navMeshBuildSource =
            FindScriptingClassOrError("QuarnEngine.AIModule.dll", "QuarnEngine.AI", "NavMeshBuildSource");
    }

    ScriptingClassPtr navMeshBuildSource;
};

using Data = Required<NavMeshData, "data">;
using Sources = ListResults<NavMeshBuildSource, "sources">;

dynamic_array<NavMeshBuildSource> CollectSources(uint32_t layerMask, const AABB& worldBounds, Transform* root,
                                                 bool useBounds, CollectGeometry geometry, int32_t defaultArea,
                                                 bool defaultGenerateLinks, std::span<const NavMeshBuildMarkup> markups,
                                                 bool includesOnlyMarked)
{
    dynamic_array<NavMeshBuildSource> sources;
    // The search is filled by position, so the order in the braces matters: swapping the two flags
    // at the end would still compile.
    CollectNavMeshSources(
        sources,
        {layerMask, root, useBounds, worldBounds, geometry, defaultArea, defaultGenerateLinks, includesOnlyMarked},
        markups.data(), markups.size());
    return sources;
}

bool UpdateData(Data data, const NavMeshBuildSettings& settings, Sources sources, const AABB& localBounds)
{
    const std::span<const NavMeshBuildSource> list = sources.GetElements();
    GetNavMeshManager().GetBuildQueue().UpdateNavMeshData(data, settings, list.data(), list.size(), localBounds);
    return true;
}

ScriptingObjectPtr UpdateDataAsync(Data data, const NavMeshBuildSettings& settings, Sources sources,
                                   const AABB& localBounds)
{
    const std::span<const NavMeshBuildSource> list = sources.GetElements();
    return CreateAsyncOperationWrapper(GetNavMeshManager().GetBuildQueue().UpdateNavMeshDataAsync(
        data, settings, list.data(), list.size(), localBounds));
}

// T is chosen where the call is bound, so the same ID can be found as an Object and yet not as a
// Transform.
template <class T>
T* FindObject(int32_t instanceID)
{
    return dynamic_object_cast<T>(Object::IDToPointer(instanceID));
}
} // namespace

template <>
ScriptingClassPtr GetScriptingClassOf<NavMeshBuildSource>()
{
    return ScriptingClassTable<BuilderScriptingClasses>::Get().navMeshBuildSource;
}

void BindNavMeshBuilderCalls()
{
    BindInternalCall<&CollectSources>(BUILDER "CollectSourcesInternal_Injected");
    BindInternalCall<&UpdateData>(BUILDER "UpdateNavMeshDataListInternal_Injected");
    BindInternalCall<&UpdateDataAsync>(BUILDER "UpdateNavMeshDataAsyncListInternal_Injected");
    BindInternalCall(BUILDER "Cancel",
                     [](NavMeshData* data)
                     {
                         // Cancel takes a reference, so null has to be stopped here; the call then
                         // does nothing.
                         if (data)
                             GetNavMeshManager().GetBuildQueue().Cancel(*data);
                     });
    BindInternalCall<&FindObject<Component>>("QuarnEngine.AI.NavMeshBuildSource::InternalGetComponent");
    BindInternalCall<&FindObject<Object>>("QuarnEngine.AI.NavMeshBuildSource::InternalGetObject");
    BindInternalCall<&FindObject<Transform>>("QuarnEngine.AI.NavMeshBuildMarkup::InternalGetRootGO");
}
