#include "Runtime/GameCode/FindObjects.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Serialize/PersistentManager.h"

static bool IsInSearchedScene(const Object& object, bool includeInactive)
{
    if (object.IsPersistent())
        return false;
    const GameObject* gameObject;
    if (object.Is<GameObject>())
        gameObject = static_cast<const GameObject*>(&object);
    else if (!object.Is<Component>() ||
             (object.Is<MonoBehaviour>() &&
              static_cast<const MonoBehaviour&>(object).GetScriptHost().IsScriptableObject()))
        return true;
    else
        gameObject = static_cast<const Component&>(object).GetGameObjectPtr();
    return includeInactive || (gameObject && gameObject->IsActive());
}

ScriptingArrayPtr FindObjectsOfTypeForScripting(ScriptingObjectPtr typeObject, FindObjectsMode mode,
                                                bool includeInactive, FindObjectsSortMode sortMode)
{
    const ScriptingClassPtr wanted = scripting_class_from_system_type(typeObject);
    if (!wanted)
    {
        LogError("FindAllObjectsOfType: Invalid Type");
        return nullptr;
    }
    const NativeTypeRecord* type = NativeTypeForScriptingClass(wanted);
    const char* className = scripting_class_get_name(wanted);
    if (!type)
    {
        LogError("FindAllObjectsOfType: The type has to be derived from QuarnEngine.Object. Type is %s.", className);
        return nullptr;
    }
    if (scripting_class_is_generic(wanted))
    {
        LogError("FindAllObjectsOfType: The type cannot be a generic type definition. Type is %s.", className);
        return nullptr;
    }

    dynamic_array<Object*> objects(kMemTempAlloc);
    Object::FindObjectsOfType(*type, objects, sortMode == kSortObjectsByInstanceID);
    const auto isFound = [&](Object* object)
    {
        if (mode != kFindEverything && object->HasHideFlag(kHideFlagSurvivesScenes))
            return false;
        if (mode == kFindSceneObjects && !IsInSearchedScene(*object, includeInactive))
            return false;
        // The native class of a script is that of all scripts.
        const ScriptingObjectPtr wrapper = GetOrCreateScriptingWrapper(object);
        return wrapper && scripting_class_is_subclass_of(scripting_object_get_class(wrapper), wanted);
    };
    uint32_t count = 0;
    for (Object* object : objects)
        if (isFound(object))
            objects[count++] = object;

    const ScriptingArrayPtr found = scripting_array_new(wanted, count);
    for (uint32_t i = 0; i < count; ++i)
        SetScriptingArrayElement(found, i, GetOrCreateScriptingWrapper(objects[i]));
    return found;
}

bool DoesObjectWithInstanceIDExist(int32_t instanceID)
{
    if (instanceID == 0)
        return false;
    {
        const ObjectRegistryLock lock(ObjectRegistryLock::kRead);
        if (Object::FindLoaded(instanceID))
            return true;
    }
    return GetPersistentManager()->IsObjectAvailable(instanceID);
}
