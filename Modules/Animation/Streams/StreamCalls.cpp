/*
 * Binds, by full name, the native functions behind the script side's animation streams, stream and
 * scene handles, script playables and animator jobs. Many entries are thin lambdas that convert
 * script vectors and quaternions to the stream's lanes, pass them to the stream or handle, and
 * convert the answer back. Pose handles carry an index into the stream and have to be resolved
 * before they lead anywhere. Scene handles are looked up among the stream's bindings on each read
 * and fall back to neutral values. The bindings themselves are made on the animator, through
 * ChangeHandles.
 */
#include "Modules/Animation/AnimationCalls.h"
#include "Modules/Animation/Animator/Animator.h"
#include "Modules/Animation/Data/XformConversion.h"
#include "Modules/Animation/Streams/AnimationHumanStream.h"
#include "Modules/Animation/Streams/AnimationScriptPlayable.h"
#include "Runtime/Director/PlayableArguments.h"
#include "Runtime/Jobs/ScriptJobs/JobReflectionData.h"
#include "Runtime/Threads/CurrentThread.h"

// Jobs call most of these, on any thread: nothing here allocates.

#define ANIMATIONS "QuarnEngine.Animations."
// Adjacent string literals join at compile time, so STREAM followed by a method name is one
// constant that ends in, say, AnimationStream::GetDeltaTime_Injected. The joined names have to
// match the script side to the letter.
#define STREAM ANIMATIONS "AnimationStream::"
#define TRANSFORM ANIMATIONS "TransformStreamHandle::"
#define PROPERTY ANIMATIONS "PropertyStreamHandle::"
#define SCENE_TRANSFORM ANIMATIONS "TransformSceneHandle::"
#define SCENE_PROPERTY ANIMATIONS "PropertySceneHandle::"
#define PLAYABLE ANIMATIONS "AnimationScriptPlayable::"
#define ANIMATOR ANIMATIONS "AnimatorJobExtensions::"

// Brings a script's quaternion to unit length before it goes into the pose: (0, 0, 0, 2) becomes
// (0, 0, 0, 1). Scripts can fill the four floats as they like.
static Float4 ToRotation(const Quaternionf& q)
{
    return QuatNormalizeSafe(ToLanes(q));
}
// Reads the affine matrix as 16 floats in a row, so its columns must lie next to each other with
// four floats in each. The last lane of a column therefore reaches the script too, and has to hold
// a proper value.
static Matrix4x4f ToMatrix(const AffineMatrix& matrix)
{
    return Matrix4x4f(reinterpret_cast<const float*>(matrix.columns));
}

// --- The stream ---

static void BindStream()
{
    BindInternalCall(STREAM "GetDeltaTime_Injected", [](const AnimationStream& self) { return self.GetDeltaTime(); });
    BindInternalCall(STREAM "GetIsHumanStream_Injected", [](const AnimationStream& self) { return self.IsHuman(); });
    // The human stream is given the address of this stream, so the script's AnimationStream has to
    // stay in place while it is in use. A stream that isn't human gives null instead, which marks
    // the result as leading nowhere.
    BindInternalCall(STREAM "GetHumanStream_Injected",
                     [](AnimationStream& self) { return AnimationHumanStream{self.IsHuman() ? &self : nullptr}; });

    BindInternalCall(STREAM "GetVelocity_Injected",
                     [](const AnimationStream& self) { return ToVector(self.GetVelocity()); });
    BindInternalCall(STREAM "SetVelocity_Injected",
                     [](AnimationStream& self, const Vector3f& velocity) { self.SetVelocity(ToLanes(velocity)); });
    BindInternalCall(STREAM "GetAngularVelocity_Injected",
                     [](const AnimationStream& self) { return ToVector(self.GetAngularVelocity()); });
    BindInternalCall(STREAM "SetAngularVelocity_Injected", [](AnimationStream& self, const Vector3f& velocity)
                     { self.SetAngularVelocity(ToLanes(velocity)); });
    BindInternalCall(STREAM "GetRootMotionPosition_Injected",
                     [](const AnimationStream& self) { return ToVector(self.GetRootMotionPosition()); });
    BindInternalCall(STREAM "GetRootMotionRotation_Injected", [](const AnimationStream& self)
                     { return ToScriptValue<Quaternionf>(self.GetRootMotionRotation()); });
    BindInternalCall(STREAM "CopyAnimationStreamMotionInternal_Injected",
                     [](AnimationStream& self, const AnimationStream& source) { self.CopyMotion(source); });

    BindInternalCall(STREAM "GetInputStreamCount_Injected",
                     [](const AnimationStream& self) { return self.GetInputStreamCount(); });
    BindInternalCall(STREAM "InternalGetInputStream_Injected",
                     [](const AnimationStream& self, int32_t index) { return self.GetInputStream(index); });
    BindInternalCall(STREAM "InternalGetInputWeight_Injected",
                     [](const AnimationStream& self, int32_t index) { return self.GetInputWeight(index); });
    // These have nothing to do: handles read and write the scene's transforms at once.
    for (const char* name :
         {STREAM "InternalReadSceneTransforms_Injected", STREAM "InternalWriteSceneTransforms_Injected"})
        BindInternalCall(name, [](AnimationStream&) {});
}

