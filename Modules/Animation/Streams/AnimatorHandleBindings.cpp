/*
 * Keeps the entries that script handles name by index, and turns them into things that can be read
 * fast. Binding appends an entry and hands out its index; resolving later looks up where the entry
 * lies in the skeleton, in the clips' values or in a live object. Stream entries start unresolved
 * and are looked up again by ResolveStreams, while scene properties are bound at once and can be
 * bound again. Scene entries hold raw pointers, so the objects behind them are watched and their
 * pointers cleared when they are destroyed. ReadScene then copies the scene's values into the
 * entries, where handles find them.
 */
#include "Modules/Animation/Streams/AnimatorHandleBindings.h"

#include "Runtime/BaseClasses/ValueTypes.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Mono/MonoScriptManager.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformPath.h"

#include <algorithm>
#include <bit>

// --- Binding ---

/// Makes the handle of the list's last entry, which is new.
template <class Handle, class T>
static Handle MakeHandle(const dynamic_array<T>& bindings)
{
    // Handles with a version start out as not resolved, so their first use has to look them up;
    // the others only carry a flag. The index is the list's size less one, so this must directly
    // follow the push_back: after the third entry it gives 2.
    Handle handle;
    if constexpr (requires { handle.version; })
        handle.version = kHandleIsNotResolved;
    else
        handle.isBound = true;
    handle.binding = int32_t(bindings.size()) - 1;
    return handle;
}

TransformStreamHandle AnimatorHandleBindings::BindStreamTransform(const Transform& transform, const Transform& root)
{
    // The path from the root is what identifies a transform here, not the object. Only its hash is
    // compared, and only with other whole transforms, so a property entry on the same path is
    // never taken for it.
    StreamBinding binding = {.path = CalculateTransformPath(transform, &root), .kind = kTransformPosition};
    binding.key = CreateTransformBinding(binding.path, kTransformPosition);
    const StreamBinding* known =
        std::find_if(m_Streams.begin(), m_Streams.end(),
                     [&](const StreamBinding& other)
                     { return other.kind == kTransformPosition && other.key.path == binding.key.path; });
    if (known != m_Streams.end())
        return {.version = kHandleIsNotResolved, .binding = int32_t(known - m_Streams.begin())};
    m_Streams.push_back(std::move(binding));
    return MakeHandle<TransformStreamHandle>(m_Streams);
}

/// Returns false for a type that the engine has no class for.
bool AnimatorHandleBindings::CreateKey(core::string_ref path, ScriptingClassPtr type, core::string_ref property,
                                       bool isObject, GenericBinding& key)
{
    // The key is written only on success. Callers must not add an entry when this returns false.
    const NativeTypeRecord* nativeType = type ? NativeTypeForScriptingClass(type) : nullptr;
    if (!nativeType)
        return false;
    const MonoScript* script = GetMonoScriptManager().FindMonoScriptForClass(type);
    key = GenericAnimationBindings::Get().Create(path, *nativeType, Object::PointerToID(script), property, isObject);
    return true;
}

// Finds out which type of value a property has. Integer and object curves say so in their key; for
// the rest the key is bound to the real transform, and the value type that comes back decides. A
// property that can't be bound gives kUnbound.
static uint32_t GetKind(const GenericBinding& key, Transform& transform)
{
    if (key.isIntCurve)
        return kDiscreteIntField;
    if (key.isPPtrCurve)
        return kObjectField;
    BoundCurve curve;
    const NativeTypeRecord* type = GenericAnimationBindings::Get().Bind(key, transform, curve);
    return type == &GetValueType(kFloatType)  ? kFloatField
           : type == &GetValueType(kBoolType) ? kBoolField
           : type == &GetValueType(kIntType)  ? kIntField
                                              : kUnbound;
}

PropertyStreamHandle AnimatorHandleBindings::BindStreamProperty(Transform& transform, const Transform& root,
                                                                ScriptingClassPtr type, core::string_ref property,
                                                                bool isObject)
{
    // Unlike transforms, properties aren't looked up first, so binding one twice makes two entries
    // with the same key. A property of kind kUnbound still gets its entry: it isn't among the
    // driven values, and resolving leaves its value at -1.
    StreamBinding binding = {.path = CalculateTransformPath(transform, &root), .property = core::string(property)};
    if (!CreateKey(binding.path, type, property, isObject, binding.key))
        return {.version = kHandleIsNotResolved};
    binding.kind = GetKind(binding.key, transform);
    m_Streams.push_back(std::move(binding));
    PropertyStreamHandle handle = MakeHandle<PropertyStreamHandle>(m_Streams);
    handle.kind = m_Streams.back().kind;
    return handle;
}

