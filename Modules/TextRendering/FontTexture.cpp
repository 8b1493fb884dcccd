/*
 * Draws the letters of dynamic fonts into their textures when texts need them. CacheFontForText
 * turns a text into a sorted list of keys and has the missing ones rendered, packed and uploaded.
 * If that fails, the characters used in this frame join the list, the texture grows unless it was
 * merely missing, and everything is drawn again into an empty one, until all fit or a reset fails.
 * The character list, the set, the packer and the texture's ID describe one texture and have to
 * change together. After a restart the letters lie elsewhere, so texts are laid out again.
 */
#include "Modules/TextRendering/FontImpl.h"
#include "Modules/TextRendering/Fonts/FontFaces.h"
#include "Modules/TextRendering/TextFormatter.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/ResourceIDTable.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <bit>
#include <cmath>

static ProfilerMarker s_CacheFontForText("Font.CacheFontForText", kProfilerRender);

/// The characters that must be in the texture at the end, each once, in the order of their keys.
struct FontImpl::NeededCharacters
{
    void Sort()
    {
        // Only equal neighbours are removed by unique, so the sort comes first. The totals are
        // taken last, so that duplicates don't count: sizes 16 and 32 give an area of 256 + 1024 =
        // 1280.
        std::sort(keys.begin(), keys.end(), &CharacterSet::IsBefore);
        keys.erase(std::unique(keys.begin(), keys.end()), keys.end());
        area = 0;
        largestSize = 0;
        for (const CharacterKey& key : keys)
        {
            area += uint64_t(int64_t(key.size) * key.size);
            largestSize = std::max(largestSize, key.size);
        }
    }

    dynamic_array<CharacterKey> keys{kMemTempAlloc};
    uint64_t area = 0; // of squares as high as the characters
    int32_t largestSize = 0;
};

static uint32_t GetMaxTextureSize()
{
    return std::min(4096U, GetGraphicsCaps().m_MaxTextureSize);
}

Texture2D* FontImpl::GetWritableTexture() const
{
    return dynamic_object_cast<Texture2D>(m_Owner.GetTexture());
}

/// Whether the font has a texture of its own. It has none before the first reset, nor after one has failed.
bool FontImpl::HasOwnTexture() const
{
    const Texture2D* texture = GetWritableTexture();
    return texture && texture->GetTextureID() == m_TextureID && texture->GetDataWidth() == int(m_TextureWidth) &&
           texture->GetDataHeight() == int(m_TextureHeight);
}

void FontImpl::ForgetCharacters()
{
    m_CharacterRects.clear_dealloc();
    m_CharacterSet.Clear();
    m_TextureID = kNoTextureID;
}

bool FontImpl::ForgetLostCharacters()
{
    if (m_TextureID == kNoTextureID || !IsFreedTextureID(m_TextureID))
        return false;
    ForgetCharacters();
    return true;
}

bool FontImpl::ResetCachedTexture()
{
    if (!IsDynamic())
        return true;
    const uint32_t maxSize = GetMaxTextureSize();
    // Checked before anything is forgotten, so the present letters stay in the table. The sizes go
    // back to the limit so that a later reset can pass this test.
    if (m_TextureWidth > maxSize || m_TextureHeight > maxSize)
    {
        LogErrorObject(m_Owner.GetInstanceID(),
                       "Failed to update dynamic font (%s) texture; all the needed characters do not fit onto a single "
                       "texture (max size %i). Try using less text or a smaller font size.",
                       m_Owner.GetName(), int(maxSize));
        m_TextureWidth = m_TextureHeight = maxSize;
        return false;
    }

    ForgetCharacters();
    Texture2D* texture = GetWritableTexture();
    if (!texture || !texture->InitTexture(int(m_TextureWidth), int(m_TextureHeight), kTextureFormatAlpha8,
                                          {.flags = kTextureCreateUninitialized, .mipCount = 1}))
        return false;
    // The padding around the letters is never uploaded, so it has to be zero from the start.
    if (ImageReference image; texture->GetWritableImageReference(image, 0, 0))
        memset(image.GetPixels(), 0, size_t(image.GetRowBytes()) * image.GetHeight());
    texture->Apply(false, true); // from here on, only the device has the pixels
    m_TextureID = texture->GetTextureID();

    // A block is at least eight times the font size, rounded up to a power of two: 16 gives 128,
    // 17 gives 136 and so 256. The texture's width caps it.
    const uint32_t smallestBlock = std::bit_ceil(uint32_t(std::clamp(m_Owner.GetFontSize(), 0, kMaxFontSize)) * 8);
    m_BlockSize = std::min(m_TextureWidth, std::max(m_BlockSize, smallestBlock));
    m_Packer.Reset(int32_t(m_TextureWidth), int32_t(m_TextureHeight), int32_t(m_BlockSize));
    return true;
}

