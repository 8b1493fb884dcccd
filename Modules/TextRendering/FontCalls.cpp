/*
 * Gives scripts access to fonts: it registers properties and calls on the script class and
 * translates between the engine's character table and the flat struct that scripts use.
 * BindFontCalls is the way in, and the static functions above it are reached through what it
 * registers. Calls about characters work on the font's FontImpl, while calls that make a font fill
 * in a native object and attach it to the script's wrapper last. For a dynamic font, a script has
 * to request characters before it asks for their info, since the lookup doesn't draw any.
 */
#include "Modules/TextRendering/FontImpl.h"
#include "Modules/TextRendering/Fonts/SystemFonts.h"
#include "Modules/TextRendering/TextRenderingCalls.h"
#include "Modules/TextRendering/TextRenderingScriptingClasses.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Core/UTF16String.h"
#include "Runtime/Export/CreateForScript.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Player/BuiltinResourceManager.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"

#define FONT "QuarnEngine.Font"

namespace
{
/// A character as scripts have it.
struct ScriptCharacterInfo
{
    int32_t index;
    Rectf uv;
    Rectf vert;
    float advance;
    int32_t size;
    int32_t style;
    uint8_t flipped;
};
// One index, two rectangles of 16 bytes, three more fields of 4 and one byte make 49, which
// alignment rounds up to 52. A field added here has to be added to the script's struct as well.
static_assert(sizeof(ScriptCharacterInfo) == 52);
} // namespace

template <>
ScriptingClassPtr GetScriptingClassOf<ScriptCharacterInfo>()
{
    return GetTextRenderingScriptingClasses().CharacterInfo;
}

// --- Characters ---

static dynamic_array<ScriptCharacterInfo> GetCharacters(Font& font)
{
    // Advances are handed out here without the tracking, unlike in GetCharacterInfo, so a script
    // can write the same list back without scaling it. With a tracking of 1.5, a stored 10 stays
    // 10 here and is 15 there.
    dynamic_array<ScriptCharacterInfo> characters(kMemTempAlloc);
    for (const CharacterInfo& info : font.GetImpl().GetCharacterRects())
        characters.push_back(
            {int32_t(info.index), info.uv, info.vert, info.advance, info.size, int32_t(info.style), info.flipped});
    return characters;
}

// Builds the whole list first and hands it over once, because SetCharacterRects replaces all
// characters and lays the texts out again. That call also fills in a missing index or a size of 0.
static void SetCharacters(Font& font, std::span<const ScriptCharacterInfo> characters)
{
    dynamic_array<CharacterInfo> infos(kMemTempAlloc);
    for (const ScriptCharacterInfo& character : characters)
    {
        CharacterInfo& info = infos.emplace_back();
        info.index = character.index;
        info.uv = character.uv;
        info.vert = character.vert;
        info.advance = character.advance;
        info.size = character.size;
        info.style = character.style;
        info.flipped = character.flipped != 0;
    }
    font.GetImpl().SetCharacterRects(infos);
}

static bool GetCharacterInfo(Font& font, uint16_t character, ScriptCharacterInfo& result, int32_t size, int32_t style)
{
    FontImpl& impl = font.GetImpl();
    // This also marks the character as used in the current frame. The result is left as it was if
    // the character isn't there. The lookup below uses the same key, so it can't return null.
    if (!impl.HasCharacterInTexture(character, size, style))
        return false;
    const CharacterInfo& info = *impl.FindCharacter(character, size, style);
    // Size and style are those that were asked for: a request for size 0 returns 0, not the font's
    // own size.
    result = {character, info.uv, info.vert, info.advance * impl.GetTracking(), size, style, info.flipped};
    return true;
}

static void RequestCharacters(Font& font, core::string_ref characters, int32_t size, int32_t style)
{
    const UTF16String text(characters);
    font.GetImpl().CacheFontForText(text.GetText(), text.GetLength(), size, style);
}

// --- New fonts. The script has made the wrapper already. ---

template <class T>
static T* CreateAsset()
{
    T* object = NewWithLabel<T>(kMemBaseObject, kMemBaseObject, kCreateObjectDefault);
    object->AllocateAndAssignInstanceID();
    return object;
}