PropertyStreamHandle AnimatorHandleBindings::BindCustomStreamProperty(core::string_ref property, uint32_t kind)
{
    // Custom properties share one made-up path, so the hash of the name alone tells them apart.
    constexpr core::string_ref kPath = "/UserDefinedProperty";
    constexpr uint8_t kUserDefined = 40;
    StreamBinding binding = {.key = {.path = HashName(kPath),
                                     .attribute = HashName(property),
                                     .customType = kUserDefined,
                                     .isPPtrCurve = kind == kObjectField,
                                     .isIntCurve = kind == kDiscreteIntField},
                             .path = core::string(kPath),
                             .property = core::string(property),
                             .kind = kind};
    // The same name may be bound again only with the same kind. With "blend" bound as a float,
    // binding it as a float again adds a second entry with an equal key, while binding it as an
    // object is refused before the list changes.
    for (const StreamBinding& other : m_Streams)
        if (other.key.path == binding.key.path && other.key.attribute == binding.key.attribute && other.kind != kind)
        {
            LogWarning("Animation binding '%s' already exists as a different property type. Some properties might not "
                       "work as expected.",
                       binding.property.c_str());
            return {.version = kHandleIsNotResolved};
        }
    m_Streams.push_back(std::move(binding));
    PropertyStreamHandle handle = MakeHandle<PropertyStreamHandle>(m_Streams);
    handle.kind = kind;
    return handle;
}

TransformSceneHandle AnimatorHandleBindings::BindSceneTransform(Transform& transform)
{
    // Watched before it is stored, so that the raw pointer can't outlive the transform unnoticed.
    // The list may hold a transform several times, but it is watched only once.
    Watch(&transform);
    m_SceneTransforms.push_back(&transform);
    return MakeHandle<TransformSceneHandle>(m_SceneTransforms);
}

PropertySceneHandle AnimatorHandleBindings::BindSceneProperty(Transform& transform, ScriptingClassPtr type,
                                                              core::string_ref property, bool isObject)
{
    // The path is empty because the key is looked up from the transform itself, not from an
    // animator's root. Binding happens after the entry is in the list, as Bind fills the curve in
    // place. Its value stays 0 until ReadScene runs.
    SceneProperty binding = {.transform = &transform};
    if (!CreateKey("", type, property, isObject, binding.key))
        return {.isBound = true};
    Watch(&transform);
    m_SceneProperties.push_back(std::move(binding));
    Bind(m_SceneProperties.back());
    return MakeHandle<PropertySceneHandle>(m_SceneProperties);
}

void AnimatorHandleBindings::UnbindScene()
{
    // The objects hold a pointer to this instance as user data, so they have to let go of it
    // before the lists are cleared. The destructor relies on this too. Destroyed objects have
    // already left m_Watched and aren't touched here.
    for (Object* object : m_Watched)
        object->RemoveEvent(&OnObjectEvent, this);
    m_Watched.clear();
    m_SceneTransforms.clear();
    m_SceneProperties.clear();
}

// --- The pose ---

dynamic_array<GenericBinding> AnimatorHandleBindings::GetDrivenValues() const
{
    dynamic_array<GenericBinding> values(kMemTempAlloc);
    for (const StreamBinding& binding : m_Streams)
    {
        // Worked on as a copy, since the attribute is changed below. A transform's entry holds
        // only the position's key but stands for three values. One transform, one float property
        // and one unbound property thus give 3 + 1 + 0 = 4 values.
        GenericBinding value = binding.key;
        if (binding.kind != kUnbound)
            values.push_back(value);
        if (binding.kind != kTransformPosition)
            continue;
        value.attribute = kTransformRotation;
        values.push_back(value);
        value.attribute = kTransformScale;
        values.push_back(value);
    }
    return values;
}

static const Skeleton* GetSkeleton(const AvatarConstant* avatar)
{
    return avatar && avatar->GetNodeCount() ? &*avatar->m_AvatarSkeleton : nullptr;
}

/// Whether a binding needs a node of the skeleton. Properties of the object itself don't.
static bool NeedsNode(const AnimatorHandleBindings::StreamBinding& binding)
{
    // Keys without a type belong to no component, so there is no transform to look for.
    constexpr int32_t kNoType = -1;
    return binding.key.typeID != kNoType && (binding.kind == kTransformPosition || binding.key.path != 0);
}

bool AnimatorHandleBindings::HasTransformsOutside(const AvatarConstant* avatar) const
{
    // Without a skeleton, each binding that needs a node counts as missing.
    const Skeleton* skeleton = GetSkeleton(avatar);
    return std::any_of(m_Streams.begin(), m_Streams.end(),
                       [&](const StreamBinding& binding) {
                           return NeedsNode(binding) &&
                                  (!skeleton || SkeletonFindNode(*skeleton, binding.key.path) == -1);
                       });
}

// Returns the index of the first clip value that the binding's key drives, or -1. Objects are
// counted on from the integers: with 5 integers, the object at index 2 gets 7. Bool and int
// properties are searched among the floats; only discrete integers have a list of their own.
int32_t AnimatorHandleBindings::FindValue(const StreamBinding& binding, const ClipBindingSet& clips)
{
    const auto find = [&](const dynamic_array<GenericBinding>& bindings, size_t first)
    {
        for (size_t i = 0; i < bindings.size(); ++i)
            if (DriveSameValue(bindings[i], binding.key))
                return int32_t(first + i);
        return -1;
    };
    return binding.kind == kObjectField        ? find(clips.objects, clips.ints.size()) // they lie behind the others
           : binding.kind == kDiscreteIntField ? find(clips.ints, 0)
           : binding.kind != kUnbound          ? find(clips.floats, 0)
                                               : -1;
}