// --- Transforms of the pose ---

static void BindTransforms()
{
    using Handle = const TransformStreamHandle&;
    using Stream = AnimationStream&;
    // Resolving writes the node and version into the script's own handle, so self isn't const
    // here. The other calls in this group take the handle as const and rely on the node that this
    // one left in it.
    BindInternalCall(TRANSFORM "ResolveInternal_Injected",
                     [](TransformStreamHandle& self, const AnimationStream& stream) { self.Resolve(stream); });

    BindInternalCall(TRANSFORM "GetLocalPositionInternal_Injected",
                     [](Handle self, Stream stream) { return ToVector(self.GetLocal(stream).t); });
    // Just .t is given and the rest of the xform takes its defaults. The channel flag keeps those
    // defaults out of the pose: SetLocal copies the flagged position and leaves rotation and scale
    // alone.
    BindInternalCall(TRANSFORM "SetLocalPositionInternal_Injected",
                     [](Handle self, Stream stream, const Vector3f& position)
                     { self.SetLocal(stream, {.t = ToLanes(position)}, kStreamPosition); });
    BindInternalCall(TRANSFORM "GetLocalRotationInternal_Injected",
                     [](Handle self, Stream stream) { return ToScriptValue<Quaternionf>(self.GetLocal(stream).q); });
    BindInternalCall(TRANSFORM "SetLocalRotationInternal_Injected",
                     [](Handle self, Stream stream, const Quaternionf& rotation)
                     { self.SetLocal(stream, {.q = ToRotation(rotation)}, kStreamRotation); });
    BindInternalCall(TRANSFORM "GetLocalScaleInternal_Injected",
                     [](Handle self, Stream stream) { return ToVector(self.GetLocal(stream).s); });
    BindInternalCall(TRANSFORM "SetLocalScaleInternal_Injected", [](Handle self, Stream stream, const Vector3f& scale)
                     { self.SetLocal(stream, {.s = ToLanes(scale)}, kStreamScale); });
    // One GetLocal serves the three outputs, so the node is looked up once. A handle that leads
    // nowhere still overwrites them, with the parts of a default xform.
    BindInternalCall(TRANSFORM "GetLocalTRSInternal_Injected",
                     [](Handle self, Stream stream, Vector3f& position, Quaternionf& rotation, Vector3f& scale)
                     {
                         const xform x = self.GetLocal(stream);
                         position = ToVector(x.t);
                         rotation = ToScriptValue<Quaternionf>(x.q);
                         scale = ToVector(x.s);
                     });
    BindInternalCall(TRANSFORM "SetLocalTRSInternal_Injected",
                     [](Handle self, Stream stream, const Vector3f& position, const Quaternionf& rotation,
                        const Vector3f& scale, bool useMask)
                     {
                         // useMask becomes keepsWritten: channels already written in this stream
                         // stay as they are. With the position marked and useMask true, just the
                         // rotation and scale change; with useMask false the three are replaced.
                         self.SetLocal(stream, {ToLanes(position), ToRotation(rotation), ToLanes(scale)},
                                       kStreamPosition | kStreamRotation | kStreamScale, useMask);
                     });
    BindInternalCall(TRANSFORM "GetLocalToParentMatrixInternal_Injected",
                     [](Handle self, Stream stream) { return ToMatrix(self.GetLocalToParentMatrix(stream)); });

    // GetGlobal works out position and rotation together, whichever of the two is asked for, so
    // GetGlobalTRInternal is cheaper for a script that needs both. It fills in no scale.
    BindInternalCall(TRANSFORM "GetPositionInternal_Injected",
                     [](Handle self, Stream stream) { return ToVector(self.GetGlobal(stream).t); });
    BindInternalCall(TRANSFORM "SetPositionInternal_Injected", [](Handle self, Stream stream, const Vector3f& position)
                     { self.SetGlobal(stream, {.t = ToLanes(position)}, kStreamPosition); });
    BindInternalCall(TRANSFORM "GetRotationInternal_Injected",
                     [](Handle self, Stream stream) { return ToScriptValue<Quaternionf>(self.GetGlobal(stream).q); });
    BindInternalCall(TRANSFORM "SetRotationInternal_Injected",
                     [](Handle self, Stream stream, const Quaternionf& rotation)
                     { self.SetGlobal(stream, {.q = ToRotation(rotation)}, kStreamRotation); });
    BindInternalCall(TRANSFORM "GetGlobalTRInternal_Injected",
                     [](Handle self, Stream stream, Vector3f& position, Quaternionf& rotation)
                     {
                         const xform x = self.GetGlobal(stream);
                         position = ToVector(x.t);
                         rotation = ToScriptValue<Quaternionf>(x.q);
                     });
    BindInternalCall(TRANSFORM "SetGlobalTRInternal_Injected",
                     [](Handle self, Stream stream, const Vector3f& position, const Quaternionf& rotation, bool useMask)
                     {
                         self.SetGlobal(stream, {ToLanes(position), ToRotation(rotation)},
                                        kStreamPosition | kStreamRotation, useMask);
                     });
    BindInternalCall(TRANSFORM "GetLocalToWorldMatrixInternal_Injected",
                     [](Handle self, Stream stream) { return ToMatrix(self.GetLocalToWorldMatrix(stream)); });

    // True once this channel of the node is marked as written in the stream; these are the same
    // marks that useMask honours. A handle that leads nowhere gives false.
    BindInternalCall(TRANSFORM "GetPositionReadMaskInternal_Injected",
                     [](Handle self, Stream stream) { return self.IsWritten(stream, kStreamPosition); });
    BindInternalCall(TRANSFORM "GetRotationReadMaskInternal_Injected",
                     [](Handle self, Stream stream) { return self.IsWritten(stream, kStreamRotation); });
    BindInternalCall(TRANSFORM "GetScaleReadMaskInternal_Injected",
                     [](Handle self, Stream stream) { return self.IsWritten(stream, kStreamScale); });
}

