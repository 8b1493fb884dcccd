#pragma once

#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Mono/ScriptingProxyTable.h"

/// A script class that native code keeps ready.
struct ScriptingProxy
{
    ScriptingClassPtr scriptClass = nullptr; ///< null when scripts lack it
    ScriptingGCHandle emptyArray;            ///< an array of the class, of length 0
};

/// The classes of ScriptingProxyTable.h, for as long as scripts are there:
///
///     if (GetScriptingProxyRegistry().Get("::Scripting::QuarnEngine::SpriteRendererProxy").scriptClass)
///
/// They change on the main thread alone, when scripts are set up and torn down.
class ScriptingProxyRegistry
{
public:
    const ScriptingProxy& Get(ScriptingProxyName name) const { return m_Proxies[name.index]; }

    // SetupScriptingClassCaches and CleanupScriptingClassCaches call these.
    void Fill();
    void Clear();

private:
    ScriptingProxy m_Proxies[kScriptingProxyCount];
};

ScriptingProxyRegistry& GetScriptingProxyRegistry();
