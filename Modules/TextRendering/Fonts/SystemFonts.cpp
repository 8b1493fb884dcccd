#include "Modules/TextRendering/Fonts/SystemFonts.h"

#include "Host/SystemFonts.h"
#include "Modules/TextRendering/Font.h"
#include "Modules/TextRendering/Fonts/FreeTypeLibrary.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <memory>

using FontRegistry = std::map<FontFaceKey, SystemFont>;
static std::unique_ptr<FontRegistry> s_Registry;
static JobFence s_RegistryJob; // while it runs, the registry is the job's
static std::atomic<bool> s_IsForgotten;

static constexpr const char* kStyleNames[] = {"Regular", "Bold", "Italic", "Bold Italic"};

static bool IsFontFile(core::string_ref path)
{
    const core::string extension = core::ToLower(GetPathNameExtension(path));
    return extension == "ttf" || extension == "ttc" || extension == "otf" || extension == "dfont";
}

void FindSystemFontFiles(dynamic_array<core::string>& paths)
{
    paths.clear();
    for (const std::string& folder : Host::GetFontFolders())
    {
        std::set<core::string> contents;
        GetFolderContentsAtPath(folder, contents, kFullNames, "");
        for (const core::string& path : contents)
            if (IsFontFile(path))
                paths.emplace_back(path);
    }
}

/// Lists the characters of a face that a text can have. Texts have characters of 16 bits.
static dynamic_array<SystemFont::CharacterRange> ListCharacters(FT_Face face)
{
    dynamic_array<SystemFont::CharacterRange> ranges(kMemFont);
    FT_UInt glyph;
    for (FT_ULong character = FT_Get_First_Char(face, &glyph); glyph != 0 && character <= UINT16_MAX;
         character = FT_Get_Next_Char(face, character, &glyph))
    {
        if (ranges.empty() || ranges.back().last + 1U != character)
            ranges.push_back({uint16_t(character), uint16_t(character)});
        ranges.back().last = uint16_t(character);
    }
    return ranges;
}

bool SystemFont::HasCharacter(uint32_t character) const
{
    const auto range = std::lower_bound(characters.begin(), characters.end(), character,
                                        [](const CharacterRange& each, uint32_t wanted) { return each.last < wanted; });
    return range != characters.end() && range->first <= character;
}

static void RegisterFont(FontRegistry& registry, const FontFaceKey& key, SystemFont font)
{
    const auto [entry, isNew] = registry.try_emplace(key, font);
    const SystemFont& known = entry->second;
    const bool isBetter =
        font.exactStyleName == known.exactStyleName ? font.glyphCount > known.glyphCount : font.exactStyleName;
    if (!isNew && isBetter)
        entry->second = std::move(font);
}

static void RegisterFontFile(FontRegistry& registry, FT_Library library, const core::string& path)
{
    int32_t faceCount = 1;
    for (int32_t i = 0; i < faceCount; ++i)
    {
        FT_Face face;
        if (FT_New_Face(library, path.c_str(), i, &face) != 0)
            continue;
        faceCount = int32_t(face->num_faces);
        if (face->family_name && FT_IS_SCALABLE(face))
        {
            const int32_t style = (face->style_flags & FT_STYLE_FLAG_BOLD ? kFontStyleBold : 0) |
                                  (face->style_flags & FT_STYLE_FLAG_ITALIC ? kFontStyleItalic : 0);
            const bool exactStyleName = face->style_name && core::string_ref(face->style_name) == kStyleNames[style];
            RegisterFont(
                registry, {core::string(face->family_name, kMemFont), style},
                {core::string(path, kMemFont), i, int32_t(face->num_glyphs), exactStyleName, ListCharacters(face)});
        }
        FT_Done_Face(face);
    }
}

static void FillRegistry(void*)
{
    FreeTypeLibrary library(kMemFont); // the main thread uses another instance
    if (library.Open() != 0)
        return;
    dynamic_array<core::string> paths(kMemFont);
    FindSystemFontFiles(paths);
    for (const core::string& path : paths)
        if (!s_IsForgotten)
            RegisterFontFile(*s_Registry, library.Get(), path);
    library.Close();
}

void PrepareSystemFonts()
{
    BackgroundJobQueue* queue = GetBackgroundJobQueue();
    if (!queue || s_Registry)
        return;
    s_Registry = std::make_unique<FontRegistry>();
    s_RegistryJob = queue->ScheduleJob(&FillRegistry, nullptr);
}

static void AwaitRegistry()
{
    if (BackgroundJobQueue* queue = GetBackgroundJobQueue(); queue && !s_RegistryJob.IsEmpty())
        queue->WaitForFence(s_RegistryJob);
    s_RegistryJob = {};
}

static const FontRegistry& GetRegistry()
{
    PrepareSystemFonts();
    AwaitRegistry();
    if (!s_Registry) // without jobs, nobody has filled it yet
    {
        s_Registry = std::make_unique<FontRegistry>();
        FillRegistry(nullptr);
    }
    return *s_Registry;
}

const SystemFont* FindSystemFont(const FontFaceKey& key)
{
    const FontRegistry& registry = GetRegistry();
    const auto found = registry.find(key);
    return found != registry.end() ? &found->second : nullptr;
}

const FontFaceKey* FindSystemFontWithCharacter(uint32_t character)
{
    for (const auto& [key, font] : GetRegistry())
        if (key.style == kFontStyleNormal && font.HasCharacter(character))
            return &key;
    return nullptr;
}

void ListSystemFontNames(dynamic_array<core::string>& names)
{
    for (const auto& [key, font] : GetRegistry())
        names.emplace_back(key.style == 0 ? key.name : key.name + " " + kStyleNames[key.style]);
}

void ForgetSystemFonts()
{
    s_IsForgotten = true;
    AwaitRegistry();
    s_IsForgotten = false;
    s_Registry.reset();
}
