/*
 * Reads and writes the value behind a BoundCurve, by its custom binding if it has one and by its
 * kind otherwise. The writers return true only when a stored field took a different value; the
 * caller then owes the target a NotifyBoundTargetChanged(). Custom bindings and the active state
 * of game objects return false and ask for no such call. An unbound curve reads as 0 and ignores
 * writes.
 */
#include "Modules/Animation/Binding/GenericAnimationBindings.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingWrappers.h"

#include <bit>
#include <cmath>
#include <limits>
#include <utility>

template <class T>
static bool SetField(const BoundCurve& curve, T value)
{
    return std::exchange(*static_cast<T*>(curve.value), value) != value;
}

// Values from -0.001 to 0.001 count as off, and so does NaN, which fails both comparisons.
static bool IsOn(float value)
{
    return value < -0.001F || value > 0.001F;
}

// Halves go up: 2.5 gives 3 and -2.5 gives -2. NaN and results outside the range of int32_t give
// its minimum, because casting them would be undefined.
static int32_t RoundToInt(float value)
{
    const float rounded = std::floor(value + 0.5F);
    return std::abs(rounded) < 0x1p31F ? int32_t(rounded) : std::numeric_limits<int32_t>::min();
}

float GetFloatValue(const BoundCurve& curve)
{
    if (curve.binding)
        return curve.binding->GetFloatValue(curve);
    switch (curve.kind)
    {
    case kFloatField:
    // The bits of a discrete field are read as a float, not converted: a stored 1 returns the tiny
    // float with the bits 0x00000001, which SetFloatValue() turns back into 1. A kIntField that
    // holds 1 returns 1.0F.
    case kDiscreteIntField:
        return *static_cast<const float*>(curve.value);
    case kBoolField:
        return *static_cast<const uint8_t*>(curve.value) != 0;
    case kGameObjectActive:
        return static_cast<const GameObject*>(curve.target)->IsSelfActive();
    case kIntField:
        return float(*static_cast<const int32_t*>(curve.value));
    default:
        return 0;
    }
}

bool SetFloatValue(const BoundCurve& curve, float value)
{
    if (curve.binding)
    {
        curve.binding->SetFloatValue(curve, value);
        return false;
    }
    switch (curve.kind)
    {
    case kFloatField:
        return SetField(curve, value);
    case kBoolField:
        return SetField(curve, uint8_t(IsOn(value)));
    case kGameObjectActive:
        static_cast<GameObject*>(curve.target)->SetActive(IsOn(value));
        return false;
    case kIntField:
        return SetField(curve, RoundToInt(value));
    case kDiscreteIntField:
        return SetField(curve, std::bit_cast<int32_t>(value));
    default:
        return false;
    }
}

bool SetIntValue(const BoundCurve& curve, int32_t value)
{
    return curve.kind == kDiscreteIntField && SetField(curve, value);
}

int32_t GetObjectValue(const BoundCurve& curve)
{
    if (curve.binding)
        return curve.binding->GetPPtrValue(curve);
    return curve.kind == kObjectField
               ? GetInstanceIDFromScriptingWrapper(*static_cast<const ScriptingObjectPtr*>(curve.value))
               : 0;
}

bool SetObjectValue(const BoundCurve& curve, int32_t instanceID)
{
    if (curve.binding)
    {
        curve.binding->SetPPtrValue(curve, instanceID);
        return false;
    }
    if (curve.kind != kObjectField)
        return false;
    // The property index is the runtime type index of the field's class, stored when the curve was
    // bound. An object of another class is written as null, since the field cannot refer to it.
    Object* object = Object::IDToPointer(instanceID);
    if (object && !object->IsDerivedFrom(*TypeRegistry::GetRuntimeTypes()[curve.propertyIndex]))
        object = nullptr;
    const ScriptingObjectPtr wrapper = object ? GetOrCreateScriptingWrapper(object) : nullptr;
    if (*static_cast<const ScriptingObjectPtr*>(curve.value) == wrapper)
        return false;
    StoreScriptingReference(curve.value, wrapper);
    return true;
}

void NotifyBoundTargetChanged(Object& target)
{
    target.AwakeFromLoad(kAwakeAnimated);
    ReportObjectChanged(&target);
}
