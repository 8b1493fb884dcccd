#pragma once

#include "Modules/Animation/Data/Skeleton.h"
#include "Modules/Animation/Streams/AnimationStream.h"
#include "Runtime/Transform/TransformAccess.h"

// What jobs of scripts reach through an AnimationStream: transforms and properties of its pose, and others of the
// scene, as they are there. An animator binds them: see AnimatorHandleBindings.
//
//     handle.Resolve(stream);                              // whenever its version isn't the stream's
//     xform x = handle.GetLocal(stream);
//     handle.SetLocal(stream, x, kStreamRotation);
//
// A handle that leads nowhere reads as 0 or the identity, and writes nothing. Scripts have handles by value, and know
// the layouts.

/// Numbers that are too large for an int give the smallest one.
inline int32_t TruncateToInt(float value)
{
    return value > -0x1p31F && value < 0x1p31F ? int32_t(value) : INT32_MIN;
}

constexpr uint32_t kHandleIsNotBound = 0;    ///< these stand in place of a version
constexpr uint32_t kHandleIsNotResolved = 1; ///< also for what can't be resolved

/// A transform of the pose.
struct TransformStreamHandle
{
    void Resolve(const AnimationStream& stream);

    xform GetLocal(AnimationStream& stream) const;
    AffineMatrix GetLocalToParentMatrix(AnimationStream& stream) const;
    /// The transform in the world, without its scale.
    xform GetGlobal(AnimationStream& stream) const;
    AffineMatrix GetLocalToWorldMatrix(AnimationStream& stream) const;

    // Changes these StreamChannels. With `keepsWritten`, only those that nobody has written in this pass.

    void SetLocal(AnimationStream& stream, const xform& x, uint32_t channels, bool keepsWritten = false) const;
    void SetGlobal(AnimationStream& stream, const xform& x, uint32_t channels, bool keepsWritten = false) const;
    bool IsWritten(AnimationStream& stream, StreamChannel channel) const;

    uint32_t version = kHandleIsNotBound;
    int32_t binding = -1;
    int32_t node = -1; ///< of the avatar's skeleton

private:
    /// Returns null when there is no such node.
    SkeletonPose* FindPose(AnimationStream& stream) const;
    /// Returns null also when there is nothing left to write.
    SkeletonPose* FindPoseToWrite(AnimationStream& stream, uint32_t& channels, bool keepsWritten) const;
};
static_assert(sizeof(TransformStreamHandle) == 12);

/// A property that the animator animates.
struct PropertyStreamHandle
{
    void Resolve(const AnimationStream& stream);

    // Whole numbers and objects can only be had as ints, all others only as floats; those of a kIntField as both.

    float GetFloat(const AnimationStream& stream) const;
    void SetFloat(AnimationStream& stream, float value) const;
    int32_t GetInt(const AnimationStream& stream) const;
    void SetInt(AnimationStream& stream, int32_t value) const;
    bool IsWritten(const AnimationStream& stream) const;

    uint32_t version = kHandleIsNotBound;
    int32_t binding = -1;
    int32_t value = -1; ///< its place among those of its type
    uint32_t kind = 0;  ///< an AnimatedPropertyKind
};
static_assert(sizeof(PropertyStreamHandle) == 16);

// Many at once, of any kind: T is float or int32_t. Handles are resolved as needed; where one leads nowhere, the value
// stays.

template <class T>
void ReadStreamValues(const AnimationStream& stream, PropertyStreamHandle* handles, T* values, int32_t count);
template <class T>
void WriteStreamValues(AnimationStream& stream, PropertyStreamHandle* handles, const T* values, int32_t count,
                       bool keepsWritten);

struct TransformSceneHandle
{
    /// Returns false when it is gone.
    bool Find(const AnimationStream& stream, TransformAccess& transform) const;

    uint32_t isBound = false;
    int32_t binding = -1;
};
static_assert(sizeof(TransformSceneHandle) == 8);

/// Its values are those at the beginning of the pass.
struct PropertySceneHandle
{
    uint32_t isBound = false;
    int32_t binding = -1;
};
static_assert(sizeof(PropertySceneHandle) == 8);
