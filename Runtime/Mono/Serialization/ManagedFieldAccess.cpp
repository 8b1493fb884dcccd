#include "Runtime/Mono/Serialization/ManagedFieldAccess.h"

#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/Serialization/TransferCommand.h"

namespace
{
/// A list's own fields.
struct ListData
{
    ScriptingArrayPtr items;
    int32_t size;
    int32_t version;
};
} // namespace

void ManagedValueOwner::Invoke(ScriptingMethodPtr method) const
{
    ScriptingInvocation invocation(GetObject(), method);
    invocation.targetData = m_Base + kScriptingObjectHeaderSize;
    invocation.Invoke();
}

ManagedArrayField::ManagedArrayField(const TransferCommand& command, const ManagedValueOwner& owner)
    : m_Command(command), m_Field(owner.GetFieldAddress(command.fieldOffset))
{
    if (!command.isList)
    {
        m_Array = *static_cast<ScriptingArrayPtr*>(m_Field);
        m_Count = GetScriptingArrayLength(m_Array);
    }
    else if (const ScriptingObjectPtr list = *static_cast<ScriptingObjectPtr*>(m_Field))
    {
        const ListData& data = GetScriptingObjectData<ListData>(list);
        m_Array = data.items;
        m_Count = m_Array ? uint32_t(data.size) : 0;
    }
}

void* ManagedArrayField::GetElement(uint32_t index) const
{
    return GetElements<char>() + size_t(index) * m_Command.size;
}

void ManagedArrayField::Resize(uint32_t count)
{
    if (m_Array && m_Count == count)
        return;
    m_Array = scripting_array_new(m_Command.valueClass, count);
    m_Count = count;
    if (!m_Command.isList)
    {
        StoreScriptingReference(m_Field, m_Array);
        return;
    }
    ListData& data = GetScriptingObjectData<ListData>(GetOrCreateScriptingObject(m_Field, m_Command.listClass));
    StoreScriptingReference(&data.items, m_Array);
    data.size = int32_t(count);
}

ScriptingObjectPtr GetOrCreateScriptingObject(void* slot, ScriptingClassPtr slotClass)
{
    ScriptingObjectPtr object = *static_cast<ScriptingObjectPtr*>(slot);
    if (!object)
    {
        object = CreateScriptingObjectConstructed(slotClass);
        StoreScriptingReference(slot, object);
    }
    return object;
}

void StoreScriptingReferenceOfClass(void* slot, ScriptingObjectPtr object, ScriptingClassPtr slotClass)
{
    if (object)
    {
        const ScriptingClassPtr objectClass = scripting_object_get_class(object);
        if (objectClass != slotClass && !scripting_class_is_subclass_of(objectClass, slotClass))
        {
            LogError("A stored reference to an object of class '%s' does not fit its field of class '%s'",
                     scripting_class_get_name(objectClass), scripting_class_get_name(slotClass));
            object = nullptr;
        }
    }
    StoreScriptingReference(slot, object);
}