// --- Properties of the pose ---

static void BindProperties()
{
    using Handle = const PropertyStreamHandle&;
    BindInternalCall(PROPERTY "ResolveInternal_Injected",
                     [](PropertyStreamHandle& self, const AnimationStream& stream) { self.Resolve(stream); });
    BindInternalCall(PROPERTY "GetFloatInternal_Injected",
                     [](Handle self, const AnimationStream& stream) { return self.GetFloat(stream); });
    BindInternalCall(PROPERTY "SetFloatInternal_Injected",
                     [](Handle self, AnimationStream& stream, float value) { self.SetFloat(stream, value); });
    // The handle's kind decides where the int comes from: kIntField is kept among the floats and
    // converted, while object and discrete int kinds are read from the int array.
    BindInternalCall(PROPERTY "GetIntInternal_Injected",
                     [](Handle self, const AnimationStream& stream) { return self.GetInt(stream); });
    BindInternalCall(PROPERTY "SetIntInternal_Injected",
                     [](Handle self, AnimationStream& stream, int32_t value) { self.SetInt(stream, value); });
    // Bools are kept in the float array, where SetBool stores 1 or 0. Anything but 0 reads as
    // true, and a handle that leads nowhere reads as 0, thus false.
    BindInternalCall(PROPERTY "GetBoolInternal_Injected",
                     [](Handle self, const AnimationStream& stream) { return self.GetFloat(stream) != 0; });
    BindInternalCall(PROPERTY "SetBoolInternal_Injected",
                     [](Handle self, AnimationStream& stream, bool value) { self.SetFloat(stream, value); });
    BindInternalCall(PROPERTY "GetReadMaskInternal_Injected",
                     [](Handle self, const AnimationStream& stream) { return self.IsWritten(stream); });

// The bulk calls take arrays and a count, with one name for each element type and direction. The
// element type needn't match the kind of a handle: an int array can be filled from float
// properties, converted on the way.
#define MANY ANIMATIONS "AnimationStreamHandleUtility::"
    BindInternalCall<&ReadStreamValues<int32_t>>(MANY "ReadStreamIntsInternal");
    BindInternalCall<&ReadStreamValues<float>>(MANY "ReadStreamFloatsInternal");
    BindInternalCall<&WriteStreamValues<int32_t>>(MANY "WriteStreamIntsInternal");
    BindInternalCall<&WriteStreamValues<float>>(MANY "WriteStreamFloatsInternal");
#undef MANY
}

