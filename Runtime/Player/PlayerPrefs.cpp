/*
 * Stores preferences in the host's standard store. Keys from callers are first turned into stored
 * names, and numbers are widened to the store's types and narrowed again on reading. Changes reach
 * the disk with Sync, which also logs a problem if there is one.
 */
#include "Runtime/Player/PlayerPrefs.h"

#include "Host/Preferences.h"
#include "Runtime/Core/UnicodeConversion.h"
#include "Runtime/Logging/Console.h"

#include <algorithm>

namespace
{
std::string GetStoredName(core::string_ref key)
{
    std::string name(key);
    std::replace(name.begin(), name.end(), '@', '_');
    return name;
}

// T must be exactly a type that the setters store: int64_t, double or std::string. Nothing is
// converted, so an integer isn't found as a double.
template <class T>
std::optional<T> Get(core::string_ref key)
{
    const std::optional<Host::Property> value = Host::Preferences::GetStandard().Get(GetStoredName(key));
    const T* found = value ? std::get_if<T>(&*value) : nullptr;
    return found ? std::optional<T>(*found) : std::nullopt;
}

bool Set(core::string_ref key, Host::Property value)
{
    Host::Preferences::GetStandard().Set(GetStoredName(key), std::move(value));
    return true;
}

// Converts to UTF-16 and back. Bytes that aren't valid don't survive this, so the result differs
// from the original.
bool IsUTF8(core::string_ref text)
{
    const core::string original(text, kMemTempAlloc);
    dynamic_array<uint16_t> units(kMemTempAlloc);
    core::string again(kMemTempAlloc);
    core::ConvertUTF8ToUTF16Array(original, units);
    core::ConvertUTF16ToUTF8String(units.data(), units.size(), again);
    return again == original;
}
} // namespace

bool PlayerPrefs::SetInt(core::string_ref key, int32_t value)
{
    return Set(key, int64_t(value));
}

bool PlayerPrefs::SetFloat(core::string_ref key, float value)
{
    // Each float fits a double exactly, so GetFloat returns the very value that was set.
    return Set(key, double(value));
}

bool PlayerPrefs::SetString(core::string_ref key, core::string_ref value)
{
    if (IsUTF8(value))
        return Set(key, std::string(value));
    // Without this, GetString would go on returning the text from before.
    DeleteKey(key);
    return true;
}

int32_t PlayerPrefs::GetInt(core::string_ref key, int32_t defaultValue)
{
    return int32_t(Get<int64_t>(key).value_or(defaultValue));
}

float PlayerPrefs::GetFloat(core::string_ref key, float defaultValue)
{
    return float(Get<double>(key).value_or(defaultValue));
}

core::string PlayerPrefs::GetString(core::string_ref key, core::string_ref defaultValue)
{
    const std::optional<std::string> value = Get<std::string>(key);
    // The copy is made before `value` goes out of scope.
    return core::string(value ? core::string_ref(*value) : defaultValue);
}

bool PlayerPrefs::HasKey(core::string_ref key)
{
    return Host::Preferences::GetStandard().Get(GetStoredName(key)).has_value();
}

void PlayerPrefs::DeleteKey(core::string_ref key)
{
    Host::Preferences::GetStandard().Remove(GetStoredName(key));
}

void PlayerPrefs::DeleteAll()
{
    // These are stored names already, so they need no replacement.
    for (const std::string& name : Host::Preferences::GetStandard().GetNames())
        Host::Preferences::GetStandard().Remove(name);
}

void PlayerPrefs::Sync()
{
    Host::Preferences::GetStandard().Synchronize();
    ReportProblem();
}

void PlayerPrefs::ReportProblem()
{
    const std::string problem = Host::Preferences::GetStandard().TakeProblem();
    // The text is passed as an argument, so a percent sign in it isn't taken for a format.
    if (!problem.empty())
        PrintfConsole("%s\n", problem.c_str());
}
