/*
 * Looks up the table's script classes once and keeps an empty array of each that exists. Slots are
 * found by position alone, so Fill has to visit the names in the order in which ScriptingProxyName
 * counts them.
 */
#include "Runtime/Mono/ScriptingProxyRegistry.h"

#include "Runtime/Core/Format.h"
#include "Runtime/Core/String.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"

#include <cstring>

static constinit ScriptingProxyRegistry s_Registry;

ScriptingProxyRegistry& GetScriptingProxyRegistry()
{
    return s_Registry;
}

void ScriptingProxyRegistry::Fill()
{
    ScriptingProxy* proxy = m_Proxies;
    for (const ScriptingProxyGroup& group : kScriptingProxies)
    {
        const core::string assembly = core::Format("QuarnEngine.%sModule.dll", group.module);
        const char* nameSpace = strchr(group.scope, '/') ? "" : group.scope; // the runtime gives nested classes none
        for (const char* className : group.classNames)
        {
            proxy->scriptClass = FindScriptingClass(assembly.c_str(), nameSpace, className);
            if (proxy->scriptClass)
                proxy->emptyArray.AcquireStrong(
                    reinterpret_cast<ScriptingObjectPtr>(scripting_array_new(proxy->scriptClass, 0)));
            // Moves on even when the class is missing, or the later ones would land in the wrong
            // slots.
            ++proxy;
        }
    }
}

void ScriptingProxyRegistry::Clear()
{
    for (ScriptingProxy& proxy : m_Proxies)
    {
        proxy.scriptClass = nullptr;
        proxy.emptyArray.ReleaseAndClear();
    }
}