// --- The scene ---

/// Reads a value of a transform. When the transform is gone, the value is that of one that nobody has moved.
template <auto kRead>
static auto ReadSceneTransform(const TransformSceneHandle& self, const AnimationStream& stream)
{
    using Value = std::invoke_result_t<decltype(kRead), const TransformAccess&>;
    TransformAccess transform;
    if (self.Find(stream, transform))
        return (transform.*kRead)();
    // The return type is deduced, so branches of other types have to vanish at compile time.
    // Position and scale are both vectors, which is why the last branch compares the getter
    // itself: a lost transform has position (0, 0, 0) but local scale (1, 1, 1), as a zero scale
    // would collapse whatever it is applied to.
    if constexpr (std::is_same_v<Value, Quaternionf>)
        return Quaternionf::kIdentity;
    else if constexpr (std::is_same_v<Value, Matrix4x4f>)
        return Matrix4x4f::identity;
    else
        return kRead == &TransformAccess::GetLocalScale ? Vector3f::kOne : Vector3f::kZero;
}

// Puts the local matrix together from three reads, each with its own lookup and fallback. For a
// transform that is gone the parts are zero, identity and one, which make the identity matrix,
// just as for the world matrix.
static Matrix4x4f GetSceneLocalMatrix(const TransformSceneHandle& self, const AnimationStream& stream)
{
    Matrix4x4f matrix;
    matrix.SetTRS(ReadSceneTransform<&TransformAccess::GetLocalPosition>(self, stream),
                  ReadSceneTransform<&TransformAccess::GetLocalRotation>(self, stream),
                  ReadSceneTransform<&TransformAccess::GetLocalScale>(self, stream));
    return matrix;
}

