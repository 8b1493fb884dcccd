#pragma once

#include "ScriptClasses/Materials.h"
#include "ScriptClasses/Renderers.h"

namespace QuarnEngine
{

enum class FontStyle : int32_t
{
    Normal,
    Bold,
    Italic,
    BoldAndItalic
};

/// The nine places, row by row from the upper left.
enum class TextAnchor : int32_t
{
    UpperLeft,
    UpperCenter,
    UpperRight,
    MiddleLeft,
    MiddleCenter,
    MiddleRight,
    LowerLeft,
    LowerCenter,
    LowerRight
};

/// Tells where a character lies in its font's texture, and where it is drawn.
struct CharacterInfo
{
    int32_t index = 0;
    Rect uv;
    Rect vert;
    float advance = 0;
    int32_t size = 0;
    FontStyle style = FontStyle::Normal;
    bool flipped = false;
};

/// How letters look. Those of a dynamic font come into its texture when a text needs them, or when a script asks:
///
///     Font* font = Font::CreateDynamic({"Arial"}, 16);
///     font->RequestCharactersInTexture("0123456789", 32);
#define CALL "QuarnEngine.Font::"
struct Font : Object
{
    Font() {}

    static Font* CreateDynamic(std::string_view familyName, int32_t size);
    static Font* GetDefault() { return CallEngine<CALL "GetDefault", Font*>(); }

    Material* GetMaterial() { return CallEngine<CALL "get_material", Material*>(this); }
    void SetMaterial(Material* material) { CallEngine<CALL "set_material">(this, material); }
    bool IsDynamic() { return CallEngine<CALL "get_dynamic", bool>(this); }
    int32_t GetFontSize() { return CallEngine<CALL "get_fontSize", int32_t>(this); }
    int32_t GetLineHeight() { return CallEngine<CALL "get_lineHeight", int32_t>(this); }
    int32_t GetAscent() { return CallEngine<CALL "get_ascent", int32_t>(this); }
    Array<String*>* GetFontNames() { return CallEngine<CALL "get_fontNames", Array<String*>*>(this); }
    Array<CharacterInfo>* GetCharacterInfo()
    {
        return CallEngine<CALL "get_characterInfo", Array<CharacterInfo>*>(this);
    }
    void SetCharacterInfo(Array<CharacterInfo>* characters) { CallEngine<CALL "set_characterInfo">(this, characters); }
    bool HasCharacter(int32_t character) { return CallEngine<CALL "HasCharacter", bool>(this, character); }
    bool GetCharacterInfo(char16_t character, CharacterInfo& info, int32_t size = 0,
                          FontStyle style = FontStyle::Normal)
    {
        return CallEngine<CALL "GetCharacterInfo", bool>(this, character, &info, size, style);
    }
    void RequestCharactersInTexture(std::string_view characters, int32_t size = 0, FontStyle style = FontStyle::Normal)
    {
        CallEngine<CALL "RequestCharactersInTexture">(this, characters, size, style);
    }

    /// Called when the font's letters lie elsewhere in its texture.
    static inline void (*textureRebuilt)(Font* font) = nullptr;
};
#undef CALL

/// A text in the scene, which the MeshRenderer beside it draws. Its markup may name further materials of the renderer,
/// as for an icon: "Pay 2 <quad material=1 size=30 x=0 y=0 width=1 height=1>". Materials behind the last one that a
/// text names are drawn over its last part. Where others have icons, end it with "<material=1></material>".
#define CALL "QuarnEngine.TextMesh::"
struct TextMesh : Component
{
    TextMesh() {}

