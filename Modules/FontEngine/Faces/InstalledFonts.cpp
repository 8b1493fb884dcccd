/*
 * Finds installed fonts by family and style. The first query opens the font files that the system
 * reports and records each named face in a shared map; later queries and loads by name read from
 * that map. Loading passes the recorded path and face index to LoadFontFace, so the face itself
 * joins the cache of open faces.
 */
#include "Modules/FontEngine/Faces/FaceCache.h"
#include "Modules/TextRendering/Fonts/SystemFonts.h"

#include <algorithm>

static constexpr char kRegular[] = "Regular";

static uint64_t MakeNameKey(core::string_ref family, core::string_ref style)
{
    // The family's hash fills the lower 32 bits and the style's the upper 32. An empty style gets
    // the same key as "Regular".
    return FontNameHash(family) | uint64_t(FontNameHash(style.empty() ? core::string_ref(kRegular) : style)) << 32;
}

static void AddFacesOfFile(const core::string& path)
{
    FontEngineState& state = g_FontEngine;
    // Only an opened face tells how many the file has, so the loop starts with one and extends
    // itself. If the first face fails to open, the loop ends there.
    int32_t faceCount = 1;
    for (int32_t i = 0; i < faceCount; ++i)
    {
        FT_Face face;
        if (FT_New_Face(state.library.Get(), path.c_str(), i, &face) != 0)
            continue;
        faceCount = int32_t(face->num_faces);
        // The names belong to the face, so they are copied before it is released.
        const core::string family = face->family_name ? face->family_name : "";
        const core::string style = face->style_name && *face->style_name ? face->style_name : kRegular;
        FT_Done_Face(face);
        // Where two files offer the same family and style, the one read later wins.
        if (!family.empty())
            state.systemFonts.insert_or_assign(MakeNameKey(family, style), FontReference{family, style, i, path});
    }
}

/// Opens every font file when it is first asked.
static const core::hash_map<uint64_t, FontReference>& GetSystemFonts()
{
    FontEngineState& state = g_FontEngine;
    // An empty map means that the search is still to be done, as at the start or after
    // DestroyFontEngine.
    if (state.systemFonts.empty() && FontEngine::InitializeFontEngine() == 0)
    {
        dynamic_array<core::string> paths(kMemTempAlloc);
        FindSystemFontFiles(paths);
        for (const core::string& path : paths)
            AddFacesOfFile(path);
    }
    return state.systemFonts;
}

static const FontReference* FindFont(const core::string* family, const core::string* style)
{
    const core::hash_map<uint64_t, FontReference>& fonts = GetSystemFonts();
    if (!family)
        return nullptr;
    const auto found = fonts.find(MakeNameKey(*family, style ? core::string_ref(*style) : core::string_ref()));
    if (found != fonts.end())
        return &found->second;
    // Only a caller who named no style may get another one. A missing "Bold", say, is a failure
    // and isn't replaced.
    if (style && !style->empty())
        return nullptr;
    // Takes the first entry of the family in the map's order, so the style is arbitrary. Unlike
    // the key, this comparison heeds case.
    const auto ofFamily =
        std::find_if(fonts.begin(), fonts.end(), [&](const auto& entry) { return entry.second.familyName == *family; });
    return ofFamily != fonts.end() ? &ofFamily->second : nullptr;
}

int32_t FontEngine::LoadFontFaceByName(const core::string* family, const core::string* style, int32_t pointSize)
{
    const FontReference* font = FindFont(family, style);
    // `font` points into the map; the InitializeFontEngine call inside LoadFontFace doesn't change
    // that map, so the path stays valid.
    return font ? LoadFontFace(font->filePath.c_str(), pointSize, font->faceIndex) : kNoSuchFace;
}

bool FontEngine::TryGetSystemFontReference(const core::string* family, const core::string* style,
                                           FontReference& reference)
{
    const FontReference* font = FindFont(family, style);
    if (font)
        reference = *font;
    return font != nullptr;
}

dynamic_array<FontReference> FontEngine::GetSystemFontReferences()
{
    dynamic_array<FontReference> references;
    for (const auto& [key, font] : GetSystemFonts())
        references.push_back(font);
    return references;
}

dynamic_array<core::string> FontEngine::GetSystemFontNames()
{
    dynamic_array<core::string> names;
    for (const auto& [key, font] : GetSystemFonts())
        names.push_back(font.familyName + " - " + font.styleName);
    // The map has no useful order, so the names are sorted for the caller.
    std::sort(names.begin(), names.end());
    return names;
}
