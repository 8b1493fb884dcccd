#pragma once

#include "Runtime/Mono/ScriptingTypes.h"

#include <atomic>
#include <cstdint>

struct ClassCommandSet;

/// Says how the fields of a script class are stored. This is worked out when it is first asked for, and holds until the
/// script classes are set up again, which happens while nobody transfers script objects. Any thread may ask.
const ClassCommandSet& GetClassCommandSet(ScriptingClassPtr scriptClass);

/// Saves an owner of many objects of one class the search. A MonoScriptCache has one for its class.
class CachedClassCommandSet
{
public:
    const ClassCommandSet& Get(ScriptingClassPtr scriptClass);

private:
    std::atomic<const ClassCommandSet*> m_Set{nullptr};
    std::atomic<uint32_t> m_Generation{0}; // m_Set holds only as long as this is the present generation of sets
};
