#include "Modules/TextRendering/TextFormatter.h"

#include "Modules/TextRendering/FontImpl.h"
#include "Modules/TextRendering/Layout/Markup.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cmath>

static int32_t GetUnmarkedSize(const FontImpl& font, const TextSettings& settings)
{
    const int32_t size = settings.fontSize != 0 ? settings.fontSize : font.GetOwner().GetFontSize();
    return int32_t(std::floor(float(size) * settings.sizeRatio + 0.5F));
}

TextFormatter::TextFormatter(const uint16_t* text, size_t length, FontImpl& font, const TextSettings& settings,
                             dynamic_array<TextMeshVertex>& vertices)
    : m_Text(text)
    , m_Length(length)
    , m_Font(font)
    , m_Settings(settings)
    , m_Size(GetUnmarkedSize(font, settings))
    , m_Vertices(vertices)
    , m_Formats({.style = settings.fontStyle, .color = settings.color, .size = m_Size}, kMemTempAlloc)
{
}

float TextFormatter::SnapAlways(float value) const
{
    const float density = m_Settings.pixelDensity;
    return density == 1.0F ? std::floor(value + 0.5F) : std::floor(value * density + 0.5F) / density;
}

float TextFormatter::Snap(float value) const
{
    return m_Settings.snapToPixels ? SnapAlways(value) : value;
}

// --- Before ---

int32_t TextFormatter::PrepareTags()
{
    int32_t materialCount = 1;
    if (m_Settings.richText)
        ParseMarkup(m_Text, m_Length, m_Tags, m_Links);
    for (MarkupTag& tag : m_Tags)
    {
        if (tag.IsClosing())
            continue;
        TextFormat& format = tag.format;
        if (tag.kind & MarkupTag::kSize)
        {
            constexpr float kRoundingError = 0.001F; // a tag may name the text's own size
            const float size =
                format.size != 0 ? float(format.size) * m_Settings.scale * m_Settings.sizeRatio : float(m_Size);
            const float least = size > 0 ? 1.0F : -1e6F; // 0 would be the font's own
            format.size = int32_t(std::clamp(size + kRoundingError, least, 1e6F));
        }
        if (format.material < 0 || format.material >= kMaxMaterials)
        {
            LogWarning("Only %d materials are allowed per TextMesh.", kMaxMaterials);
            format.material = 0;
        }
        materialCount = std::max(materialCount, format.material + 1);
    }
    return materialCount;
}

void TextFormatter::Prepare()
{
    m_Materials.resize(PrepareTags());

    static constexpr uint16_t kSpace = ' ';
    m_Font.CacheFontForText(&kSpace, 1, m_Size, m_Settings.fontStyle, {}, m_Settings.pixelDensity);
    m_Font.CacheFontForText(m_Text, m_Length, m_Size, m_Settings.fontStyle, m_Tags, m_Settings.pixelDensity);

    MeasureFormat(); // fonts may have read their measures from the file only now
    constexpr float kUsualSpace = 4.0F;
    const float space = m_Font.GetCharacterAdvance(kSpace, m_Size, m_Settings.fontStyle, m_Settings.pixelDensity);
    m_TabSize = int32_t(float(m_Settings.tabSize) * (space != 0.0F ? space : kUsualSpace));

    const size_t count = m_Length + 1;
    m_Cursors.resize_uninitialized(count);
    m_Advances.resize_uninitialized(count);
    m_FontSizes.resize_uninitialized(count);
    m_Quads.resize_uninitialized(count);
    m_Materials[0].reserve(count);
}

// --- Quads ---

void TextFormatter::PlaceQuad(Float4 edges, const Rectf& uv, const ColorRGBA32& color, bool isFlipped)
{
    Quad& quad = m_Quads[m_Index];
    quad.edges = edges;
    quad.uv = uv;
    quad.color = color;
    quad.isFlipped = isFlipped;
}

/// Places a quad that nobody sees, but that moves with its line.
void TextFormatter::PlaceFlatQuad(float left, float right)
{
    PlaceQuad(Float4{left, m_PenY, right, m_PenY}, Rectf(0.0F, 0.0F, 0.0F, 0.0F), ColorRGBA32(0, 0, 0, 0), false);
}

void TextFormatter::Move(size_t first, size_t end, float x, float y)
{
    if (x == 0.0F && y == 0.0F)
        return;
    for (size_t i = first; i < end; ++i)
    {
        m_Quads[i].edges += Float4{x, y, x, y};
        m_Cursors[i] += Vector2f(x, y);
    }
}

