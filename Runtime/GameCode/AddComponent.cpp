/*
 * Adds components to game objects in two stages. ComponentCollector first follows the requirements
 * of native classes and script attributes recursively and either refuses the whole call or yields
 * a list with requirements ahead of what needs them. AddComponentInternal then creates, attaches
 * and awakes the entries one by one. Adding can run scripts that destroy the component or the game
 * object, so the code notes instance IDs beforehand and looks them up again after such steps. The
 * functions that take names, and those that make new game objects, all end up on this path.
 */
#include "Runtime/GameCode/AddComponent.h"

#include "Runtime/BaseClasses/ComponentRelations.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/ManagedHostAttribute.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Mono/ScriptClassAttributes.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

namespace
{
struct ComponentRequest
{
    // Compares native types only; two scripts look the same here, since both are requested as
    // MonoBehaviour.
    bool IsDerivedFrom(const NativeTypeRecord& other) const { return type->IsDerivedFrom(other); }

    const NativeTypeRecord* type;
    ScriptingClassPtr scriptClass; // null for native components
};

/// Works out what one call has to add. Changes nothing.
class ComponentCollector
{
public:
    ComponentCollector(const GameObject& gameObject, core::string* error) : m_GameObject(gameObject), m_Error(error) {}

    /// Returns false, with the reason, when anything of it may not be added.
    bool CollectComponentsToAdd(const ComponentRequest& request);

    const dynamic_array<ComponentRequest>& GetComponentsToAdd() const { return m_ToAdd; }

private:
    // Always returns false, so that a check can refuse and explain itself in one return statement.
    // The reason is appended, which keeps text the caller already had in the string.
    bool Refuse(const core::string& reason) const
    {
        if (m_Error)
            *m_Error += reason;
        return false;
    }

    template <class Predicate>
    bool IsAccepted(Predicate predicate) const
    {
        return std::ranges::any_of(m_Accepted, predicate);
    }

    bool CheckConflicts(const NativeTypeRecord& type) const;
    bool CheckDuplicates(const NativeTypeRecord& type) const;
    bool CollectNativeRequirements(const NativeTypeRecord& type);
    bool CheckRequiredTypeIsConcrete(const NativeTypeRecord& required) const;

    bool CheckScript(ScriptingClassPtr scriptClass) const;
    bool CheckScriptCanBeAdded(const MonoScript& script) const;
    bool CheckDisallowMultipleScript(ScriptingClassPtr scriptClass, const char* displayName) const;
    bool CollectScriptRequirements(ScriptingClassPtr scriptClass);
    bool HasComponentOfScriptingClass(ScriptingClassPtr scriptClass) const;

    const GameObject& m_GameObject;
    core::string* const m_Error;
    // A request enters this list before its requirements are examined and m_ToAdd after them. If A
    // requires B, this one reads A, B and m_ToAdd reads B, A.
    dynamic_array<ComponentRequest> m_Accepted{kMemTempAlloc}; // in the order of the questions
    dynamic_array<ComponentRequest> m_ToAdd{kMemTempAlloc};    // in the order of adding
};
} // namespace

// --- What native classes demand ---

bool ComponentCollector::CollectComponentsToAdd(const ComponentRequest& request)
{
    const NativeTypeRecord& type = *request.type;
    if (m_GameObject.IsDestroying())
        return Refuse("Can't add component to object that is being destroyed.");
    if (!type.IsDerivedFrom(Component::GetClassType()))
        return Refuse(core::Format("Can't add component because '%s' is not derived from Component.", type.className));
    if (!CheckConflicts(type) || !CheckDuplicates(type))
        return false;
    if (type.isAbstract)
        return Refuse(core::Format("Cannot add component of type '%s' because it is abstract. Add component of type "
                                   "that is derived from '%s' instead.",
                                   type.className, type.className));

    // Must happen before the requirements are collected: if A requires B and B requires A, B finds
    // A accepted here and the recursion ends.
    m_Accepted.push_back(request);
    if (!CollectNativeRequirements(type))
        return false;
    // The script checks apply only to types that can host a script, and only if a class was given.
    // They run after the native requirements, so those of the script land behind them in m_ToAdd.
    if (ManagedHostAttribute::Of(type) && request.scriptClass &&
        !(CheckScript(request.scriptClass) && CollectScriptRequirements(request.scriptClass)))
        return false;
    // Everything the request needs has been pushed by now, so it is added last.
    m_ToAdd.push_back(request);
    return true;
}

