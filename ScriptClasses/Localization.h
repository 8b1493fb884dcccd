/*
 * Wraps the engine's table of translated texts: nothing is stored on the C++ side, and each method
 * passes its arguments on together with the object.
 */
#pragma once

#include "ScriptClasses/QuarnEngine.h"

namespace QuarnEngine
{

/// The texts of one language, by the texts that they stand for.
struct LocalizationAsset : Object
{
    // Has the engine create its part of the asset, so this comes before any other call on a new
    // one.
    LocalizationAsset() { CallEngine<"QuarnEngine.LocalizationAsset::Internal_CreateInstance">(this); }

    // The original is the key: GetLocalizedString looks for the text by the same original.
    void SetLocalizedString(System::String* original, System::String* localized)
    {
        CallEngine<"QuarnEngine.LocalizationAsset::SetLocalizedString">(this, original, localized);
    }
    System::String* GetLocalizedString(System::String* original)
    {
        return CallEngine<"QuarnEngine.LocalizationAsset::GetLocalizedString", System::String*>(this, original);
    }
    System::String* GetLocaleIsoCode()
    {
        return CallEngine<"QuarnEngine.LocalizationAsset::get_localeIsoCode", System::String*>(this);
    }
    void SetLocaleIsoCode(System::String* code)
    {
        CallEngine<"QuarnEngine.LocalizationAsset::set_localeIsoCode">(this, code);
    }
    bool GetIsEditorAsset() { return CallEngine<"QuarnEngine.LocalizationAsset::get_isEditorAsset", bool>(this); }
    void SetIsEditorAsset(bool isEditorAsset)
    {
        CallEngine<"QuarnEngine.LocalizationAsset::set_isEditorAsset">(this, isEditorAsset);
    }
};

} // namespace QuarnEngine