void FontImpl::CollectCharacters(const uint16_t* text, size_t length, int32_t size, int32_t style,
                                 std::span<const MarkupTag> tags, float scale, NeededCharacters& needed) const
{
    constexpr uint32_t kRecentCount = 256;
    constexpr uint32_t kNone = ~0U;
    uint32_t recent[kRecentCount]; // texts have few letters, over and over
    std::fill_n(recent, kRecentCount, kNone);
    needed.keys.reserve(std::min(length, size_t(kRecentCount)));

    TextFormatStack formats({.style = style, .size = size}, kMemTempAlloc);
    auto tag = tags.begin();
    for (size_t i = 0; i < length; ++i)
    {
        // Tags have to be sorted by their start. Their own text is skipped, and tags in direct
        // succession are all taken here because i has moved on. The same letter in a new format
        // needs a new key, so the recent ones are cleared.
        for (; tag != tags.end() && size_t(tag->start) <= i; ++tag)
        {
            i += tag->length;
            formats.Apply(*tag);
            std::fill_n(recent, kRecentCount, kNone);
        }
        if (i >= length)
            break;
        const uint32_t character = text[i];
        // Each slot remembers one character. Two that share a slot, such as 65 and 321, may push
        // each other out; this only adds duplicates, which Sort removes.
        if (recent[character % kRecentCount] == character)
            continue;
        recent[character % kRecentCount] = character;
        needed.keys.push_back(MakeKey(character, formats.GetTop().size, formats.GetTop().style, scale, nullptr));
    }
    needed.Sort();
}

bool FontImpl::CacheFontForText(const uint16_t* text, size_t length, int32_t size, int32_t style,
                                std::span<const MarkupTag> tags, float scale)
{
    if (!IsDynamic())
        return true;
    const ProfilerMarker::AutoSample sample(s_CacheFontForText);
    // Has to come before the lookups: the table of a destroyed texture would claim letters that
    // are gone.
    RestoreLostTexts();
    if (!m_Owner.GetTexture() && !ResetCachedTexture())
        return false;

    NeededCharacters needed;
    CollectCharacters(text, length, size, style, tags, scale, needed);
    const int32_t frame = GetTimeManager().GetRenderFrameCount();
    int32_t growthCount = 0;
    bool didReset = false;
    bool success = true;
    for (AddResult result; success && (result = AddCharactersToTexture(needed)) != kAdded;)
    {
        // The texture was full before in this frame. To start it over would only take the letters of the other texts
        // away.
        if (result != kTextureMissing && m_FullFrame == frame)
        {
            success = false;
            break;
        }
        // Has to come before the reset, which clears the set, and before the growth, which goes by
        // the area of all that is needed.
        KeepCharactersOfThisFrame(needed);
        // The first growth is an estimate for everything at once. If it was too small, each
        // further round doubles one side until all fit or the reset refuses the size.
        if (result != kTextureMissing)
            growthCount++ == 0 ? GrowTextureForText(needed, scale, result) : GrowTextureOnce(needed, scale);
        success = ResetCachedTexture();
        didReset = didReset || success;
        m_FullFrame = success ? m_FullFrame : frame;
    }
    // A text that doesn't fit may be one of those that are rebuilt here: it must not have all rebuilt again, without
    // end.
    if (didReset && (success || m_RebuildNotifyDepth == 0))
    {
        // Laying texts out may come back here for this font. Only the outermost call tells
        // scripts, so they hear of it once.
        ++m_RebuildNotifyDepth;
        RebuildTextsOfFonts();
        if (--m_RebuildNotifyDepth == 0)
            InvokeFontTextureRebuilt(m_Owner);
    }
    return success;
}

