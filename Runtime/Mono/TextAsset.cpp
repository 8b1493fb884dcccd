#include "Runtime/Mono/TextAsset.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>
#include <cstring>

namespace
{
constexpr uint32_t kScriptTextFlags = kMetaHidden | 0x4000000;
}

template <class TransferFunction>
void TextAsset::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Script, "m_Script", kScriptTextFlags);
}
IMPLEMENT_OBJECT_TRANSFER(TextAsset)
REGISTER_NATIVE_CLASS(TextAsset, "Core")

void TextAsset::SetScriptText(core::string_ref text)
{
    m_Script = text;
    if (s_ObjectDispatcherActive)
        ObjectDispatcher::ObjectChanged(this);
}

ScriptingArrayPtr TextAsset::GetBytes()
{
    return GetPreviewBytes(m_Script.size());
}

ScriptingArrayPtr TextAsset::GetPreviewBytes(size_t maximum)
{
    const size_t count = std::min(maximum, m_Script.size());
    const ScriptingArrayPtr bytes = scripting_array_new(GetCommonScriptingClasses().byte, count);
    memcpy(GetScriptingArrayElements<char>(bytes), m_Script.data(), count);
    return bytes;
}

void CreateTextAssetFromScript(ScriptingObjectPtr wrapper, core::string_ref text)
{
    TextAsset* asset = NewWithLabel<TextAsset>(kMemBaseObject, kMemBaseObject, kCreateObjectDefault);
    asset->AllocateAndAssignInstanceID();
    asset->Reset();
    asset->AwakeFromLoad(kAwakeDefault);
    AttachManagedWrapper(wrapper, asset);
    asset->SetScriptText(text);
}
