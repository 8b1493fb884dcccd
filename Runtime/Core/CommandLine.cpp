/*
 * Answers questions about the process's arguments. InitCommandLineFlags stores the argument
 * pointers and looks up the common flags once, so that the Is functions just read booleans. Other
 * options are searched for in the arguments at each call. There is no lock around the shared
 * state, so initialisation and SetBatchmode must not overlap with readers.
 */
#include "Runtime/Core/CommandLine.h"

#include "Runtime/Core/BootConfigData.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Logging/Console.h"

#include <span>

namespace
{
struct CommandLine
{
    int32_t argumentCount;
    const char* const* arguments;
    bool batchmode;
    bool headless;
    bool nographics;
    bool runningTests;
    bool automated;

    std::span<const char* const> Arguments() const { return {arguments, static_cast<size_t>(argumentCount)}; }
};

CommandLine s_CommandLine;

/// Returns null when the argument is no option.
const char* GetOptionName(const char* argument)
{
    if (argument[0] != '-')
        return nullptr;
    // "-batchmode" and "--batchmode" both give "batchmode". A lone "-" gives an empty name.
    return argument + (argument[1] == '-' ? 2 : 1);
}

/// "-5" and "-" are values.
bool EndsValues(const char* argument)
{
    // The second character stays zero for an argument without a dash, so "scene" counts as a value
    // just like "-5". "-x" and "--5" end the values, and so does an empty argument.
    const char second = argument[0] == '-' ? argument[1] : '\0';
    return argument[0] == '\0' || (second != '\0' && !(second >= '0' && second <= '9'));
}
} // namespace

void InitCommandLineFlags(int32_t argumentCount, const char* const* arguments)
{
    // Comes first because the lookups below go through the stored arguments. It also resets all
    // flags.
    s_CommandLine = {.argumentCount = argumentCount, .arguments = arguments};
    s_CommandLine.batchmode = HasCommandLineArgument("batchmode");
    s_CommandLine.headless = HasCommandLineArgument("headless");
    s_CommandLine.nographics = HasCommandLineArgument("nographics");
    s_CommandLine.runningTests = HasCommandLineArgument("runTests") || HasCommandLineArgument("runEditorTests") ||
                                 HasCommandLineArgument("runNativeTests");
    s_CommandLine.automated = HasCommandLineArgument("automated");
}

bool HasCommandLineArgument(core::string_ref option)
{
    for (const char* argument : s_CommandLine.Arguments())
    {
        const char* name = GetOptionName(argument);
        if (name && core::EqualsIgnoringCase(option, name))
            return true;
    }
    return false;
}

dynamic_array<core::string> GetCommandLineArgumentValues(const char* option)
{
    const std::span<const char* const> arguments = s_CommandLine.Arguments();
    dynamic_array<core::string> values(kMemTempAlloc);
    // There can't be more values than arguments, so the array doesn't grow while it is filled.
    values.reserve(arguments.size());
    for (size_t i = 0; i < arguments.size(); ++i)
    {
        const char* name = GetOptionName(arguments[i]);
        if (!name || !core::EqualsIgnoringCase(name, option))
            continue;
        // Moves on from the option itself: "-run a -5 -x" gives "a" and "-5" for "run". An option
        // at the very end gives none.
        while (++i < arguments.size() && !EndsValues(arguments[i]))
            values.emplace_back(arguments[i], kMemTempAlloc);
        break;
    }
    return values;
}

core::string GetCommandLineArgumentValue(const char* option)
{
    const dynamic_array<core::string> values = GetCommandLineArgumentValues(option);
    // An empty result may mean that the option is absent or that it has no value;
    // HasCommandLineArgument tells them apart.
    return values.empty() ? core::string(kMemTempAlloc) : core::string(values[0], kMemTempAlloc);
}

bool IsBatchmode()
{
    return s_CommandLine.batchmode;
}

// Also changes what IsHeadless and IsInteractiveSession return, since they read the flag at each
// call.
void SetBatchmode(bool batchmode)
{
    s_CommandLine.batchmode = batchmode;
}

bool IsNographics()
{
    return s_CommandLine.nographics;
}

bool IsHeadless()
{
    // "nographics" alone is not enough; it needs batch mode too. In the boot settings, the key's
    // presence decides, whatever its value. They are asked each time, so the answer can change
    // once they are loaded.
    return s_CommandLine.headless || (s_CommandLine.batchmode && s_CommandLine.nographics) ||
           HasBootConfigKey("headless");
}

bool IsRunningTests()
{
    return s_CommandLine.runningTests;
}

bool IsAutomated()
{
    return s_CommandLine.automated;
}

bool IsInteractiveSession()
{
    return !s_CommandLine.automated && !s_CommandLine.batchmode && !s_CommandLine.runningTests;
}

void PrintCommandLineArguments()
{
    bool hidden = false;
    for (const char* argument : s_CommandLine.Arguments())
    {
        PrintfConsole("%s\n", hidden ? "(hidden)" : argument);
        const char* name = GetOptionName(argument);
        // Worked out anew from each argument, so exactly one argument is hidden after the option,
        // even if it begins with a dash.
        hidden = name && core::EqualsIgnoringCase(name, "password");
    }
}
