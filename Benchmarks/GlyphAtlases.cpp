/*
 * Compares FontEngine with the stb libraries at two tasks: packing glyphs into an atlas and
 * drawing distance fields. Both packers take their sizes from GetGlyphs, which asks FontEngine
 * once and keeps the result. Both drawing benchmarks do the same three letters with the same
 * spread. The FontEngine ones run once for each mode that their registration lists.
 */
#include "Modules/FontEngine/FontEngine.h"

#include <benchmark/benchmark.h>
#include <random>
#include <vector>

#include <fstream>
#include <iterator>
#include <stb/stb_rect_pack.h>
#include <stb/stb_truetype.h>

// Glyphs of a font in an atlas, and their distance fields.

static constexpr char kFont[] = "/usr/share/fonts/truetype/liberation2/LiberationSans-Regular.ttf";

/// The glyphs that a font of western letters has, at size 32.
static const dynamic_array<GlyphMarshallingStruct>& GetGlyphs()
{
    // Filled at the first call, so a benchmark that asks for it before its loop doesn't time the
    // loading.
    static const dynamic_array<GlyphMarshallingStruct> s_Glyphs = []
    {
        FontEngine::LoadFontFace(kFont, 32);
        dynamic_array<GlyphMarshallingStruct> glyphs;
        constexpr int32_t kRender = 4; // as FreeType has it
        // Indices without a glyph are skipped, and the loop goes on until it has 986, so the font
        // must have that many from index 3 on.
        for (uint32_t i = 3; glyphs.size() < 986; ++i)
            if (GlyphMarshallingStruct glyph = {}; FontEngine::TryGetGlyphWithIndexValue(i, kRender, glyph))
                glyphs.push_back(glyph);
        return glyphs;
    }();
    return s_Glyphs;
}

static void PackGlyphs(benchmark::State& state)
{
    for (auto _ : state)
    {
        // Space and lists are made anew in each round, so that each starts with an empty atlas.
        // Copying the glyphs is therefore part of the time.
        GlyphAtlasSpace space = {{{0, 0, 1023, 1023}}, {}};
        dynamic_array<GlyphMarshallingStruct> toAdd = GetGlyphs(), added;
        if (!FontEngine::TryPackGlyphsInAtlas(toAdd, added, {1, kGlyphRenderAntiAliased},
                                              GlyphPackingMode(state.range(0)), 1024, 1024, space))
            state.SkipWithError("too small");
    }
}
BENCHMARK(PackGlyphs)->DenseRange(kGlyphPackBestShortSideFit, kGlyphPackContactPoint)->Unit(benchmark::kMicrosecond);

static void PackGlyphsStb(benchmark::State& state)
{
    // With as many nodes as the atlas is wide, stb needn't round widths to save nodes.
    std::vector<stbrp_node> nodes(1024);
    std::vector<stbrp_rect> rects;
    // stb knows no padding, so the room between glyphs is added to the rects: a glyph of 20 by 25
    // takes 23 by 28.
    for (const GlyphMarshallingStruct& glyph : GetGlyphs())
        rects.push_back({.w = glyph.glyphRect.width + 3, .h = glyph.glyphRect.height + 3});
    for (auto _ : state)
    {
        stbrp_context context;
        // Empties the atlas for the next round. The rects can stay, since packing writes their
        // places and leaves the sizes.
        stbrp_init_target(&context, 1024, 1024, nodes.data(), int(nodes.size()));
        if (!stbrp_pack_rects(&context, rects.data(), int(rects.size())))
            state.SkipWithError("too small");
    }
}
BENCHMARK(PackGlyphsStb)->Unit(benchmark::kMicrosecond);

static constexpr int kSpread = 5;

static void DrawDistanceFields(benchmark::State& state)
{
    // Needed here too, as this benchmark can be run without those that call GetGlyphs.
    FontEngine::LoadFontFace(kFont, 32);
    dynamic_array<GlyphMarshallingStruct> glyphs;
    // The letters share one place. With the spread on both sides it takes 40 + 2 * 5 = 50 pixels,
    // which fits into the 64 of the buffer.
    for (const char letter : {'A', 'g', '&'})
        glyphs.push_back({{.index = FontEngine::GetGlyphIndex(letter), .glyphRect = {kSpread, kSpread, 40, 40}}});
    dynamic_array<uint8_t> pixels(64 * 64);
    for (auto _ : state)
        FontEngine::RenderGlyphsToTextureBuffer(glyphs, {kSpread, GlyphRenderMode(state.range(0))}, pixels, 64);
}
BENCHMARK(DrawDistanceFields)
    ->Arg(kGlyphRenderDistanceField16)
    ->Arg(kGlyphRenderDistanceFieldAA)
    ->Unit(benchmark::kMicrosecond);

static void DrawDistanceFieldsStb(benchmark::State& state)
{
    std::ifstream file(kFont, std::ios::binary);
    // stb keeps a pointer to these bytes and doesn't copy them, so they have to outlive the font.
    const std::vector<unsigned char> bytes{std::istreambuf_iterator<char>(file), {}};
    stbtt_fontinfo font;
    stbtt_InitFont(&font, bytes.data(), 0);
    for (auto _ : state)
        for (const char letter : {'A', 'g', '&'})
        {
            int width, height, x, y;
            // The outline has the value 128, and each pixel away from it counts 128 / 5 = 25.6, so
            // the field reaches 0 five pixels outside.
            unsigned char* field = stbtt_GetCodepointSDF(&font, stbtt_ScaleForMappingEmToPixels(&font, 32), letter,
                                                         kSpread, 128, 128.0F / kSpread, &width, &height, &x, &y);
            // stb allocates a new field for each letter, so allocating and freeing are part of the
            // time.
            stbtt_FreeSDF(field, nullptr);
        }
}
BENCHMARK(DrawDistanceFieldsStb)->Unit(benchmark::kMicrosecond);
