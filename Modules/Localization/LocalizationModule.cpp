/*
 * Lets scripts create localization assets and use them: the module hands over BindCalls, which
 * ties the methods and properties of the script class to LocalizationAsset.
 */
#include "Modules/Localization/LocalizationAsset.h"
#include "Runtime/Export/CreateForScript.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

// A macro, because only literals can be joined with the method names below at compile time.
#define ASSET "QuarnEngine.LocalizationAsset"

static void BindCalls()
{
    using A = LocalizationAsset;
    BindInternalCall(ASSET "::Internal_CreateInstance",
                     [](ScriptingObjectPtr wrapper) { CreateForScript<LocalizationAsset>(wrapper, ""); });
    BindInternalCall<&A::SetLocalizedString>(ASSET "::SetLocalizedString");
    BindInternalCall<&A::GetLocalizedString>(ASSET "::GetLocalizedString");
    BindProperty<[](A& self) { return self.m_LocaleIsoCode; },
                 [](A& self, const core::string& code) { self.m_LocaleIsoCode = code; }>(ASSET, "localeIsoCode");
    BindProperty<[](A& self) { return self.m_IsEditorAsset; },
                 [](A& self, bool isEditorAsset) { self.m_IsEditorAsset = isEditorAsset; }>(ASSET, "isEditorAsset");
}

void RegisterModule_Localization()
{
    // Static, so that the module and its callbacks are still there after this function has
    // returned.
    static Module module{.registerInternalCalls = &BindCalls};
    ModuleCallbacks::Get().AddModule(module);
}
