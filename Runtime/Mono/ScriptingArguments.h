#pragma once

#include "Runtime/Core/StringRef.h"
#include "Runtime/Mono/ScriptingTypes.h"

#include <cstdint>

/// The arguments of one call into scripts, at most 12 of them. Values are kept inside; nothing is allocated but the
/// script strings made from text.
class ScriptingArguments
{
public:
    static constexpr int32_t kMaximumCount = 12;

    /// What an argument was added as. Scripts and generated callers use the numbers.
    enum Type : int32_t
    {
        kBoolean = 0,
        kInt = 1,
        kFloat = 2,
        kDouble = 3,
        kString = 4,
        kObject = 5,
        kStruct = 6,
        kArray = 7,
        kEnum = 8,
        kInt64 = 9,
        kIntPtr = 10,
        kUInt64 = 11,
        kOut = 12
    };

    ScriptingArguments() = default;
    ScriptingArguments(const ScriptingArguments& other) { *this = other; }
    ScriptingArguments& operator=(const ScriptingArguments& other);

    void Clear() { m_Count = 0; }

    void AddBoolean(bool value) { AddValue(kBoolean, value); }
    void AddInt(int32_t value) { AddValue(kInt, value); }
    void AddFloat(float value) { AddValue(kFloat, value); }
    void AddDouble(double value) { AddValue(kDouble, value); }
    void AddEnum(int32_t value) { AddValue(kEnum, value); }
    void AddInt64(int64_t value) { AddValue(kInt64, value); }
    void AddIntPtr(void* value) { AddValue(kIntPtr, value); }
    void AddUInt64(uint64_t value) { AddValue(kUInt64, value); }
    void AddString(ScriptingStringPtr string) { Add(kString, string); }
    void AddString(core::string_ref text);
    void AddObject(ScriptingObjectPtr object) { Add(kObject, object); }
    void AddArray(ScriptingArrayPtr array) { Add(kArray, array); }
    void AddStruct(void* data) { Add(kStruct, data); }   ///< stays the caller's
    void AddOutArgument(void* slot) { Add(kOut, slot); } ///< takes a reference that the method hands out

    int32_t GetCount() const { return m_Count; }
    bool GetBoolean(int32_t index) const { return *reinterpret_cast<const uint8_t*>(&m_Values[index]) == 1; }
    int32_t GetInt(int32_t index) const { return int32_t(m_Values[index]); }
    void** GetPointers() { return m_Pointers; }

    bool MatchesMethod(ScriptingMethodPtr method) const;
    /// Drops what the method does not take.
    void AdjustCountToMethod(ScriptingMethodPtr method);

private:
    void Add(Type type, void* pointer)
    {
        m_Pointers[m_Count] = pointer;
        m_Types[m_Count++] = type;
    }
    template <class T>
    void AddValue(Type type, T value)
    {
        m_Values[m_Count] = 0;
        __builtin_memcpy(&m_Values[m_Count], &value, sizeof(T));
        Add(type, &m_Values[m_Count]);
    }

    uint64_t m_Values[kMaximumCount];
    void* m_Pointers[kMaximumCount]; // as the runtime takes them: the addresses of values, and references themselves
    Type m_Types[kMaximumCount];
    int32_t m_Count = 0;
};
