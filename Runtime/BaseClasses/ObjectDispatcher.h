#pragma once

#include "Runtime/Mono/ScriptingTypes.h"

#include <cstdint>

class Object;

/// Whether anybody follows changes of objects. Ask before telling: almost always nobody does.
inline uint32_t s_ObjectDispatcherActive = 0;

/// Lets scripts follow the engine's objects: which ones of a class are new, have changed, moved or are gone since they
/// asked last. Each script that does so has a dispatch system, and says which classes it tracks. A class means exactly
/// that one, not those derived from it.
///
///     DispatchSystem* system = ObjectDispatcher::CreateDispatchSystemHandle();
///     ObjectDispatcher::EnableTypeTracking(system, lightClass, 1);
///     ...
///     ObjectDispatcher::DispatchTypeChangesAndClear(system, lightClass, callback, false, false, nullptr);
///
/// Main thread only, unless a function says otherwise.
namespace ObjectDispatcher
{
// --- What the engine tells, while s_ObjectDispatcherActive is set ---

void ObjectCreated(Object* object);
/// For a game object, this counts for its components, and all descendants with theirs.
void ObjectChanged(Object* object);
void ObjectDestroyed(Object* object); ///< before it leaves the object registry

// --- Dispatch systems. Scripts hold the address; using one that is gone logs an error and does nothing. ---

struct DispatchSystem;

/// Never null. When there are too many, the log says so, and the system can do nothing.
DispatchSystem* CreateDispatchSystemHandle();
/// Any thread may call it. If it isn't the main thread, the system goes at the end of the frame.
void DestroyDispatchSystemHandle(DispatchSystem* system);

/// A system that hasn't asked about a class for this many frames stops tracking it.
int32_t GetMaxDispatchHistoryFramesCount(const DispatchSystem* system);
void SetMaxDispatchHistoryFramesCount(DispatchSystem* system, int32_t count);

/// Objects that exist count as new. `trackingMode` is 1 for instances that belong to no file, 2 for those that do, or
/// both.
void EnableTypeTracking(DispatchSystem* system, ScriptingClassPtr scriptClass, uint32_t trackingMode);
void DisableTypeTracking(DispatchSystem* system, ScriptingClassPtr scriptClass);

enum TransformTrackingType : int32_t
{
    kTrackGlobalTRS = 0,
    kTrackLocalTRS = 1,
    kTrackHierarchy = 2, ///< the parent, or an ancestor's
    kTransformTrackingTypeCount = 3,
};
/// For classes of components: follows the transforms of their game objects.
void EnableTransformTracking(DispatchSystem* system, ScriptingClassPtr scriptClass, int32_t trackingType);
void DisableTransformTracking(DispatchSystem* system, ScriptingClassPtr scriptClass, int32_t trackingType);

// --- Asking. Calls "Invoke" of the callback; without one, the changes are forgotten. Pointers last as long as the
// call. ---

/// Invoke(changed objects, IDs of changed, IDs of destroyed, count of changed, count of destroyed, userObject). With
/// `noScriptingArray` the first is null.
void DispatchTypeChangesAndClear(DispatchSystem* system, ScriptingClassPtr scriptClass, ScriptingObjectPtr callback,
                                 bool sortByInstanceID, bool noScriptingArray, ScriptingObjectPtr userObject);

/// Invoke(components)
void DispatchTransformChangesAndClear(DispatchSystem* system, ScriptingClassPtr scriptClass, int32_t trackingType,
                                      ScriptingObjectPtr callback, bool sortByInstanceID);

/// Invoke(IDs of components, IDs of parent transforms, world matrices, local positions, rotations, scales, count,
/// userObject). Matrices come with kTrackGlobalTRS and local values with kTrackLocalTRS; the others are null.
void DispatchTransformDataChangesAndClear(DispatchSystem* system, ScriptingClassPtr scriptClass, int32_t trackingType,
                                          ScriptingObjectPtr callback, ScriptingObjectPtr userObject);
} // namespace ObjectDispatcher

/// Every change of an object from code ends with this call.
inline void ReportObjectChanged(Object* object)
{
    if (s_ObjectDispatcherActive)
        ObjectDispatcher::ObjectChanged(object);
}
