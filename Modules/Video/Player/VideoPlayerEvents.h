#pragma once

#include "Modules/Video/VideoScriptingClasses.h"
#include "Runtime/Core/String.h"

#include <variant>

/// An event of a player of which scripts are to hear.
struct VideoPlayerEvent
{
    ScriptingMethodPtr VideoScriptingClasses::*method;
    std::variant<std::monostate, int64_t, double, core::string> argument = {};
};
