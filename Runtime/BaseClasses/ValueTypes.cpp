/*
 * Gives every ValueType number a static record, registers it under its name, and finds it again by
 * subtraction.
 */
#include "Runtime/BaseClasses/ValueTypes.h"

#include "Runtime/BaseClasses/ClassRegistration.h"

#include <iterator>

namespace
{
constexpr const char* kNames[] = {
    "int",
    "bool",
    "float",
    "MonoObject",
    "Collision",
    "Vector3f",
    "RootMotionData",
    "Collision2D",
    "AudioMixerLiveUpdateFloat",
    "AudioMixerLiveUpdateBool",
    "Polygon2D",
    "void",
};
// Name i belongs to number kIntType + i. This catches a missing name, not two swapped ones.
static_assert(std::size(kNames) == kVoidType - kIntType + 1);

NativeTypeRecord s_Types[std::size(kNames)];

const InitializeCleanupRecord s_Record(
    [](void*)
    {
        for (size_t i = 0; i < std::size(kNames); ++i)
            TypeRegistry::RegisterValueType(int32_t(kIntType + i), s_Types[i], kNames[i], "");
    },
    nullptr, kClassRegistrationOrder);
} // namespace

const NativeTypeRecord& GetValueType(ValueType type)
{
    return s_Types[type - kIntType];
}
