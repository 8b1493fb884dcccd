/*
 * Binds the script calls on TransformAccess and TransformAccessArray to native functions by name.
 * Getters and setters of an access work on it directly, while an array is created here, handed to
 * the script as a pointer and used through it until the destroy call deletes it. A user index from
 * a script goes through HasElement first, which turns a bad one into a script exception, and
 * negative capacities are raised to zero, because the array itself takes unsigned numbers.
 */
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformAccessArray.h"

#include <algorithm>

namespace
{
/// A setter, without the systems that it may leave out.
template <auto kSet, class... A>
void Set(const TransformAccess& self, const A&... values)
{
    (self.*kSet)(values..., {});
}

// Joins two getters, so that a script that needs both values makes one call instead of two.
void GetLocalPositionAndRotation(const TransformAccess& self, Vector3f& position, Quaternionf& rotation)
{
    position = self.GetLocalPosition();
    rotation = self.GetLocalRotation();
}

/// On the threads of jobs: these have their transforms to themselves.
void BindTransformAccess()
{
    BindInternalCall<&TransformAccess::GetPosition>("QuarnEngine.Jobs.TransformAccess::GetPosition");
    // The value types are spelled out because nothing lets the compiler deduce them when the
    // address of Set is itself a template argument. The script passes only the value; Set adds the
    // empty last argument.
    BindInternalCall<&Set<&TransformAccess::SetPosition, Vector3f>>("QuarnEngine.Jobs.TransformAccess::SetPosition");
    BindInternalCall<&TransformAccess::GetRotation>("QuarnEngine.Jobs.TransformAccess::GetRotation");
    BindInternalCall<&Set<&TransformAccess::SetRotation, Quaternionf>>("QuarnEngine.Jobs.TransformAccess::SetRotation");
    BindInternalCall<&TransformAccess::GetLocalPosition>("QuarnEngine.Jobs.TransformAccess::GetLocalPosition");
    BindInternalCall<&Set<&TransformAccess::SetLocalPosition, Vector3f>>(
        "QuarnEngine.Jobs.TransformAccess::SetLocalPosition");
    BindInternalCall<&TransformAccess::GetLocalRotation>("QuarnEngine.Jobs.TransformAccess::GetLocalRotation");
    BindInternalCall<&Set<&TransformAccess::SetLocalRotation, Quaternionf>>(
        "QuarnEngine.Jobs.TransformAccess::SetLocalRotation");
    BindInternalCall<&TransformAccess::GetLocalScale>("QuarnEngine.Jobs.TransformAccess::GetLocalScale");
    BindInternalCall<&Set<&TransformAccess::SetLocalScale, Vector3f>>(
        "QuarnEngine.Jobs.TransformAccess::SetLocalScale");

    BindInternalCall<&TransformAccess::GetPositionAndRotation>(
        "QuarnEngine.Jobs.TransformAccess::GetPositionAndRotation_Internal");
    BindInternalCall<&Set<&TransformAccess::SetPositionAndRotation, Vector3f, Quaternionf>>(
        "QuarnEngine.Jobs.TransformAccess::SetPositionAndRotation_Internal");
    BindInternalCall<&GetLocalPositionAndRotation>(
        "QuarnEngine.Jobs.TransformAccess::GetLocalPositionAndRotation_Internal");
    BindInternalCall<&Set<&TransformAccess::SetLocalPositionAndRotation, Vector3f, Quaternionf>>(
        "QuarnEngine.Jobs.TransformAccess::SetLocalPositionAndRotation_Internal");
    BindInternalCall<&TransformAccess::GetLocalToWorldMatrix>(
        "QuarnEngine.Jobs.TransformAccess::GetLocalToWorldMatrix");
    BindInternalCall<&TransformAccess::GetWorldToLocalMatrix>(
        "QuarnEngine.Jobs.TransformAccess::GetWorldToLocalMatrix");
}

void SetTransforms(TransformAccessArray& self, ScriptingArrayPtr wrappers)
{
    // The order of the script's array is kept: the pointer at place i comes from the wrapper at
    // place i. The list is temporary and ends with this call.
    dynamic_array<Transform*> transforms(kMemTempAlloc);
    for (uint32_t i = 0; i < GetScriptingArrayLength(wrappers); ++i)
        transforms.push_back(
            static_cast<Transform*>(GetCachedPtrFromScriptingWrapper(GetScriptingArrayElement(wrappers, i))));
    self.SetTransforms(transforms.data(), uint32_t(transforms.size()));
}

// Returns whether the index names an element. If not, it stores an exception and returns normally,
// so callers must test the result before they touch the array.
bool HasElement(const TransformAccessArray& self, int32_t index, ScriptingExceptionPtr* exception)
{
    // The cast lets one comparison catch negative numbers too: -1 becomes 4294967295, which is not
    // below the length. With a length of 3, the indices 0 to 2 pass.
    if (uint32_t(index) < self.GetLength())
        return true;
    *exception = CreateIndexOutOfRangeException("Index (%d) is out of range TransformAccessArray.Length (%d)", index,
                                                int(self.GetLength()));
    return false;
}

void RemoveAtSwapBack(TransformAccessArray& self, int32_t index, ScriptingExceptionPtr* exception)
{
    if (HasElement(self, index, exception))
        self.RemoveAtSwapBack(index);
}

// Only the index is checked. A null transform is passed on, since the array allows elements
// without one.
void SetTransform(TransformAccessArray& self, int32_t index, Transform* transform, ScriptingExceptionPtr* exception)
{
    if (HasElement(self, index, exception))
        self.SetTransform(index, transform);
}

const CoreInternalCalls s_Calls(
    []
    {
        BindTransformAccess();

        using Array = TransformAccessArray;
        // Without the lower bound, a capacity of -1 would turn into 4294967295 in the unsigned
        // parameter. The job count needs none, as the constructor accepts values below 1.
        BindInternalCall("QuarnEngine.Jobs.TransformAccessArray::Create", [](int32_t capacity, int32_t desiredJobCount)
                         { return NewWithLabel<Array>(kMemTransform, std::max(capacity, 0), desiredJobCount); });
        // The memory label must be the one that Create uses. The script's pointer is dangling
        // afterwards.
        BindInternalCall("QuarnEngine.Jobs.TransformAccessArray::DestroyTransformAccessArray",
                         [](Array* array) { DeleteWithLabel(array, kMemTransform); });
        BindInternalCall<&SetTransforms>("QuarnEngine.Jobs.TransformAccessArray::SetTransforms");
        BindInternalCall<&Array::Add>("QuarnEngine.Jobs.TransformAccessArray::Add");
        BindInternalCall<&RemoveAtSwapBack>("QuarnEngine.Jobs.TransformAccessArray::RemoveAtSwapBack");
        // Null can mean an empty element or a bad index; only the bad index also sets the
        // exception.
        BindInternalCall("QuarnEngine.Jobs.TransformAccessArray::GetTransform",
                         [](Array& self, int32_t index, ScriptingExceptionPtr* exception)
                         { return HasElement(self, index, exception) ? self.GetTransform(index) : nullptr; });
        BindInternalCall<&SetTransform>("QuarnEngine.Jobs.TransformAccessArray::SetTransform");
        BindInternalCall("QuarnEngine.Jobs.TransformAccessArray::GetLength",
                         [](const Array& self) { return int32_t(self.GetLength()); });
        BindInternalCall("QuarnEngine.Jobs.TransformAccessArray::GetCapacity",
                         [](const Array& self) { return int32_t(self.GetCapacity()); });
        // A negative capacity counts as 0, which changes nothing while the array has elements.
        BindInternalCall("QuarnEngine.Jobs.TransformAccessArray::SetCapacity",
                         [](Array& self, int32_t capacity) { self.SetCapacity(std::max(capacity, 0)); });
        // This call and the next return pointers into the array's own storage and don't sort
        // first. An entry at the same place in both belongs to the same element.
        BindInternalCall<&Array::GetSortedTransformAccess>(
            "QuarnEngine.Jobs.TransformAccessArray::GetSortedTransformAccess");
        BindInternalCall<&Array::GetSortedToUserIndex>("QuarnEngine.Jobs.TransformAccessArray::GetSortedToUserIndex");
    });
} // namespace