static void BindSceneTransforms()
{
    using Handle = const TransformSceneHandle&;
    using Stream = const AnimationStream&;
    BindInternalCall(SCENE_TRANSFORM "HasValidTransform_Injected",
                     [](Handle self, Stream stream)
                     {
                         TransformAccess transform;
                         return self.Find(stream, transform);
                     });
    // The getter is a template argument, so each name gets its own instance of ReadSceneTransform
    // and needs no lambda. The return type follows the getter: vector, quaternion or matrix.
    BindInternalCall<&ReadSceneTransform<&TransformAccess::GetPosition>>(SCENE_TRANSFORM
                                                                         "GetPositionInternal_Injected");
    BindInternalCall<&ReadSceneTransform<&TransformAccess::GetLocalPosition>>(SCENE_TRANSFORM
                                                                              "GetLocalPositionInternal_Injected");
    BindInternalCall<&ReadSceneTransform<&TransformAccess::GetRotation>>(SCENE_TRANSFORM
                                                                         "GetRotationInternal_Injected");
    BindInternalCall<&ReadSceneTransform<&TransformAccess::GetLocalRotation>>(SCENE_TRANSFORM
                                                                              "GetLocalRotationInternal_Injected");
    BindInternalCall<&ReadSceneTransform<&TransformAccess::GetLocalScale>>(SCENE_TRANSFORM
                                                                           "GetLocalScaleInternal_Injected");
    BindInternalCall<&ReadSceneTransform<&TransformAccess::GetLocalToWorldMatrix>>(
        SCENE_TRANSFORM "GetLocalToWorldMatrixInternal_Injected");
    BindInternalCall<&GetSceneLocalMatrix>(SCENE_TRANSFORM "GetLocalToParentMatrixInternal_Injected");
    BindInternalCall(SCENE_TRANSFORM "GetLocalTRSInternal_Injected",
                     [](Handle self, Stream stream, Vector3f& position, Quaternionf& rotation, Vector3f& scale)
                     {
                         position = ReadSceneTransform<&TransformAccess::GetLocalPosition>(self, stream);
                         rotation = ReadSceneTransform<&TransformAccess::GetLocalRotation>(self, stream);
                         scale = ReadSceneTransform<&TransformAccess::GetLocalScale>(self, stream);
                     });
    BindInternalCall(SCENE_TRANSFORM "GetGlobalTRInternal_Injected",
                     [](Handle self, Stream stream, Vector3f& position, Quaternionf& rotation)
                     {
                         position = ReadSceneTransform<&TransformAccess::GetPosition>(self, stream);
                         rotation = ReadSceneTransform<&TransformAccess::GetRotation>(self, stream);
                     });
}

/// Returns null when the handle leads nowhere, or its object is gone.
static const AnimatorHandleBindings::SceneProperty* FindProperty(const PropertySceneHandle& handle,
                                                                 const AnimationStream& stream)
{
    // The tests run from left to right: the stream must be open and its handles set before they
    // are followed. An unbound handle stops at the first test, so its binding is not looked up.
    const auto* property = handle.isBound && stream.IsOpen() && stream.handles
                               ? stream.handles->FindSceneProperty(handle.binding)
                               : nullptr;
    // A binding can outlive its object: the entry is still found, but its transform tests as null.
    // Callers then get the same null as for a binding that doesn't exist.
    return property && property->transform ? property : nullptr;
}

// kValue points to the member to read, value or intValue, and so settles the return type. A
// property that can't be found reads as 0.
template <auto kValue>
static auto ReadSceneProperty(const PropertySceneHandle& self, const AnimationStream& stream)
{
    const auto* property = FindProperty(self, stream);
    return property ? property->*kValue : 0;
}

// Reads many properties in one call. An entry whose handle leads nowhere keeps what values held
// before, unlike ReadSceneProperty, which gives 0: with three handles and the second one lost,
// values[0] and values[2] are set and values[1] is untouched. Null arrays or a count of 0 or less
// do nothing.
template <class T, auto kValue>
static void ReadSceneProperties(const AnimationStream& stream, const PropertySceneHandle* handles, T* values,
                                int32_t count)
{
    for (int32_t i = 0; handles && values && i < count; ++i)
        if (const auto* property = FindProperty(handles[i], stream))
            values[i] = property->*kValue;
}