bool ComponentCollector::CheckConflicts(const NativeTypeRecord& type) const
{
    // Looks at the components already on the game object first, then at those accepted earlier in
    // this same call, which the game object can't know about yet.
    const dynamic_array<const NativeTypeRecord*>& conflicting = GetConflictingComponents(type);
    for (const NativeTypeRecord* other : conflicting)
        if (const Component* existing = m_GameObject.QueryComponentByType(*other))
            return Refuse(core::Format(
                "Can't add component '%s' to %s because it conflicts with the existing '%s' derived component!",
                type.className, m_GameObject.GetName(), existing->GetType().className));
    for (const NativeTypeRecord* other : conflicting)
        if (IsAccepted([&](const ComponentRequest& accepted) { return accepted.IsDerivedFrom(*other); }))
            return Refuse(
                core::Format("Can't add component '%s' to %s because it conflicts with the '%s' derived component!",
                             type.className, m_GameObject.GetName(), other->className));
    return true;
}

bool ComponentCollector::CheckDuplicates(const NativeTypeRecord& type) const
{
    const Component* existing = m_GameObject.QueryComponentByType(type);
    if (!existing || DoesComponentAllowMultipleInclusion(type))
        return true;
    // Gets here when, for instance, a plain Transform is requested while the game object has one
    // of a derived class. Only a transform of exactly the same type counts as a duplicate.
    if (type.IsDerivedFrom(Transform::GetClassType()) && &existing->GetType() != &type)
        return true; // the new transform replaces it
    return Refuse(
        core::Format("Can't add component '%s' to %s because such a component is already added to the game object!",
                     type.className, m_GameObject.GetName()));
}

bool ComponentCollector::CollectNativeRequirements(const NativeTypeRecord& type)
{
    for (const NativeTypeRecord* required : GetRequiredComponents(type))
    {
        // A derived component satisfies the requirement too, whether it is present already or
        // merely accepted in this call.
        if (m_GameObject.QueryComponentByType(*required) ||
            IsAccepted([&](const ComponentRequest& accepted) { return accepted.IsDerivedFrom(*required); }))
            continue;
        // The check for a concrete type comes first because its message lists the classes to
        // choose from, whereas CollectComponentsToAdd would only say that the type is abstract.
        if (!CheckRequiredTypeIsConcrete(*required) || !CollectComponentsToAdd({required, nullptr}))
            return false;
    }
    return true;
}

bool ComponentCollector::CheckRequiredTypeIsConcrete(const NativeTypeRecord& required) const
{
    if (!required.isAbstract)
        return true;
    dynamic_array<const NativeTypeRecord*> candidates(kMemTempAlloc);
    TypeRegistry::FindAllDerivedClasses(required, candidates, true);
    core::string names(kMemTempAlloc);
    // Builds a list such as 'A' or 'B': the first name gets just an opening quote, each later one
    // the word between.
    for (const NativeTypeRecord* candidate : candidates)
        names += (names.empty() ? "'" : " or '") + core::string(candidate->className) + "'";
    return Refuse(core::Format("Adding component failed. Add required component of type %s to the game object '%s' "
                               "first.",
                               names.c_str(), m_GameObject.GetName()));
}

// --- What attributes of scripts demand ---

static bool IsSameOrDerived(ScriptingClassPtr scriptClass, ScriptingClassPtr parent)
{
    // A null class counts as derived from nothing, so callers may pass on the class of an object
    // without checking it.
    return scriptClass && scripting_class_is_subclass_of(scriptClass, parent);
}

static const MonoScript* FindScript(ScriptingClassPtr scriptClass)
{
    return scriptClass ? GetMonoScriptManager().FindMonoScriptForClass(scriptClass) : nullptr;
}

