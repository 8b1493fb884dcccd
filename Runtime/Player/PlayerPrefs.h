#pragma once

#include "Runtime/Core/String.h"

/// Values that the game and the player keep between their runs, by name. A value is found only as the kind it was
/// stored as; otherwise the caller gets the default. "@" in a name is the same as "_".
namespace PlayerPrefs
{
// These always return true.
bool SetInt(core::string_ref key, int32_t value);
bool SetFloat(core::string_ref key, float value);
bool SetString(core::string_ref key, core::string_ref value); ///< what is not UTF-8 removes the value

int32_t GetInt(core::string_ref key, int32_t defaultValue);
float GetFloat(core::string_ref key, float defaultValue);
core::string GetString(core::string_ref key, core::string_ref defaultValue);
bool HasKey(core::string_ref key); ///< of any kind

void DeleteKey(core::string_ref key);
void DeleteAll();

/// Writes the changes to the disk.
void Sync();

/// Logs what keeps the file from being read or written: once, until it is something else.
void ReportProblem();
} // namespace PlayerPrefs
