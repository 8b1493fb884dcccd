/*
 * Turns the names in a clip into hashed bindings, and those into pointers to live values. Create()
 * settles what needs the attribute's text, such as whether a field is discrete and which custom
 * binding takes it. Bind() later has only hashes and IDs: it finds the component, then asks the
 * custom binding or looks the hash up in a table of the class's fields. Tables are built at the
 * first binding to a class and kept, those of scripts until ForgetScripts(). Custom bindings must
 * be registered before Create() and Bind() can use them.
 */
#include "Modules/Animation/Binding/GenericAnimationBindings.h"

#include "Modules/Animation/Human/HumanCurveNames.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/BaseClasses/ValueTypes.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/Mono/ManagedHostAttribute.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Transform/Transform.h"

static constexpr core::string_ref kManagedReferences = "managedReferences[";

GenericAnimationBindings* GenericAnimationBindings::s_Instance;

GenericAnimationBindings::GenericAnimationBindings()
{
    s_Instance = this;
    // The callbacks are registered once, however many instances follow each other. They therefore
    // go through s_Instance, which is null between instances, instead of capturing this.
    static const bool s_IsTold = []
    {
        RegisterScriptingClassCacheCallbacks([] {},
                                             []
                                             {
                                                 if (s_Instance)
                                                     s_Instance->ForgetScripts();
                                             });
        return true;
    }();
    (void)s_IsTold;
}

GenericAnimationBindings::~GenericAnimationBindings()
{
    s_Instance = nullptr;
}

void GenericAnimationBindings::ForgetScripts()
{
    // These tables are keyed by class pointers and hold offsets into script objects, and neither
    // outlasts the classes. The tables of native types do not depend on scripts and stay.
    m_ScriptFields.clear();
    m_ReferencedFields.clear();
}

void GenericAnimationBindings::RegisterCustomBinding(const NativeTypeRecord& type, uint32_t index,
                                                     const AnimationBindingInterface& binding)
{
    // The index must be from 1 to 41: the array has kCustomTypeCount entries, and to Bind() a
    // customType of 0 means that there is no custom binding. Several types may share an index, but
    // the last binding registered for it serves them all. Only its address is kept, so it must
    // live as long as it can be used here.
    m_Registrations.push_back({&type, index});
    m_CustomBindings[index] = &binding;
}

static const MonoScript* FindScript(int32_t scriptID)
{
    return PPtr<MonoScript>(scriptID);
}

bool IsAnimatorClass(const NativeTypeRecord* type)
{
    return type && type->persistentTypeID == kAnimatorTypeID;
}

bool GenericBindingIsAnimatorParameter(const GenericBinding& binding)
{
    return binding.typeID == kAnimatorTypeID && binding.customType == kAnimatorValueBinding;
}

bool IsDiscreteScriptField(int32_t scriptID, core::string_ref attribute, const NativeTypeRecord* type)
{
    // Only script components have a script to look in, so null and other types are answered before
    // the script ID is used.
    if (!type || !type->IsDerivedFrom(MonoBehaviour::GetClassType()))
        return false;
    const MonoScript* script = FindScript(scriptID);
    return script && script->GetClass() && IsDiscreteField(script->GetClass(), attribute);
}

static bool IsManagedReferencePath(int32_t scriptID, core::string_ref attribute, const NativeTypeRecord& type)
{
    if (attribute.substr(0, kManagedReferences.size()) != kManagedReferences ||
        !(type.IsDerivedFrom(MonoBehaviour::GetClassType()) || ManagedHostAttribute::Of(type)))
        return false;
    const MonoScript* script = FindScript(scriptID);
    return script && script->GetClass();
}

GenericBinding CreateTransformBinding(core::string_ref path, AnimatedPropertyKind kind)
{
    return {.path = HashName(path), .attribute = kind, .typeID = Transform::kPersistentTypeID};
}

