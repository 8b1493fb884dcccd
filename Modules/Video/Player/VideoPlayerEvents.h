#pragma once

#include "Modules/Video/VideoScriptingClasses.h"
#include "Runtime/Core/String.h"

#include <variant>

/// Something that scripts are to hear of a player.
struct VideoPlayerEvent
{
    ScriptingMethodPtr VideoScriptingClasses::*method;
    std::variant<std::monostate, int64_t, double, core::string> argument = {};
};
