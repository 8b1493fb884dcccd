#include "Runtime/Mono/ScriptingWrappers.h"

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Jobs/JobBlocks.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Threads/Mutex.h"

namespace
{
Mutex s_WrapperMutex; // held while a wrapper is made and bound
}

ScriptingObjectPtr GetCachedScriptingObject(Object* object)
{
    return object ? object->GetScriptingHandle().GetKeptAlive() : nullptr;
}

ScriptingObjectPtr GetOrCreateScriptingWrapper(Object* object)
{
    if (const ScriptingObjectPtr wrapper = GetCachedScriptingObject(object))
        return wrapper;
    if (!object || object->IsScriptInstance()) // that one is made by its script, never as a mere wrapper
        return nullptr;

    Mutex::AutoLock lock(s_WrapperMutex);
    if (const ScriptingObjectPtr wrapper = GetCachedScriptingObject(object)) // another thread was quicker
        return wrapper;
    const ScriptingClassPtr scriptClass = GetScriptingClassForNativeType(object->GetType());
    return scriptClass ? AttachManagedWrapper(scripting_object_new(scriptClass), object) : nullptr;
}

ScriptingObjectPtr AttachManagedWrapper(ScriptingObjectPtr wrapper, Object* object)
{
    if (const ScriptingObjectPtr bound = GetCachedScriptingObject(object))
        return bound;
    SetCachedPtrOnScriptingWrapper(wrapper, object);
    object->SetCachedScriptingObject(wrapper);
    return wrapper;
}

ScriptingClassPtr GetScriptingClassOfObject(const Object& object)
{
    const ScriptingObjectPtr wrapper = object.GetScriptingHandle().Resolve();
    return wrapper ? scripting_object_get_class(wrapper) : GetScriptingClassForNativeType(object.GetType());
}

ScriptingClassPtr GetScriptingClassForNativeType(const NativeTypeRecord& type)
{
    if (&type == &Object::GetClassType())
        return GetCoreScriptingClasses().Object;
    for (const NativeTypeRecord* each = &type; each != &Object::GetClassType(); each = each->base)
        if (const ScriptingClassPtr scriptClass = GetMonoManager()->GetClassForNativeType(*each))
            return scriptClass;
    return nullptr;
}

ScriptingObjectPtr CreateScriptingInstanceForNativeType(const NativeTypeRecord& type)
{
    const ScriptingClassPtr scriptClass = GetScriptingClassForNativeType(type);
    return scriptClass ? scripting_object_new(scriptClass) : nullptr;
}

ScriptingObjectPtr GetOrCreateHandleOwnedWrapper(ScriptingGCHandle& handle, ScriptingClassPtr scriptClass)
{
    if (const ScriptingObjectPtr present = handle.Resolve())
        return present;
    handle.ReleaseAndClear();
    const ScriptingObjectPtr created = scripting_object_new(scriptClass);
    handle.AcquireStrong(created);
    GetScriptingObjectData<ScriptingGCHandle*>(created) = &handle;
    return created;
}

const NativeTypeRecord* GetNativeTypeBoundToClass(ScriptingClassPtr scriptClass)
{
    static const int s_Offset = trenox_class_get_userdata_offset();
    return *reinterpret_cast<const NativeTypeRecord* const*>(reinterpret_cast<const char*>(scriptClass) + s_Offset);
}

const NativeTypeRecord* NativeTypeForScriptingClass(ScriptingClassPtr scriptClass)
{
    const ScriptingClassPtr objectClass = GetCoreScriptingClasses().Object;
    for (; scriptClass && scripting_class_is_subclass_of(scriptClass, objectClass);
         scriptClass = scripting_class_get_parent(scriptClass))
        if (const NativeTypeRecord* type = GetMonoManager()->FindNativeTypeForClass(scriptClass))
            return type;
    return nullptr;
}

int32_t GetInstanceIDFromScriptingWrapper(ScriptingObjectPtr wrapper)
{
    return Object::PointerToID(GetCachedPtrFromScriptingWrapper(wrapper));
}

ScriptingObjectPtr ScriptingWrapperForInstanceID(int32_t instanceID)
{
    return GetOrCreateScriptingWrapper(Object::IDToPointer(instanceID));
}

ScriptingArrayPtr ScriptingWrappersForInstanceIDs(const dynamic_array<int32_t>& instanceIDs,
                                                  ScriptingClassPtr elementClass)
{
    const ScriptingArrayPtr array = scripting_array_new(elementClass, instanceIDs.size());
    if (instanceIDs.empty())
        return array;
    // Most have a wrapper already, and looking for it is waiting for memory. The rest is made here.
    dynamic_array<ScriptingObjectPtr> wrappers(instanceIDs.size(), nullptr, kMemTempAlloc);
    ForEachJobBlock(instanceIDs.size(), 64,
                    [&](size_t first, size_t end)
                    {
                        ObjectRegistryLock registryLock(ObjectRegistryLock::kRead);
                        for (size_t i = first; i < end; ++i)
                            wrappers[i] = GetCachedScriptingObject(Object::FindLoaded(instanceIDs[i]));
                    });
    for (uint32_t i = 0; i < instanceIDs.size(); ++i)
        SetScriptingArrayElement(array, i, wrappers[i]);
    // Loading runs scripts, which may destroy what was found: by now the array keeps the wrappers alive.
    for (uint32_t i = 0; i < instanceIDs.size(); ++i)
        if (!wrappers[i])
            SetScriptingArrayElement(array, i, ScriptingWrapperForInstanceID(instanceIDs[i]));
    return array;
}
