/*
 * Keeps font faces open in a map and remembers which one is chosen, for the other operations to
 * work on. Each load function makes sure that the library is open, derives a key from its source
 * and the face index, and hands both to LoadFace, which reuses the face under that key or opens,
 * sizes and adds a new one. Closing goes the other way: faces first, then the library they belong
 * to. FreeType's latest error stays in the shared state.
 */
#include "Modules/FontEngine/Faces/FaceCache.h"

#include "Modules/FontEngine/Faces/LongOperation.h"
#include "Modules/FontEngine/OpenTypeLayout.h"
#include "Modules/TextRendering/FontImpl.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/GfxDevice/SharedObject.h"

#include <cstdlib>

FontEngineState g_FontEngine;

// Multiplies by 33 and mixes in each folded character by XOR, wrapping at 32 bits. Both "a" and
// "A" fold to 65, so either gives (5381 * 33) ^ 65 = 177636.
uint32_t FontNameHash(core::string_ref name)
{
    const auto fold = [](char c) -> uint32_t
    {
        if (c >= 'a' && c <= 'z')
            return c - 'a' + 'A';
        // Where char is signed, bytes from 0x80 are negative; the test for c >= 0 keeps them from
        // counting as control characters.
        const bool isOdd = (c >= 0 && c < ' ') || c == '"' || c == '\'' || c == '\\' || c == 0x7F;
        return isOdd ? '-' : uint32_t(int32_t(c));
    };
    uint32_t hash = 5381;
    for (const char c : name)
        hash = (hash * 33) ^ fold(c);
    return hash;
}

static void EndWithPlayer()
{
    FontEngine::DestroyFontEngine();
}

int32_t FontEngine::InitializeFontEngine()
{
    FontEngineState& state = g_FontEngine;
    state.lastError = state.library.Get() ? 0 : state.library.Open();
    CallbackArray<>& playerCleanup = GlobalCallbacks::Get().playerCleanup;
    // Every load comes through here, so the check keeps the callback from being registered
    // repeatedly.
    if (!playerCleanup.IsRegistered(&EndWithPlayer))
        playerCleanup.Register(&EndWithPlayer);
    return state.lastError;
}

static void CloseFaces()
{
    FontEngineState& state = g_FontEngine;
    // FreeType may read a face's bytes until the face is done, so this must precede clearing the
    // map, which drops the references to those bytes.
    for (auto& [key, open] : state.faces)
        FT_Done_Face(open.face);
    state.faces.clear_dealloc();
    state.face = nullptr;
}

int32_t FontEngine::DestroyFontEngine()
{
    FontEngineState& state = g_FontEngine;
    GlobalCallbacks::Get().playerCleanup.Unregister(&EndWithPlayer);
    // A running operation still uses the faces. It is asked to cancel, and its destructor calls
    // this function again to do the work below.
    if (!state.library.Get() || LongOperation::CancelAndDestroyLater())
        return 0;
    CloseFaces();
    ForgetGatheredRecords();
    state.library.Close();
    // An empty map also makes the next query search the installed fonts again.
    state.systemFonts.clear_dealloc();
    state.pointSize = 0;
    return state.lastError = 0;
}

// --- Sizes ---

static int32_t SelectStrike(FT_Face face, int32_t size)
{
    int32_t choice = 0, least = INT32_MAX;
    for (int32_t i = 0; i < face->num_fixed_sizes; ++i)
    {
        // FreeType gives x_ppem of a strike in 64ths of a pixel. With strikes of 16, 20 and 24 and
        // a wanted size of 18, the distances are 2, 2 and 4: the tie moves the choice to 20, and
        // the 4 ends the loop.
        const int32_t distance = abs(int32_t(face->available_sizes[i].x_ppem >> 6) - size);
        if (distance > least) // the sizes ascend
            break;
        least = distance;
        choice = i;
    }
    return FT_Select_Size(face, choice);
}

static int32_t SetExactSize(FT_Face face, int32_t size, int32_t& effectiveSize)
{
    // A width of 0 tells FreeType to use the height for both.
    const int32_t error = FT_IS_SCALABLE(face) ? FT_Set_Pixel_Sizes(face, 0, size) : SelectStrike(face, size);
    // Written only on success, so a caller that passes the shared point size keeps the old one
    // after an error. A bitmap font reports the size of its strike, which may differ from the size
    // asked for.
    if (error == 0)
        effectiveSize = FT_IS_SCALABLE(face) ? size : face->size->metrics.x_ppem;
    return error;
}

int32_t SetSizeOfFace(FT_Face face, int32_t size, int32_t& effectiveSize)
{
    return SetExactSize(face, size > 0 ? size : face->units_per_EM, effectiveSize);
}

int32_t FontEngine::SetFaceSize(int32_t pointSize)
{
    FontEngineState& state = g_FontEngine;
    if (!state.face)
        return kNoFace;
    return state.lastError = SetExactSize(state.face, pointSize, state.pointSize);
}

// --- Loading ---