void TextFormatter::BeginWordAfterSpace()
{
    if (m_SpaceCount == 0)
        return;
    m_SpaceCount = 0;
    m_WordStart = m_Index;
    m_WordStartX = m_PenX;
}

// --- Markup ---

void TextFormatter::HideCharacter()
{
    PlaceFlatQuad(m_PenX, m_PenX);
    m_Cursors[m_Index] = Vector2f(m_PenX, m_PenY - m_Ascent);
    m_Advances[m_Index] = 0.0F;
    m_FontSizes[m_Index] = 0.0F;
    m_Hidden.push_back(uint32_t(m_Index));
    ++m_Index;
}

/// A part of a material's texture, among the letters.
TextFormatter::Step TextFormatter::PlacePicture()
{
    const TextFormat& format = m_Formats.GetTop();
    const Rectf& uv = m_Tags[m_NextTag].format.quad;
    float size = Snap(float(format.size));
    if (size == 0.0F)
    {
        const int32_t ownSize = m_Font.GetOwner().GetFontSize();
        size = Snap(ownSize != 0 ? float(ownSize) : m_Font.GetAscent());
    }
    float width = Snap(uv.width / uv.height * size);
    if (!std::isfinite(width))
        width = 0.0F;
    PlaceQuad(Float4{m_PenX, m_PenY - size, m_PenX + width, m_PenY}, uv, format.color, false);
    m_Materials[format.material].push_back(uint32_t(m_Index));
    m_Cursors[m_Index] = Vector2f(m_PenX, m_PenY);
    m_Advances[m_Index] = width;
    m_FontSizes[m_Index] = size;
    BeginWordAfterSpace();
    if (m_Settings.widthLimit > 0.0F && m_PenX + width > m_Settings.widthLimit && WrapLine() == kStop)
        return kStop;
    m_WordWidth += width;
    m_PenX += width;
    m_LineWidth += width;
    m_PreviousGlyph = 0;
    ++m_Index;
    return kGoOn;
}

void TextFormatter::MeasureFormat()
{
    m_Ascent = Snap(m_Font.ScaleToSize(m_Font.GetAscent(), m_Formats.GetTop().size));
    std::fill_n(m_GlyphCharacters, kRecentCount, ~0U);
}

/// Applies the tags that stand here. Their characters keep their places, but can't be seen.
TextFormatter::Step TextFormatter::ApplyTags()
{
    for (; m_NextTag < m_Tags.size() && size_t(m_Tags[m_NextTag].start) <= m_Index; ++m_NextTag)
    {
        const MarkupTag& tag = m_Tags[m_NextTag];
        const size_t end = std::min(m_Index + tag.length, m_Length);
        m_Formats.Apply(tag);
        MeasureFormat();
        if (tag.kind & MarkupTag::kQuad && !tag.IsClosing() && PlacePicture() == kStop)
            return kStop;
        while (m_Index < end)
            HideCharacter();
    }
    return kGoOn;
}

// --- Characters ---

bool TextFormatter::Format(uint32_t* errorFlags)
{
    for (m_Index = 0; m_Index <= m_Length; ++m_Index)
    {
        if (m_NextTag < m_Tags.size() && ApplyTags() == kStop)
            return false;
        m_FontSizes[m_Index] = float(m_Formats.GetTop().size);
        const uint16_t character = m_Index < m_Length ? m_Text[m_Index] : '\n'; // which ends the last line
        m_Cursors[m_Index] = Vector2f(m_PenX, m_PenY - m_Ascent);
        Step step = kGoOn;
        switch (character)
        {
        case '\t':
            step = PlaceTab();
            break;
        case ' ':
            PlaceSpace();
            break;
        case '\n':
            step = PlaceNewline();
            break;
        default:
            step = PlaceGlyph(character, errorFlags);
        }
        if (step == kStop)
            return false;
    }
    return m_FitsVertically;
}

void TextFormatter::AddKerning(uint16_t character)
{
    if (m_PreviousGlyph < 0)
        return;
    float distance = m_Font.GetKerning(uint16_t(m_PreviousGlyph), character);
    const int32_t size = m_Formats.GetTop().size;
    const int32_t ownSize = m_Font.GetOwner().GetFontSize();
    if (m_Size != 0 && size != 0 && ownSize != 0)
        distance *= float(size) / float(ownSize);
    distance = Snap(distance);
    m_PenX += distance;
    m_LineWidth += distance;
    m_WordWidth += distance;
}

