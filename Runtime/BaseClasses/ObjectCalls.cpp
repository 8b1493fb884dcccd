#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/GameCode/FindObjects.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Threads/CurrentThread.h"
#include "Runtime/Transform/Transform.h"

namespace
{
void CollectBehaviours(const GameObject& gameObject, dynamic_array<int32_t>& instanceIDs)
{
    for (const Behaviour& behaviour : gameObject.GetComponents<Behaviour>())
        instanceIDs.push_back(behaviour.GetInstanceID());
}

/// Objects that will be destroyed after this frame's updates get no more of them.
void DisableBeforeDestruction(const Object& object)
{
    dynamic_array<int32_t> behaviours(kMemTempAlloc);
    if (object.Is<Behaviour>())
        behaviours.push_back(object.GetInstanceID());
    else if (object.Is<GameObject>())
    {
        const auto& gameObject = static_cast<const GameObject&>(object);
        CollectBehaviours(gameObject, behaviours);
        if (const Transform* transform = gameObject.GetTransform())
            for (const Transform& child : transform->GetChildren())
                if (const GameObject* childObject = child.GetGameObjectPtr())
                    CollectBehaviours(*childObject, behaviours);
    }
    for (const int32_t instanceID : behaviours) // scripts hear of it, and may destroy any of them
        if (Object* behaviour = Object::FindLoaded(instanceID))
            static_cast<Behaviour*>(behaviour)->SetEnabled(false);
}

/// Scripts don't know the flag that guards what the engine still needs: it stays.
void SetHideFlags(Object& object, uint32_t hideFlags)
{
    constexpr uint32_t kGuard = kHideFlagIsResetting;
    object.SetHideFlags((hideFlags & ~kGuard) | (object.GetHideFlags() & kGuard));
}

void Destroy(Object* object, float delay)
{
    if (object && delay <= 0)
    {
        const int32_t instanceID = object->GetInstanceID();
        DisableBeforeDestruction(*object);
        object = Object::FindLoaded(instanceID);
    }
    if (object && CheckDestroyAllowedNow(*object))
        DestroyObjectDelayed(object, delay);
}

void DestroyImmediate(Object* object, bool allowDestroyingAssets)
{
    if (object && CheckDestroyAllowedNow(*object))
        DestroyObjectImmediate(object);
}

ScriptingArrayPtr FindObjectsOfType(ScriptingObjectPtr type, bool includeInactive)
{
    return FindObjectsOfTypeForScripting(type, kFindSceneObjects, includeInactive, kSortObjectsByInstanceID);
}

const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall("QuarnEngine.Object::GetOffsetOfInstanceIDInCPlusPlusObject",
                         [] { return int32_t(Object::GetInstanceIDOffset()); });
        BindInternalCall<&CurrentThread::IsMainThread>("QuarnEngine.Object::CurrentThreadIsMainThread");
        BindInternalCall<&Object::GetHideFlags>("QuarnEngine.Object::get_hideFlags");
        BindInternalCall<&SetHideFlags>("QuarnEngine.Object::set_hideFlags");
        BindInternalCall<&Object::IsPersistent>("QuarnEngine.Object::IsPersistent");
        BindInternalCall<&Object::GetName>("QuarnEngine.Object::GetName");
        BindInternalCall<&Object::SetName>("QuarnEngine.Object::SetName");
        BindInternalCall<&ObjectDebugName>("QuarnEngine.Object::ToString");
        BindInternalCall("QuarnEngine.Object::MarkDirty", [](Object& self) { ReportObjectChanged(&self); });

        BindInternalCall<&Destroy>("QuarnEngine.Object::Destroy");
        BindInternalCall<&DestroyImmediate>("QuarnEngine.Object::DestroyImmediate");
        BindInternalCall("QuarnEngine.Object::DontDestroyOnLoad",
                         [](Object& target) { GetSceneManager().DontDestroyOnLoad(target); });

        BindInternalCall("QuarnEngine.Object::Internal_CloneSingle",
                         [](Object& source) { return CloneObject(source); });
        BindInternalCall("QuarnEngine.Object::Internal_CloneSingleWithParent",
                         [](Object& source, Required<Transform> parent, bool inWorldSpace)
                         { return InstantiateObjectWithParent(source, parent, inWorldSpace); });
        BindInternalCall<&InstantiateObjectAt>("QuarnEngine.Object::Internal_InstantiateSingle_Injected");
        BindInternalCall(
            "QuarnEngine.Object::Internal_InstantiateSingleWithParent_Injected",
            [](Object& source, Required<Transform> parent, const Vector3f& position, const Quaternionf& rotation)
            { return InstantiateObjectWithParentAt(source, parent, position, rotation); });

        BindInternalCall<&FindObjectsOfType>("QuarnEngine.Object::FindObjectsOfType");
        BindInternalCall(
            "QuarnEngine.Object::FindObjectsByType",
            [](ScriptingObjectPtr type, int32_t includeInactive, FindObjectsSortMode sortMode)
            { return FindObjectsOfTypeForScripting(type, kFindSceneObjects, includeInactive != 0, sortMode); });
        BindInternalCall(
            "QuarnEngine.Object::FindObjectsOfTypeIncludingAssets", [](ScriptingObjectPtr type)
            { return FindObjectsOfTypeForScripting(type, kFindLoadedObjects, false, kSortObjectsByInstanceID); });
        BindInternalCall<&DoesObjectWithInstanceIDExist>("QuarnEngine.Object::DoesObjectWithInstanceIDExist");
        BindInternalCall<&Object::FindLoaded>("QuarnEngine.Object::FindObjectFromInstanceID");
        BindInternalCall<&Object::IDToPointer>("QuarnEngine.Object::ForceLoadFromInstanceID");
    });
} // namespace