static void BindSceneProperties()
{
    using Handle = const PropertySceneHandle&;
    using Stream = const AnimationStream&;
    using Property = AnimatorHandleBindings::SceneProperty;
    BindInternalCall(SCENE_PROPERTY "HasValidTransform_Injected",
                     [](Handle self, Stream stream) { return FindProperty(self, stream) != nullptr; });
    BindInternalCall(SCENE_PROPERTY "IsBound_Injected",
                     [](Handle self, Stream stream)
                     {
                         const Property* property = FindProperty(self, stream);
                         // HasValidTransform asks for a live transform alone; this also asks for a
                         // target. A property with a transform but no target is therefore valid
                         // there and not bound here.
                         return property && property->curve.target;
                     });
    // Off the main thread this does nothing. FindProperty has to come before the cast, as its
    // answer also shows that stream.handles isn't null. The cast is needed because the stream
    // holds its bindings as const, while resolving calls a method that isn't.
    BindInternalCall(SCENE_PROPERTY "ResolveInternal_Injected",
                     [](Handle self, Stream stream)
                     {
                         // In jobs it is up to date: animators see to that.
                         if (CurrentThread::IsMainThread() && FindProperty(self, stream))
                             const_cast<AnimatorHandleBindings*>(stream.handles)->ResolveSceneProperty(self.binding);
                     });
    BindInternalCall<&ReadSceneProperty<&Property::value>>(SCENE_PROPERTY "GetFloatInternal_Injected");
    BindInternalCall<&ReadSceneProperty<&Property::intValue>>(SCENE_PROPERTY "GetIntInternal_Injected");
    BindInternalCall(SCENE_PROPERTY "GetBoolInternal_Injected",
                     [](Handle self, Stream stream) { return ReadSceneProperty<&Property::value>(self, stream) != 0; });
    BindInternalCall<&ReadSceneProperties<int32_t, &Property::intValue>>(
        ANIMATIONS "AnimationSceneHandleUtility::ReadSceneIntsInternal");
    BindInternalCall<&ReadSceneProperties<float, &Property::value>>(
        ANIMATIONS "AnimationSceneHandleUtility::ReadSceneFloatsInternal");
}

// --- Playables and animators ---

static bool CreatePlayable(PlayableGraph& graph, PlayableHandle* handle, JobReflectionData* job,
                           ScriptingExceptionPtr* exception)
{
    // The layout's error is read just below, so the job data is made ready first. A null job skips
    // both steps and is passed on to Create as null.
    if (job)
        job->EnsureReady();
    if (job && !job->GetLayout().error.empty())
    {
        *exception = CreateInvalidOperationException("%s", job->GetLayout().error.c_str());
        // The handle has not been written at this point, so the caller must not use it after
        // false.
        return false;
    }
    *handle = AnimationScriptPlayable::Create(graph, job).GetHandle();
    return true;
}

using AnimatorArgument = Required<Animator, "animator">;
using TransformArgument = Required<Transform, "transform">;
using TypeArgument = Required<ScriptingObjectPtr, "type">;
using PropertyArgument = Required<core::string, "property">;

