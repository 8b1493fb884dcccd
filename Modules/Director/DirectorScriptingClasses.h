#pragma once

#include "Runtime/Mono/ScriptingClassTable.h"

/// The methods by which directors tell scripts what they do.
struct DirectorScriptingClasses
{
    void Find()
    {
        const auto find = [](const char* method)
        {
            return FindScriptingMethodOrError("QuarnEngine.DirectorModule.dll", "QuarnEngine.Playables",
                                              "PlayableDirector", method);
        };
        sendOnPlay = find("SendOnPlayableDirectorPlay");
        sendOnPause = find("SendOnPlayableDirectorPause");
        sendOnStop = find("SendOnPlayableDirectorStop");
    }

    ScriptingMethodPtr sendOnPlay;
    ScriptingMethodPtr sendOnPause;
    ScriptingMethodPtr sendOnStop;
};

inline const DirectorScriptingClasses& GetDirectorScriptingClasses()
{
    return ScriptingClassTable<DirectorScriptingClasses>::Get();
}