/// The others make room when the texture starts over.
void FontImpl::KeepCharactersOfThisFrame(NeededCharacters& needed) const
{
    const uint32_t frame = GetTimeManager().GetRenderFrameCount();
    for (const CharacterInfo& character : m_CharacterSet)
        if (character.lastUsedFrame == frame)
            needed.keys.push_back(character.GetKey());
    needed.Sort();
}

/// Makes room for all at once, supposing that they will lie as close as the present ones.
void FontImpl::GrowTextureForText(const NeededCharacters& needed, float scale, AddResult failure)
{
    constexpr float kUsualDensity = 2.0F; // letters take half the square of their height
    uint64_t area = 0;
    for (const CharacterInfo& character : m_CharacterSet)
        area += uint64_t(int64_t(character.size) * character.size);
    // A letter that is larger than a block fails in a texture that may be all but empty.
    const float density = area == 0 || failure == kLetterTooLarge
                              ? kUsualDensity
                              : float(area) / (float(m_TextureWidth) * float(m_TextureHeight));
    // With an area of 100000 and a density of 0.5, 220000 pixels are required, a tenth more than
    // computed. From 256 by 256, the loop goes to 256 by 512 and stops at 512 by 512, which has
    // 262144.
    const double required = std::floor(double(needed.area) / density * 1.1 + 0.5);
    const uint32_t maxSize = GetMaxTextureSize();
    // The height is doubled first, so it is never below the width and testing it is enough. It may
    // pass the limit here; ResetCachedTexture then reports that.
    while (double(m_TextureWidth) * m_TextureHeight < required && m_TextureHeight <= maxSize)
        GrowTextureOnce(needed, scale);
}

void FontImpl::GrowTextureOnce(const NeededCharacters& needed, float scale)
{
    (m_TextureWidth < m_TextureHeight ? m_TextureWidth : m_TextureHeight) *= 2;
    // A letter must fit into a block, so blocks grow with the largest one: size 40 at scale 1.5 is
    // 60 high, four times that is 240, and the next power of two is 256.
    const float height = std::clamp(std::floor(float(needed.largestSize) * scale + 0.5F), 0.0F, 4096.0F);
    const uint32_t smallestBlock = height > 0.0F ? std::bit_ceil(uint32_t(height) * 4) : 0;
    m_BlockSize = std::min(m_TextureWidth, std::max(m_BlockSize, smallestBlock));
}

FontImpl::AddResult FontImpl::AddCharactersToTexture(const NeededCharacters& needed)
{
    constexpr uint32_t kFirstPrintable = 32;
    for (const CharacterKey& key : needed.keys)
    {
        // Undoes the offset of MakeKey, which the check below applies again. Characters below 32
        // are never drawn. The check also marks letters that are present as used, so a restart in
        // this frame keeps them.
        const uint32_t character = (key.index + m_AsciiStartOffset) & 0xFFFF;
        if (character < kFirstPrintable || HasCharacterInTexture(character, key.size, int32_t(key.style), key.scale))
            continue;
        if (const AddResult result = AddCharacterToTexture(character, key); result != kAdded)
            return result;
    }
    return kAdded;
}

