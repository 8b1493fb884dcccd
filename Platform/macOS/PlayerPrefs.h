#pragma once

#include "Runtime/Core/StringRef.h"

#include <cstdint>

/// What the game remembers between its runs, by name.
namespace PlayerPrefs
{
/// Always true.
bool SetInt(core::string_ref key, int32_t value);
/// The default also stands for a value that is no integer.
int32_t GetInt(core::string_ref key, int32_t defaultValue);
void DeleteKey(core::string_ref key);
} // namespace PlayerPrefs
