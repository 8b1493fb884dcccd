#include "Modules/TextRendering/Layout/Markup.h"

#include "Runtime/Core/ParseNumber.h"
#include "Runtime/Core/String.h"
#include "Runtime/Math/ColorSpace.h"

#include <algorithm>
#include <double-conversion/double-conversion.h>
#include <iterator>

namespace
{
enum TagName
{
    kBoldTag,
    kItalicTag,
    kColorTag,
    kSizeTag,
    kMaterialTag,
    kQuadTag,
    kX, // attributes of quads, as the rest but for links
    kY,
    kWidth,
    kHeight,
    kLinkTag,
    kNoTag = -1
};
constexpr struct
{
    core::string_ref name;
    uint32_t kind;
} kTags[] = {{"b", MarkupTag::kBold},
             {"i", MarkupTag::kItalic},
             {"color", MarkupTag::kColor},
             {"size", MarkupTag::kSize},
             {"material", MarkupTag::kMaterial},
             {"quad", MarkupTag::kQuad},
             {"x", MarkupTag::kClosing},
             {"y", MarkupTag::kClosing},
             {"width", MarkupTag::kClosing},
             {"height", MarkupTag::kClosing},
             {"a", MarkupTag::kColor}};

constexpr ColorRGBA32 kLinkColor = {0, 0, 255, 255};

class MarkupParser
{
public:
    MarkupParser(const uint16_t* text, size_t length) : m_Text(text), m_Length(length) {}

    void Parse(dynamic_array<MarkupTag>& tags, dynamic_array<MarkupLink>& links);

private:
    bool HasName(size_t position, core::string_ref name) const;
    TagName ReadTagName(bool& isClosing);
    core::string ReadValue(bool stopAtSpace);
    void ReadOpeningTag(TagName name, MarkupTag& tag, dynamic_array<MarkupLink>& links);
    void ReadQuadAttributes(MarkupTag& tag);
    float ReadCoordinate();

    const uint16_t* m_Text;
    size_t m_Length;
    size_t m_Position = 0;
};
} // namespace

/// Whether a tag's name stands there, in upper or lower case. Something must follow it.
bool MarkupParser::HasName(size_t position, core::string_ref name) const
{
    if (position + name.size() >= m_Length)
        return false;
    return std::equal(name.begin(), name.end(), m_Text + position,
                      [](char letter, uint16_t unit)
                      { return letter == (unit >= 'A' && unit <= 'Z' ? unit + ('a' - 'A') : unit); });
}

/// Goes on to what follows the name.
TagName MarkupParser::ReadTagName(bool& isClosing)
{
    if (m_Text[m_Position] != '<' || m_Position + 1 == m_Length)
        return kNoTag;
    isClosing = m_Text[m_Position + 1] == '/';
    const size_t start = m_Position + (isClosing ? 2 : 1);
    for (size_t i = 0; i < std::size(kTags); ++i)
    {
        if (!HasName(start, kTags[i].name))
            continue;
        const size_t end = start + kTags[i].name.size();
        const uint16_t next = m_Text[end];
        if (next == '>' || (next == '=' && !isClosing) || (next == ' ' && (i == kQuadTag || i == kLinkTag)))
        {
            m_Position = end;
            return TagName(i);
        }
    }
    return kNoTag;
}

/// Reads the value behind the "=", without quotation marks.
core::string MarkupParser::ReadValue(bool stopAtSpace)
{
    core::string value(kMemTempAlloc);
    if (m_Position >= m_Length || m_Text[m_Position] != '=')
        return value;
    for (++m_Position; m_Position < m_Length && m_Text[m_Position] != '>'; ++m_Position)
    {
        if (stopAtSpace && m_Text[m_Position] == ' ')
            break;
        value.push_back(char(m_Text[m_Position]));
    }
    if (value.size() >= 3 && (value.front() == '"' || value.front() == '\'') && value.back() == value.front())
        return value.substr(1, value.size() - 2);
    return value;
}

float MarkupParser::ReadCoordinate()
{
    using Converter = double_conversion::StringToDoubleConverter;
    static const Converter s_Converter(Converter::ALLOW_LEADING_SPACES | Converter::ALLOW_TRAILING_JUNK, 0.0,
                                       std::numeric_limits<double>::quiet_NaN(), "Infinity", "NaN");
    const core::string value = ReadValue(true);
    int used;
    return s_Converter.StringToFloat(value.c_str(), int(value.size()), &used);
}

