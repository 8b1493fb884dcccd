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

    ScriptingArguments() = default;
    ScriptingArguments(const ScriptingArguments& other) { *this = other; }
    ScriptingArguments& operator=(const ScriptingArguments& other);

    void Clear() { m_Count = 0; }

    void AddBoolean(bool value) { AddValue(value); }
    void AddInt(int32_t value) { AddValue(value); }
    void AddFloat(float value) { AddValue(value); }
    void AddDouble(double value) { AddValue(value); }
    void AddEnum(int32_t value) { AddValue(value); }
    void AddInt64(int64_t value) { AddValue(value); }
    void AddIntPtr(void* value) { AddValue(value); }
    void AddUInt64(uint64_t value) { AddValue(value); }
    void AddString(ScriptingStringPtr string) { Add(string); }
    void AddString(core::string_ref text);
    void AddObject(ScriptingObjectPtr object) { Add(object); }
    void AddArray(ScriptingArrayPtr array) { Add(array); }
    void AddStruct(void* data) { Add(data); }      ///< the struct stays the caller's
    void AddOutArgument(void* slot) { Add(slot); } ///< takes a reference that the method hands out

    int32_t GetCount() const { return m_Count; }
    bool GetBoolean(int32_t index) const { return *reinterpret_cast<const uint8_t*>(&m_Values[index]) == 1; }
    int32_t GetInt(int32_t index) const { return int32_t(m_Values[index]); }
    void** GetPointers() { return m_Pointers; }

    bool MatchesMethod(ScriptingMethodPtr method) const;
    /// Drops what the method does not take.
    void AdjustCountToMethod(ScriptingMethodPtr method);

private:
    void Add(void* pointer) { m_Pointers[m_Count++] = pointer; }
    template <class T>
    void AddValue(T value)
    {
        m_Values[m_Count] = 0;
        __builtin_memcpy(&m_Values[m_Count], &value, sizeof(T));
        Add(&m_Values[m_Count]);
    }

    uint64_t m_Values[kMaximumCount];
    void* m_Pointers[kMaximumCount]; // as the runtime takes them: the addresses of values, and references themselves
    int32_t m_Count = 0;
};
