#include "Runtime/Mono/MonoScript.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Serialize/ObjectTransfer.h"

namespace
{
constexpr uint32_t kNameFlags = 0x10;
}

template <class TransferFunction>
void MonoScript::Transfer(TransferFunction& transfer)
{
    NamedObject::Transfer(transfer); // a script has no text of its own
    transfer.SetVersion(7);
    transfer.Transfer(m_ExecutionOrder, "m_ExecutionOrder", kNameFlags);
    transfer.Transfer(m_PropertiesHash, "m_PropertiesHash", kNameFlags);
    transfer.Transfer(m_ClassName, "m_ClassName", kNameFlags);
    transfer.Transfer(m_Namespace, "m_Namespace", kNameFlags);
    transfer.Transfer(m_AssemblyName, "m_AssemblyName", kNameFlags);
}
IMPLEMENT_OBJECT_TRANSFER(MonoScript)
REGISTER_NATIVE_CLASS(MonoScript, "Core")

// Provisional: looked up at each call. What is known of a script's class, shared by all its components, is missing.
ScriptingClassPtr MonoScript::GetClass() const
{
    return FindScriptingClass(m_AssemblyName.c_str(), m_Namespace.c_str(), m_ClassName.c_str());
}