/// The pixels one after another, row by row. Letters that are wider than high are laid on their side.
static void CopyPixels(const RenderedGlyph& glyph, bool flipped, dynamic_array<uint8_t>& pixels)
{
    pixels.resize_uninitialized(size_t(glyph.width) * glyph.height);
    uint8_t* out = pixels.data();
    if (flipped)
    {
        // Each column becomes a row, from the right one to the left, read from the last pixel row
        // to the first. Rows are then as long as the glyph is high, which matches the swapped
        // width and height of the caller.
        for (int32_t x = glyph.width - 1; x >= 0; --x)
            for (int32_t y = glyph.height - 1; y >= 0; --y)
                *out++ = glyph.pixels[ptrdiff_t(y) * glyph.pitch + x];
        return;
    }
    for (int32_t y = 0; y < glyph.height; ++y, out += glyph.width)
        memcpy(out, glyph.pixels + ptrdiff_t(y) * glyph.pitch, glyph.width);
}

FontImpl::AddResult FontImpl::AddCharacterToTexture(uint32_t character, const CharacterKey& key)
{
    if (!HasOwnTexture())
        return kTextureMissing;
    // What no face has, or what can't be seen, gets a place, too: nobody asks for it again.
    RenderedGlyph glyph;
    // The default style is only added for drawing. The key keeps the style that was asked for, or
    // lookups would miss the character.
    RenderGlyph(*this, character, key.size, int32_t(key.style | m_DefaultStyle), key.scale, glyph);
    if (!glyph.pixels)
        glyph.width = glyph.height = 0;
    const bool flipped = glyph.width > glyph.height;
    const int32_t width = flipped ? glyph.height : glyph.width;
    const int32_t height = flipped ? glyph.width : glyph.height;

    const int32_t padding = m_CharacterPadding;
    const int32_t margin = 2 * padding + m_CharacterSpacing;
    GlyphPacker::Position place;
    switch (m_Packer.Place(width + margin, height + margin, place))
    {
    case GlyphPacker::kFull:
        return kTextureFull;
    case GlyphPacker::kTooLarge:
        return kLetterTooLarge;
    case GlyphPacker::kPlaced:
        break;
    }
    Texture2D* texture = GetWritableTexture();
    // Without a device, the character is still entered, so texts can be measured.
    if (GfxDevice* device = GetUncheckedGfxDevice(); device && glyph.pixels)
    {
        dynamic_array<uint8_t> pixels(kMemTempAlloc);
        CopyPixels(glyph, flipped, pixels);
        device->UploadTextureSubData2D(texture->GetTextureID(), pixels.data(), pixels.size(), 0, place.x + padding,
                                       place.y + padding, width, height, kFormatAlpha8_UNorm, 0);
    }

    const float textureWidth = float(m_TextureWidth);
    const float textureHeight = float(m_TextureHeight);
    // Padding is in pixels of the texture, but measures are unscaled: at scale 2, one pixel widens
    // the letter by 0.5 on each side.
    const float border = float(padding) / key.scale;
    CharacterInfo info;
    info.index = key.index;
    info.size = key.size;
    info.style = key.style;
    info.scale = key.scale;
    // The rectangle includes the padding but not the spacing, and its height is negative because
    // it starts at the far edge. A letter of 10 by 12 placed at 0, 0 with a padding of 1 has a y
    // of 14, a width of 12 and a height of -14 before the division.
    info.uv = Rectf(float(place.x) / textureWidth, float(place.y + height + 2 * padding) / textureHeight,
                    float(width + 2 * padding) / textureWidth, -float(height + 2 * padding) / textureHeight);
    info.vert = Rectf(glyph.rect.x - border, glyph.rect.y + border, glyph.rect.width + 2.0F * border,
                      glyph.rect.height - 2.0F * border);
    info.advance = m_ShouldRoundAdvanceValue ? std::floor(glyph.advance + 0.5F) : glyph.advance;
    info.lastUsedFrame = GetTimeManager().GetRenderFrameCount();
    info.flipped = flipped;
    m_CharacterRects.push_back(info);
    m_CharacterSet.Insert(info);
    return kAdded;
}
