/*
 * Stores the asset's fields under the names and in the order that files have, and looks texts up
 * under a lock. A key without a text is itself the answer, so callers need no test for failure.
 */
#include "Modules/Localization/LocalizationAsset.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(LocalizationAsset, "Localization")

template <class TransferFunction>
void LocalizationAsset::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    // None of the fields below refers to another object, so a pass that only remaps references has
    // nothing more to do here.
    if constexpr (TransferFunction::kIsRemapping)
        return;
    constexpr uint32_t kLocaleFlags = 0x4000000; // as type trees have it
    transfer.Transfer(m_LocaleIsoCode, "Locale ISO Code", kLocaleFlags);
    transfer.Transfer(m_IsEditorAsset, "Editor Asset");
    transfer.Align();
    transfer.Transfer(m_StringTable, "String Table");
}
IMPLEMENT_OBJECT_TRANSFER(LocalizationAsset)

void LocalizationAsset::SetLocalizedString(const core::string& key, const core::string& text)
{
    ReadWriteLock::AutoWriteLock lock(m_TableLock);
    m_StringTable[key] = text;
}

core::string LocalizationAsset::GetLocalizedString(const core::string& key) const
{
    ReadWriteLock::AutoReadLock lock(m_TableLock);
    const auto entry = m_StringTable.find(key);
    return entry != m_StringTable.end() ? entry->second : key;
}
