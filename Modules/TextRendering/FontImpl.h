#pragma once

#include "Modules/TextRendering/Font.h"
#include "Modules/TextRendering/Fonts/CharacterSet.h"
#include "Modules/TextRendering/Fonts/FontFaceCache.h"
#include "Modules/TextRendering/Fonts/GlyphPacker.h"
#include "Runtime/GfxDevice/GfxResourceID.h"

#include <span>

class Texture2D;
struct MarkupTag;

/// What a text wanted and a static font couldn't give. Scripts know the numbers.
enum FontErrorFlags : uint32_t
{
    kFontSizeIgnored = 1,
    kFontStyleIgnored = 2,
    kFontMissing = 4,
};

/// The characters of a font. Before a dynamic font is asked for any, they must be in its texture:
///
///     font.CacheFontForText(text, length, size, style);
///     float width = font.GetCharacterAdvance('A', size, style);
///
/// That may rebuild the texture: then all texts that show the font are laid out again, and scripts are told. A size of
/// 0 means the font's own. With a scale, letters are drawn larger, but measured as before. Main thread only.
class FontImpl
{
public:
    static constexpr int32_t kDynamic = -2; ///< stands where static fonts have their case conversion

    FontImpl(Font& owner, MemLabelId label);
    FontImpl(const FontImpl&) = delete;

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);
    void CheckConsistency();
    void AwakeFromLoad(AwakeFromLoadMode mode);
    void Reset();

    Font& GetOwner() const { return m_Owner; }
    bool IsDynamic() const { return m_ConvertCase == kDynamic; }
    void MakeDynamic() { m_ConvertCase = kDynamic; }
    int32_t GetCharacterPadding() const { return m_CharacterPadding; }
    float GetPixelScale() const { return m_PixelScale; }
    bool UsesLegacyBounds() const { return m_UseLegacyBoundsCalculation; }
    int32_t GetRenderingMode() const { return m_FontRenderingMode; }

    // --- Measures at the font's own size. A line goes from the ascent above its base line to the descent, which is
    // negative. ---

    float GetAscent() const { return m_Ascent; }
    float GetDescent() const { return m_Descent; }
    /// Converts a measure to another size. 0 is the font's own.
    float ScaleToSize(float measure, int32_t size) const;

    // --- Characters. What is not there has no size, and takes the pen nowhere. ---

    /// Returns null if the character isn't there. What a static font can't do is added to the flags.
    const CharacterInfo* FindCharacter(uint32_t character, int32_t size, int32_t style, float scale = 1.0F,
                                       uint32_t* errorFlags = nullptr)
    {
        return m_CharacterSet.Find(MakeKey(character, size, style, scale, errorFlags));
    }
    /// Says whether the character is in the texture. If so, it stays there for this frame.
    bool HasCharacterInTexture(uint32_t character, int32_t size, int32_t style, float scale = 1.0F);
    float GetCharacterAdvance(uint32_t character, int32_t size, int32_t style, float scale = 1.0F);
    float GetTracking() const { return m_Tracking; } ///< all advances are multiplied by this
    bool HasKerning() const { return !m_KerningValues.empty(); }
    /// Returns how much farther from the first character the second one stands. It is negative if it stands nearer.
    float GetKerning(uint16_t first, uint16_t second) const;
    /// Returns the index of the first character that would stick out, or the text's length if none does. Returns -1 if
    /// a character has no width at all.
    int32_t GetCharacterIndexAtWidth(const uint16_t* text, size_t length, int32_t size, int32_t style, float maxWidth);

    // --- The texture of a dynamic font ---

    /// Draws the characters that the texture lacks. Returns false if it can't hold them all.
    bool CacheFontForText(const uint16_t* text, size_t length, int32_t size, int32_t style,
                          std::span<const MarkupTag> tags = {}, float scale = 1.0F);
    /// Empties the texture. The caller has to lay the texts out again.
    bool ResetCachedTexture();
    /// Returns the texture that the letters were drawn into. A static font has none.
    TextureID GetTextureID() const { return m_TextureID; }
    /// Says whether the texture was destroyed, and letters with it. See RestoreLostTexts.
    bool ForgetLostCharacters();

    // --- Where a dynamic font comes from ---

    const FontDataRef& GetFontData() const { return m_FontData; } ///< null if the font has no file of its own
    bool LoadFontDataFromFile(core::string_ref path);
    /// Returns the families from which characters are taken. That of the font's own file comes first.
    const dynamic_array<core::string>& GetFontNames() const { return m_FontNames; }
    /// Sets the families. If they have changed, the texture of a dynamic font starts over.
    void SetFontNames(const dynamic_array<core::string>& names);
    void ReplaceFontNames(const dynamic_array<core::string>& names) { m_FontNames = names; }
    const dynamic_array<PPtr<Font>>& GetFallbackFonts() const { return m_FallbackFonts; }
    FontFaceCache& GetFaceCache() { return m_FaceCache; }
    void SetupFontFaces();

    // --- For scripts ---

    const dynamic_array<CharacterInfo>& GetCharacterRects() const { return m_CharacterRects; }
    void SetCharacterRects(const dynamic_array<CharacterInfo>& characters);

