/*
 * Connects the text code to the engine: it registers the module, offers layouts to other modules
 * through an interface, and keeps texts right when font textures change or vanish. The repairs
 * follow one order: fonts forget what is lost, cached layouts are dropped, text meshes are built
 * again, and where scripts are told, that comes last. Scripts may destroy objects or change texts
 * during these walks, so objects are remembered by ID and looked up again before use.
 */
#include "Modules/TextRendering/CachedText.h"
#include "Modules/TextRendering/FontImpl.h"
#include "Modules/TextRendering/TextMesh.h"
#include "Modules/TextRendering/TextRenderingCalls.h"
#include "Modules/TextRendering/TextRenderingScriptingClasses.h"
#include "Runtime/BaseClasses/DestructionBan.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Graphics/DestroyedTextures.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"

#include <utility>

namespace
{
class TextRenderingModule final : public TextRenderingModuleInterface
{
public:
    // The leading :: picks the free function. Without it the name would find this method and call
    // it again without end; the two cache methods below need it for the same reason.
    CachedText* GetCachedText(const TextRequest& request) override { return ::GetCachedText(request); }
    Vector2f GetCursorPosition(const CachedText& text, const Rectf& rect, int32_t index) override
    {
        return text.GetCursorPosition(rect, index);
    }
    int32_t GetCursorIndex(const CachedText& text, const Rectf& rect, const Vector2f& point) override
    {
        return text.GetCursorIndex(rect, point);
    }
    void ClearCachedTexts() override { ::ClearCachedTexts(); }
    void ExpireCachedTexts() override { ::ExpireCachedTexts(); }
    int32_t GetCharacterIndexAtWidth(Font& font, const uint16_t* text, uint32_t length, int32_t size, int32_t style,
                                     float width) override
    {
        return font.GetImpl().GetCharacterIndexAtWidth(text, length, size, style, width);
    }
    core::string GetVisibleText(const CachedText& text, int32_t from, int32_t to) override
    {
        return text.GetVisibleText(from, to);
    }
    dynamic_array<Rectf> GetLinkRects(const CachedText& text, const Rectf& rect) override
    {
        return text.GetLinkRects(rect);
    }
};
TextRenderingModule s_Module;
} // namespace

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

// --- When fonts change ---

template <class T, class Visit>
static void ForEachObject(Visit visit)
{
    // The IDs are collected before the first visit, so objects made during the walk are not
    // visited, and one destroyed by an earlier visit is skipped.
    dynamic_array<int32_t> instanceIDs(kMemTempAlloc);
    Object::FindAllDerivedObjectIDs(T::GetClassType(), instanceIDs, false);
    for (const int32_t instanceID : instanceIDs) // scripts that are told of changes may destroy some
        if (Object* object = Object::FindLoaded(instanceID))
            visit(static_cast<T&>(*object));
}

namespace
{
/// While it lives, scripts can't destroy or unload fonts, nor what shows their letters: the engine may be in the middle
/// of a text.
class TextsInUse
{
public:
    TextsInUse()
    {
        ForEachObject<Font>(
            [&](Font& font)
            {
                // A font that is marked already belongs to someone else, perhaps an outer
                // TextsInUse. It is not recorded, so the end of an inner object does not lift the
                // mark while the outer one still needs it.
                if (font.HasHideFlag(kHideFlagIsResetting))
                    return;
                font.SetHideFlags(font.GetHideFlags() | kHideFlagIsResetting);
                m_Fonts.push_back(font.GetInstanceID());
            });
    }
    TextsInUse(const TextsInUse&) = delete;
    // Takes the mark from the recorded fonts that still exist. The ban is a member and ends after
    // this body, so it still holds while the marks go.
    ~TextsInUse()
    {
        for (const int32_t fontID : m_Fonts)
            if (Object* const font = Object::FindLoaded(fontID))
                font->SetHideFlags(font->GetHideFlags() & ~kHideFlagIsResetting);
    }

private:
    const DestructionBan m_Ban;
    dynamic_array<int32_t> m_Fonts{kMemTempAlloc};
};
} // namespace

