#include "Modules/TextRendering/FontImpl.h"
#include "Modules/TextRendering/TextRenderingCalls.h"
#include "Modules/TextRendering/TextRenderingScriptingClasses.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"

void TextRenderingScriptingClasses::Find()
{
    static constexpr char kAssembly[] = "QuarnEngine.TextRenderingModule.dll";
    static constexpr char kNamespace[] = "QuarnEngine";

    CharacterInfo = FindScriptingClassOrError(kAssembly, kNamespace, "CharacterInfo");
    UICharInfo = FindScriptingClassOrError(kAssembly, kNamespace, "UICharInfo");
    UILineInfo = FindScriptingClassOrError(kAssembly, kNamespace, "UILineInfo");
    UIVertex = FindScriptingClassOrError(kAssembly, kNamespace, "UIVertex");
    Font_InvokeTextureRebuilt_Internal =
        FindScriptingMethodOrError(kAssembly, kNamespace, "Font", "InvokeTextureRebuilt_Internal");
}

void InvokeFontTextureRebuilt(Font& font)
{
    const ScriptingObjectPtr wrapper = GetOrCreateScriptingWrapper(&font);
    if (!wrapper)
        return;
    ScriptingInvocation invocation(GetTextRenderingScriptingClasses().Font_InvokeTextureRebuilt_Internal);
    invocation.AddObject(wrapper);
    invocation.Invoke();
}

void RebuildTextsOfFonts()
{
    // Provisional: there are no texts yet that the engine keeps.
}

void RegisterModule_TextRendering()
{
    static Module module{.registerInternalCalls = &BindFontCalls};
    ModuleCallbacks::Get().AddModule(module);
}
