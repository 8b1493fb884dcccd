#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Camera/CullingGroup.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Transform/Transform.h"

#define GROUP "QuarnEngine.CullingGroup::"

namespace
{
using Group = NativeReceiver<CullingGroup>;

void Delete(void* group)
{
    DeleteWithLabel(static_cast<CullingGroup*>(group), kMemCulling);
}

/// The collector may run on any thread, and while a camera looks at the group.
void DeleteForgotten(Group self)
{
    LogError("Culling group was not disposed. You have to call Dispose explicitly from the main thread. This will "
             "likely result in a crash.");
    if (BackgroundJobQueue* queue = GetBackgroundJobQueue())
        queue->ScheduleTask(&Delete, self.native);
    else
        Delete(self.native);
}

int32_t QueryIndices(Group self, bool visible, int32_t distance, int32_t options, std::span<int32_t> results,
                     int32_t firstIndex, ScriptingExceptionPtr* exception)
{
    if (firstIndex >= 0)
        return int32_t(self->QueryIndices(visible, distance, options, results.data(), uint32_t(results.size()),
                                          uint32_t(firstIndex)));
    *exception = CreateIndexOutOfRangeException("firstIndex must not be negative.");
    return 0;
}

bool HasSphere(Group self, int32_t index, ScriptingExceptionPtr* exception)
{
    if (uint32_t(index) < self->GetBoundingSphereCount())
        return true;
    *exception = CreateIndexOutOfRangeException("Sphere index is out of range.");
    return false;
}

const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall(GROUP "Init", [](ScriptingObjectPtr scriptingObject)
                         { return NewWithLabel<CullingGroup>(kMemCulling, scriptingObject); });
        BindInternalCall(GROUP "DisposeInternal", [](Group self) { Delete(self.native); });
        BindInternalCall<&DeleteForgotten>(GROUP "FinalizerFailure");

        BindInternalCall(GROUP "get_enabled", [](Group self) { return self->IsEnabled(); });
        BindInternalCall(GROUP "set_enabled", [](Group self, bool enabled) { self->SetEnabled(enabled); });
        BindInternalCall(GROUP "get_targetCamera",
                         [](Group self) { return Object::IDToPointer(self->GetTargetCameraID()); });
        BindInternalCall(GROUP "set_targetCamera", [](Group self, const Object* camera)
                         { self->SetTargetCameraID(Object::PointerToID(camera)); });

        BindInternalCall(GROUP "SetBoundingSpheres",
                         [](Group self, ScriptingArrayPtr spheres) { self->SetBoundingSpheres(spheres); });
        BindInternalCall(GROUP "SetBoundingSphereCount",
                         [](Group self, uint32_t count) { self->SetBoundingSphereCount(count); });
        BindInternalCall(GROUP "EraseSwapBack", [](Group self, uint32_t index) { self->EraseSwapBack(index); });
        BindInternalCall<&QueryIndices>(GROUP "QueryIndices");
        BindInternalCall(GROUP "IsVisible", [](Group self, int32_t index, ScriptingExceptionPtr* exception)
                         { return HasSphere(self, index, exception) && self->IsVisible(uint32_t(index)); });
        BindInternalCall(GROUP "GetDistance", [](Group self, int32_t index, ScriptingExceptionPtr* exception)
                         { return HasSphere(self, index, exception) ? self->GetDistance(uint32_t(index)) : 0; });

        BindInternalCall(GROUP "SetBoundingDistances",
                         [](Group self, std::span<const float> distances) { self->SetBoundingDistances(distances); });
        BindInternalCall(GROUP "SetDistanceReferencePoint_InternalVector3_Injected",
                         [](Group self, const Vector3f& point) { self->SetDistanceReferencePoint(point); });
        BindInternalCall(GROUP "SetDistanceReferencePoint_InternalTransform", [](Group self, const Transform* transform)
                         { self->SetDistanceReferenceTransform(transform); });
    });
} // namespace
