/*
 * Keeps the assembly, namespace and name of a script class and finds the class by them after
 * loading. Transfer stores the names, Rebuild turns them into a class with its cache, and Init
 * goes the other way and takes the names from a class. The two helpers at the end give nested
 * classes a name and namespace that Init can store.
 */
#include "Runtime/Mono/MonoScript.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Serialize/ObjectTransfer.h"

template <class TransferFunction>
void MonoScript::Transfer(TransferFunction& transfer)
{
    NamedObject::Transfer(transfer); // a script has no text of its own
    transfer.SetVersion(7);
    transfer.Transfer(m_ExecutionOrder, "m_ExecutionOrder", kMetaNotEditable);
    transfer.Transfer(m_PropertiesHash, "m_PropertiesHash", kMetaNotEditable);
    transfer.Transfer(m_ClassName, "m_ClassName", kMetaNotEditable);
    transfer.Transfer(m_Namespace, "m_Namespace", kMetaNotEditable);
    transfer.Transfer(m_AssemblyName, "m_AssemblyName", kMetaNotEditable);
}
IMPLEMENT_OBJECT_TRANSFER(MonoScript)
REGISTER_NATIVE_CLASS(MonoScript, "Core")

void MonoScript::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (mode != kAwakeFromFile) // it has done so on the loading thread
        Rebuild();
}

void MonoScript::Rebuild()
{
    static ProfilerMarker s_Marker("Script RebuildFromAwake", kProfilerScripts);
    ProfilerMarker::AutoSample sample(s_Marker);

    const MonoManager* manager = GetMonoManager();
    // Without open assemblies no class can be found, so the cache is left as it was.
    if (!manager || manager->GetAssemblyImages().empty())
        return;
    const ScriptingClassPtr scriptClass =
        FindScriptingClass(m_AssemblyName.c_str(), m_Namespace.c_str(), m_ClassName.c_str());
    // A class that isn't found clears the cache; CreateInstanceFromName then reports that scripts
    // have to compile first.
    m_Cache = scriptClass ? GetOrCreateMonoScriptCache(scriptClass, this, m_ExecutionOrder) : nullptr;
}

core::string MonoScript::GetScriptFullClassName() const
{
    // A class without a namespace gets no leading dot. A nested one reads like "Game.Outer/Inner".
    return m_Namespace.empty() ? m_ClassName : m_Namespace + "." + m_ClassName;
}

// Sets only the names and clears the hash; m_Cache is not assigned here, as that is the work of
// Rebuild.
void MonoScript::Init(ScriptingClassPtr scriptClass)
{
    m_ClassName = GetNestedScriptClassName(scriptClass);
    m_Namespace = GetOutermostNamespace(scriptClass);
    m_AssemblyName = scripting_class_get_assemblyname(scriptClass);
    m_PropertiesHash = {};
    ReportObjectChanged(this);
}

core::string GetNestedScriptClassName(ScriptingClassPtr scriptClass)
{
    const core::string name = scripting_class_get_name(scriptClass);
    const ScriptingClassPtr outer = scripting_class_get_declaring_type(scriptClass);
    // Recurses outwards until a class has no declaring type, so C inside B inside A gives "A/B/C".
    return outer ? GetNestedScriptClassName(outer) + "/" + name : name;
}

const char* GetOutermostNamespace(ScriptingClassPtr scriptClass)
{
    // A nested class carries no namespace of its own in its metadata, so the outermost class is
    // asked: for Game.A/B the result is "Game".
    while (const ScriptingClassPtr outer = scripting_class_get_declaring_type(scriptClass))
        scriptClass = outer;
    return scripting_class_get_namespace(scriptClass);
}
