/*
 * Searches the list of script assets by class or by name and remembers what it found. Both lookups
 * try their table first and then go through the list in order, where the first match wins. New
 * scripts are inserted so that the list stays sorted by instance ID.
 */
#include "Runtime/Mono/MonoScriptManager.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/MonoScript.h"

#include <algorithm>

MonoScriptManager& GetMonoScriptManager()
{
    return GetMonoManager()->GetScriptManager();
}

// References whose asset can't be had are skipped, so the predicate always gets a script.
template <class Predicate>
MonoScript* MonoScriptManager::Find(Predicate predicate) const
{
    for (const PPtr<MonoScript>& script : m_Scripts)
        if (MonoScript* loaded = script; loaded && predicate(*loaded))
            return loaded;
    return nullptr;
}

MonoScript* MonoScriptManager::FindMonoScriptForClass(ScriptingClassPtr scriptClass)
{
    PPtr<MonoScript>& known = m_ScriptsByClass[scriptClass];
    // The remembered script may be gone or may stand for another class by now, so it is checked
    // before use. A remembered null fails the check as well, which means that a class without a
    // script is searched for again each time.
    if (MonoScript* script = known; script && script->GetClass() == scriptClass)
        return script;
    MonoScript* script = Find([&](const MonoScript& each) { return each.GetClass() == scriptClass; });
    m_ScriptsByClass[scriptClass] = script;
    return script;
}

MonoScript* MonoScriptManager::FindMonoScriptByName(core::string_ref name)
{
    const auto known = m_ScriptsByName.find(name);
    if (known != m_ScriptsByName.end())
        return known->second;

    // The last dot separates namespace and class: "Game.Rooms.Door" is Door in "Game.Rooms". A
    // name without a dot matches the class name in whatever namespace.
    const size_t dot = name.rfind('.');
    MonoScript* script = dot == core::string_ref::npos
                             ? Find([&](const MonoScript& each) { return each.GetScriptClassName() == name; })
                             : Find(
                                   [&](const MonoScript& each) {
                                       return each.GetNamespace() == name.substr(0, dot) &&
                                              each.GetScriptClassName() == name.substr(dot + 1);
                                   });
    // Misses are not remembered, so a script that is added later can still be found.
    if (script)
        m_ScriptsByName.insert(core::string(name), PPtr<MonoScript>(script));
    return script;
}

MonoScript* MonoScriptManager::CreateMonoScriptForClass(ScriptingClassPtr scriptClass)
{
    MonoScript* script = static_cast<MonoScript*>(
        Object::Produce(MonoScript::GetClassType(), MonoScript::GetClassType(), 0, kMemBaseObject, {}));
    script->Reset();
    // Init has to come before AwakeFromLoad, which looks up the class by the names set here.
    script->Init(scriptClass);
    erase_if(m_Scripts, [](const PPtr<MonoScript>& other) { return !other; }); // those of unloaded assets pile up
    const PPtr<MonoScript> reference(script);
    // The binary search needs a sorted list, and removing entries keeps the order. With IDs 2, 5
    // and 9, a new 7 goes in front of 9.
    m_Scripts.insert(std::lower_bound(m_Scripts.begin(), m_Scripts.end(), reference,
                                      [](const PPtr<MonoScript>& a, const PPtr<MonoScript>& b)
                                      { return a.GetInstanceID() < b.GetInstanceID(); }),
                     reference);
    script->AwakeFromLoad(kAwakeInstantiated);
    return script;
}
