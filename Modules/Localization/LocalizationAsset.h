#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/String.h"
#include "Runtime/Threads/ReadWriteLock.h"

/// The texts of one language. They are found by the texts that they stand for.
///
///     core::string text = asset.GetLocalizedString("Play"); // or "Play" itself
///
/// Any thread may get and set texts. Everything else is for the main thread, and for the thread that loads the asset.
class LocalizationAsset final : public NamedObject
{
    DECLARE_NATIVE_CLASS(LocalizationAsset, NamedObject, 2083778819)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;

    void SetLocalizedString(const core::string& key, const core::string& text);
    core::string GetLocalizedString(const core::string& key) const;

    core::string m_LocaleIsoCode{kMemString};
    bool m_IsEditorAsset = true;

private:
    mutable ReadWriteLock m_TableLock; // guards the table, but not while the asset is read or written
    core::hash_map<core::string, core::string> m_StringTable;
};