template <class T>
static T* CreateAwakeAsset()
{
    T* object = CreateAsset<T>();
    object->Reset();
    object->AwakeFromLoad(kAwakeDefault);
    return object;
}

/// Makes a font from a file. It has no characters but the file's bytes, for those who draw text themselves.
static void CreateFontFromPath(ScriptingObjectPtr wrapper, const core::string& path)
{
    Font* font = CreateAsset<Font>();
    font->GetImpl().LoadFontDataFromFile(path);
    font->SetName(core::string(DeletePathNameExtension(GetLastPathNameComponent(path))).c_str());
    AttachManagedWrapper(wrapper, font);
}

static void CreateDynamicFont(ScriptingObjectPtr wrapper, const dynamic_array<core::string>& names, int32_t size)
{
    Font* font = CreateAwakeAsset<Font>();
    Texture2D* texture = CreateAwakeAsset<Texture2D>();
    Material* material = CreateAwakeAsset<Material>();
    if (!names.empty())
        for (Object* object :
             {static_cast<Object*>(font), static_cast<Object*>(texture), static_cast<Object*>(material)})
            object->SetName(names[0].c_str());
    // ResetCachedTexture works on the owner's texture and derives its block size from the font
    // size, so both have to be set before it runs.
    font->SetTexture(texture);
    font->SetDefaultMaterial(material);
    font->SetFontSize(std::min(size, kMaxFontSize));

    FontImpl& impl = font->GetImpl();
    impl.MakeDynamic();
    impl.SetFontNames(names);
    impl.SetupFontFaces();
    // SetFontNames skips its own reset if the font already has these names, so the texture is set
    // up here in any case.
    impl.ResetCachedTexture();

    material->SetShader(GetBuiltinResourceManager().GetResource<Shader>("Font.shader"));
    material->SetTexture(FastPropertyName("_MainTex"), texture);
    AttachManagedWrapper(wrapper, font);
}

void BindFontCalls()
{
    BindProperty<&Font::GetDefaultMaterial, &Font::SetDefaultMaterial>(FONT, "material");
    BindProperty<[](Font& self) { return self.GetImpl().GetFontNames(); },
                 [](Font& self, const dynamic_array<core::string>& names) { self.GetImpl().ReplaceFontNames(names); }>(
        FONT, "fontNames");
    BindProperty<&Font::IsDynamic>(FONT, "dynamic");
    // The cast cuts the fraction off: 13.9 becomes 13.
    BindProperty<[](Font& self) { return int32_t(self.GetAscent()); }>(FONT, "ascent");
    BindProperty<&Font::GetFontSize>(FONT, "fontSize");
    BindProperty<&GetCharacters, &SetCharacters>(FONT, "characterInfo");
    BindProperty<[](Font& self) { return int32_t(self.GetLineSpacing()); }>(FONT, "lineHeight");
    BindInternalCall<&GetBuiltinFont>(FONT "::GetDefault");
    BindInternalCall(FONT "::HasCharacter", [](Font& self, int32_t character) { return self.HasCharacter(character); });
    BindInternalCall(FONT "::GetOSInstalledFontNames",
                     []
                     {
                         dynamic_array<core::string> names(kMemTempAlloc);
                         ListSystemFontNames(names);
                         return names;
                     });
    BindInternalCall(FONT "::GetPathsToOSFonts",
                     []
                     {
                         dynamic_array<core::string> paths(kMemTempAlloc);
                         FindSystemFontFiles(paths);
                         return paths;
                     });
    BindInternalCall<&CreateForScript<Font>>(FONT "::Internal_CreateFont");
    BindInternalCall<&CreateFontFromPath>(FONT "::Internal_CreateFontFromPath");
    BindInternalCall<&CreateDynamicFont>(FONT "::Internal_CreateDynamicFont");
    BindInternalCall<&GetCharacterInfo>(FONT "::GetCharacterInfo");
    BindInternalCall<&RequestCharacters>(FONT "::RequestCharactersInTexture");
}
