/*
 * Keeps a font's characters and answers what is asked about them. Data comes in through Transfer
 * or from a font file; AwakeFromLoad then scales old grids, builds the keyed set and, for a
 * dynamic font, opens its faces and empties its texture. The list and the set hold the same
 * characters, so whatever changes the list has to bring the set in line. Lookups of characters go
 * through MakeKey, which turns a request into the key under which the character is kept.
 */
#include "Modules/TextRendering/FontImpl.h"

#include "Modules/TextRendering/Fonts/FontFaces.h"
#include "Modules/TextRendering/Fonts/SystemFonts.h"

#include "Runtime/Files/FileOperations.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>

FontImpl::FontImpl(Font& owner, MemLabelId label) : m_Owner(owner), m_CharacterRects(label), m_CharacterSet(kMemFont) {}

void FontImpl::Reset()
{
    m_Tracking = 1.0F;
    m_CharacterSpacing = 0;
    m_CharacterPadding = 1;
    m_AsciiStartOffset = 0;
    // This makes the font static, so MakeDynamic has to come after Reset.
    m_ConvertCase = 0;
    m_CharacterRects.clear();
    m_DefaultStyle = 0;
    m_FontRenderingMode = 0;
}

// --- Stored form ---

static FontDataRef MakeFontData()
{
    return Adopt(NewWithLabel<FontData>(kMemFont, kMemFont));
}

template <class TransferFunction>
void FontImpl::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_AsciiStartOffset, "m_AsciiStartOffset");
    transfer.Transfer(m_Tracking, "m_Tracking");
    transfer.Transfer(m_CharacterSpacing, "m_CharacterSpacing");
    transfer.Transfer(m_CharacterPadding, "m_CharacterPadding");
    // Has to come before the characters, since IsDynamic reads it to decide where they go.
    transfer.Transfer(m_ConvertCase, "m_ConvertCase");
    dynamic_array<CharacterInfo> none(kMemTempAlloc); // the characters of a dynamic font are never stored
    transfer.Transfer(IsDynamic() ? none : m_CharacterRects, "m_CharacterRects");
    transfer.Transfer(m_KerningValues, "m_KerningValues", kMetaHidden);
    transfer.Transfer(m_PixelScale, "m_PixelScale", kMetaHidden);
    transfer.Align();

    // Reading fills a new buffer, since the old one is shared and a face may still use its bytes.
    // Without data, an empty array is written, which is read back as null.
    const FontDataRef data = m_FontData && !TransferFunction::kIsReading ? m_FontData : MakeFontData();
    transfer.Transfer(data->bytes, "m_FontData", kMetaHidden);
    transfer.Align();
    if (TransferFunction::kIsReading && transfer.DidReadLastField())
        m_FontData = data->bytes.empty() ? FontDataRef() : data;

    transfer.Transfer(m_Ascent, "m_Ascent", kMetaHidden);
    // These versions have no stored descent. An ascent of 15 with a line spacing of 18 gives -3,
    // so the owner's line spacing has to be known by now.
    if (transfer.IsVersionSmallerOrEqual(4))
        m_Descent = m_Ascent - m_Owner.GetLineSpacing();
    else
        transfer.Transfer(m_Descent, "m_Descent", kMetaHidden);
    transfer.Transfer(m_DefaultStyle, "m_DefaultStyle", kMetaHidden);
    transfer.Transfer(m_FontNames, "m_FontNames", kMetaHidden);
    transfer.Transfer(m_FallbackFonts, "m_FallbackFonts", kMetaHidden);
    transfer.Align();
    transfer.Transfer(m_FontRenderingMode, "m_FontRenderingMode");
    if (transfer.IsVersionSmallerOrEqual(3))
        TransferGrid(transfer);
    transfer.Transfer(m_UseLegacyBoundsCalculation, "m_UseLegacyBoundsCalculation", kMetaHidden);
    transfer.Transfer(m_ShouldRoundAdvanceValue, "m_ShouldRoundAdvanceValue", kMetaHidden);
}

/// Old fonts may have their letters in rows of equal cells, with only the widths stored.
template <class TransferFunction>
void FontImpl::TransferGrid(TransferFunction& transfer)
{
    constexpr int32_t kMostCells = 0x10000; // there are no more characters
    bool isGrid = false;
    transfer.Transfer(isGrid, "m_GridFont");
    if (!isGrid)
        return;
    int32_t columns = 0;
    int32_t rows = 0;
    dynamic_array<std::pair<int32_t, float>> advances(kMemTempAlloc);
    transfer.Transfer(columns, "m_FontCountX");
    transfer.Transfer(rows, "m_FontCountY");
    transfer.Transfer(advances, "m_PerCharacterKerning");
    // The minus sign marks the grid as not yet measured: 16 columns are kept as -16 until
    // AwakeFromLoad has ScaleGrid replace them with a real scale.
    m_PixelScale = -float(columns);
    if (columns <= 0 || rows <= 0 || int64_t(columns) * rows > kMostCells)
        return;

    const size_t first = m_CharacterRects.size();
    const float width = 1.0F / float(columns);
    const float height = 1.0F / float(rows);
    for (int32_t i = 0; i < columns * rows; ++i)
    {
        CharacterInfo& character = m_CharacterRects.emplace_back();
        // Cells are counted from the top left, while v grows upward. In a grid of 16 by 16, cell
        // 65 is in column 1 and row 4: left is 0.0625, top 0.75 and bottom 0.6875.
        const float left = float(i % columns) * width;
        const float top = 1.0F - float(i / columns) * height;
        const float bottom = top - height;
        character.index = i;
        character.uv = Rectf(left, bottom, (left + width) - left, top - bottom);
        character.vert = Rectf(0.0F, 0.0F, 1.0F, -1.0F);
        character.advance = 1.0F;
    }
    // Advances are stored by character code, cells by position: with a start offset of 32, code 65
    // belongs to cell 33. Codes outside the grid are skipped, and "first" steps over characters
    // that were in the list before.
    for (const auto& [code, advance] : advances)
        if (const int64_t cell = int64_t(code) - m_AsciiStartOffset; cell >= 0 && cell < columns * rows)
            m_CharacterRects[first + cell].advance = advance;
}

