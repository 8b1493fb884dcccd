/*
 * Answers the calls that scripts make on game objects, components, behaviours and layer masks. The
 * Bind functions tie the full name of each script method to a native function, a member function
 * or a small lambda, and s_Calls hands them all over as one block. Calls on a component mostly
 * look up its game object first and then take the same path as calls on the game object itself.
 * Failures reach the script as an exception through the last parameter, or go to the log while the
 * call returns null or changes nothing.
 */
#include "Runtime/BaseClasses/TagManager.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/GameCode/ComponentQuery.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/GameObjectManager.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/GameCode/Primitives.h"
#include "Runtime/GameCode/ScriptMessages.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoScriptManager.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformPath.h"

namespace
{
// --- Tags, layers, scenes ---

core::string GetTag(const GameObject& self)
{
    // A tag number without a name, for instance one whose name is no longer defined, still gives
    // the script a readable text instead of an empty one.
    const core::string& name = GetTagManager().TagToName(int32_t(self.GetTag()));
    return name.empty() ? "Undefined" : name;
}

void SetTag(GameObject& self, const core::string& name)
{
    // An empty or undefined name is logged against this game object, which then keeps the tag it
    // had.
    const int32_t tag = TagFromStringOrLog(name, self);
    if (tag != -1)
        self.SetTag(uint32_t(tag));
}

bool CompareTag(const GameObject& self, const core::string& name)
{
    // An undefined name is logged and compares as -1, so the answer is false and the script goes
    // on without an exception.
    return TagFromStringOrLog(name, self) == int32_t(self.GetTag()); // no game object has the tag -1
}

ScriptingArrayPtr FindGameObjectsWithTag(const core::string& name, ScriptingExceptionPtr* exception)
{
    const int32_t tag = TagFromStringOrRaise(name, exception);
    // The matches are gathered first because the scripting array needs its length when it is
    // created. For an undefined tag nothing is gathered, and an array of length 0 is returned
    // beside the exception. Game objects that are not active are in no list and so are not found.
    dynamic_array<GameObject*> found(kMemTempAlloc);
    if (tag != -1)
        for (GameObject& gameObject : GetGameObjectManager().GetWithTag(uint32_t(tag)))
            found.push_back(&gameObject);

    const ScriptingArrayPtr array =
        scripting_array_new(GetScriptingClassForNativeType(GameObject::GetClassType()), found.size());
    for (uint32_t i = 0; i < found.size(); ++i)
        SetScriptingArrayElement(array, i, GetOrCreateScriptingWrapper(found[i]));
    return array;
}

GameObject* Find(const core::string& path)
{
    const Transform* transform = FindTransformWithAbsolutePath(path);
    return transform ? transform->GetGameObjectPtr() : nullptr;
}

int32_t GetSceneHandle(const GameObject& self)
{
    // 0 stands for no scene: either the game object has no transform, or its transform belongs to
    // none.
    const Transform* transform = self.GetTransform();
    const RuntimeScene* scene = transform ? transform->GetScene() : nullptr;
    return scene ? scene->GetHandle() : 0;
}

// --- Components. Those of a detached component are nobody's. ---

GameObject* GetOwner(const Component& self, ScriptingExceptionPtr* exception)
{
    // Null always comes with the exception set, so callers need only skip their work and return.
    // The exception takes effect once the call is back on the script side.
    GameObject* gameObject = self.GetGameObjectPtr();
    if (!gameObject)
        *exception = CreateNullReferenceException();
    return gameObject;
}

/// Scripts pass the address behind the variable that takes the component.
void StoreFastPathResult(ScriptingObjectPtr* behindResult, ScriptingObjectPtr component)
{
    // One element back is one pointer back. With 8-byte pointers, a variable at 0x1000 arrives
    // here as 0x1008, and the subtraction leads back to 0x1000. Passing the address of the
    // variable itself would overwrite whatever lies in front of it.
    StoreScriptingReference(behindResult - 1, component);
}

void GetComponentFastPath(const GameObject& self, ScriptingObjectPtr type, ScriptingObjectPtr* behindResult,
                          ScriptingExceptionPtr* exception)
{
    StoreFastPathResult(behindResult, ComponentQueryFastPath(self, type, exception));
}

void GetComponentFastPathOfComponent(const Component& self, ScriptingObjectPtr type, ScriptingObjectPtr* behindResult,
                                     ScriptingExceptionPtr* exception)
{
    const GameObject* owner = GetOwner(self, exception);
    // Null is stored even without an owner, so the script's variable is written on both paths and
    // does not keep an old value.
    StoreFastPathResult(behindResult, owner ? ComponentQueryFastPath(*owner, type, exception) : nullptr);
}

ScriptingObjectPtr GetComponent(const GameObject& self, ScriptingObjectPtr type, ScriptingExceptionPtr* exception)
{
    return ComponentQueryFastPath(self, type, exception);
}

ScriptingObjectPtr GetComponentInChildren(const GameObject& self, ScriptingObjectPtr type, bool includeInactive,
                                          ScriptingExceptionPtr* exception)
{
    // `upward` is left at its default here; setting it is all that tells the search through the
    // ancestors below from this one.
    return ComponentQuery{.gameObject = self,
                          .searchType = type,
                          .singleResult = true,
                          .recursive = true,
                          .includeInactive = includeInactive}
        .Execute(exception);
}

// Within this namespace the name hides the native GetComponentInParent of GameObjectQueries.h, so
// the binding further down takes this function without a cast.
ScriptingObjectPtr GetComponentInParent(const GameObject& self, ScriptingObjectPtr type, bool includeInactive,
                                        ScriptingExceptionPtr* exception)
{
    return ComponentQuery{.gameObject = self,
                          .searchType = type,
                          .singleResult = true,
                          .recursive = true,
                          .upward = true,
                          .includeInactive = includeInactive}
        .Execute(exception);
}

ScriptingObjectPtr GetComponents(const GameObject& self, ScriptingObjectPtr type, bool arrayOfSearchType,
                                 bool recursive, bool includeInactive, bool upward, ScriptingObjectPtr resultList,
                                 ScriptingExceptionPtr* exception)
{
    // The script side picks the kind of search through these flags, so one entry point serves
    // several script methods. `singleResult` is not set, as the caller wants all matches.
    return ComponentQuery{.gameObject = self,
                          .searchType = type,
                          .resultList = resultList,
                          .recursive = recursive,
                          .upward = upward,
                          .includeInactive = includeInactive,
                          .arrayOfSearchType = arrayOfSearchType}
        .Execute(exception);
}

void GetComponentsForList(const Component& self, ScriptingObjectPtr type, ScriptingObjectPtr resultList,
                          ScriptingExceptionPtr* exception)
{
    // The components reach the script through `resultList` alone, and what Execute returns is
    // dropped. For a detached component the query does not run at all and the list stays as it
    // was.
    if (const GameObject* owner = GetOwner(self, exception))
        ComponentQuery{.gameObject = *owner, .searchType = type, .resultList = resultList}.Execute(exception);
}

Transform* GetTransformOfComponent(const Component& self, ScriptingExceptionPtr* exception)
{
    // Does not go through GetOwner, because a detached component gets a message of its own here
    // instead of a null reference. A game object without a transform gives null and no exception.
    if (const GameObject* gameObject = self.GetGameObjectPtr())
        return gameObject->GetTransform();
    *exception = CreateQuarnException("The component is not attached to any game object!");
    return nullptr;
}

// --- Adding components ---

ScriptingObjectPtr AnswerAddedComponent(Component* component, int32_t gameObjectID, const core::string& error)
{
    // Adding a component can run scripts, and those may destroy the game object. That is why it
    // comes as an ID and is looked up again: if it is gone, the message is logged with 0 as its
    // context. The text goes through "%s" so that a percent sign in it is not taken for a format.
    if (!component && !error.empty())
        SubmitLogFormat(kLog, Object::FindLoaded(gameObjectID) ? gameObjectID : 0, __FILE__, __LINE__, "%s",
                        error.c_str());
    return GetOrCreateScriptingWrapper(component);
}

ScriptingObjectPtr AddComponentNamed(GameObject& self, const core::string& className)
{
    // Taken before the component is added, since `self` may no longer exist when the answer is put
    // together.
    const int32_t gameObjectID = self.GetInstanceID();
    core::string error(kMemTempAlloc);
    Component* component = AddComponentByName(self, className, &error);
    return AnswerAddedComponent(component, gameObjectID, error);
}

/// The class, of those from which a script derives, that stands for a native class and lets scripts extend it. Null for
/// classes of the engine itself, and for what is no script.
ScriptingClassPtr FindExtensionOfNativeClassAncestor(ScriptingClassPtr scriptClass)
{
    const CoreScriptingClasses& classes = GetCoreScriptingClasses();
    // The second test also makes the loop below end: a class that derives from Component is sure
    // to reach it through its parents.
    if (GetNativeTypeBoundToClass(scriptClass) || !scripting_class_is_subclass_of(scriptClass, classes.Component))
        return nullptr;
    ScriptingClassPtr found = nullptr;
    // Later matches overwrite earlier ones, so the one nearest to Component wins. For Door,
    // derived from Interactable, derived from MonoBehaviour, the first two do not match when they
    // lack the attribute, and MonoBehaviour is found. If Interactable had the attribute,
    // MonoBehaviour would still replace it.
    for (; scriptClass != classes.Component; scriptClass = scripting_class_get_parent(scriptClass))
        if (scriptClass == classes.MonoBehaviour ||
            scripting_class_has_attribute(scriptClass, classes.ExtensionOfNativeClassAttribute))
            found = scriptClass;
    return found;
}

// Sorts the wanted class into one of two kinds. A script class is added as the native type of its
// extension ancestor together with the script class; an engine class is added as the native type
// bound to it, with a null script class. Each way that ends without a type has logged its reason
// before null is returned.
ScriptingObjectPtr AddComponentWithType(GameObject& self, ScriptingObjectPtr typeObject)
{
    const int32_t gameObjectID = self.GetInstanceID();
    const ScriptingClassPtr wanted = scripting_class_from_system_type(typeObject);
    if (!wanted)
    {
        LogWarningObject(gameObjectID, "AddComponent asking for invalid type");
        return nullptr;
    }
    // Must be turned away by name: it is the base that scripts extend and has no behaviour of its
    // own to run.
    if (wanted == GetCoreScriptingClasses().MonoBehaviour)
    {
        LogErrorObject(gameObjectID, "AddComponent with MonoBehaviour is not allowed. Create a class that derives from "
                                     "MonoBehaviour and add it instead.");
        return nullptr;
    }

    const NativeTypeRecord* type = nullptr;
    ScriptingClassPtr scriptClass = nullptr;
    if (const ScriptingClassPtr extension = FindExtensionOfNativeClassAncestor(wanted))
    {
        scriptClass = wanted;
        // A class that has no MonoScript yet gets one now, so that it is there before the
        // component is added.
        if (!GetMonoScriptManager().FindMonoScriptForClass(wanted))
            GetMonoScriptManager().CreateMonoScriptForClass(wanted);
        // The native type is looked up by the name of the ancestor, not of the wanted class: for a
        // Door derived from MonoBehaviour the registry is asked for "MonoBehaviour".
        type = TypeRegistry::FindTypeByName(scripting_class_get_name(extension));
        if (!type)
            LogWarningObject(gameObjectID, "AddComponent asking for invalid type using [ExtensionOfNativeClass] in its "
                                           "ancestor but cannot be found in the assembly");
    }
    else
    {
        const char* name = scripting_class_get_name(wanted);
        type = GetNativeTypeBoundToClass(wanted);
        if (!type)
            LogWarningObject(gameObjectID, "AddComponent asking for \"%s\" which is not a Quarn engine type.", name);
        // Runs only when the class has no bound type. If the registry still knows a native type of
        // that name, the second warning names the assembly to list: a module name of "Physics"
        // gives "QuarnEngine.PhysicsModule.dll".
        if (const NativeTypeRecord* unbound = type ? nullptr : TypeRegistry::FindTypeByName(name))
            LogWarningObject(gameObjectID,
                             "The engine's %s has its script class in \"QuarnEngine.%sModule.dll\", which "
                             "'ScriptingAssemblies.json' must list.",
                             name, unbound->moduleName);
    }
    if (!type)
        return nullptr;
    core::string error(kMemTempAlloc);
    Component* component = self.AddComponentInternal(type, scriptClass, &error);
    return AnswerAddedComponent(component, gameObjectID, error);
}

/// The options are for the script side: whether somebody must answer.
template <auto kSend>
void BindMessage(const char* nameOfGameObject, const char* nameOfComponent)
{
    // kSend is a template argument, so the lambdas capture nothing and each sender gets functions
    // of its own. `options` goes unused but must stay in the parameter list, which has to match
    // the script method's declaration.
    BindInternalCall(nameOfGameObject, [](GameObject& self, const core::string& method, ScriptingObjectPtr value,
                                          int32_t options) { kSend(self, method, value); });
    BindInternalCall(nameOfComponent,
                     [](const Component& self, const core::string& method, ScriptingObjectPtr value, int32_t options,
                        ScriptingExceptionPtr* exception)
                     {
                         // A message sent to a component goes to its whole game object, not to
                         // that component alone.
                         if (GameObject* owner = GetOwner(self, exception))
                             kSend(*owner, method, value);
                     });
}

// The strings must match the names of the script methods exactly, and the parameters must match in
// order and type, for nothing here checks them against the script side.
void BindGameObject()
{
    BindInternalCall<&CreatePrimitive>("QuarnEngine.GameObject::CreatePrimitive");
    // A null name becomes "New Game Object", while an empty one is passed on as it is.
    BindInternalCall("QuarnEngine.GameObject::Internal_CreateGameObject",
                     [](ScriptingObjectPtr self, const core::string* name)
                     { CreateGameObjectForScript(self, name ? name->c_str() : "New Game Object", {"Transform"}); });
    BindInternalCall<&AddComponentNamed>("QuarnEngine.GameObject::AddComponentInternal");
    BindInternalCall<&AddComponentWithType>("QuarnEngine.GameObject::Internal_AddComponentWithType");
    BindInternalCall<&Find>("QuarnEngine.GameObject::Find");
    BindInternalCall<&GameObject::GetTransform>("QuarnEngine.GameObject::get_transform");
    BindInternalCall<&GameObject::GetLayer>("QuarnEngine.GameObject::get_layer");
    BindInternalCall<&GameObject::SetLayer>("QuarnEngine.GameObject::set_layer");
    // Answers for the whole hierarchy, just as get_activeInHierarchy does; the own flag alone is
    // what get_activeSelf reads.
    BindInternalCall<&GameObject::IsActive>("QuarnEngine.GameObject::get_active");
    BindInternalCall<&GameObject::SetActive>("QuarnEngine.GameObject::set_active");
    BindInternalCall<&GameObject::SetActive>("QuarnEngine.GameObject::SetActive");
    BindInternalCall<&GameObject::IsSelfActive>("QuarnEngine.GameObject::get_activeSelf");
    BindInternalCall<&GameObject::IsActive>("QuarnEngine.GameObject::get_activeInHierarchy");
    BindInternalCall<&GameObject::SetActiveRecursively>("QuarnEngine.GameObject::SetActiveRecursively");
    BindInternalCall<&GameObject::IsStatic>("QuarnEngine.GameObject::get_isStatic");
    BindInternalCall<&GameObject::SetIsStatic>("QuarnEngine.GameObject::set_isStatic");
    BindInternalCall<&GameObject::IsStaticBatchable>("QuarnEngine.GameObject::get_isStaticBatchable");
    BindInternalCall<&GetTag>("QuarnEngine.GameObject::get_tag");
    BindInternalCall<&SetTag>("QuarnEngine.GameObject::set_tag");
    BindInternalCall<&CompareTag>("QuarnEngine.GameObject::CompareTag");
    // For an undefined name the inner call sets the exception and gives -1, which the outer one
    // turns into null without searching.
    BindInternalCall("QuarnEngine.GameObject::FindGameObjectWithTag",
                     [](const core::string& name, ScriptingExceptionPtr* exception)
                     { return FindGameObjectWithTag(TagFromStringOrRaise(name, exception)); });
    BindInternalCall<&FindGameObjectsWithTag>("QuarnEngine.GameObject::FindGameObjectsWithTag");
    BindInternalCall("QuarnEngine.GameObject::get_scene_Injected",
                     [](const GameObject& self, int32_t& handle) { handle = GetSceneHandle(self); });
    BindInternalCall<&GameObject::GetSceneCullingMask>("QuarnEngine.GameObject::get_sceneCullingMask");

    BindInternalCall<&GetComponent>("QuarnEngine.GameObject::GetComponent");
    BindInternalCall<&GetComponent>("QuarnEngine.GameObject::TryGetComponentInternal");
    BindInternalCall<&GetComponentInChildren>("QuarnEngine.GameObject::GetComponentInChildren");
    BindInternalCall<&GetComponentInParent>("QuarnEngine.GameObject::GetComponentInParent");
    BindInternalCall<&GetComponents>("QuarnEngine.GameObject::GetComponentsInternal");
    BindInternalCall<&GetComponentFastPath>("QuarnEngine.GameObject::GetComponentFastPath");
    BindInternalCall<&GetComponentFastPath>("QuarnEngine.GameObject::TryGetComponentFastPath");
    BindInternalCall<&GetComponentByName>("QuarnEngine.GameObject::GetComponentByName");
}

ScriptingObjectPtr GetComponentByNameOfComponent(const Component& self, const core::string& typeName,
                                                 ScriptingExceptionPtr* exception)
{
    const GameObject* owner = GetOwner(self, exception);
    return owner ? GetComponentByName(*owner, typeName) : nullptr;
}

void BindComponent()
{
    BindInternalCall<&GetTransformOfComponent>("QuarnEngine.Component::get_transform");
    // Bound to the plain getter, so a detached component gives null here without an exception,
    // unlike get_transform above.
    BindInternalCall<&Component::GetGameObjectPtr>("QuarnEngine.Component::get_gameObject");
    BindInternalCall<&GetComponentFastPathOfComponent>("QuarnEngine.Component::GetComponentFastPath");
    BindInternalCall<&GetComponentByNameOfComponent>("QuarnEngine.Component::GetComponent");
    BindInternalCall<&GetComponentsForList>("QuarnEngine.Component::GetComponentsForListInternal");

    BindInternalCall("QuarnEngine.Behaviour::get_enabled", [](const Behaviour& self) { return self.GetEnabled(); });
    BindInternalCall("QuarnEngine.Behaviour::set_enabled",
                     [](Behaviour& self, bool enabled) { self.SetEnabled(enabled); });
    BindInternalCall<&Behaviour::IsAddedToManager>("QuarnEngine.Behaviour::get_isActiveAndEnabled");
}

// Nothing refers to this object by name; it exists so that its constructor receives the block of
// bindings.
const CoreInternalCalls s_Calls(
    []
    {
        BindGameObject();
        BindComponent();
        BindMessage<&GameObjectSendMessage>("QuarnEngine.GameObject::SendMessage",
                                            "QuarnEngine.Component::SendMessage");
        BindMessage<&GameObjectSendMessageUpwards>("QuarnEngine.GameObject::SendMessageUpwards",
                                                   "QuarnEngine.Component::SendMessageUpwards");
        BindMessage<&GameObjectBroadcastMessage>("QuarnEngine.GameObject::BroadcastMessage",
                                                 "QuarnEngine.Component::BroadcastMessage");
        BindInternalCall("QuarnEngine.LayerMask::LayerToName",
                         [](int32_t layer) { return GetTagManager().LayerToName(uint32_t(layer)); });
        BindInternalCall("QuarnEngine.LayerMask::NameToLayer",
                         [](const core::string& name) { return GetTagManager().NameToLayer(name); });
    });
} // namespace