private:
    struct KerningPair
    {
        static const char* GetTypeString() { return "pair"; }
        template <class TransferFunction>
        void Transfer(TransferFunction& transfer)
        {
            transfer.Transfer(characters, "first");
            transfer.Transfer(distance, "second");
        }

        std::pair<uint16_t, uint16_t> characters;
        float distance = 0.0F;
    };
    /// Stored as a map, whose order it keeps.
    struct KerningTable
    {
        static const char* GetTypeString() { return "map"; }
        template <class TransferFunction>
        void Transfer(TransferFunction& transfer)
        {
            transfer.TransferArray(pairs);
        }

        bool empty() const { return pairs.empty(); }
        dynamic_array<KerningPair> pairs;
    };
    enum AddResult
    {
        kAdded,
        kTextureMissing, ///< there is none, or it isn't as large as it should be
        kTextureFull,
        kLetterTooLarge, ///< a letter doesn't fit into a block of the texture
    };
    struct NeededCharacters;

    CharacterKey MakeKey(uint32_t character, int32_t size, int32_t style, float scale, uint32_t* errorFlags) const;
    template <class TransferFunction>
    void TransferGrid(TransferFunction& transfer);
    void ScaleGrid();
    void RebuildCharacterSet();

    // FontTexture.cpp
    Texture2D* GetWritableTexture() const;
    bool HasOwnTexture() const;
    void ForgetCharacters();
    void CollectCharacters(const uint16_t* text, size_t length, int32_t size, int32_t style,
                           std::span<const MarkupTag> tags, float scale, NeededCharacters& needed) const;
    void KeepCharactersOfThisFrame(NeededCharacters& needed) const;
    AddResult AddCharactersToTexture(const NeededCharacters& needed);
    AddResult AddCharacterToTexture(uint32_t character, const CharacterKey& key);
    void GrowTextureForText(const NeededCharacters& needed, float scale, AddResult failure);
    void GrowTextureOnce(const NeededCharacters& needed, float scale);

    Font& m_Owner;
    KerningTable m_KerningValues; // sorted
    float m_Tracking = 1.0F;
    int32_t m_CharacterSpacing = 0;
    int32_t m_CharacterPadding = 1;
    int32_t m_AsciiStartOffset = 0;
    bool m_UseLegacyBoundsCalculation = false;
    bool m_ShouldRoundAdvanceValue = true;
    int32_t m_ConvertCase = 0; // 1: to upper case, 2: to lower case
    float m_PixelScale = 0.1F; // below 0: a grid of letters, whose real measures the texture's size tells
    dynamic_array<CharacterInfo> m_CharacterRects; // as they are stored. A dynamic font has those in the texture.
    CharacterSet m_CharacterSet;                   // the same characters, by their keys
    FontDataRef m_FontData;
    dynamic_array<core::string> m_FontNames;
    dynamic_array<PPtr<Font>> m_FallbackFonts;
    uint32_t m_DefaultStyle = 0; // is added to the style that texts ask for
    float m_Ascent = 0.0F;
    float m_Descent = 0.0F;
    int32_t m_FontRenderingMode = 0;
    FontFaceCache m_FaceCache;

    // These belong to the texture, which only grows.
    GlyphPacker m_Packer;
    TextureID m_TextureID = kNoTextureID;
    uint32_t m_TextureWidth = 256;
    uint32_t m_TextureHeight = 256;
    uint32_t m_BlockSize = 1;
    int32_t m_RebuildNotifyDepth = 0;
    int32_t m_FullFrame = -1; // the last frame in which even the largest texture could not hold all characters
};

/// Lays out all texts of a font again. Call it when the font has another texture, or its letters lie elsewhere. Null
/// stands for all fonts.
void RebuildTextsOfFonts(const Font* font = nullptr);
/// Lays out texts again whose font textures were destroyed. What was only unloaded is loaded again for them.
void RestoreLostTexts();
/// Tells scripts that a font's texture has changed.
void InvokeFontTextureRebuilt(Font& font);