void InvokeFontTextureRebuilt(Font& font)
{
    // Without a script runtime or a wrapper for the font there is nobody to tell.
    const ScriptingObjectPtr wrapper = GetMonoManager() ? GetOrCreateScriptingWrapper(&font) : nullptr;
    if (!wrapper)
        return;
    // Declared before the invocation, so that it protects the fonts until the scripts have
    // returned.
    const TextsInUse textsInUse;
    ScriptingInvocation invocation(GetTextRenderingScriptingClasses().Font_InvokeTextureRebuilt_Internal);
    invocation.AddObject(wrapper);
    invocation.Invoke();
}

void RebuildTextsOfFonts(const Font* font)
{
    // The cache has to go first: OnFontRebuilt leads to UpdateMesh, which would otherwise be
    // handed a layout with the old places of the letters.
    ClearCachedTexts();
    ForEachObject<TextMesh>([=](TextMesh& mesh) { mesh.OnFontRebuilt(font); });
}

void RestoreLostTexts()
{
    static uint32_t s_SeenCount;
    // Stores the present count and compares the one before it, which keeps the frames in which no
    // texture was destroyed cheap. If 5 was seen and the count is now 6, the work below runs once
    // and the next frame finds 6 equal to 6.
    if (std::exchange(s_SeenCount, GetDestroyedTextureCount()) == GetDestroyedTextureCount())
        return;
    dynamic_array<PPtr<Font>> fonts(kMemTempAlloc);
    ForEachObject<Font>(
        [&](Font& font)
        {
            if (font.GetImpl().ForgetLostCharacters())
                fonts.push_back(&font);
        });
    // Layouts made before the fonts forgot their characters must not serve the meshes that are
    // rebuilt next.
    if (!fonts.empty())
        ClearCachedTexts();
    ForEachObject<TextMesh>([](TextMesh& mesh) { mesh.RestoreLostLetters(); }); // the font may be gone as well
    // Scripts hear of it after the meshes are whole again. One script may destroy a font later in
    // the list, so each is checked when its turn comes.
    for (const PPtr<Font>& font : fonts)
        if (font)
            InvokeFontTextureRebuilt(*font);
}

/// The graphics device has lost its textures.
static void RebuildFonts()
{
    // Every font is reset before the first text is rebuilt, since rebuilding asks the fonts for
    // letters again.
    ForEachObject<Font>([](Font& font) { font.GetImpl().ResetCachedTexture(); });
    RebuildTextsOfFonts();
}

// --- The module ---

static void Initialize()
{
    SetTextRenderingModuleInterface(&s_Module);
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    callbacks.sceneLoadCleanup.Register(&ClearCachedTexts);
    callbacks.frameStarted.Register(&RestoreLostTexts);
    callbacks.gfxResourcesRecreated.Register(&RebuildFonts);
    callbacks.gfxResourcesReleased.Register(&ClearCachedTexts);
}

// Undoes Initialize with the same function pointers. The interface is withdrawn before the cache
// is emptied for the last time, so no request through it can fill the cache again.
static void Cleanup()
{
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    callbacks.sceneLoadCleanup.Unregister(&ClearCachedTexts);
    callbacks.frameStarted.Unregister(&RestoreLostTexts);
    callbacks.gfxResourcesRecreated.Unregister(&RebuildFonts);
    callbacks.gfxResourcesReleased.Unregister(&ClearCachedTexts);
    SetTextRenderingModuleInterface(nullptr);
    ClearCachedTexts();
}

static void BindCalls()
{
    BindFontCalls();
    BindTextGeneratorCalls();
    BindTextMeshCalls();
}

void RegisterModule_TextRendering()
{
    // Each pair names a component and one that it requires. The table and the module are static
    // and thus outlive this call.
    static constexpr ComponentRequirement kRequirements[] = {{"TextMesh", "Transform"}, {"TextMesh", "MeshRenderer"}};
    static Module module{.registerInternalCalls = &BindCalls,
                         .initialize = &Initialize,
                         .cleanup = &Cleanup,
                         .requirements = kRequirements};
    ModuleCallbacks::Get().AddModule(module);
}
