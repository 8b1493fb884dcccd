#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

// The arguments that the process was started with. An option is an argument that begins with one or two dashes; its
// values are the arguments behind it. Option names match in any case. Options that may also stand in "boot.config" are
// read through BootConfigParameter instead.
//
// The main thread sets this up before there are others; afterwards everyone may ask.

/// Keeps the pointers: the arguments must last as long as the process.
void InitCommandLineFlags(int32_t argumentCount, const char* const* arguments);

bool HasCommandLineArgument(core::string_ref option);
/// The values of the option's first occurrence, up to the next option or an empty argument.
dynamic_array<core::string> GetCommandLineArgumentValues(const char* option);
/// The first of them, or an empty string.
core::string GetCommandLineArgumentValue(const char* option);

bool IsBatchmode();
void SetBatchmode(bool batchmode);
bool IsNographics();
/// Whether it runs without window and graphics, because of an option or "boot.config".
bool IsHeadless();
bool IsRunningTests();
bool IsAutomated();
/// Whether a person may be there to answer.
bool IsInteractiveSession();
// Both are always false in the player, but true in some other programs that are built with this code.
inline bool IsHumanCommandLineSession()
{
    return false;
}
inline bool IsResourceBuilding()
{
    return false;
}

/// Writes a line for each argument to the console. What follows "password" is hidden.
void PrintCommandLineArguments();