    std::string GetText() { return CallEngine<CALL "get_text", std::string>(this); }
    void SetText(std::string_view text) { CallEngine<CALL "set_text">(this, text); }
    Font* GetFont() { return CallEngine<CALL "get_font", Font*>(this); }
    void SetFont(Font* font) { CallEngine<CALL "set_font">(this, font); }
    void SetFontSize(int32_t size) { CallEngine<CALL "set_fontSize">(this, size); }
    void SetFontStyle(FontStyle style) { CallEngine<CALL "set_fontStyle">(this, style); }
    void SetCharacterSize(float size) { CallEngine<CALL "set_characterSize">(this, size); }
    void SetAnchor(TextAnchor anchor) { CallEngine<CALL "set_anchor">(this, anchor); }
    TextAnchor GetAnchor() { return CallEngine<CALL "get_anchor", TextAnchor>(this); }
    void SetColor(const Color& color) { CallEngine<CALL "set_color_Injected">(this, color); }
    Color GetColor() { return CallEngine<CALL "get_color_Injected", Color>(this); }
};
#undef CALL

// --- Texts for scripts that draw them themselves ---

struct UIVertex
{
    Vector3 position;
    Vector3 normal;
    Vector4 tangent;
    uint8_t color[4];
    Vector4 uv0, uv1, uv2, uv3;
};

struct UICharInfo
{
    Vector2 cursorPos; ///< its upper left corner
    float charWidth;
};

struct UILineInfo
{
    int32_t startCharIdx;
    int32_t height;
    float topY;
    float leading;
};

struct TextGenerationSettings
{
    Font* font = nullptr;
    Color color = {1, 1, 1, 1};
    int32_t fontSize = 0; ///< 0: the font's own
    float lineSpacing = 1;
    float scaleFactor = 1;
    FontStyle fontStyle = FontStyle::Normal;
    bool richText = false;
    bool resizeTextForBestFit = false;
    int32_t resizeTextMinSize = 10;
    int32_t resizeTextMaxSize = 40;
    TextAnchor textAnchor = TextAnchor::UpperLeft;
    bool alignByGeometry = false; ///< by what is seen of the letters; at its preferred height, let the text overflow
    bool updateBounds = false;
    bool overflowsVertically = false;
    bool overflowsHorizontally = false; ///< lines are not wrapped
    Vector2 generationExtents = {0, 0};
    Vector2 pivot = {0, 0};
    bool generateOutOfBounds = false;
};

/// Lays out a text in a rectangle:
///
///     auto* generator = New<TextGenerator>();
///     float width = generator->GetPreferredWidth("Play", {.font = Font::GetDefault(), .fontSize = 16});
#define CALL "QuarnEngine.TextGenerator::"
struct TextGenerator : System::Object
{
    TextGenerator() : native(CallEngine<CALL "Internal_Create", void*>()) {}
    ~TextGenerator() { Dispose(); }
    void Dispose()
    {
        if (native)
            CallEngine<CALL "Internal_Destroy">(std::exchange(native, nullptr));
    }

    bool Populate(std::string_view text, const TextGenerationSettings& settings);
    float GetPreferredWidth(std::string_view text, TextGenerationSettings settings);
    float GetPreferredHeight(std::string_view text, TextGenerationSettings settings);

    int32_t GetVertexCount() { return CallEngine<CALL "get_vertexCount", int32_t>(this); }
    int32_t GetCharacterCount() { return CallEngine<CALL "get_characterCount", int32_t>(this); }
    int32_t GetLineCount() { return CallEngine<CALL "get_lineCount", int32_t>(this); }
    int32_t GetFontSizeUsedForBestFit() { return CallEngine<CALL "get_fontSizeUsedForBestFit", int32_t>(this); }
    Rect GetRectExtents() { return CallEngine<CALL "get_rectExtents_Injected", Rect>(this); }
    Array<UIVertex>* GetVertices() { return CallEngine<CALL "GetVerticesArray", Array<UIVertex>*>(this); }
    Array<UICharInfo>* GetCharacters() { return CallEngine<CALL "GetCharactersArray", Array<UICharInfo>*>(this); }
    Array<UILineInfo>* GetLines() { return CallEngine<CALL "GetLinesArray", Array<UILineInfo>*>(this); }

    void* native; // the player's
    uint32_t errors = 0;
};
#undef CALL

} // namespace QuarnEngine