template void FontImpl::Transfer(StreamedBinaryWrite&);
template void FontImpl::Transfer(StreamedBinaryRead&);
template void FontImpl::Transfer(PPtrRemapTransfer&);
template void FontImpl::Transfer(TypeTreeGenerator&);
template void FontImpl::Transfer(SafeBinaryRead&);

// --- Awakening ---

void FontImpl::CheckConsistency()
{
    // Each letter takes twice the padding plus the spacing in the texture. Negative values would
    // let neighbours overlap.
    constexpr int32_t kLargestMargin = 256;
    m_CharacterPadding = std::clamp(m_CharacterPadding, 0, kLargestMargin);
    m_CharacterSpacing = std::clamp(m_CharacterSpacing, 0, kLargestMargin);
}

void FontImpl::AwakeFromLoad(AwakeFromLoadMode mode)
{
    // Comes before the set is built, because ScaleGrid changes only the list.
    if (m_PixelScale < 0.0F)
        ScaleGrid();
    RebuildCharacterSet();
    const bool isLoaded = (mode & kAwakeFromFile) != 0;
    if (IsDynamic())
    {
        PrepareSystemFonts(); // system fonts have the letters that the font lacks, and often the bold ones
        if (m_FontNames.empty())
        {
            LogErrorObject(m_Owner.GetInstanceID(), "Font does not contain font names!");
            m_FontNames.emplace_back("Arial");
        }
        SetupFontFaces();
        ResetCachedTexture();
        if (mode == kAwakeDefault || isLoaded)
            InvokeFontTextureRebuilt(m_Owner);
    }
    RebuildTextsOfFonts(isLoaded ? &m_Owner : nullptr); // texts may still show a font that was unloaded
}

void FontImpl::ScaleGrid()
{
    // Turns cells into pixels. With 16 columns in a texture 256 wide, the scale is 16 / 256 =
    // 0.0625, so a cell measures 16 and an advance of 0.5 becomes 8. The scale is positive from
    // then on, so a second awakening doesn't scale again. Without a texture, the scale is 1 and a
    // cell stays one unit wide.
    const Texture* texture = m_Owner.GetTexture();
    const float width = texture ? float(texture->GetDataWidth()) : 0.0F;
    const float scale = width > 0.0F ? -m_PixelScale / width : 1.0F;
    m_PixelScale = scale;
    for (CharacterInfo& character : m_CharacterRects)
    {
        character.vert = Rectf(0.0F, 0.0F, 1.0F / scale, -1.0F / scale);
        character.advance /= scale;
    }
    m_Owner.SetLineSpacing(m_Owner.GetLineSpacing() / scale);
}

void FontImpl::RebuildCharacterSet()
{
    m_CharacterSet.Clear();
    for (size_t i = 0; i < m_CharacterRects.size(); ++i)
    {
        CharacterInfo& character = m_CharacterRects[i];
        // A character without an index takes its position, so the third one gets 2. A size of 0
        // becomes the font's own, because that is the size MakeKey looks for in a static font.
        if (character.index == CharacterInfo::kNoIndex)
            character.index = uint32_t(i);
        if (character.size == 0)
            character.size = m_Owner.GetFontSize();
        m_CharacterSet.Insert(character);
    }
}

void FontImpl::SetCharacterRects(const dynamic_array<CharacterInfo>& characters)
{
    m_CharacterRects = characters;
    RebuildCharacterSet();
    RebuildTextsOfFonts(&m_Owner);
}

void FontImpl::SetupFontFaces()
{
    if (m_FontData && !m_FaceCache.HasOwnFace()) // a text may have asked for letters before the font awoke
    {
        if (const char* family = m_FaceCache.AddOwnFace(m_FontData))
        {
            // The file's family goes before the others. If it is first already, as after an
            // earlier setup, it isn't added again.
            if (m_FontNames.empty() || m_FontNames[0] != family)
                m_FontNames.insert(m_FontNames.begin(), core::string(family, kMemFont));
        }
        else
        {
            LogErrorObject(m_Owner.GetInstanceID(), "Failed to load font from memory");
        }
    }
    // An ascent of 0 stands for a font that was not measured yet. Other values are kept, and the
    // line spacing with them.
    if (m_Ascent != 0.0F)
        return;
    if (FontMetrics metrics; GetFontMetrics(*this, metrics))
    {
        m_Ascent = metrics.ascent;
        m_Owner.SetLineSpacing(metrics.lineHeight);
    }
    else if (const Font* builtin = GetBuiltinFont())
    {
        m_Ascent = builtin->GetAscent();
        m_Owner.SetLineSpacing(builtin->GetLineSpacing());
    }
}