GenericBinding GenericAnimationBindings::Create(core::string_ref path, const NativeTypeRecord& type, int32_t scriptID,
                                                core::string_ref attribute, bool isPPtrCurve) const
{
    GenericBinding binding = {.path = HashName(path),
                              .attribute = HashName(attribute),
                              .script = scriptID,
                              .typeID = type.persistentTypeID,
                              .isPPtrCurve = isPPtrCurve};
    if (!isPPtrCurve)
    {
        binding.isIntCurve = IsDiscreteScriptField(scriptID, attribute, &type);
        binding.isSerializeReferenceCurve = IsManagedReferencePath(scriptID, attribute, type);
    }

    if (IsAnimatorClass(&type) && !isPPtrCurve)
    {
        // For a human curve its index replaces the hash: a result of 5 makes the attribute 5.
        // Returning here keeps registered bindings from claiming the curve.
        if (const int32_t value = FindHumanCurveByHash(binding.attribute); value != -1)
        {
            binding.attribute = uint32_t(value);
            binding.customType = kAnimatorValueBinding;
            return binding;
        }
    }
    // The first registration whose class fits and whose binding accepts the attribute wins, so the
    // order of registration matters. If none does, customType stays 0 and Bind() looks in the
    // stored fields.
    for (const Registration& registration : m_Registrations)
    {
        if (type.IsDerivedFrom(*registration.type) &&
            m_CustomBindings[registration.index]->GenerateBinding(attribute, isPPtrCurve, binding))
        {
            binding.customType = uint8_t(registration.index);
            break;
        }
    }
    return binding;
}

/// The script's own class is preferred to one derived from it.
static Component* FindScriptComponent(const GameObject& gameObject, int32_t scriptID)
{
    const MonoScript* script = FindScript(scriptID);
    if (!script)
        return nullptr;
    const NativeTypeRecord& type = MonoBehaviour::GetClassType();
    Component* component = FindComponentOfTypeOrScript(gameObject, type, script, false);
    return component ? component : FindComponentOfTypeOrScript(gameObject, type, script, true);
}

static Component* FindComponent(const GameObject& gameObject, const GenericBinding& binding)
{
    // Script bindings carry the type ID of MonoBehaviour whatever their class, so only the script
    // ID tells them apart.
    if (binding.typeID == MonoBehaviour::kPersistentTypeID)
        return FindScriptComponent(gameObject, binding.script);
    const NativeTypeRecord* type = TypeRegistry::FindTypeByPersistentTypeID(binding.typeID);
    return type ? gameObject.QueryComponentByType(*type) : nullptr;
}

const NativeTypeRecord* GenericAnimationBindings::Bind(const GenericBinding& binding, Transform& transform,
                                                       BoundCurve& curve)
{
    GameObject& gameObject = transform.GetGameObject();
    if (binding.customType != 0)
        return BindCustom(binding, gameObject, curve);
    if (binding.typeID == kAnimatorTypeID)
        return &GetValueType(kFloatType);

    // From here on, a failure leaves the curve empty. BindCustom() instead leaves it untouched
    // when it fails.
    curve = {};
    if (binding.typeID == GameObject::kPersistentTypeID)
    {
        // A clip that switched off its own player could never switch it on again.
        static const uint32_t s_IsActive = HashName("m_IsActive");
        if (binding.attribute != s_IsActive || binding.path == HashName(""))
            return nullptr;
        curve = {.target = &gameObject, .kind = kGameObjectActive};
        return &GetValueType(kBoolType);
    }
    const bool isScript = binding.typeID == MonoBehaviour::kPersistentTypeID || binding.isSerializeReferenceCurve;
    Component* component =
        isScript ? FindScriptComponent(gameObject, binding.script) : FindComponent(gameObject, binding);
    if (!component)
        return nullptr;
    return isScript ? BindScriptField(*component, binding, curve)
                    : BindNativeField(*component, binding.attribute, binding.isPPtrCurve, curve);
}

const NativeTypeRecord* GenericAnimationBindings::BindCustom(const GenericBinding& binding,
                                                             const GameObject& gameObject, BoundCurve& curve)
{
    // The numbers come from a file, and may not fit together: the binding of lights knows nothing of other classes.
    const AnimationBindingInterface* custom =
        binding.customType < kCustomTypeCount ? m_CustomBindings[binding.customType] : nullptr;
    Component* component = custom ? FindComponent(gameObject, binding) : nullptr;
    // This dereferences the component unchecked, so the null test below must stay in front of
    // none_of().
    const auto isForComponent = [&](const Registration& registration)
    { return registration.index == binding.customType && component->IsDerivedFrom(*registration.type); };
    if (!component || std::none_of(m_Registrations.begin(), m_Registrations.end(), isForComponent))
        return nullptr;
    // Built aside, so that the caller's curve changes only if the custom binding accepts.
    BoundCurve bound = {.target = component, .binding = custom};
    const NativeTypeRecord* valueType = custom->BindValue(*component, binding, bound.propertyIndex);
    if (valueType)
        curve = std::move(bound);
    return valueType;
}

