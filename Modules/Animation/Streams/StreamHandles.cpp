/*
 * Turns handles into places in an animation stream and reads or writes the values there. Resolve
 * copies a binding's index into the handle along with the stream's version, and the getters and
 * setters check that index against the stream's arrays. Transforms work on the skeleton pose in
 * the workspace, properties on the float and int arrays of the output, and both mark what they
 * write so that later writers can leave it alone. Through a handle that leads nowhere, reads give
 * defaults and writes do nothing.
 */
#include "Modules/Animation/Streams/StreamHandles.h"

#include "Modules/Animation/Data/SkeletonPoseSpace.h"
#include "Modules/Animation/Streams/AnimatorHandleBindings.h"
#include "Runtime/Transform/Transform.h"

/// Takes over the binding's place in the stream. `place` is a member of both.
template <class Handle>
static void ResolveHandle(Handle& handle, int32_t Handle::*place, const AnimationStream& stream,
                          int32_t AnimatorHandleBindings::StreamBinding::*bindingPlace)
{
    // An unbound handle has no binding to look up, so it keeps this mark instead of passing for
    // one that is merely unresolved.
    if (handle.version == kHandleIsNotBound)
        return;
    const AnimatorHandleBindings::StreamBinding* binding =
        stream.IsOpen() && stream.handles ? stream.handles->FindStream(handle.binding) : nullptr;
    // -1 stands for no place, whether the binding is unknown or has none. The version then isn't
    // the stream's, so the bulk calls try again next time.
    handle.*place = binding ? binding->*bindingPlace : -1;
    handle.version = handle.*place == -1 ? kHandleIsNotResolved : stream.version;
}

// --- Transforms ---

void TransformStreamHandle::Resolve(const AnimationStream& stream)
{
    ResolveHandle(*this, &TransformStreamHandle::node, stream, &AnimatorHandleBindings::StreamBinding::node);
}

// The bounds are checked first, so callers may index by node once they get a pose. The version
// isn't looked at: the handle must have been resolved against this stream before.
SkeletonPose* TransformStreamHandle::FindPose(AnimationStream& stream) const
{
    if (!stream.IsOpen() || node < 0 || uint32_t(node) >= stream.workspace->pose.size())
        return nullptr;
    stream.EnsureSkeletonPose();
    return &stream.workspace->pose;
}

static const Skeleton& GetSkeleton(const AnimationStream& stream)
{
    return *stream.context->avatar->m_AvatarSkeleton;
}

xform TransformStreamHandle::GetLocal(AnimationStream& stream) const
{
    return FindPose(stream) ? stream.GetLocal(node) : xform();
}

AffineMatrix TransformStreamHandle::GetLocalToParentMatrix(AnimationStream& stream) const
{
    AffineMatrix matrix = ToAffineMatrix(GetLocal(stream));
    // The script gets the 16 floats as they stand, so the corner has to be 1 for a proper 4x4
    // matrix.
    matrix.columns[3][3] = 1;
    return matrix;
}

xform TransformStreamHandle::GetGlobal(AnimationStream& stream) const
{
    xform x;
    if (const SkeletonPose* pose = FindPose(stream))
        SkeletonPoseGetGlobalTQ(GetSkeleton(stream), *pose, node, x.t, x.q);
    return x;
}

AffineMatrix TransformStreamHandle::GetLocalToWorldMatrix(AnimationStream& stream) const
{
    const SkeletonPose* pose = FindPose(stream);
    return pose ? SkeletonPoseGetGlobalAffine(GetSkeleton(stream), *pose, node) : GetLocalToParentMatrix(stream);
}

bool TransformStreamHandle::IsWritten(AnimationStream& stream, StreamChannel channel) const
{
    return FindPose(stream) && stream.workspace->written[node] & channel;
}

