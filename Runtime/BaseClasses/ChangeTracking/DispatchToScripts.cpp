// Hands the changes to the scripts that ask for them.

#include "Runtime/BaseClasses/ChangeTracking/DispatchSystem.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Jobs/JobBlocks.h"
#include "Runtime/Jobs/ParallelSortInstanceIDs.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Transform/Transform.h"

namespace ObjectDispatcher
{
static ProfilerMarker s_DispatchTypeChanges("ObjectDispatcher.DispatchTypeChanges", kProfilerPlayerLoop);
static ProfilerMarker s_DispatchTransformChanges("ObjectDispatcher.DispatchTransformChanges", kProfilerPlayerLoop);

static constexpr size_t kBlockSize = 64;

// Waits for the sort to end, because the callers pass the array on right after this returns.
static void SortInstanceIDs(dynamic_array<int32_t>& instanceIDs)
{
    JobFence fence;
    ParallelSortInstanceIDs(fence, instanceIDs.begin(), instanceIDs.end());
    SyncFence(fence);
}

// --- Instances ---

static void RemoveOtherKinds(dynamic_array<int32_t>& instanceIDs, uint32_t kinds)
{
    // A system that follows both kinds has nothing to filter out, which spares a lookup for each
    // object.
    if (instanceIDs.empty() || kinds == (TrackedTypeRecord::kPersistent | TrackedTypeRecord::kNotPersistent))
        return;
    // The jobs overwrite unwanted IDs with 0 in place, each in its own range, and the array
    // shrinks only after that. With persistent objects wanted, {5, 7, 9} becomes {5, 0, 0} if 7 is
    // of the other kind and 9 is no longer loaded, and then {5}.
    ForEachJobBlock(instanceIDs.size(), kBlockSize,
                    [&](size_t first, size_t end)
                    {
                        // Held for the whole range, so that it covers both the lookup and the use
                        // of the object found.
                        ObjectRegistryLock lock(ObjectRegistryLock::kRead);
                        for (size_t i = first; i < end; ++i)
                        {
                            const Object* object = Object::FindLoaded(instanceIDs[i]);
                            if (!object || !(GetInstanceKind(*object) & kinds))
                                instanceIDs[i] = 0;
                        }
                    });
    erase_if(instanceIDs, [](int32_t instanceID) { return instanceID == 0; });
}

// Takes what has changed for the class since the last call and passes it to the script's callback,
// as wrappers and as raw ID arrays. The arrays are temporary, so the script may read the pointers
// only during the call.
void DispatchTypeChangesAndClear(DispatchSystem* system, ScriptingClassPtr scriptClass, ScriptingObjectPtr callback,
                                 bool sortByInstanceID, bool noScriptingArray, ScriptingObjectPtr userObject)
{
    ProfilerMarker::AutoSample sample(s_DispatchTypeChanges);
    if (!IsValidSystem(system))
        return;
    TypeTracking* tracking = system->Find(scriptClass);
    if (!tracking || !tracking->tracksInstances)
    {
        LogError(IsTypeTracked(scriptClass) ? "Type tracking is not enabled for the system."
                                            : "Type tracking is not enabled in the ObjectDispatcher.");
        return;
    }

    dynamic_array<int32_t> changed(kMemTempAlloc);
    dynamic_array<int32_t> destroyed(kMemTempAlloc);
    const uint32_t kinds = tracking->instanceKinds;
    // Collected before the callback is tested: a call without a callback still uses up the
    // changes.
    CollectTypeChanges(*tracking, changed, destroyed);
    if (!callback)
        return;
    // Only the changed objects are filtered. The kind is read from a loaded object, which the
    // destroyed ones no longer have.
    RemoveOtherKinds(changed, kinds);
    if (sortByInstanceID)
    {
        // Sorted before the wrappers are made from the IDs, so both go to the script in the same
        // order.
        SortInstanceIDs(changed);
        SortInstanceIDs(destroyed);
    }

    ScriptingInvocation invocation(callback, "Invoke");
    // The arguments must be added in the order of the callback's parameters. Null in place of the
    // array spares making the wrappers when the script wants only IDs.
    invocation.AddArray(noScriptingArray ? nullptr : ScriptingWrappersForInstanceIDs(changed, scriptClass));
    invocation.AddInt64(reinterpret_cast<intptr_t>(changed.data()));
    invocation.AddInt64(reinterpret_cast<intptr_t>(destroyed.data()));
    invocation.AddInt(int32_t(changed.size()));
    invocation.AddInt(int32_t(destroyed.size()));
    invocation.AddObject(userObject);
    invocation.Invoke();
}

// --- Transforms ---

namespace
{
/// The components of the tracked class whose transforms changed. Element k of each array belongs to the same one.
struct ChangedTransforms
{
    dynamic_array<TransformAccess> transforms{kMemTempAlloc};
    dynamic_array<int32_t> instanceIDs{kMemTempAlloc};
};
} // namespace

static const Component* FindComponentOfScriptingClass(const GameObject& gameObject, ScriptingClassPtr scriptClass)
{
    // The class must match exactly, so a component of a derived class is passed over. The first
    // match wins when the object has several.
    for (const Component& component : gameObject.GetComponents())
        if (GetScriptingClassOfObject(component) == scriptClass)
            return &component;
    return nullptr;
}

// Takes the changed transforms of one change system and keeps those whose GameObject has a
// component of the class. Both arrays end with the same length and the same order.
static void CollectChangedTransforms(ScriptingClassPtr scriptClass, TransformChangeSystemHandle handle,
                                     ChangedTransforms& changed)
{
    TransformChangeDispatch::Get().GetChangedTransforms(handle, changed.transforms);
    if (changed.transforms.empty())
        return;
    // Script classes share the native type MonoBehaviour, which can't tell one from another. They
    // need a search by scripting class, while others are found by native type.
    const NativeTypeRecord& nativeType = *NativeTypeForScriptingClass(scriptClass);
    const bool isScript = &nativeType == &MonoBehaviour::GetClassType();
    // Sized up front, since the jobs write their elements by index and must not grow the array.
    changed.instanceIDs.resize_uninitialized(changed.transforms.size());
    ForEachJobBlock(changed.transforms.size(), kBlockSize,
                    [&](size_t first, size_t end)
                    {
                        for (size_t i = first; i < end; ++i)
                        {
                            const auto [hierarchy, slot] = changed.transforms[i];
                            const GameObject* gameObject = hierarchy->transformPointers[slot]->GetGameObjectPtr();
                            const Component* component = !gameObject ? nullptr // files may hold such transforms
                                                         : isScript
                                                             ? FindComponentOfScriptingClass(*gameObject, scriptClass)
                                                             : gameObject->QueryComponentByType(nativeType);
                            changed.instanceIDs[i] = Object::PointerToID(component);
                        }
                    });

    // Scripts of other classes are watched as well.
    size_t count = 0;
    // Closes the gaps in place, moving both arrays alike to keep the pairs together. IDs {4, 0, 9}
    // become {4, 9} with a count of 2. As count never passes i, no element is overwritten before
    // it is read.
    for (size_t i = 0; i < changed.transforms.size(); ++i)
        if (changed.instanceIDs[i] != 0)
        {
            changed.transforms[count] = changed.transforms[i];
            changed.instanceIDs[count++] = changed.instanceIDs[i];
        }
    changed.transforms.resize_uninitialized(count);
    changed.instanceIDs.resize_uninitialized(count);
}

/// Returns false, with an error in the log, when the system doesn't track that.
static bool TakeChangedTransforms(DispatchSystem* system, ScriptingClassPtr scriptClass, int32_t trackingType,
                                  ChangedTransforms& changed)
{
    if (!IsValidSystem(system))
        return false;
    const TypeTracking* tracking = system->Find(scriptClass);
    // The range test must come before transformSystems is indexed, as the number comes from a
    // script.
    if (!tracking || trackingType < 0 || trackingType >= kTransformTrackingTypeCount ||
        tracking->transformSystems[trackingType] == -1)
    {
        // The first message means that some system tracks the class, though not this one in the
        // way asked for; the second, that none does.
        LogError(IsTypeTracked(scriptClass) ? "Type Transform tracking is not enabled for the system."
                                            : "Type tracking is not enabled in the ObjectDispatcher.");
        return false;
    }
    CollectChangedTransforms(scriptClass, tracking->transformSystems[trackingType], changed);
    return true;
}

// Passes the components whose transforms changed to the callback, as one array of wrappers.
void DispatchTransformChangesAndClear(DispatchSystem* system, ScriptingClassPtr scriptClass, int32_t trackingType,
                                      ScriptingObjectPtr callback, bool sortByInstanceID)
{
    ProfilerMarker::AutoSample sample(s_DispatchTransformChanges);
    ChangedTransforms changed;
    // The changes are taken before the callback is tested, so a null callback discards them.
    if (!TakeChangedTransforms(system, scriptClass, trackingType, changed) || !callback)
        return;
    // Sorts the IDs alone, which breaks their pairing with changed.transforms. The transforms
    // aren't used after this.
    if (sortByInstanceID)
        SortInstanceIDs(changed.instanceIDs);
    ScriptingInvocation invocation(callback, "Invoke");
    invocation.AddArray(ScriptingWrappersForInstanceIDs(changed.instanceIDs, scriptClass));
    invocation.Invoke();
}

// Passes the changes as raw arrays, without wrappers. Element k of each filled array belongs to
// the same component, so nothing here may be sorted on its own.
void DispatchTransformDataChangesAndClear(DispatchSystem* system, ScriptingClassPtr scriptClass, int32_t trackingType,
                                          ScriptingObjectPtr callback, ScriptingObjectPtr userObject)
{
    ProfilerMarker::AutoSample sample(s_DispatchTransformChanges);
    ChangedTransforms changed;
    if (!TakeChangedTransforms(system, scriptClass, trackingType, changed) || !callback)
        return;

    const size_t count = changed.transforms.size();
    // Only the arrays of the tracking type get elements: 10 changes under kTrackGlobalTRS give 10
    // matrices and no positions, rotations or scales. A type that is neither of the two gives just
    // the component and parent IDs.
    const size_t matrixCount = trackingType == kTrackGlobalTRS ? count : 0;
    const size_t localCount = trackingType == kTrackLocalTRS ? count : 0;
    dynamic_array<int32_t> parentIDs(count, kMemTempAlloc);
    dynamic_array<Matrix4x4f> matrices(matrixCount, kMemTempAlloc);
    dynamic_array<Vector3f> positions(localCount, kMemTempAlloc);
    dynamic_array<Quaternionf> rotations(localCount, kMemTempAlloc);
    dynamic_array<Vector3f> scales(localCount, kMemTempAlloc);
    const auto fill = [&](size_t first, size_t end)
    {
        for (size_t i = first; i < end; ++i)
        {
            const TransformAccess& transform = changed.transforms[i];
            const Transform* parent = transform.hierarchy->transformPointers[transform.index]->GetParent();
            parentIDs[i] = Object::PointerToID(parent);
            if (matrixCount)
                matrices[i] = transform.GetLocalToWorldMatrix();
            if (localCount)
            {
                positions[i] = transform.GetLocalPosition();
                rotations[i] = transform.GetLocalRotation();
                scales[i] = transform.GetLocalScale();
            }
        }
    };
    // Without changes the jobs are skipped, but the callback still runs, with a count of 0.
    if (count != 0)
        ForEachJobBlock(count, kBlockSize, fill);

    ScriptingInvocation invocation(callback, "Invoke");
    // The order is that of the callback's parameters. The pointers lead to temporary arrays that
    // are gone when this function returns, so a script has to copy what it wants to keep.
    for (const void* data :
         {static_cast<const void*>(changed.instanceIDs.data()), static_cast<const void*>(parentIDs.data()),
          static_cast<const void*>(matrices.data()), static_cast<const void*>(positions.data()),
          static_cast<const void*>(rotations.data()), static_cast<const void*>(scales.data())})
        invocation.AddInt64(reinterpret_cast<intptr_t>(data));
    invocation.AddInt(int32_t(count));
    invocation.AddObject(userObject);
    invocation.Invoke();
}
} // namespace ObjectDispatcher
