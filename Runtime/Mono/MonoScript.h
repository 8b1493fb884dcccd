#pragma once

#include "Runtime/Core/Hash128.h"
#include "Runtime/Mono/MonoScriptCache.h"
#include "Runtime/Mono/TextAsset.h"

/// The asset that names the class of a script. Script components refer to it, and find their class through it.
class MonoScript final : public TextAsset
{
    DECLARE_NATIVE_CLASS(MonoScript, TextAsset, 115)
    DECLARE_OBJECT_TRANSFER()

public:
    using TextAsset::TextAsset;

    void MainThreadCleanup() override { m_Cache = nullptr; }
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void AwakeFromLoadThreaded() override { Rebuild(); }
    void SetScriptText(core::string_ref) override {}
    ScriptingArrayPtr GetBytes() override { return nullptr; }
    ScriptingArrayPtr GetPreviewBytes(size_t) override { return nullptr; }

    /// Returns null when the scripts have no such class.
    ScriptingClassPtr GetClass() const { return m_Cache ? m_Cache->scriptClass : nullptr; }
    /// Returns null as long as the class has not been found.
    const MonoScriptCachePtr& GetCache() const { return m_Cache; }

    const core::string& GetScriptClassName() const { return m_ClassName; } ///< of a nested class: Outer/Inner
    const core::string& GetNamespace() const { return m_Namespace; }
    const core::string& GetAssemblyName() const { return m_AssemblyName; } ///< with or without ".dll"
    core::string GetScriptFullClassName() const;

    /// Names the class. It is looked up when the script awakes.
    void Init(ScriptingClassPtr scriptClass);

private:
    void Rebuild();

    int32_t m_ExecutionOrder = 0; // 0: the class's attribute decides
    Hash128 m_PropertiesHash;
    MonoScriptCachePtr m_Cache;
    core::string m_ClassName;
    core::string m_Namespace;
    core::string m_AssemblyName;
};

/// "Outer/Inner", and the namespace of the outermost class.
core::string GetNestedScriptClassName(ScriptingClassPtr scriptClass);
const char* GetOutermostNamespace(ScriptingClassPtr scriptClass);