// Points the curve at the base plus the field's offset: an offset of 24 gives the address 24 bytes
// into the base. The target may be another object: for scripts, the base is the script object and
// the target its component, which is the one to be watched and notified. SetObjectValue() later
// uses the property index to refuse objects of other classes. Returns null and leaves the curve
// alone when there is no field or it holds the other sort of value.
static const NativeTypeRecord* BindToField(const AnimatableField* field, void* base, Object& target, bool isPPtrCurve,
                                           BoundCurve& curve)
{
    const NativeTypeRecord* valueType = field ? GetValueTypeOfField(*field, isPPtrCurve) : nullptr;
    if (valueType) // for objects, the property tells which may be there
        curve = {.propertyIndex = valueType->runtimeTypeIndex,
                 .target = &target,
                 .kind = field->kind,
                 .value = static_cast<char*>(base) + field->offset};
    return valueType;
}

const NativeTypeRecord* GenericAnimationBindings::BindNativeField(Object& object, uint32_t attribute, bool isPPtrCurve,
                                                                  BoundCurve& curve)
{
    // One table serves all objects of this exact type, so the offsets found with the first object
    // must hold for the rest.
    auto [table, isNew] = m_NativeFields.try_emplace(&object.GetType());
    if (isNew)
        table->second = AnimatableFieldTable::ForNativeObject(object);
    return BindToField(table->second.Find(attribute), &object, object, isPPtrCurve, curve);
}

static ScriptHost* GetScriptHost(Object& object)
{
    const ManagedHostAttribute* attribute = ManagedHostAttribute::Of(object.GetType());
    return attribute ? attribute->getHost(object) : nullptr;
}

const NativeTypeRecord* GenericAnimationBindings::BindScriptField(Object& object, const GenericBinding& binding,
                                                                  BoundCurve& curve)
{
    ScriptHost* host = GetScriptHost(object);
    const ScriptingObjectPtr instance = host ? host->GetInstance() : nullptr;
    if (!instance)
        return nullptr;
    if (binding.isSerializeReferenceCurve)
    {
        return BindReferencedField(object, *host, binding, curve);
    }
    auto [table, isNew] = m_ScriptFields.try_emplace(host->GetClass());
    if (isNew)
        table->second = AnimatableFieldTable::ForScript(object, host->GetClass());
    return BindToField(table->second.Find(binding.attribute), instance, object, binding.isPPtrCurve, curve);
}

/// The script may drop its reference at any time, so the binding keeps the object alive.
static std::shared_ptr<const void> KeepAlive(ScriptingObjectPtr object)
{
    // The shared pointer does not own the object's memory. It exists for its deleter, which
    // releases the strong handle when the last copy of the pointer goes.
    ScriptingGCHandle handle;
    handle.AcquireStrong(object);
    return std::shared_ptr<const void>(object, [handle](const void*) mutable { handle.Release(); });
}

const NativeTypeRecord* GenericAnimationBindings::BindReferencedField(Object& target, ScriptHost& host,
                                                                      const GenericBinding& binding, BoundCurve& curve)
{
    const std::unique_ptr<ManagedReferenceRegistry>& references = host.GetReferences();
    if (!references)
        return nullptr;
    // The binding does not carry the reference ID by itself, only a hash of a path that includes
    // it. So each referenced object is tried until the table of one has that hash with a fitting
    // type.
    for (const RefId id : references->GetRefIds())
    {
        const ScriptingObjectPtr object = references->GetObject(id);
        if (!object)
            continue;
        // The ID is in the key because it is in the hashed paths: two objects of one class with
        // the IDs 3 and 4 need separate tables. The class is there too, as another component may
        // use the same ID for an object of another class.
        auto [table, isNew] = m_ReferencedFields.try_emplace({id, scripting_object_get_class(object)});
        if (isNew)
            table->second = AnimatableFieldTable::ForReferencedObject(object, id);
        const NativeTypeRecord* valueType =
            BindToField(table->second.Find(binding.attribute), object, target, binding.isPPtrCurve, curve);
        if (!valueType)
            continue;
        // Must follow BindToField(), which assigns the whole curve and would drop the handle.
        curve.keepAlive = KeepAlive(object);
        return valueType;
    }
    return nullptr;
}