void MarkupParser::ReadQuadAttributes(MarkupTag& tag)
{
    while (m_Position < m_Length && m_Text[m_Position] != '>')
    {
        int32_t name = kNoTag;
        for (size_t i = 0; i < std::size(kTags) && name == kNoTag; ++i)
            if (HasName(m_Position, kTags[i].name) && m_Text[m_Position + kTags[i].name.size()] == '=')
                name = int32_t(i);
        if (name == kNoTag)
        {
            ++m_Position;
            continue;
        }
        m_Position += kTags[name].name.size();
        switch (name)
        {
        case kColorTag:
            tag.kind |= MarkupTag::kColor;
            ParseHtmlColor(ReadValue(true), tag.format.color);
            break;
        case kSizeTag:
            tag.kind |= MarkupTag::kSize;
            tag.format.size = core::StringToInt(ReadValue(true));
            break;
        case kMaterialTag:
            tag.kind |= MarkupTag::kMaterial;
            tag.format.material = core::StringToInt(ReadValue(true));
            break;
        case kX:
            tag.format.quad.x = ReadCoordinate();
            break;
        case kY:
            tag.format.quad.y = ReadCoordinate();
            break;
        case kWidth:
            tag.format.quad.width = ReadCoordinate();
            break;
        case kHeight:
            tag.format.quad.height = ReadCoordinate();
            break;
        }
    }
}

void MarkupParser::ReadOpeningTag(TagName name, MarkupTag& tag, dynamic_array<MarkupLink>& links)
{
    switch (name)
    {
    case kColorTag:
        ParseHtmlColor(ReadValue(false), tag.format.color);
        break;
    case kSizeTag:
        tag.format.size = core::StringToInt(ReadValue(false));
        break;
    case kMaterialTag:
        tag.format.material = core::StringToInt(ReadValue(false));
        break;
    case kQuadTag:
        ReadQuadAttributes(tag);
        break;
    case kLinkTag:
        links.push_back({tag.start, tag.start});
        while (m_Position < m_Length && m_Text[m_Position] != '>')
            ++m_Position;
        tag.format.color = kLinkColor;
        break;
    default:
        break;
    }
}

static bool AreTagsNested(const dynamic_array<MarkupTag>& tags)
{
    dynamic_array<uint32_t> open(kMemTempAlloc);
    for (const MarkupTag& tag : tags)
    {
        if (!tag.IsClosing())
        {
            open.push_back(tag.kind);
            continue;
        }
        if (open.empty() || open.back() != (tag.kind & ~MarkupTag::kClosing))
            return false;
        open.pop_back();
    }
    return open.empty();
}

void MarkupParser::Parse(dynamic_array<MarkupTag>& tags, dynamic_array<MarkupLink>& links)
{
    for (; m_Position < m_Length; ++m_Position)
    {
        MarkupTag tag;
        tag.start = int32_t(m_Position);
        bool isClosing = false;
        const TagName name = ReadTagName(isClosing);
        if (name == kNoTag)
            continue;
        tag.kind = kTags[name].kind | (isClosing ? uint32_t(MarkupTag::kClosing) : 0);
        if (!isClosing)
            ReadOpeningTag(name, tag, links);
        else if (name == kLinkTag && !links.empty())
            links.back().end = int32_t(m_Position);
        tag.length = int32_t(std::min(m_Position + 1, m_Length)) - tag.start;
        tags.push_back(tag);
        if (name == kQuadTag && !isClosing) // it closes itself
        {
            tag.length = 0;
            tag.kind |= MarkupTag::kClosing;
            tags.push_back(tag);
        }
    }
}

void ParseMarkup(const uint16_t* text, size_t length, dynamic_array<MarkupTag>& tags, dynamic_array<MarkupLink>& links)
{
    tags.clear();
    links.clear();
    if (std::find(text, text + length, '<') == text + length)
        return;
    MarkupParser(text, length).Parse(tags, links);
    if (!AreTagsNested(tags))
    {
        tags.clear();
        links.clear();
    }
}