void FontImpl::SetFontNames(const dynamic_array<core::string>& names)
{
    if (IsDynamic() && std::equal(names.begin(), names.end(), m_FontNames.begin(), m_FontNames.end()))
        return;
    m_FontNames = names;
    ResetCachedTexture();
}

bool FontImpl::LoadFontDataFromFile(core::string_ref path)
{
    const uint64_t length = GetFileLength(path);
    if (length == 0)
        return false;
    const FontDataRef data = MakeFontData();
    data->bytes.resize_uninitialized(length);
    const bool didRead = ReadFileRange(path, data->bytes.data(), 0, length);
    // After a failed read the font has no data, rather than a half-filled buffer. A length of 0
    // returns above and leaves the old data alone.
    m_FontData = didRead ? data : FontDataRef();
    return didRead;
}

// --- Questions ---

CharacterKey FontImpl::MakeKey(uint32_t character, int32_t size, int32_t style, float scale, uint32_t* errorFlags) const
{
    if (m_ConvertCase == 1 || m_ConvertCase == 2)
    {
        // Case conversion uses only the low byte of the character, with its sign.
        char letter = char(character);
        if (m_ConvertCase == 1 && letter >= 'a' && letter <= 'z')
            letter = char(letter - 0x20);
        else if (m_ConvertCase == 2 && letter >= 'A' && letter <= 'Z')
            letter = char(letter + 0x20);
        character = uint32_t(int32_t(letter));
    }
    // With an offset of 32, 'A' (65) is kept as 33. AddCharactersToTexture adds the offset again
    // before it draws.
    const uint32_t index = character - m_AsciiStartOffset;
    size = std::min(size != 0 ? size : m_Owner.GetFontSize(), kMaxFontSize);
    if (IsDynamic())
        return {index, size, uint32_t(style), scale};

    // A size of 0 has become the font's own by now, so it raises no flag. Flags are added to those
    // already set, so one variable can collect them for a whole text.
    uint32_t ignored = 0;
    if (size != m_Owner.GetFontSize())
        ignored |= kFontSizeIgnored;
    if (style != kFontStyleNormal)
        ignored |= kFontStyleIgnored;
    if (errorFlags)
        *errorFlags |= ignored;
    return {index, m_Owner.GetFontSize(), 0, 1.0F};
}

bool FontImpl::HasCharacterInTexture(uint32_t character, int32_t size, int32_t style, float scale)
{
    CharacterInfo* found = m_CharacterSet.Find(MakeKey(character, size, style, scale, nullptr));
    // The mark is what KeepCharactersOfThisFrame goes by when the texture starts over.
    // FindCharacter doesn't set it.
    if (found)
        found->lastUsedFrame = GetTimeManager().GetRenderFrameCount();
    return found != nullptr;
}

float FontImpl::GetCharacterAdvance(uint32_t character, int32_t size, int32_t style, float scale)
{
    const CharacterInfo* found = FindCharacter(character, size, style, scale);
    return found ? found->advance * m_Tracking : 0.0F;
}

float FontImpl::GetKerning(uint16_t first, uint16_t second) const
{
    const std::pair wanted(first, second);
    const KerningPair* pair = std::lower_bound(m_KerningValues.pairs.begin(), m_KerningValues.pairs.end(), wanted,
                                               [](const KerningPair& a, const auto& b) { return a.characters < b; });
    return pair != m_KerningValues.pairs.end() && pair->characters == wanted ? pair->distance : 0.0F;
}

float FontImpl::ScaleToSize(float measure, int32_t size) const
{
    const int32_t ownSize = m_Owner.GetFontSize();
    // A measure of 14 in a font of size 16 becomes 28 at size 32. If either size is 0, the measure
    // is returned unchanged, which also avoids a division by zero.
    return size != 0 && ownSize != 0 ? measure * float(std::min(size, kMaxFontSize)) / float(ownSize) : measure;
}

int32_t FontImpl::GetCharacterIndexAtWidth(const uint16_t* text, size_t length, int32_t size, int32_t style,
                                           float maxWidth)
{
    CacheFontForText(text, length, size, style);
    float width = 0.0F;
    for (size_t i = 0; i < length; ++i)
    {
        const float advance = GetCharacterAdvance(text[i], size, style);
        if (advance == 0.0F)
            return -1;
        // A character that ends exactly at the limit still fits. With advances of 8 and a limit of
        // 20, the widths go 8, 16, 24, and the answer is 2.
        if (width + advance > maxWidth)
            return int32_t(i);
        width += advance;
    }
    return int32_t(length);
}