/// Adds half a texel on each side to a letter without padding, so that its edges stay smooth.
static void GrowByHalfTexel(const Texture& texture, Rectf& uv)
{
    const float x = std::copysign(1.0F / float(std::max(texture.GetDataWidth(), 1)), uv.width);
    const float y = std::copysign(1.0F / float(std::max(texture.GetDataHeight(), 1)), uv.height);
    uv = Rectf(uv.x - x / 2.0F, uv.y - y / 2.0F, uv.width + x, uv.height + y);
}

void TextFormatter::MeasureGlyph(uint16_t character, uint32_t* errorFlags)
{
    static constexpr CharacterInfo kNothing;
    const TextFormat& format = m_Formats.GetTop();
    const CharacterInfo* found =
        m_Font.FindCharacter(character, format.size, format.style, m_Settings.pixelDensity, errorFlags);
    const CharacterInfo& info = found ? *found : kNothing;
    const float advance = Snap(info.advance * m_Font.GetTracking());
    const Rectf rect = info.vert.width != 0.0F ? info.vert : Rectf(info.vert.x, info.vert.y, advance, 0.0F);
    m_GlyphCharacters[character % kRecentCount] = character;
    Glyph& glyph = m_Glyphs[character % kRecentCount];
    glyph = {Float4{Snap(rect.x), Snap(-rect.y), Snap(rect.x + rect.width), Snap(-(rect.y + rect.height))}, info.uv,
             advance, info.flipped};
    if (m_Font.GetCharacterPadding() == 0)
        if (const Texture* texture = m_Font.GetOwner().GetTexture())
        {
            const float border = 0.5F / m_Settings.pixelDensity;
            glyph.edges += Float4{-border, -border, border, border};
            GrowByHalfTexel(*texture, glyph.uv);
        }
}

inline TextFormatter::Step TextFormatter::PlaceGlyph(uint16_t character, uint32_t* errorFlags)
{
    const TextFormat& format = m_Formats.GetTop();
    const Glyph& glyph = GetGlyph(character, errorFlags);
    const float advance = glyph.advance;
    m_Advances[m_Index] = advance;
    if (m_Font.HasKerning())
        AddKerning(character);
    PlaceQuad(glyph.edges + Float4{m_PenX, m_PenY, m_PenX, m_PenY}, glyph.uv, format.color, glyph.isFlipped);
    m_Materials[format.material].push_back(uint32_t(m_Index));

    BeginWordAfterSpace();
    if (m_Settings.widthLimit > 0.0F && m_PenX + advance > m_Settings.widthLimit && WrapLine() == kStop)
        return kStop;
    m_WordWidth += advance;
    m_PenX += advance;
    m_LineWidth += advance;
    m_PreviousGlyph = character;
    return kGoOn;
}

void TextFormatter::PlaceSpace()
{
    const float advance = GetGlyph(' ', nullptr).advance;
    PlaceFlatQuad(m_PenX, m_PenX + advance);
    m_Advances[m_Index] = advance;
    if (m_SpaceCount++ == 0)
        m_LastVisible = ptrdiff_t(m_Index) - 1;
    m_LineWidth += advance;
    m_WordWidth = 0.0F;
    m_PenX += advance;
}

TextFormatter::Step TextFormatter::PlaceTab()
{
    if (m_SpaceCount++ == 0)
        m_LastVisible = ptrdiff_t(m_Index);
    const float stop = m_TabSize != 0 ? float(m_TabSize) * (std::floor(m_PenX / float(m_TabSize)) + 1.0F) : m_PenX;
    const float snappedStop = Snap(stop);
    m_Advances[m_Index] = snappedStop - m_PenX;
    m_PenX = snappedStop;
    m_LineWidth = snappedStop;
    PlaceFlatQuad(m_PenX, m_PenX);
    m_WordWidth = 0.0F;
    return m_Settings.widthLimit > 0.0F && stop > m_Settings.widthLimit ? WrapLine() : kGoOn;
}

