#pragma once

#include "Runtime/Mono/Scripting.h"

struct TransferCommand;

/// The script object, or the struct inside one, whose fields are being transferred.
class ManagedValueOwner
{
public:
    explicit ManagedValueOwner(ScriptingObjectPtr object) : m_Base(reinterpret_cast<char*>(object)), m_IsObject(true) {}
    static ManagedValueOwner Inline(void* value)
    {
        // Field offsets count an object's header, which a value inside another one does not have.
        return ManagedValueOwner(static_cast<char*>(value) - kScriptingObjectHeaderSize, false);
    }

    void* GetFieldAddress(uint32_t offset) const { return m_Base + offset; }
    /// Returns null for a struct.
    ScriptingObjectPtr GetObject() const { return m_IsObject ? reinterpret_cast<ScriptingObjectPtr>(m_Base) : nullptr; }
    /// Runs one of the owner's methods without parameters. An exception goes to the log.
    void Invoke(ScriptingMethodPtr method) const;

private:
    ManagedValueOwner(char* base, bool isObject) : m_Base(base), m_IsObject(isObject) {}

    char* m_Base; // a field lies at its offset from here
    bool m_IsObject;
};

/// The elements of an array or a list that a script field holds.
class ManagedArrayField
{
public:
    ManagedArrayField(const TransferCommand& command, const ManagedValueOwner& owner);

    bool HasArray() const { return m_Array != nullptr; }
    /// How many elements are in use: a list may have room for more.
    uint32_t GetCount() const { return m_Count; }
    template <class T>
    T* GetElements() const
    {
        return GetScriptingArrayElements<T>(m_Array);
    }
    void* GetElement(uint32_t index) const;

    /// Gives the field an array of so many elements; the present one stays when it has as many. New elements are zero,
    /// and a field without a list gets one.
    void Resize(uint32_t count);

private:
    const TransferCommand& m_Command;
    void* m_Field;
    ScriptingArrayPtr m_Array = nullptr;
    uint32_t m_Count = 0;
};

/// The object in a field or an element, which gets a new one if it has none.
ScriptingObjectPtr GetOrCreateScriptingObject(void* slot, ScriptingClassPtr slotClass);

/// Stores null, with an error in the log, when the object is not of the slot's class: stored data may say anything.
void StoreScriptingReferenceOfClass(void* slot, ScriptingObjectPtr object, ScriptingClassPtr slotClass);
