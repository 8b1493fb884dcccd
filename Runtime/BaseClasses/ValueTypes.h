#pragma once

#include "Runtime/BaseClasses/NativeTypeRecord.h"

/// Types that are no classes but may be the argument of a message. The numbers are their persistent type IDs.
enum ValueType : int32_t
{
    kIntType = 100000,
    kBoolType,
    kFloatType,
    kMonoObjectType,
    kCollisionType,
    kVector3fType,
    kRootMotionDataType,
    kCollision2DType,
    kAudioMixerLiveUpdateFloatType,
    kAudioMixerLiveUpdateBoolType,
    kPolygon2DType,
    kVoidType,
};

const NativeTypeRecord& GetValueType(ValueType type);
