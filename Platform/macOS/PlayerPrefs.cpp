#include "Platform/macOS/PlayerPrefs.h"

#include <map>
#include <string>

// Provisional: values are forgotten when the player ends, and only integers can be stored.
static std::map<std::string, int32_t, std::less<>> s_Values;

bool PlayerPrefs::SetInt(core::string_ref key, int32_t value)
{
    s_Values.insert_or_assign(std::string(key.data(), key.size()), value);
    return true;
}

int32_t PlayerPrefs::GetInt(core::string_ref key, int32_t defaultValue)
{
    const auto found = s_Values.find(std::string_view(key));
    return found == s_Values.end() ? defaultValue : found->second;
}

void PlayerPrefs::DeleteKey(core::string_ref key)
{
    s_Values.erase(std::string(key.data(), key.size()));
}