/// A class without a script asset may be added all the same.
bool ComponentCollector::CheckScript(ScriptingClassPtr scriptClass) const
{
    const MonoScript* script = FindScript(scriptClass);
    // Without an asset there is no kind to check, but the limit on multiple components still
    // applies, with a substitute for the name.
    return (!script || CheckScriptCanBeAdded(*script)) &&
           CheckDisallowMultipleScript(scriptClass, script ? script->GetScriptClassName().c_str() : "<NULL>");
}

/// A message with a place for the script's name. Null when nothing speaks against it.
static const char* FindReasonAgainstScript(const MonoScript& script)
{
    // A script without a cache is treated like one whose class isn't initialized, so the cache is
    // never read through a null pointer.
    switch (script.GetCache() ? script.GetCache()->kind : kScriptClassNotInitialized)
    {
    case kScriptComponent:
    case kNativeClassExtension:
        return nullptr;
    case kScriptClassGeneric:
        return "Can't add script behaviour '%s'. Generic MonoBehaviours are not supported!";
    case kScriptClassInterface:
        return "Can't add script behaviour '%s'. The script can't be an interface!";
    case kScriptClassAbstract:
        return "Can't add script behaviour '%s'. The script class can't be abstract!";
    case kScriptClassDoesNotExist:
        return "Can't add script behaviour '%s'. The scripts file name does not match the name of the class defined in "
               "the script!";
    case kScriptClassNotInitialized:
        return "Script %s has not finished compilation yet. Please wait until compilation of the script has finished "
               "and try again.";
    default:
        return "Can't add script behaviour '%s'. The script needs to derive from MonoBehaviour!";
    }
}

bool ComponentCollector::CheckScriptCanBeAdded(const MonoScript& script) const
{
    const char* reason = FindReasonAgainstScript(script);
    // The reason serves as the format string, so each message must contain exactly one %s.
    return !reason || Refuse(core::Format(reason, script.GetName()));
}

bool ComponentCollector::CheckDisallowMultipleScript(ScriptingClassPtr scriptClass, const char* displayName) const
{
    // This may be a parent of the class. If Base disallows multiples and A and B derive from it,
    // adding B to an object with A yields Base here, and A is then found to derive from it.
    const ScriptingClassPtr single = GetParentTypeDisallowingMultipleInclusion(scriptClass);
    if (!single)
        return true;
    for (Component& component : m_GameObject.GetComponents())
    {
        if (!ManagedHostAttribute::Of(component.GetType()))
            continue;
        const ScriptingClassPtr existing = GetScriptingClassOfObject(component);
        if (!IsSameOrDerived(existing, single))
            continue;
        const char* existingName = scripting_class_get_name(existing);
        core::string reason = core::Format("Can't add '%s' to %s because a '%s' is already added to the game object!",
                                           displayName, m_GameObject.GetName(), existingName);
        // In the example with Base, the message so far names only A and B; this line tells the
        // user which shared parent sets the limit.
        if (existing != single)
            reason +=
                core::Format("\nA GameObject can only contain one '%s' component.", scripting_class_get_name(single));
        return Refuse(reason);
    }
    return true;
}

bool ComponentCollector::HasComponentOfScriptingClass(ScriptingClassPtr scriptClass) const
{
    // Native components are asked as well, since a script may require a class of the engine.
    for (const Component& component : m_GameObject.GetComponents())
        if (IsSameOrDerived(GetScriptingClassOfObject(component), scriptClass))
            return true;
    return false;
}

