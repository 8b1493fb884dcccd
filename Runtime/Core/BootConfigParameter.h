#pragma once

#include "Runtime/Core/BootConfigData.h"

#include <cstdint>
#include <type_traits>

/// The base of all declared settings. They are in a list, in the order of their construction.
class BootConfigParameterBase
{
public:
    static const BootConfigParameterBase* GetFirst() { return s_First; }
    const BootConfigParameterBase* GetNext() const { return m_Next; }
    const char* GetKey() const { return m_Key; }
    /// The present value, for printing. 0 for a text.
    virtual uint64_t GetNumber() const = 0;

protected:
    explicit BootConfigParameterBase(const char* key);
    ~BootConfigParameterBase();
    BootConfigParameterBase(const BootConfigParameterBase&) = delete;

private:
    static BootConfigParameterBase* s_First;
    static BootConfigParameterBase* s_Last;

    BootConfigParameterBase* m_Next = nullptr;
    const char* m_Key;
};

/// A start-up setting with its type and default, declared by the code that reads it:
///
///     static BootConfigParameter<int> s_WorkerCount("job-worker-count", -1);
///     const int count = s_WorkerCount.Get();
///
/// The types are bool, int32_t, uint32_t, uint64_t and const char*.
template <class T>
class BootConfigParameter final : public BootConfigParameterBase
{
public:
    BootConfigParameter(const char* key, T defaultValue) : BootConfigParameterBase(key), m_Default(defaultValue) {}

    /// Looks the setting up again each time.
    T Get() const
    {
        const BootConfigData* data = BootConfig::GetGlobalData();
        return data->HasKey(GetKey()) ? Parse(data->GetValue(GetKey()), m_Default) : m_Default;
    }

    uint64_t GetNumber() const override
    {
        if constexpr (std::is_arithmetic_v<T>)
            return uint64_t(Get());
        else
            return 0;
    }

    /// Reads a value, which is null when the key stands alone. A flag is then set, and a text null. What can't be read
    /// gives the default.
    static T Parse(const char* value, T defaultValue);

private:
    T m_Default;
};

template <>
bool BootConfigParameter<bool>::Parse(const char* value, bool defaultValue);
template <>
int32_t BootConfigParameter<int32_t>::Parse(const char* value, int32_t defaultValue);
template <>
uint32_t BootConfigParameter<uint32_t>::Parse(const char* value, uint32_t defaultValue);
template <>
uint64_t BootConfigParameter<uint64_t>::Parse(const char* value, uint64_t defaultValue);
template <>
const char* BootConfigParameter<const char*>::Parse(const char* value, const char* defaultValue);