// Narrows the caller's channels to those it may write. Asked for position, rotation and scale with
// position already marked, keepsWritten leaves rotation and scale; with the three marked nothing
// is left, and null stops the write.
SkeletonPose* TransformStreamHandle::FindPoseToWrite(AnimationStream& stream, uint32_t& channels,
                                                     bool keepsWritten) const
{
    SkeletonPose* pose = FindPose(stream);
    if (pose && keepsWritten)
        channels &= ~stream.workspace->written[node];
    return channels ? pose : nullptr;
}

void TransformStreamHandle::SetLocal(AnimationStream& stream, const xform& x, uint32_t channels,
                                     bool keepsWritten) const
{
    SkeletonPose* pose = FindPoseToWrite(stream, channels, keepsWritten);
    if (!pose)
        return;
    // The whole xform is converted, but just the flagged parts are copied, so members the caller
    // left at their defaults don't reach the pose.
    const xform changed = stream.ToPose(node, x);
    xform& current = (*pose)[node];
    if (channels & kStreamPosition)
        current.t = changed.t;
    if (channels & kStreamRotation)
        current.q = changed.q;
    if (channels & kStreamScale)
        current.s = changed.s;
    stream.MarkWritten(node, channels);
}

void TransformStreamHandle::SetGlobal(AnimationStream& stream, const xform& x, uint32_t channels,
                                      bool keepsWritten) const
{
    SkeletonPose* pose = FindPoseToWrite(stream, channels, keepsWritten);
    if (!pose)
        return;
    // Scale has no step here, so callers must not flag it: MarkWritten would record a write that
    // didn't happen.
    if (channels & kStreamPosition)
        SkeletonPoseSetGlobalT(GetSkeleton(stream), *pose, node, x.t);
    if (channels & kStreamRotation)
        SkeletonPoseSetGlobalQ(GetSkeleton(stream), *pose, node, x.q);
    stream.MarkWritten(node, channels);
}

// --- Properties ---

static constexpr bool IsFloatKind(uint32_t kind)
{
    // kIntField belongs here because such ints are stored as floats; GetInt and SetInt convert
    // them. No kind is in both lists, so a handle leads to one array at most.
    return kind == kFloatField || kind == kBoolField || kind == kGameObjectActive || kind == kIntField;
}
static constexpr bool IsIntKind(uint32_t kind)
{
    return kind == kObjectField || kind == kDiscreteIntField;
}

/// Returns null when the handle leads nowhere, or to a value of another type.
template <class T>
static T* FindValue(const PropertyStreamHandle& handle, const AnimationStream& stream, bool*& isWritten)
{
    constexpr bool kIsFloat = std::is_same_v<T, float>;
    if (!stream.IsOpen() || !(kIsFloat ? IsFloatKind(handle.kind) : IsIntKind(handle.kind)))
        return nullptr;
    BlobArray<T>* values;
    BlobArray<bool>* flags;
    if constexpr (kIsFloat)
    {
        values = &stream.output->values.m_FloatValues;
        flags = &stream.output->mask.m_FloatValues;
    }
    else
    {
        values = &stream.output->values.m_IntValues;
        flags = &stream.output->mask.m_IntValues;
    }
    if (handle.value < 0 || uint32_t(handle.value) >= values->size())
        return nullptr;
    // Set on success alone, so callers must test the returned pointer before they read the flag.
    isWritten = &(*flags)[handle.value];
    return &(*values)[handle.value];
}

template <class T>
static T GetValue(const PropertyStreamHandle& handle, const AnimationStream& stream)
{
    bool* isWritten;
    const T* value = FindValue<T>(handle, stream, isWritten);
    return value ? *value : T();
}

template <class T>
static void SetValue(const PropertyStreamHandle& handle, const AnimationStream& stream, T newValue)
{
    bool* isWritten;
    if (T* value = FindValue<T>(handle, stream, isWritten))
    {
        *value = newValue;
        *isWritten = true;
    }
}

void PropertyStreamHandle::Resolve(const AnimationStream& stream)
{
    ResolveHandle(*this, &PropertyStreamHandle::value, stream, &AnimatorHandleBindings::StreamBinding::value);
}

float PropertyStreamHandle::GetFloat(const AnimationStream& stream) const
{
    return GetValue<float>(*this, stream);
}

