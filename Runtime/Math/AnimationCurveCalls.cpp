/*
 * Lets scripts work on native curves by binding functions to the names of script methods. Each
 * takes the curve as its receiver, or creates or destroys one, and leaves the work on keys to
 * AnimationCurve. Calls that take a key's index go through HasKey first, since the curve's own
 * GetKey does not check it. A failed check stores an exception for the caller and the curve stays
 * as it was.
 */
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/Math/AnimationCurve.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Threads/CurrentThread.h"

namespace
{
using Curve = NativeReceiver<AnimationCurve>;

// The keys may come in any order, and invalid ones are left out. The label has to match the one
// that Internal_Destroy passes to DeleteWithLabel.
AnimationCurve* Create(std::span<const Keyframe> keys)
{
    auto* curve = NewWithLabel<AnimationCurve>(kMemAnimation);
    curve->AssignKeys(keys.data(), keys.data() + keys.size());
    return curve;
}

/// The operation's name is all that the exception says.
bool HasKey(Curve self, int32_t index, const char* operation, ScriptingExceptionPtr* exception)
{
    // One comparison refuses both ends: as an unsigned number, -1 becomes 4294967295, which is
    // beyond any key count here. An empty curve refuses every index.
    if (uint32_t(index) < self->GetKeyCount())
        return true;
    *exception = CreateIndexOutOfRangeException("%s", operation);
    return false;
}

void CopyFrom(Curve self, const AnimationCurve* other)
{
    // Without this test, copying a curve to itself would make AssignKeys read from the array that
    // it fills.
    if (!other || self.native == other)
        return;
    const dynamic_array<Keyframe>& keys = other->GetKeys();
    self->AssignKeys(keys.begin(), keys.end());
    // These are the stored numbers on both sides, so they need no conversion from the script API's
    // modes.
    self->SetInfinities(other->GetPreInfinity(), other->GetPostInfinity());
}

float Evaluate(Curve self, float time)
{
    AnimationCurve::EvalCache own; // threads of scripts may share a curve, but not its cache
    // Null selects the cache inside the curve, which stays warm between calls. A fresh one
    // contains no time, so other threads search for the segment at each call.
    return self->Evaluate(time, CurrentThread::IsMainThread() ? nullptr : &own);
}

void RemoveKey(Curve self, int32_t index, ScriptingExceptionPtr* exception)
{
    // The end is exclusive: index 2 passes 2 and 3, and removes one key.
    if (HasKey(self, index, "RemoveKey", exception))
        self->RemoveKeys(index, index + 1);
}

void SmoothTangents(Curve self, int32_t index, float weight, ScriptingExceptionPtr* exception)
{
    if (HasKey(self, index, "SmoothTangents", exception))
        self->SmoothTangents(index, weight);
}

ScriptingArrayPtr GetKeys(Curve self)
{
    return StructArrayToScripting(self->GetKeys().data(), self->GetKeyCount(), GetCoreScriptingClasses().Keyframe);
}

const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall<&Create>("QuarnEngine.AnimationCurve::Internal_Create");
        BindInternalCall("QuarnEngine.AnimationCurve::Internal_Destroy",
                         [](AnimationCurve* curve) { DeleteWithLabel(curve, kMemAnimation); });
        // The same native curve is equal without a look at its keys, and null equals none.
        BindInternalCall("QuarnEngine.AnimationCurve::Internal_Equals", [](Curve self, const AnimationCurve* other)
                         { return self.native == other || (other && *self == *other); });
        BindInternalCall<&CopyFrom>("QuarnEngine.AnimationCurve::Internal_CopyFrom");
        BindInternalCall<&Evaluate>("QuarnEngine.AnimationCurve::Evaluate");

        BindInternalCall("QuarnEngine.AnimationCurve::AddKey",
                         [](Curve self, float time, float value) { return self->AddKeyWithTangents(time, value); });
        BindInternalCall("QuarnEngine.AnimationCurve::AddKey_Internal_Injected",
                         [](Curve self, const Keyframe& key) { return self->AddKey(key); });
        // The key may land at another index, which is what the script gets back. The 0 after a
        // failed check only fills the return value.
        BindInternalCall("QuarnEngine.AnimationCurve::MoveKey_Injected",
                         [](Curve self, int32_t index, const Keyframe& key, ScriptingExceptionPtr* exception)
                         { return HasKey(self, index, "MoveKey", exception) ? self->MoveKey(index, key) : 0; });
        BindInternalCall<&RemoveKey>("QuarnEngine.AnimationCurve::RemoveKey");
        BindInternalCall("QuarnEngine.AnimationCurve::ClearKeys",
                         [](Curve self) { self->RemoveKeys(0, self->GetKeyCount()); });
        BindInternalCall<&SmoothTangents>("QuarnEngine.AnimationCurve::SmoothTangents");

        BindInternalCall("QuarnEngine.AnimationCurve::get_length",
                         [](Curve self) { return int32_t(self->GetKeyCount()); });
        BindInternalCall("QuarnEngine.AnimationCurve::GetKey_Injected",
                         [](Curve self, int32_t index, ScriptingExceptionPtr* exception)
                         { return HasKey(self, index, "GetKey", exception) ? self->GetKey(index) : Keyframe(); });
        BindInternalCall<&GetKeys>("QuarnEngine.AnimationCurve::GetKeys");
        // The curve may end up with fewer keys than the script passed, and in another order.
        BindInternalCall("QuarnEngine.AnimationCurve::SetKeys", [](Curve self, std::span<const Keyframe> keys)
                         { self->AssignKeys(keys.data(), keys.data() + keys.size()); });

        BindInternalCall("QuarnEngine.AnimationCurve::get_preWrapMode",
                         [](Curve self) { return self->GetPreWrapMode(); });
        BindInternalCall("QuarnEngine.AnimationCurve::set_preWrapMode",
                         [](Curve self, int32_t mode) { self->SetPreWrapMode(mode); });
        BindInternalCall("QuarnEngine.AnimationCurve::get_postWrapMode",
                         [](Curve self) { return self->GetPostWrapMode(); });
        BindInternalCall("QuarnEngine.AnimationCurve::set_postWrapMode",
                         [](Curve self, int32_t mode) { self->SetPostWrapMode(mode); });
    });
} // namespace
