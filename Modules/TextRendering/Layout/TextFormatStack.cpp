#include "Modules/TextRendering/Font.h"
#include "Modules/TextRendering/TextFormatter.h"

void TextFormatStack::Apply(const MarkupTag& tag)
{
    if (tag.IsClosing())
    {
        m_Formats.pop_back();
        return;
    }
    TextFormat format = GetTop();
    if (tag.kind & MarkupTag::kBold)
        format.style |= kFontStyleBold;
    if (tag.kind & MarkupTag::kItalic)
        format.style |= kFontStyleItalic;
    if (tag.kind & MarkupTag::kColor)
        format.color = tag.format.color;
    if (tag.kind & MarkupTag::kSize)
        format.size = tag.format.size;
    if (tag.kind & MarkupTag::kMaterial)
        format.material = tag.format.material;
    m_Formats.push_back(format);
}
