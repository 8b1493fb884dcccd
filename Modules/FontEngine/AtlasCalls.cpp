/*
 * Connects the atlas functions of the font engine to calls from scripts. Scripts pass lists as
 * arrays of fixed size with a separate count, while the engine wants lists that can grow. The
 * small types here copy the arrays into such lists when they are constructed and copy them back
 * when they are destroyed, so each function just declares them, calls the engine and returns.
 * Padding and mode, which arrive separately, are joined into one GlyphRendering on the way.
 * BindAtlasCalls registers everything by name.
 */
#include "Modules/FontEngine/FontEngine.h"
#include "Modules/FontEngine/FontEngineCalls.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Texture2D.h"

#include <algorithm>

// A macro, because literals that stand side by side are joined: the names below are put together
// when compiling.
#define ENGINE "QuarnEngine.TextCore.LowLevel.FontEngine"

using namespace FontEngine;
using GlyphArray = std::span<GlyphMarshallingStruct>;
using RectArray = std::span<GlyphRect>;

template <class T>
static std::span<T> GetCounted(std::span<T> array, int32_t count)
{
    // Scripts may pass a count that doesn't fit. For an array of 5, a count of 7 gives 5 elements
    // and -1 gives none.
    return array.first(std::min(size_t(std::max(count, 0)), array.size()));
}

namespace
{
/// A list that scripts keep in an array, with a count. At the end as much goes back as the array has room for.
template <class T>
class ScriptList
{
public:
    ScriptList(dynamic_array<T>& list, std::span<T> array, int32_t& count)
        : m_List(list), m_Array(array), m_Count(count)
    {
        const std::span<T> elements = GetCounted(array, count);
        list.assign(elements.begin(), elements.end());
    }
    ScriptList(const ScriptList&) = delete;
    ~ScriptList()
    {
        // A list that has grown past the array loses its tail: of 12 elements, an array of 10 gets
        // the first 10, and the count becomes 10. Array elements beyond the count keep their old
        // contents.
        m_Count = int32_t(std::min(m_List.size(), m_Array.size()));
        std::copy_n(m_List.begin(), m_Count, m_Array.begin());
    }

private:
    const dynamic_array<T>& m_List;
    const std::span<T> m_Array;
    int32_t& m_Count;
};

// The lists belong to the base class, which is constructed before the members and destroyed after
// them. The members can therefore fill the lists at the start and still read them at the end. Held
// as separate variables, they would depend on the order of declaration.
struct ScriptAtlasSpace : GlyphAtlasSpace
{
    ScriptAtlasSpace(RectArray freeRects, int32_t& freeCount, RectArray usedRects, int32_t& usedCount)
        : freeList(free, freeRects, freeCount), usedList(used, usedRects, usedCount)
    {
    }
    ScriptList<GlyphRect> freeList;
    ScriptList<GlyphRect> usedList;
};

// Is itself the list that its member fills and copies back. The same order of base and member
// makes this work.
struct ScriptGlyphs : dynamic_array<GlyphMarshallingStruct>
{
    ScriptGlyphs(GlyphArray glyphs, int32_t& count) : list(*this, glyphs, count) {}
    ScriptList<GlyphMarshallingStruct> list;
};
} // namespace

// --- Places ---

static bool PackGlyph(GlyphMarshallingStruct& glyph, int32_t padding, GlyphPackingMode packing, GlyphRenderMode mode,
                      int32_t atlasWidth, int32_t atlasHeight, RectArray free, int32_t& freeCount, RectArray used,
                      int32_t& usedCount)
{
    // The changed rectangles and counts go back to the script when this leaves scope, after the
    // result is known and even if it is false.
    ScriptAtlasSpace space(free, freeCount, used, usedCount);
    return TryPackGlyphInAtlas(glyph, {padding, mode}, packing, atlasWidth, atlasHeight, space);
}

static bool PackGlyphs(GlyphArray toAdd, int32_t& toAddCount, GlyphArray added, int32_t& addedCount, int32_t padding,
                       GlyphPackingMode packing, GlyphRenderMode mode, int32_t atlasWidth, int32_t atlasHeight,
                       RectArray free, int32_t& freeCount, RectArray used, int32_t& usedCount)
{
    ScriptAtlasSpace space(free, freeCount, used, usedCount);
    // Both lists go back. What the engine has moved from one to the other shows up in the two
    // counts.
    ScriptGlyphs glyphsToAdd(toAdd, toAddCount), glyphsAdded(added, addedCount);
    return TryPackGlyphsInAtlas(glyphsToAdd, glyphsAdded, {padding, mode}, packing, atlasWidth, atlasHeight, space);
}

// --- Drawing ---

static int32_t RenderGlyph(const GlyphMarshallingStruct& glyph, int32_t padding, GlyphRenderMode mode,
                           Texture2D* texture)
{
    return RenderGlyphToTexture(glyph, {padding, mode}, texture);
}

static int32_t RenderGlyphs(GlyphArray glyphs, int32_t count, int32_t padding, GlyphRenderMode mode, Texture2D* texture)
{
    return RenderGlyphsToTexture(GetCounted(glyphs, count), {padding, mode}, texture);
}