static int32_t ChooseFace(uint64_t key, const OpenFace& open, int32_t pointSize)
{
    FontEngineState& state = g_FontEngine;
    state.face = open.face;
    state.faceKey = key;
    // Spares FreeType the work when the face already has this size. A request for 0 doesn't match
    // and goes on to SetSizeOfFace, which replaces it by the units per EM.
    if (open.face->size->metrics.x_ppem == pointSize)
    {
        state.pointSize = pointSize;
        return 0;
    }
    return state.lastError = SetSizeOfFace(open.face, pointSize, state.pointSize);
}

int32_t OpenFaceOfSource(const OpenFace& source, int32_t faceIndex, FT_Face& face)
{
    const FT_Library library = g_FontEngine.library.Get();
    if (!source.data)
        return FT_New_Face(library, source.path.c_str(), faceIndex, &face);
    const dynamic_array<char>& bytes = source.data->bytes;
    // FreeType doesn't copy the bytes, so `source.data` has to outlive the face. The caller owns
    // the new face and must release it with FT_Done_Face.
    return FT_New_Memory_Face(library, reinterpret_cast<const FT_Byte*>(bytes.data()), bytes.size(), faceIndex, &face);
}

/// When it can't, the face that was chosen before stays.
static int32_t LoadFace(uint64_t key, OpenFace source, int32_t pointSize, int32_t faceIndex)
{
    FontEngineState& state = g_FontEngine;
    if (const auto known = state.faces.find(key); known != state.faces.end())
        return ChooseFace(key, known->second, pointSize);

    state.lastError = OpenFaceOfSource(source, faceIndex, source.face);
    if (state.lastError != 0)
        return state.lastError;
    // FreeType selects a Unicode charmap by itself if there is one. For other fonts, such as
    // symbol fonts, the first charmap is taken, as character lookups would find nothing without
    // one.
    if (!source.face->charmap && source.face->num_charmaps > 0)
        FT_Set_Charmap(source.face, source.face->charmaps[0]);
    state.lastError = SetSizeOfFace(source.face, pointSize, state.pointSize);
    if (state.lastError != 0)
    {
        FT_Done_Face(source.face);
        return state.lastError;
    }
    // Chosen only now that opening and sizing have both succeeded; the earlier returns leave the
    // previous face and the map untouched.
    state.face = source.face;
    state.faceKey = key;
    state.faces.insert(key, std::move(source));
    return 0;
}

int32_t FontEngine::LoadFontFace(const char* path, int32_t pointSize, int32_t faceIndex)
{
    if (InitializeFontEngine() != 0)
        return kNoLibrary;
    return LoadFace(FontNameHash(path) + int64_t(faceIndex), {.path = path}, pointSize, faceIndex);
}

int32_t FontEngine::LoadFontFaceFromMemory(std::span<const uint8_t> file, int32_t pointSize, int32_t faceIndex)
{
    if (InitializeFontEngine() != 0)
        return kNoLibrary;
    Hash128 hash;
    hash.Append(file.data(), file.size());
    // The key comes from the content, so the same file passed again from another buffer finds the
    // face that is already open.
    const uint64_t key = Hash128ToUInt64(hash) + faceIndex;
    OpenFace source;
    // The bytes are copied only for a new face, which frees the caller to release the buffer
    // afterwards. For a known key LoadFace ignores the source, so it can stay empty.
    if (!g_FontEngine.faces.contains(key))
    {
        source.data = Adopt(NewWithLabel<FontData>(kMemFontEngine, kMemFontEngine));
        source.data->bytes.assign(file.begin(), file.end());
    }
    return LoadFace(key, std::move(source), pointSize, faceIndex);
}

int32_t FontEngine::LoadFontFaceFromFont(const Font* font, int32_t pointSize, int32_t faceIndex)
{
    if (InitializeFontEngine() != 0)
        return kNoLibrary;
    const FontDataRef data = font ? font->GetImpl().GetFontData() : FontDataRef();
    if (!data || data->bytes.empty())
        return kNoFontData;
    const uint64_t address = reinterpret_cast<uintptr_t>(data->bytes.data());
    // Shares the font's data by reference instead of copying it; the reference in the map keeps
    // the bytes alive for the face.
    return LoadFace(int64_t(font->GetInstanceID()) * address + faceIndex, {.data = data}, pointSize, faceIndex);
}

int32_t FontEngine::UnloadFontFace()
{
    FontEngineState& state = g_FontEngine;
    if (!state.face)
        return kNoFace;
    FT_Done_Face(state.face);
    state.face = nullptr;
    // Comes after FT_Done_Face because erasing the entry drops its hold on the bytes. No other
    // face is chosen in its place, even if some are still open.
    state.faces.erase(state.faceKey);
    return 0;
}

int32_t FontEngine::UnloadAllFontFaces()
{
    // Read before CloseFaces resets it. Open faces are closed even when none is chosen, though the
    // result is then kNoFace.
    const bool hasFace = g_FontEngine.face != nullptr;
    CloseFaces();
    return hasFace ? kSuccess : kNoFace;
}
