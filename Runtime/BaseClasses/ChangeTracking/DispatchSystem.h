#pragma once

#include "Runtime/BaseClasses/ChangeTracking/TrackedTypeRecord.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Transform/TransformChangeDispatch.h"

namespace ObjectDispatcher
{
/// A class that any system tracks.
struct TrackedType
{
    ScriptingClassPtr scriptClass;
    uint32_t typeTrackingCount = 0;      // systems that follow the instances
    uint32_t transformTrackingCount = 0; // one for each tracking type of each system
    TrackedTypeRecord record;            // empty unless instances are followed
};

/// How one system tracks one class.
struct TypeTracking
{
    TrackedType* type;
    bool tracksInstances = false;
    uint32_t instanceKinds = 0;
    TrackedTypeRecord::ReadPosition position;
    uint64_t lastCollectedFrame = 0;
    TransformChangeSystemHandle transformSystems[kTransformTrackingTypeCount] = {-1, -1, -1}; // -1: not tracked
};

/// The objects whose changes one script follows. ObjectDispatcher.h tells how it is used.
struct DispatchSystem
{
    TypeTracking* Find(ScriptingClassPtr scriptClass);

    int32_t maxDispatchHistoryFramesCount = 64;
    dynamic_array<TypeTracking> types; // all that the system tracks
};

/// Returns false, with an error in the log, for a system that was destroyed or never worked.
bool IsValidSystem(const DispatchSystem* system);
TrackedTypeRecord::InstanceKinds GetInstanceKind(const Object& object);
bool IsTypeTracked(ScriptingClassPtr scriptClass); ///< by any system, in any way

/// Lists what has changed since the system asked last.
void CollectTypeChanges(TypeTracking& tracking, dynamic_array<int32_t>& changed, dynamic_array<int32_t>& destroyed);
} // namespace ObjectDispatcher
