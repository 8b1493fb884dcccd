#pragma once

#include "Runtime/Math/AnimationCurve.h"
#include "Runtime/Math/Gradient.h"
#include "Runtime/Math/RectOffset.h"
#include "Runtime/Mono/Scripting.h"

#include <deque>

/// Gives script objects that stand for a native value theirs. It lasts as long as the process: tests leave no time to
/// collect garbage.
template <class T>
T* MakeWrappedValue()
{
    static std::deque<T> s_Values;
    return &s_Values.emplace_back();
}

inline void AddWrappedValueCalls()
{
    scripting_add_internal_call("QuarnEngine.AnimationCurve::Internal_Create", &MakeWrappedValue<AnimationCurve>);
    scripting_add_internal_call("QuarnEngine.Gradient::Init", &MakeWrappedValue<Gradient>);
    scripting_add_internal_call("QuarnEngine.RectOffset::InternalCreate", &MakeWrappedValue<RectOffset>);
    for (const char* name : {"QuarnEngine.AnimationCurve::Internal_Destroy", "QuarnEngine.Gradient::Cleanup",
                             "QuarnEngine.RectOffset::InternalDestroy"})
        scripting_add_internal_call(
            name, +[](void*) {});
}
