#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/String.h"
#include "Runtime/Mono/ScriptingTypes.h"

class MonoScript;

/// Finds the script assets of the game by their classes. Part of the MonoManager; main thread only.
class MonoScriptManager
{
public:
    /// Returns null when the class has no script. Without a class, it finds the first script that has none either.
    MonoScript* FindMonoScriptForClass(ScriptingClassPtr scriptClass);
    /// The name is "Door" or "Game.Door".
    MonoScript* FindMonoScriptByName(core::string_ref name);
    /// Makes a script for a class that has none in the game's data.
    MonoScript* CreateMonoScriptForClass(ScriptingClassPtr scriptClass);

    dynamic_array<PPtr<MonoScript>>& GetScripts() { return m_Scripts; }

private:
    template <class Predicate>
    MonoScript* Find(Predicate predicate) const;

    dynamic_array<PPtr<MonoScript>> m_Scripts; // stored with the MonoManager

    // The scripts that were found before. An asset may be gone since then.
    core::hash_map<ScriptingClassPtr, PPtr<MonoScript>> m_ScriptsByClass;
    core::hash_map<core::string, PPtr<MonoScript>> m_ScriptsByName;
};

MonoScriptManager& GetMonoScriptManager();
