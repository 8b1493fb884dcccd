#pragma once

#include "Runtime/Core/Hash128.h"
#include "Runtime/Mono/TextAsset.h"

/// The asset that names the class of a script. Script components refer to it, and find their class through it.
class MonoScript final : public TextAsset
{
    DECLARE_NATIVE_CLASS(MonoScript, TextAsset, 115)
    DECLARE_OBJECT_TRANSFER()

public:
    using TextAsset::TextAsset;

    /// Null when the scripts have no such class.
    ScriptingClassPtr GetClass() const;

private:
    int32_t m_ExecutionOrder = 0; // 0: the class's attribute decides
    Hash128 m_PropertiesHash;
    core::string m_ClassName; // of a nested class: Outer/Inner
    core::string m_Namespace;
    core::string m_AssemblyName; // with or without ".dll"
};