void AnimatorHandleBindings::ResolveStreams(const AnimatorEvaluationContext& context)
{
    const Skeleton* skeleton = GetSkeleton(context.avatar);
    for (StreamBinding& binding : m_Streams)
    {
        // Cleared first, so that an entry that fails below doesn't keep a place from an earlier
        // skeleton or set of clips.
        binding.value = binding.node = -1;
        if (!skeleton && NeedsNode(binding))
        {
            LogWarning("Could not resolve '%s' because the avatar is invalid. Please assign a valid Avatar or create "
                       "one with AvatarBuilder.",
                       binding.path.c_str());
            continue;
        }
        // For a property the node only proves that its transform exists; it isn't stored.
        // Transforms end up with a node, other properties with a value, never both. Single
        // properties of the Transform component are refused, as transforms are reached as a whole.
        // The context's clips must be set if other properties are bound.
        const int32_t node = skeleton ? SkeletonFindNode(*skeleton, binding.key.path) : -1;
        if (node == -1 && NeedsNode(binding))
        {
            LogWarning("Could not resolve '%s' because it is not a child Transform in the Animator hierarchy.",
                       binding.path.c_str());
            continue;
        }
        if (binding.kind == kTransformPosition)
            binding.node = node;
        else if (binding.key.typeID == Transform::kPersistentTypeID)
            LogWarning("Could not resolve '%s' for property %s", binding.path.c_str(), binding.property.c_str());
        else
            binding.value = FindValue(binding, *context.clips);
    }
}

// --- The scene ---

void AnimatorHandleBindings::Watch(Object* object)
{
    // Null is let through because an unbound curve has no target. The check for duplicates keeps
    // one callback for each object, which is what lets OnObjectEvent erase a single entry.
    if (!object || contains(m_Watched, object))
        return;
    object->AddEvent(&OnObjectEvent, this);
    m_Watched.push_back(object);
}

void AnimatorHandleBindings::OnObjectEvent(void* userData, Object* object, int32_t event)
{
    if (event != kObjectWillBeDestroyed)
        return;
    auto& bindings = *static_cast<AnimatorHandleBindings*>(userData);
    // Goes through the whole list, since a transform may have been bound more than once. Entries
    // are set to null and not removed: handles are indices, and removing one would shift those
    // behind it.
    for (Transform*& transform : bindings.m_SceneTransforms)
        if (transform == object)
            transform = nullptr;
    for (SceneProperty& property : bindings.m_SceneProperties)
    {
        // The transform and the curve's target may be different objects, such as a transform and a
        // component on it, so each is checked by itself.
        if (property.transform == object)
            property.transform = nullptr;
        if (property.curve.target == object)
            property.curve = {};
    }
    bindings.m_Watched.erase(std::find(bindings.m_Watched.begin(), bindings.m_Watched.end(), object));
}

void AnimatorHandleBindings::Bind(SceneProperty& property)
{
    // Cleared before and again after a failure, so that a property that can't be bound has no
    // target and ReadScene passes over it. The new target is watched as well, because it can be
    // destroyed before the transform is.
    property.curve = {};
    if (!property.transform || !GenericAnimationBindings::Get().Bind(property.key, *property.transform, property.curve))
        property.curve = {};
    Watch(property.curve.target);
}

void AnimatorHandleBindings::ResolveSceneProperty(int32_t binding)
{
    // Used only as a check of the range; an index that names no entry is ignored.
    if (FindSceneProperty(binding))
        Bind(m_SceneProperties[binding]);
}

void AnimatorHandleBindings::ResolveScene()
{
    for (SceneProperty& property : m_SceneProperties)
        Bind(property);
}

void AnimatorHandleBindings::ReadScene()
{
    // Called for its waiting alone; the result isn't needed. It comes before the properties are
    // read.
    for (const Transform* transform : m_SceneTransforms)
        if (transform)
            transform->GetTransformAccess();
    for (SceneProperty& property : m_SceneProperties)
    {
        const BoundCurve& curve = property.curve;
        // A property without a target keeps the value that was read last.
        if (!curve.target)
            continue;
        // Discrete integers come out of GetFloatValue as bits in a float. The integer 1 looks like
        // about 1.4e-45 there, and truncating that would give 0, hence the bit_cast below.
        // Ordinary floats are converted instead: 2.75 gives an intValue of 2.
        const bool hasInts = property.key.isPPtrCurve || (!curve.binding && curve.kind == kDiscreteIntField);
        if (!hasInts)
        {
            property.value = GetFloatValue(curve);
            property.intValue = TruncateToInt(property.value);
            continue;
        }
        // Taken over as integers: a float can't hold all of them.
        property.intValue =
            property.key.isPPtrCurve ? GetObjectValue(curve) : std::bit_cast<int32_t>(GetFloatValue(curve));
        property.value = float(property.intValue);
    }
}
