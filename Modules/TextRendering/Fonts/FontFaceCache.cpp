#include "Modules/TextRendering/Fonts/FontFaceCache.h"

#include "Modules/TextRendering/Font.h"
#include "Modules/TextRendering/Fonts/FreeTypeLibrary.h"

#include FT_MODULE_H

FontFaceCache::~FontFaceCache()
{
    CloseFaces();
    if (m_Library)
        FT_Done_Library(m_Library);
}

void FontFaceCache::CloseFaces()
{
    for (const auto& [key, face] : m_Faces)
        if (face)
            FT_Done_Face(face);
    m_Faces.clear();
}

void FontFaceCache::Add(const FontFaceKey& key, FontFaceHandle face)
{
    if (face && !m_Library)
    {
        m_Library = GetFontLibrary();
        FT_Reference_Library(m_Library);
    }
    m_Faces.emplace(FontFaceKey{core::string(key.name, kMemFont), key.style}, face);
}

static FT_Face OpenFace(const FontData& data)
{
    FT_Face face = nullptr;
    const auto* bytes = reinterpret_cast<const FT_Byte*>(data.bytes.data());
    return FT_New_Memory_Face(GetFontLibrary(), bytes, FT_Long(data.bytes.size()), 0, &face) == 0 ? face : nullptr;
}

const char* FontFaceCache::AddOwnFace(const FontDataRef& data)
{
    const FT_Face face = OpenFace(*data);
    if (!face)
        return nullptr;
    CloseFaces();
    m_Data = data;
    const core::string family = face->family_name ? face->family_name : "Unreadeable font name.";
    const int32_t style = (face->style_flags & FT_STYLE_FLAG_BOLD ? kFontStyleBold : 0) |
                          (face->style_flags & FT_STYLE_FLAG_ITALIC ? kFontStyleItalic : 0);
    Add({family, style}, face);
    // The font also serves texts without a style.
    if (style != kFontStyleNormal)
        if (const FT_Face regular = OpenFace(*data))
            Add({family, kFontStyleNormal}, regular);
    return m_Faces.begin()->first.name.c_str();
}

const FontFaceHandle* FontFaceCache::Find(const FontFaceKey& key) const
{
    const auto found = m_Faces.find(key);
    return found != m_Faces.end() ? &found->second : nullptr;
}

FontFaceHandle FontFaceCache::OpenSystemFont(const FontFaceKey& key)
{
    const SystemFont* font = FindSystemFont(key);
    if (!font)
        return nullptr;
    FT_Face face = nullptr;
    if (FT_New_Face(GetFontLibrary(), font->path.c_str(), font->faceIndex, &face) != 0)
        face = nullptr;
    Add(key, face);
    return face;
}
