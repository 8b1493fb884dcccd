/*
 * Answers questions that much of the engine asks about game objects: which one has a tag, what
 * lies below or above it, which components it has and what to call it in messages. Tag searches
 * turn a name into a number first and then walk the lists of GameObjectManager, so they see active
 * game objects only. Searches through the hierarchy go by transforms instead and also reach
 * inactive ones unless told otherwise. ResetComponentGuarded is the one function here that changes
 * a component.
 */
#include "Runtime/GameCode/GameObjectQueries.h"

#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/BaseClasses/TagManager.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/GameObjectManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformPath.h"

static constexpr char kNoTagName[] = "Tag: tag name is null or empty.";
static constexpr char kUnknownTag[] = "Tag: %s is not defined.";

int32_t TagFromStringOrRaise(core::string_ref name, ScriptingExceptionPtr* exception)
{
    // An empty name is not looked up and has its own message, so one exception at most is set.
    // Callers must still check for -1, as the function returns normally.
    const int32_t tag = name.empty() ? -1 : GetTagManager().NameToTag(name);
    if (name.empty())
        *exception = CreateArgumentException(kNoTagName);
    else if (tag == -1)
        *exception = CreateQuarnException(kUnknownTag, core::string(name).c_str());
    return tag;
}

int32_t TagFromStringOrLog(core::string_ref name, const Object& context)
{
    const int32_t tag = name.empty() ? -1 : GetTagManager().NameToTag(name);
    if (name.empty())
        LogErrorObject(context.GetInstanceID(), kNoTagName);
    else if (tag == -1)
        LogErrorObject(context.GetInstanceID(), kUnknownTag, core::string(name).c_str());
    // Same result as the raising version, but the script goes on, with the message tied to
    // `context`.
    return tag;
}

GameObject* FindGameObjectWithTag(int32_t tag)
{
    // The loop returns on its first step, so it merely takes the head of the list. Tag 0 is
    // accepted and gives the first game object without a tag.
    if (tag != -1)
        for (GameObject& gameObject : GetGameObjectManager().GetWithTag(uint32_t(tag)))
            return &gameObject;
    return nullptr;
}

Camera* FindMainCamera()
{
    constexpr uint32_t kMainCameraTag = 5;
    // A tagged game object without a camera, or with a disabled one, is passed over and the search
    // goes on to the next.
    for (GameObject& gameObject : GetGameObjectManager().GetWithTag(kMainCameraTag))
        if (Camera* camera = gameObject.GetComponent<Camera>(); camera && camera->GetEnabled())
            return camera;
    return nullptr;
}

// The result is a copy of the pointers, so callers may change the hierarchy while they walk it. It
// does not keep the game objects alive.
dynamic_array<GameObject*> GetSubtree(const GameObject& root)
{
    dynamic_array<GameObject*> subtree(kMemTempAlloc);
    if (const Transform* transform = root.GetTransform())
    {
        const TransformAccess access = transform->GetTransformAccess();
        access.hierarchy->ForEachInSubtree(access.index,
                                           [&](uint32_t slot)
                                           {
                                               Transform* next = access.hierarchy->transformPointers[slot];
                                               // A transform without a game object is left out, but
                                               // those below it are still visited.
                                               if (GameObject* gameObject = next->GetGameObjectPtr())
                                                   subtree.push_back(gameObject);
                                           });
    }
    else
        subtree.push_back(const_cast<GameObject*>(&root));
    return subtree;
}

Component* GetComponentInParent(const GameObject& gameObject, const NativeTypeRecord& type)
{
    // Starts with the game object itself and does not ask whether any of them is active.
    for (const GameObject* next = &gameObject; next;)
    {
        if (Component* component = next->QueryComponentByType(type))
            return component;
        const Transform* transform = next->GetTransform();
        const Transform* parent = transform ? transform->GetParent() : nullptr;
        next = parent ? parent->GetGameObjectPtr() : nullptr;
    }
    return nullptr;
}

void GetComponentsInChildren(const GameObject& gameObject, const NativeTypeRecord& type,
                             dynamic_array<Component*>& components, bool includeInactive)
{
    // Appends without clearing, so several searches can fill one array.
    for (const GameObject* next : GetSubtree(gameObject))
        if (includeInactive || next->IsActive())
            for (Component& component : next->GetComponents())
                if (component.IsDerivedFrom(type))
                    components.push_back(&component);
}

Component* FindComponentOfTypeOrScript(const GameObject& gameObject, const NativeTypeRecord& type,
                                       const MonoScript* script, bool allowDerived)
{
    // Compares the address of the type record, so only MonoBehaviour itself leads to the
    // comparison of scripts. For any other type `script` and `allowDerived` are ignored.
    if (&type != &MonoBehaviour::GetClassType())
        return gameObject.QueryComponentByType(type);
    // Without a script class there is nothing to compare, and null is better than an arbitrary
    // script component.
    const ScriptingClassPtr wanted = script ? script->GetClass() : nullptr;
    if (!wanted)
        return nullptr;
    for (MonoBehaviour& behaviour : gameObject.GetComponents<MonoBehaviour>())
    {
        const ScriptingClassPtr scriptClass = behaviour.GetScriptClass();
        if (scriptClass == wanted ||
            (allowDerived && scriptClass && scripting_class_is_subclass_of(scriptClass, wanted)))
            return &behaviour;
    }
    return nullptr;
}

uint32_t CountComponentsOfType(const GameObject& gameObject, const NativeTypeRecord& type)
{
    uint32_t count = 0;
    // The bool adds 0 or 1: a Transform, a BoxCollider and a SphereCollider count as 2 when asked
    // for Collider.
    for (const Component& component : gameObject.GetComponents())
        count += component.IsDerivedFrom(type);
    return count;
}

core::string ObjectDebugName(const Object* object)
{
    if (!object)
        return "null";
    // Every script component has the same native type, so its name would say little; the class of
    // the script is given instead.
    const core::string className =
        object->Is<MonoBehaviour>()
            ? static_cast<const MonoBehaviour*>(object)->GetScriptHost().GetScriptFullClassName()
            : core::Format("QuarnEngine.%s", object->GetType().className);
    return core::Format("%s (%s)", object->GetName(), className.c_str());
}

core::string GetHierarchyPath(const Object& object)
{
    const GameObject* gameObject = nullptr;
    if (object.Is<GameObject>())
        gameObject = static_cast<const GameObject*>(&object);
    else if (object.Is<Component>())
        gameObject = static_cast<const Component&>(object).GetGameObjectPtr();
    // A detached component or a game object without a transform ends here with an empty path.
    const Transform* transform = gameObject ? gameObject->GetTransform() : nullptr;
    return transform ? CalculateTransformPath(*transform, nullptr) : core::string();
}

core::string GetSceneHierarchyPathText(const Object& object)
{
    const core::string path = GetHierarchyPath(object);
    return path.empty() ? path : core::Format("Scene hierarchy path \"%s\"", path.c_str());
}

void ResetComponentGuarded(Component& component)
{
    const uint32_t hideFlags = component.GetHideFlags();
    component.SetHideFlags(hideFlags | kHideFlagIsResetting);
    component.Reset();
    component.ResetFromComponents();
    // Puts back the saved flags as a whole, so changes that the reset callbacks made to them are
    // lost. This comes before the awakening, which must not see the component as still resetting.
    component.SetHideFlags(hideFlags);
    ReportObjectChanged(&component);
    component.AwakeFromLoad(kAwakeDefault); // last: scripts may destroy it
}