/// A class of the engine stands for its native class; any other must have a script asset. Without a type: neither.
static ComponentRequest ResolveRequiredClass(ScriptingClassPtr required)
{
    const char* nameSpace = scripting_class_get_namespace(required);
    // The second test includes the dot, so a namespace that merely starts with the same letters,
    // such as QuarnEngineTools, isn't taken for the engine's.
    if (core::EqualsIgnoringCase(nameSpace, "QuarnEngine") || core::BeginsWith(nameSpace, "QuarnEngine."))
    {
        const NativeTypeRecord* type = TypeRegistry::FindTypeByName(scripting_class_get_name(required));
        // A native type that is no component doesn't end the search; the class may still have a
        // script asset.
        if (type && type->IsDerivedFrom(Component::GetClassType()))
            return {type, nullptr};
    }
    const MonoScript* script = FindScript(required);
    return {script ? &MonoBehaviour::GetClassType() : nullptr, script ? script->GetClass() : nullptr};
}

bool ComponentCollector::CollectScriptRequirements(ScriptingClassPtr scriptClass)
{
    dynamic_array<ScriptingClassPtr> requirements(kMemTempAlloc);
    GetRequiredComponents(scriptClass, requirements);
    for (const ScriptingClassPtr required : requirements)
    {
        // Native requests carry no script class, so the scripting class that belongs to their type
        // is compared instead. That way a requirement is met by a derived class of either kind.
        const auto isRequired = [&](const ComponentRequest& accepted)
        {
            return IsSameOrDerived(
                accepted.scriptClass ? accepted.scriptClass : GetScriptingClassForNativeType(*accepted.type), required);
        };
        if (IsAccepted(isRequired) || HasComponentOfScriptingClass(required))
            continue;
        const ComponentRequest request = ResolveRequiredClass(required);
        // A required class that resolves to no type is skipped and doesn't refuse the request.
        if (request.type && (!CheckRequiredTypeIsConcrete(*request.type) || !CollectComponentsToAdd(request)))
            return false;
    }
    return true;
}

// --- Adding ---

static bool CanAddTransform(const GameObject& gameObject, const NativeTypeRecord& type, core::string& error)
{
    const Transform* existing = gameObject.GetTransform();
    if (!existing)
        return true;
    // While SetParent runs, the transform can't be exchanged. This is tested first and concerns
    // any existing transform, whatever type is requested.
    if (GetObjectExecutionRestrictions(existing->GetInstanceID()) & kParentChanges)
        error = core::Format("Can't replace the existing %s with a %s while executing SetParent.",
                             existing->GetType().className, type.className);
    else if (&type == &Transform::GetClassType() && &existing->GetType() == &type)
        error = core::Format("Can't add a %s component because one is already added.", type.className);
    // The result rests on the string alone, so the caller has to pass it in empty.
    return error.empty();
}

/// Returns false when scripts have destroyed the transform.
static bool AttachTransform(GameObject& gameObject, Transform& transform)
{
    // Read before attaching, because afterwards the transform may be gone and must not be touched
    // until the lookup below has found it.
    const int32_t instanceID = transform.GetInstanceID();
    // Must be asked before attaching, since afterwards the game object has a transform in either
    // case.
    const bool replaces = gameObject.GetTransform();
    if (replaces)
        gameObject.ReplaceTransformComponent(transform);
    else
        gameObject.AddComponentAtFront(transform);
    if (Object::FindLoaded(instanceID) != &transform)
        return false;
    if (replaces)
    {
        transform.ResetAfterReplacement();
        return true;
    }
    transform.Reset();
    transform.ResetFromComponents();
    return true;
}

// The type must be one that hosts scripts, as the attribute is dereferenced unchecked;
// AttachComponent calls this only under hasScript.
static void SetupScriptOfComponent(Component& component, ScriptingClassPtr scriptClass)
{
    ScriptHost& host = *ManagedHostAttribute::Of(component.GetType())->getHost(component);
    if (MonoScript* script = const_cast<MonoScript*>(FindScript(scriptClass)))
        host.SetScript(script);
    else
        host.SetScriptFromClass(scriptClass);
}