TextFormatter::Step TextFormatter::PlaceNewline()
{
    PlaceFlatQuad(m_PenX, m_PenX);
    m_Advances[m_Index] = 0.0F;
    AlignLine(m_LineStart, ptrdiff_t(m_Index) - 1, ptrdiff_t(m_Index));
    m_MaxLineWidth = std::max(m_MaxLineWidth, m_LineWidth);
    if (FinishLine(m_LineStart, m_Index + 1) == kStop)
        return kStop;
    m_PenX = 0.0F;
    m_LineWidth = 0.0F;
    m_SpaceCount = 0;
    m_LineStart = m_WordStart = m_Index + 1;
    m_LastVisible = ptrdiff_t(m_Index) + 1;
    return kGoOn;
}

// --- Lines ---

/// The present letter has been placed already, but the pen has not moved on.
TextFormatter::Step TextFormatter::WrapLine()
{
    ptrdiff_t last = m_LastVisible;
    ptrdiff_t lastShifted = ptrdiff_t(m_WordStart) - 1;
    if (m_WordStart == m_LineStart)
    {
        m_WordStart = m_Index;
        m_WordWidth = 0.0F;
        m_WordStartX = m_PenX;
        last = lastShifted = ptrdiff_t(m_Index) - 1;
        m_HasBrokenWord = true;
    }
    AlignLine(m_LineStart, last, lastShifted);
    m_MaxLineWidth = std::max(m_MaxLineWidth, m_WordStartX);
    float offset = 0.0F;
    if (FinishLine(m_LineStart, m_WordStart, &offset) == kStop)
        return kStop;
    Move(m_WordStart, m_Index + 1, -m_WordStartX, offset);
    m_PenX -= m_WordStartX;
    m_LineWidth = m_WordWidth;
    m_LineStart = m_WordStart;
    m_WordStartX = 0.0F;
    m_LastVisible = ptrdiff_t(m_WordStart);
    return kGoOn;
}

/// Left-aligned lines begin at 0, right-aligned lines end there, and centered ones have it in their middle.
void TextFormatter::AlignLine(size_t first, ptrdiff_t last, ptrdiff_t lastShifted)
{
    if (last < ptrdiff_t(first))
        return;
    const float left = m_Settings.alignToGlyphEdges ? m_Quads[first].edges[0] : m_Cursors[first].x;
    const float right = m_Settings.alignToGlyphEdges ? m_Quads[last].edges[2] : m_Cursors[last].x + m_Advances[last];
    float shift = 0.0F;
    switch (m_Settings.alignment)
    {
    case kTextAlignLeft:
        shift = left;
        break;
    case kTextAlignCenter:
        shift = (left + right) / 2.0F;
        break;
    case kTextAlignRight:
        shift = right;
        break;
    }
    Move(first, size_t(lastShifted + 1), -Snap(shift), 0.0F);
}

/// Moves the line down to where it belongs, and tells how far.
TextFormatter::Step TextFormatter::FinishLine(size_t first, size_t end, float* outOffset)
{
    const float* const sizes = m_FontSizes.begin(); // all the same, unless there is markup
    const size_t sizesEnd = m_Tags.empty() ? std::min(first + 1, end) : end;
    const auto size = int32_t(first < end ? *std::max_element(sizes + first, sizes + sizesEnd) : 0);
    const Font& font = m_Font.GetOwner();
    const float ascent = Snap(m_Font.ScaleToSize(m_Font.GetAscent(), size));
    const float descent = Snap(m_Font.ScaleToSize(m_Font.GetDescent(), size));
    const float leading = Snap(m_Font.ScaleToSize(font.GetLineSpacing(), size)) - (ascent - descent);
    const float offset =
        Snap(m_Lines.empty() ? ascent : (ascent - m_PreviousDescent + leading) * m_Settings.lineSpacing);
    if (outOffset)
        *outOffset = offset;
    Move(first, end, 0.0F, offset);
    m_PenY += offset;
    if (m_Settings.pixelDensity != 1.0F) // else they are whole numbers already
        for (size_t i = first; i < end; ++i)
            m_Cursors[i].y = Snap(m_Cursors[i].y);

    if (m_PenY - descent > m_Settings.heightLimit)
    {
        m_FitsVertically = false;
        if (!m_Settings.keepOverflowingLines)
        {
            m_Quads.resize_uninitialized(first);
            m_Cursors.resize(first);
            m_Advances.resize(first);
            m_FontSizes.resize(first);
            for (dynamic_array<uint32_t>& places : m_Materials)
                while (!places.empty() && places.back() >= first)
                    places.pop_back();
            return kStop;
        }
    }

    if (m_Settings.alignToGlyphEdges)
    {
        for (size_t i = first; i < end; ++i)
            for (const float edge : {m_Quads[i].edges[1], m_Quads[i].edges[3]})
            {
                m_Top = std::min(m_Top, edge);
                m_Bottom = std::max(m_Bottom, edge);
            }
    }
    else
    {
        m_Top = std::min(m_Top, m_PenY - ascent - (m_Font.UsesLegacyBounds() ? leading : 0.0F));
        m_Bottom = std::max(m_Bottom, m_PenY - descent);
    }
    m_PreviousDescent = descent;
    m_Lines.push_back(
        {int32_t(first), int32_t(m_Font.ScaleToSize(font.GetLineSpacing(), size)), m_PenY - ascent, leading});
    return kGoOn;
}