void PropertyStreamHandle::SetFloat(AnimationStream& stream, float newValue) const
{
    SetValue(*this, stream, newValue);
}

int32_t PropertyStreamHandle::GetInt(const AnimationStream& stream) const
{
    return kind == kIntField ? TruncateToInt(GetFloat(stream)) : GetValue<int32_t>(*this, stream);
}

void PropertyStreamHandle::SetInt(AnimationStream& stream, int32_t newValue) const
{
    // A float holds whole numbers without gaps up to 16777216, so 16777217 is stored as 16777216.
    if (kind == kIntField)
        SetFloat(stream, float(newValue));
    else
        SetValue(*this, stream, newValue);
}

bool PropertyStreamHandle::IsWritten(const AnimationStream& stream) const
{
    bool* isWritten;
    // The kind lets at most one lookup succeed, and that one sets isWritten. If both fail, the
    // pointer isn't read.
    return (FindValue<float>(*this, stream, isWritten) || FindValue<int32_t>(*this, stream, isWritten)) && *isWritten;
}

// --- Many ---

/// Calls function(number, handle) for those that lead somewhere.
template <class Function>
static void ForEachHandle(const AnimationStream& stream, PropertyStreamHandle* handles, const void* values,
                          int32_t count, Function function)
{
    for (int32_t i = 0; handles && values && i < count; ++i)
    {
        PropertyStreamHandle& handle = handles[i];
        // A stale handle is resolved in place, so the script's array keeps the result and the next
        // call can skip this. The test is made again below because resolving can fail; such
        // entries are passed over and the loop goes on.
        if (handle.version != stream.version || handle.value == -1)
            handle.Resolve(stream);
        if (handle.version == stream.version && handle.value != -1)
            function(i, handle);
    }
}

template <class T>
void ReadStreamValues(const AnimationStream& stream, PropertyStreamHandle* handles, T* values, int32_t count)
{
    ForEachHandle(stream, handles, values, count,
                  [&](int32_t i, const PropertyStreamHandle& handle)
                  {
                      // A kind in neither list leaves values[i] as it was.
                      if (IsIntKind(handle.kind))
                          values[i] = T(handle.GetInt(stream));
                      else if (IsFloatKind(handle.kind))
                          values[i] = std::is_same_v<T, float> ? T(handle.GetFloat(stream))
                                                               : T(TruncateToInt(handle.GetFloat(stream)));
                  });
}
template void ReadStreamValues(const AnimationStream&, PropertyStreamHandle*, float*, int32_t);
template void ReadStreamValues(const AnimationStream&, PropertyStreamHandle*, int32_t*, int32_t);

template <class T>
void WriteStreamValues(AnimationStream& stream, PropertyStreamHandle* handles, const T* values, int32_t count,
                       bool keepsWritten)
{
    ForEachHandle(stream, handles, values, count,
                  [&](int32_t i, const PropertyStreamHandle& handle)
                  {
                      if (keepsWritten && handle.IsWritten(stream))
                          return;
                      // The else branch needs no test of the kind: for one in neither list,
                      // SetFloat finds no value and does nothing.
                      if (IsIntKind(handle.kind))
                          handle.SetInt(stream, std::is_same_v<T, float> ? TruncateToInt(float(values[i]))
                                                                         : int32_t(values[i]));
                      else
                          handle.SetFloat(stream, float(values[i]));
                  });
}
template void WriteStreamValues(AnimationStream&, PropertyStreamHandle*, const float*, int32_t, bool);
template void WriteStreamValues(AnimationStream&, PropertyStreamHandle*, const int32_t*, int32_t, bool);

// --- The scene ---

bool TransformSceneHandle::Find(const AnimationStream& stream, TransformAccess& transform) const
{
    const Transform* found = stream.IsOpen() && stream.handles ? stream.handles->FindSceneTransform(binding) : nullptr;
    // When nothing is found, the caller's transform stays as it was and must not be used.
    if (found)
        transform = found->GetTransformAccessUnsynced();
    return found;
}
