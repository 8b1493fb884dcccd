/*
 * Lets scripts own a native text generator, have it lay out a text and read back what it keeps.
 * Populate gathers the script's flat argument list into one settings struct and reports error
 * flags and validity separately. BindResults then derives three reading calls from a single
 * getter, once for each kind of result. Results live in the generator itself, so a reading call
 * shows the last layout made until another Populate with a font replaces it.
 */
#include "Modules/TextRendering/FontImpl.h"
#include "Modules/TextRendering/TextGenerator.h"
#include "Modules/TextRendering/TextRenderingCalls.h"
#include "Modules/TextRendering/TextRenderingScriptingClasses.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Math/ColorRGBAf.h"

#define GENERATOR "QuarnEngine.TextGenerator"

// Ties the native type to the script class of the same name that
// TextRenderingScriptingClasses::Find looks up. The two specialisations below do the same for the
// other kinds of result.
template <>
ScriptingClassPtr GetScriptingClassOf<UIVertex>()
{
    return GetTextRenderingScriptingClasses().UIVertex;
}
template <>
ScriptingClassPtr GetScriptingClassOf<UICharInfo>()
{
    return GetTextRenderingScriptingClasses().UICharInfo;
}
template <>
ScriptingClassPtr GetScriptingClassOf<UILineInfo>()
{
    return GetTextRenderingScriptingClasses().UILineInfo;
}

// The error flags leave through the last parameter, because the return value is taken by the
// validity of the layout. The parameter order differs from the order of the settings: the scale
// and the line spacing come early here but last in the struct, hence the named fields.
static bool Populate(NativeReceiver<TextGenerator> self, const core::string& text, Font* font, const ColorRGBAf& color,
                     int32_t fontSize, float scaleFactor, float lineSpacing, int32_t fontStyle, bool richText,
                     bool bestFit, int32_t bestFitMinSize, int32_t bestFitMaxSize, int32_t verticalOverflow,
                     int32_t horizontalOverflow, bool updateBounds, int32_t anchor, float extentsX, float extentsY,
                     float pivotX, float pivotY, bool generateOutOfBounds, bool alignByGeometry, uint32_t& errorFlags)
{
    constexpr int32_t kOverflow = 1; // instead of wrapping, and of leaving lines out
    // A null font is passed on as null instead of being dereferenced. The generator then keeps its
    // old results but counts as invalid, so scripts get false.
    errorFlags = self->Populate(text, font ? &font->GetImpl() : nullptr,
                                {.color = ColorRGBA32(color),
                                 .fontSize = fontSize,
                                 .fontStyle = fontStyle,
                                 .richText = richText,
                                 .bestFit = bestFit,
                                 .bestFitMinSize = bestFitMinSize,
                                 .bestFitMaxSize = bestFitMaxSize,
                                 .overflowsVertically = verticalOverflow == kOverflow,
                                 .overflowsHorizontally = horizontalOverflow == kOverflow,
                                 .fitRectToText = updateBounds,
                                 .anchor = anchor,
                                 .extents = Vector2f(extentsX, extentsY),
                                 .pivot = Vector2f(pivotX, pivotY),
                                 .keepOverflowingLines = generateOutOfBounds,
                                 .alignToGlyphEdges = alignByGeometry,
                                 .scale = scaleFactor,
                                 .lineSpacing = lineSpacing});
    return self->IsValid();
}

/// Binds the calls that return results as an array, fill a list with them, and count them. `missingList` names the
/// parameter in the exception when the list is null.
template <class T, const dynamic_array<T>& (TextGenerator::*kGet)() const, ParameterName kMissingList>
static void BindResults(const char* arrayCall, const char* listCall, const char* countCall)
{
    // Validity is not checked here or in the list call: after a Populate without a font both still
    // deliver the earlier results, while the count below is 0.
    BindInternalCall(arrayCall, [](NativeReceiver<TextGenerator> self) { return ((*self).*kGet)(); });
    BindInternalCall(listCall,
                     [](NativeReceiver<TextGenerator> self, ScriptingObjectPtr list, ScriptingExceptionPtr* exception)
                     {
                         // A null list is reported through the exception pointer, and the
                         // generator's results are not touched.
                         if (list)
                             ListResults<T, "">{list}.Fill(((*self).*kGet)());
                         else
                             *exception = CreateArgumentException("%s", kMissingList.text);
                     });
    BindInternalCall(countCall, [](NativeReceiver<TextGenerator> self)
                     { return self->IsValid() ? int32_t(((*self).*kGet)().size()) : 0; });
}

void BindTextGeneratorCalls()
{
    // The script side receives the bare pointer as an integer and owns the generator from then on.
    // It must hand it back to Internal_Destroy exactly once.
    BindInternalCall(GENERATOR "::Internal_Create", [] { return reinterpret_cast<intptr_t>(new TextGenerator); });
    BindInternalCall(GENERATOR "::Internal_Destroy", [](TextGenerator* generator) { delete generator; });
    BindInternalCall<&Populate>(GENERATOR "::Populate_Internal_Injected");
    BindProperty<[](NativeReceiver<TextGenerator> self) {
        // The rectangle starts at the origin, since the generator keeps just a width and a height.
        return Rectf(0.0F, 0.0F, self->GetRectExtents().x, self->GetRectExtents().y);
    }>(GENERATOR, "rectExtents");
    BindProperty<[](NativeReceiver<TextGenerator> self) { return self->GetFontSizeUsedForBestFit(); }>(
        GENERATOR, "fontSizeUsedForBestFit");
    BindResults<UIVertex, &TextGenerator::GetVertices, "The vertices list cannot be null">(
        GENERATOR "::GetVerticesArray", GENERATOR "::GetVerticesInternal", GENERATOR "::get_vertexCount");
    // This array has an entry behind the last character, which the count includes.
    BindResults<UICharInfo, &TextGenerator::GetCharacters, "The characters list cannot be null">(
        GENERATOR "::GetCharactersArray", GENERATOR "::GetCharactersInternal", GENERATOR "::get_characterCount");
    BindResults<UILineInfo, &TextGenerator::GetLines, "The lines list cannot be null">(
        GENERATOR "::GetLinesArray", GENERATOR "::GetLinesInternal", GENERATOR "::get_lineCount");
}
