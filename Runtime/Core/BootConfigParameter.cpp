/*
 * Keeps the list that links all declared settings and turns their texts into typed values.
 * Construction appends a setting and destruction unlinks it, without a lock. Get looks up the text
 * in the store at each call and passes it to the Parse of its type here, so a setting itself holds
 * no more than its key and default.
 */
#include "Runtime/Core/BootConfigParameter.h"

#include "Runtime/Core/StringCompare.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

// Set at compile time, so that settings constructed as statics in other source files find a valid
// empty list, whatever order they run in.
constinit BootConfigParameterBase* BootConfigParameterBase::s_First = nullptr;
constinit BootConfigParameterBase* BootConfigParameterBase::s_Last = nullptr;

BootConfigParameterBase::BootConfigParameterBase(const char* key) : m_Key(key)
{
    (s_Last ? s_Last->m_Next : s_First) = this;
    s_Last = this;
}

BootConfigParameterBase::~BootConfigParameterBase()
{
    BootConfigParameterBase* previous = nullptr;
    // The links go forward only, so the predecessor has to be searched for. It stays null for the
    // first setting.
    for (BootConfigParameterBase* parameter = s_First; parameter != this; parameter = parameter->m_Next)
        previous = parameter;
    (previous ? previous->m_Next : s_First) = m_Next;
    if (s_Last == this)
        s_Last = previous;
}

template <>
bool BootConfigParameter<bool>::Parse(const char* value, bool defaultValue)
{
    if (!value)
        return true;
    for (const char* word : {"", "true", "yes", "1", "on"})
        if (core::EqualsIgnoringCase(value, word))
            return true;
    for (const char* word : {"false", "no", "0", "off"})
        if (core::EqualsIgnoringCase(value, word))
            return false;
    // An unknown word such as "maybe" leaves the default.
    return defaultValue;
}

/// Ignores text behind the number. Numbers that are too large give the largest.
template <class T, class Wide>
static T ParseNumber(const char* value, T defaultValue, Wide (*read)(const char*, char**, int))
{
    if (!value)
        return defaultValue;
    char* end;
    const Wide number = read(value, &end, 10);
    using Limits = std::numeric_limits<T>;
    // If no digit was read, `end` is still at the start. Clamping comes before narrowing:
    // 3000000000 read as int32_t gives 2147483647 and doesn't wrap.
    return end != value ? T(std::clamp<Wide>(number, Limits::min(), Limits::max())) : defaultValue;
}

template <>
int32_t BootConfigParameter<int32_t>::Parse(const char* value, int32_t defaultValue)
{
    return ParseNumber(value, defaultValue, &strtoll);
}

template <>
uint32_t BootConfigParameter<uint32_t>::Parse(const char* value, uint32_t defaultValue)
{
    return ParseNumber(value, defaultValue, &strtoull);
}

template <>
uint64_t BootConfigParameter<uint64_t>::Parse(const char* value, uint64_t defaultValue)
{
    return ParseNumber(value, defaultValue, &strtoull);
}

template <>
const char* BootConfigParameter<const char*>::Parse(const char* value, const char*)
{
    return value;
}