/// Jobs don't write into the memory of scripts.
static int32_t RenderGlyphsToBuffer(GlyphArray glyphs, int32_t count, int32_t padding, GlyphRenderMode mode,
                                    std::span<uint8_t> buffer, int32_t bufferWidth, int32_t bufferHeight)
{
    // The copy starts with the present contents, because drawing changes just the places of the
    // glyphs and the whole buffer is written back.
    dynamic_array<uint8_t> copy(buffer.data(), buffer.data() + buffer.size(), kMemTempAlloc);
    const int32_t result = RenderGlyphsToTextureBuffer(GetCounted(glyphs, count), {padding, mode}, copy, bufferWidth);
    // The engine has waited for its jobs by now. The copying happens after an error or a
    // cancellation too, so the script sees what had been drawn until then.
    std::copy(copy.begin(), copy.end(), buffer.begin());
    return result;
}

static int32_t RenderGlyphsToShared(GlyphArray glyphs, int32_t count, int32_t padding, GlyphRenderMode mode)
{
    return RenderGlyphsToSharedTexture(GetCounted(glyphs, count), {padding, mode});
}

// --- Both ---

static bool AddGlyph(uint32_t index, int32_t padding, GlyphPackingMode packing, RectArray free, int32_t& freeCount,
                     RectArray used, int32_t& usedCount, GlyphRenderMode mode, Texture2D* texture,
                     GlyphMarshallingStruct& glyph)
{
    ScriptAtlasSpace space(free, freeCount, used, usedCount);
    // The glyph isn't copied: the engine writes straight into it, and just on success.
    return TryAddGlyphToTexture(index, {padding, mode}, packing, space, texture, glyph);
}

static bool AddGlyphs(GlyphArray toAdd, int32_t& toAddCount, GlyphArray added, int32_t& addedCount, int32_t padding,
                      GlyphPackingMode packing, RectArray free, int32_t& freeCount, RectArray used, int32_t& usedCount,
                      GlyphRenderMode mode, Texture2D* texture)
{
    ScriptAtlasSpace space(free, freeCount, used, usedCount);
    // The old contents of `added` are read in but cleared by the engine, so its count is 0 if
    // nothing could be added.
    ScriptGlyphs glyphsToAdd(toAdd, toAddCount), glyphsAdded(added, addedCount);
    return TryAddGlyphsToTextureMultiThread(glyphsToAdd, glyphsAdded, {padding, mode}, packing, space, texture);
}

/// The count tells how many indices there are, then how many glyphs.
static bool AddGlyphsByIndex(std::span<const uint32_t> indices, int32_t padding, GlyphPackingMode packing,
                             RectArray free, int32_t& freeCount, RectArray used, int32_t& usedCount,
                             GlyphRenderMode mode, Texture2D* texture, GlyphArray glyphs, int32_t& glyphCount)
{
    // The count still means indices here. `added` overwrites it on leaving: if 18 of 20 glyphs
    // fit, it becomes 18, or 16 if the array of glyphs has room for just 16.
    const std::span<const uint32_t> counted = GetCounted(indices, glyphCount);
    ScriptAtlasSpace space(free, freeCount, used, usedCount);
    ScriptGlyphs added(glyphs, glyphCount);
    return TryAddGlyphsToTexture(counted, {padding, mode}, packing, space, texture, added);
}

// The names are plain strings, so the compiler can't notice if one no longer agrees with the
// script class. Functions without arrays or separate rendering values are bound directly to the
// engine's own.
void BindAtlasCalls()
{
    BindInternalCall<&PackGlyph>(ENGINE "::TryPackGlyphInAtlas_Internal");
    BindInternalCall<&PackGlyphs>(ENGINE "::TryPackGlyphsInAtlas_Internal");
    BindInternalCall<&RenderGlyph>(ENGINE "::RenderGlyphToTexture_Internal_Injected");
    BindInternalCall<&RenderGlyphs>(ENGINE "::RenderGlyphsToTexture_Internal");
    BindInternalCall<&RenderGlyphsToBuffer>(ENGINE "::RenderGlyphsToTextureBuffer_Internal");
    BindInternalCall<&RenderGlyphsToShared>(ENGINE "::RenderGlyphsToSharedTexture_Internal");
    BindInternalCall<&SetSharedTexture>(ENGINE "::SetSharedTexture");
    BindInternalCall(ENGINE "::ReleaseSharedTexture", [] {}); // drawing into it lets it go
    BindInternalCall<&SetTextureUploadMode>(ENGINE "::SetTextureUploadMode");
    BindInternalCall<&AddGlyph>(ENGINE "::TryAddGlyphToTexture_Internal");
    BindInternalCall<&AddGlyphs>(ENGINE "::TryAddGlyphsToTexture_Internal_MultiThread");
    BindInternalCall<&AddGlyphsByIndex>(ENGINE "::TryAddGlyphsToTexture_Internal");
    BindInternalCall<&ResetAtlasTexture>(ENGINE "::ResetAtlasTexture");
    BindInternalCall(ENGINE "::RenderBufferToTexture",
                     [](const Texture2D* source, int32_t padding, GlyphRenderMode mode, Texture2D* destination) {
                         RenderBufferToTexture(source, {padding, mode}, destination);
                     });
}