// --- What has come out ---

void TextFormatter::WriteVertices(const Quad& quad, TextMeshVertex* vertices)
{
    const float left = quad.edges[0], top = quad.edges[1], right = quad.edges[2], bottom = quad.edges[3];
    const Rectf& uv = quad.uv;
    const float uvRight = uv.x + uv.width;
    const float uvBottom = uv.y + uv.height;
    const bool isFlipped = quad.isFlipped;
    vertices[0] = {{left, top, 0.0F}, quad.color, isFlipped ? Vector2f(uvRight, uv.y) : Vector2f(uv.x, uvBottom)};
    vertices[1] = {{right, top, 0.0F}, quad.color, {uvRight, uvBottom}};
    vertices[2] = {{right, bottom, 0.0F}, quad.color, isFlipped ? Vector2f(uv.x, uvBottom) : Vector2f(uvRight, uv.y)};
    vertices[3] = {{left, bottom, 0.0F}, quad.color, {uv.x, uv.y}};
}

void TextFormatter::GroupByMaterial()
{
    size_t quadCount = 0;
    for (const dynamic_array<uint32_t>& places : m_Materials)
        quadCount += places.size();
    m_Vertices.resize_uninitialized(4 * quadCount);
    TextMeshVertex* out = m_Vertices.data();
    for (const dynamic_array<uint32_t>& places : m_Materials)
        for (const uint32_t place : places)
        {
            WriteVertices(m_Quads[place], out);
            out += 4;
        }
}

void TextFormatter::WriteAllPlaces()
{
    m_Vertices.resize_uninitialized(4 * m_Quads.size());
    for (size_t i = 0; i < m_Quads.size(); ++i)
        WriteVertices(m_Quads[i], m_Vertices.data() + 4 * i);
}

void TextFormatter::GetQuadCounts(dynamic_array<uint32_t>& counts) const
{
    counts.clear();
    for (const dynamic_array<uint32_t>& places : m_Materials)
        counts.push_back(uint32_t(places.size()));
}

Rectf TextFormatter::GetBounds() const
{
    if (m_Lines.empty())
        return Rectf(0.0F, 0.0F, 0.0F, 0.0F);
    const float top = SnapAlways(m_Top);
    const float height = SnapAlways(m_Bottom) - top;
    const float width = SnapAlways(m_MaxLineWidth);
    switch (m_Settings.alignment)
    {
    case kTextAlignLeft:
        return Rectf(0.0F, top, width, height);
    case kTextAlignCenter:
        return Rectf(-SnapAlways(width / 2.0F), top, width, height);
    case kTextAlignRight:
        return Rectf(-width, top, width, height);
    }
    return Rectf(0.0F, top, 0.0F, height);
}

void TextFormatter::GetLinkRects(dynamic_array<Rectf>& rects) const
{
    rects.clear();
    const Font& font = m_Font.GetOwner();
    const float height = std::floor(m_Font.ScaleToSize(font.GetLineSpacing(), font.GetFontSize()) + 0.5F);
    for (const MarkupLink& link : m_Links)
    {
        if (size_t(link.end) >= m_Cursors.size())
            continue;
        const Vector2f* end = m_Cursors.begin() + link.end;
        for (const Vector2f* first = m_Cursors.begin() + link.start; first <= end;)
        {
            const float y = first->y;
            const Vector2f* next =
                y == end->y ? end + 1
                            : std::partition_point(first, end, [y](const Vector2f& cursor) { return cursor.y == y; });
            const Vector2f* last = next - 1;
            const float right = last->x + m_Advances[last - m_Cursors.begin()];
            rects.emplace_back(first->x, y, right - first->x, height);
            first = next;
        }
    }
}