// The lambdas dereference animator and transform without a null test of their own; that is left to
// the Required argument types.
static void BindAnimators()
{
    BindInternalCall(ANIMATOR "InternalAddJobDependency_Injected", [](AnimatorArgument animator, const JobFence& fence)
                     { animator->GetJobs().AddDependency(fence); });
    BindInternalCall(ANIMATOR "InternalBindStreamTransform",
                     [](AnimatorArgument animator, TransformArgument transform)
                     {
                         // ChangeHandles hands the animator's bindings to the callback, and what
                         // the callback returns goes back to the script. The captures refer to
                         // this call's arguments, so the callback must not be kept for later.
                         // Stream bindings also get the avatar root, which scene bindings do
                         // without.
                         return animator->ChangeHandles(
                             [&](AnimatorHandleBindings& handles)
                             { return handles.BindStreamTransform(*transform, animator->GetAvatarRoot()); });
                     });
    BindInternalCall(ANIMATOR "InternalBindStreamProperty",
                     [](AnimatorArgument animator, TransformArgument transform, TypeArgument type,
                        PropertyArgument property, bool isObject)
                     {
                         return animator->ChangeHandles(
                             [&](AnimatorHandleBindings& handles)
                             {
                                 // The script passes a type object, while the bindings are given
                                 // the scripting class, hence the conversion.
                                 return handles.BindStreamProperty(*transform, animator->GetAvatarRoot(),
                                                                   scripting_class_from_system_type(type), property,
                                                                   isObject);
                             });
                     });
    BindInternalCall(ANIMATOR "InternalBindCustomStreamProperty",
                     [](AnimatorArgument animator, PropertyArgument property, int32_t kind)
                     {
                         // No transform, type or avatar root takes part: a name and a kind make up
                         // the binding. The kind arrives signed and is passed on unsigned.
                         return animator->ChangeHandles(
                             [&](AnimatorHandleBindings& handles)
                             { return handles.BindCustomStreamProperty(property, uint32_t(kind)); });
                     });
    BindInternalCall(ANIMATOR "InternalBindSceneTransform",
                     [](AnimatorArgument animator, TransformArgument transform)
                     {
                         return animator->ChangeHandles([&](AnimatorHandleBindings& handles)
                                                        { return handles.BindSceneTransform(*transform); });
                     });
    BindInternalCall(ANIMATOR "InternalBindSceneProperty",
                     [](AnimatorArgument animator, TransformArgument transform, TypeArgument type,
                        PropertyArgument property, bool isObject)
                     {
                         return animator->ChangeHandles(
                             [&](AnimatorHandleBindings& handles) {
                                 return handles.BindSceneProperty(*transform, scripting_class_from_system_type(type),
                                                                  property, isObject);
                             });
                     });
    // Opening and closing go to the same animator with the same stream. Handles test whether the
    // stream is open, so once it is closed their reads give defaults and their writes do nothing.
    BindInternalCall(ANIMATOR "InternalOpenAnimationStream", [](AnimatorArgument animator, AnimationStream& stream)
                     { return animator->OpenAnimationStream(stream); });
    BindInternalCall(ANIMATOR "InternalCloseAnimationStream", [](AnimatorArgument animator, AnimationStream& stream)
                     { animator->CloseAnimationStream(stream); });
    // The flag picks the set of handles: false for those into streams, true for those into the
    // scene. The unbind calls below use it the same way, so a swapped flag would drop the wrong
    // set.
    BindInternalCall(ANIMATOR "InternalResolveAllStreamHandles",
                     [](AnimatorArgument animator) { animator->ResolveHandles(false); });
    BindInternalCall(ANIMATOR "InternalResolveAllSceneHandles",
                     [](AnimatorArgument animator) { animator->ResolveHandles(true); });
    BindInternalCall(ANIMATOR "InternalUnbindAllStreamHandles",
                     [](AnimatorArgument animator) { animator->UnbindHandles(false); });
    BindInternalCall(ANIMATOR "InternalUnbindAllSceneHandles",
                     [](AnimatorArgument animator) { animator->UnbindHandles(true); });
}

// Has to run before a script calls one of these names. No group depends on another.
void BindStreamCalls()
{
    BindStream();
    BindTransforms();
    BindProperties();
    BindSceneTransforms();
    BindSceneProperties();
    // The playable functions already have the form a script call needs, so they are bound without
    // a lambda. CreatePlayable reports failure through its exception pointer.
    BindInternalCall<&CreatePlayable>(PLAYABLE "CreateHandleInternal_Injected");
    BindInternalCall<&AnimationScriptPlayable::GetProcessInputs>(PLAYABLE "GetProcessInputsInternal_Injected");
    BindInternalCall<&AnimationScriptPlayable::SetProcessInputs>(PLAYABLE "SetProcessInputsInternal_Injected");
    BindAnimators();
}