/// Returns false when scripts have destroyed the component.
static bool AttachComponent(GameObject& gameObject, Component& component, ScriptingClassPtr scriptClass)
{
    // Both values are taken while the component surely exists. Asking it for its type after a
    // script has destroyed it would read freed memory.
    const bool hasScript = ManagedHostAttribute::Of(component.GetType());
    const int32_t instanceID = component.GetInstanceID();
    gameObject.AppendComponent(component);
    // The component is already part of the game object when it gets its script.
    if (hasScript)
        SetupScriptOfComponent(component, scriptClass);
    // Comparing the address as well as finding the ID makes sure that it is still this very
    // object.
    if (Object::FindLoaded(instanceID) != &component)
        return false;
    component.Reset();
    component.ResetFromComponents();
    if (hasScript && s_ObjectDispatcherActive)
        ObjectDispatcher::ObjectCreated(&component);
    return true;
}

/// Returns false when that has destroyed the component.
static bool AwakeAddedComponent(GameObject& gameObject, Component& component)
{
    // The message and AwakeFromLoad may each end in the component's destruction, hence a lookup
    // after both. The change is reported only for a component that has survived them.
    const int32_t instanceID = component.GetInstanceID();
    gameObject.SendMessage(kOnDidAddComponent, MessageArgument(&component));
    if (Object::FindLoaded(instanceID) != &component)
        return false;
    component.AwakeFromLoad(kAwakeInstantiated);
    if (Object::FindLoaded(instanceID) != &component)
        return false;
    ReportObjectChanged(&component);
    return true;
}

static Component* CreateComponentOfType(const NativeTypeRecord& type)
{
    Object* component = Object::Produce(Component::GetClassType(), type, 0, kMemBaseObject, kCreateObjectDefault);
    if (component)
        component->Reset();
    return static_cast<Component*>(component);
}

static Component* AddSingleComponent(GameObject& gameObject, const ComponentRequest& request, core::string& error,
                                     bool dontAwake)
{
    const NativeTypeRecord& type = *request.type;
    const bool isTransform = type.IsDerivedFrom(Transform::GetClassType());
    // Tested before the component is created, so a refusal leaves no object behind.
    if (isTransform && !CanAddTransform(gameObject, type, error))
        return nullptr;
    Component* component = CreateComponentOfType(type);
    if (!component)
    {
        error = core::Format("Failure to create component of type '%s' (0x%08X)", type.className,
                             uint32_t(type.persistentTypeID));
        return nullptr;
    }

    // Transforms take their own way, as they replace the existing one or go to the front, while
    // other components are appended and may get a script.
    const bool isAttached = isTransform ? AttachTransform(gameObject, static_cast<Transform&>(*component))
                                        : AttachComponent(gameObject, *component, request.scriptClass);
    // Returns null without an error text: destruction by a script isn't reported as a failure.
    if (!isAttached)
        return nullptr;
    // With dontAwake the component comes back attached and reset, but no message is sent,
    // AwakeFromLoad isn't called and no change is reported.
    return dontAwake || AwakeAddedComponent(gameObject, *component) ? component : nullptr;
}

Component* GameObject::AddComponentInternal(const NativeTypeRecord* type, ScriptingClassPtr scriptClass,
                                            core::string* error, bool dontAwake, dynamic_array<PPtr<Component>>* added)
{
    if (!type)
        return nullptr;
    ComponentCollector collector(*this, error);
    // All checks are done before the first component is created, so a refused call leaves the game
    // object as it was.
    if (!collector.CollectComponentsToAdd({type, scriptClass}))
        return nullptr;

    const int32_t instanceID = GetInstanceID();
    Component* component = nullptr;
    for (const ComponentRequest& request : collector.GetComponentsToAdd())
    {
        // The lookup has to stand before IsDestroying, which may only be called on an object that
        // still exists.
        if (FindLoaded(instanceID) != this || IsDestroying())
            return nullptr; // the component before has destroyed the game object
        // A new string for each component, since CanAddTransform judges by its being empty and the
        // caller's string may already hold text.
        core::string componentError(kMemTempAlloc);
        component = AddSingleComponent(*this, request, componentError, dontAwake);
        if (error)
            *error += componentError;
        // Gets an entry for each component that was tried, null for one that failed or was
        // destroyed, in the order of adding.
        if (added)
            added->push_back(component);
    }
    // The last entry of the list is the requested component itself, so this is what the caller
    // asked for, not one of its requirements.
    return component;
}

Component* AddComponentByName(GameObject& gameObject, core::string_ref className, core::string* error, bool dontAwake,
                              dynamic_array<PPtr<Component>>* added)
{
    constexpr core::string_ref kPrefix = "QuarnEngine.";
    // Turns QuarnEngine.Light into Light, as types are looked up by their bare names. Names
    // without the prefix stay as they are.
    if (className.starts_with(kPrefix))
        className.remove_prefix(kPrefix.size());
    // The reference may point into a longer string, while the lookup needs a terminated one.
    const core::string name(className, kMemTempAlloc);

    const NativeTypeRecord* type = TypeRegistry::FindTypeByName(name.c_str());
    // A native component wins over a script of the same name. If the type is no component, scripts
    // are still tried, and the type is kept to choose the message below.
    if (type && type->IsDerivedFrom(Component::GetClassType()))
        return gameObject.AddComponentInternal(type, nullptr, error, dontAwake, added);
    // Scripts can be looked up only when there is a MonoManager; without one the name counts as
    // not found.
    if (const MonoScript* script = GetMonoManager() ? GetMonoScriptManager().FindMonoScriptByName(name) : nullptr)
        return gameObject.AddComponentInternal(&MonoBehaviour::GetClassType(), script->GetClass(), error, dontAwake,
                                               added);
    if (error)
        *error += core::Format(type ? "Can't add component because '%s' is not derived from Component."
                                    : "Can't add component because class '%s' doesn't exist!",
                               name.c_str());
    return nullptr;
}

void AddComponentsByNames(GameObject& gameObject, ComponentNames classNames)
{
    const int32_t instanceID = gameObject.GetInstanceID();
    for (const char* className : classNames)
    {
        // Checked before each name, since scripts of the component before may have destroyed the
        // game object. The remaining names are then dropped.
        if (Object::FindLoaded(instanceID) != &gameObject)
            return;
        core::string error(kMemTempAlloc);
        // Null with an empty error means that scripts destroyed something, which isn't worth a log
        // entry. The text is passed as an argument so that percent signs in names aren't read as
        // formats.
        if (!AddComponentByName(gameObject, className, &error) && !error.empty())
            LogError("%s", error.c_str());
    }
}

// --- New game objects ---

static GameObject* MakeGameObject()
{
    const NativeTypeRecord& type = GameObject::GetClassType();
    return static_cast<GameObject*>(Object::Produce(type, type, 0, kMemBaseObject, kCreateObjectDefault));
}

static GameObject* SetupNewGameObject(GameObject& gameObject, const char* name, bool activate,
                                      ComponentNames classNames)
{
    gameObject.Reset();
    gameObject.SetName(name);
    // The game object is awake, and active if wanted, before the first component is added, so
    // components join an object that is already set up.
    gameObject.AwakeFromLoad(kAwakeInstantiated);
    if (activate)
        gameObject.Activate();
    // Refers to the object by its ID, so that the return statement gives null instead of a
    // dangling pointer when a component's script has destroyed it.
    const PPtr<GameObject> reference(&gameObject);
    AddComponentsByNames(gameObject, classNames);
    return reference;
}

GameObject* CreateGameObjectWithComponents(const char* name, bool activate, uint32_t hideFlags,
                                           ComponentNames classNames)
{
    GameObject* gameObject = MakeGameObject();
    gameObject->SetHideFlags(hideFlags);
    return SetupNewGameObject(*gameObject, name, activate, classNames);
}

GameObject* CreateActiveGameObjectWithComponents(const char* name, ComponentNames classNames)
{
    return SetupNewGameObject(*MakeGameObject(), name, true, classNames);
}

GameObject* CreateGameObjectForScript(ScriptingObjectPtr wrapper, const char* name, ComponentNames classNames)
{
    GameObject* gameObject = MakeGameObject();
    // Attached before the setup, so that scripts run by the new components already meet the game
    // object with the wrapper the caller supplied.
    AttachManagedWrapper(wrapper, gameObject);
    return SetupNewGameObject(*gameObject, name, true, classNames);
}
