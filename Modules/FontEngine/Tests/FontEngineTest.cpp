/*
 * Runs the font engine on Liberation fonts read from disk: faces are loaded and measured, glyphs
 * are packed and drawn into atlases, and scripts make calls of their own. The engine remembers the
 * chosen face between calls, so a test loads a face before it asks for glyphs. Drawing tests start
 * from a freshly reset texture and then look at its bytes in memory. Both fixtures destroy the
 * engine at the end, so that no face passes from one test to the next.
 */
#include "Modules/FontEngine/FontEngine.h"
#include "Modules/TextRendering/FontImpl.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/ShowTexture.h"

#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <thread>

using enum FontEngine::Result;

static const std::string kFolder = "/usr/share/fonts/truetype/liberation2/";
// Has to stay below kFolder, because statics of one file are initialised from top to bottom.
static const std::string kSans = kFolder + "LiberationSans-Regular.ttf";

namespace
{
struct FontEngineTest : testing::Test, RenderingSystem
{
    // Room for the sheet of six atlases that DrawsAtlasesInEachMode shows: 3 x 128 by 2 x 128.
    FontEngineTest() : RenderingSystem(384, 256) {}
    ~FontEngineTest() { FontEngine::DestroyFontEngine(); }

    static Texture2D& MakeAtlas(int32_t width, int32_t height, TextureFormat format = kTextureFormatR8)
    {
        Texture2D& texture = *CreateEngineObject<Texture2D>();
        texture.InitTexture(width, height, format, {.mipCount = 1});
        // The tests that expect untouched pixels to be 0 rely on this reset.
        FontEngine::ResetAtlasTexture(&texture);
        return texture;
    }
    static dynamic_array<uint32_t> GetIndices(core::string_ref text)
    {
        dynamic_array<uint32_t> indices;
        for (const char character : text)
            indices.push_back(FontEngine::GetGlyphIndex(character));
        return indices;
    }
    static uint8_t GetPixel(const Texture2D& texture, int32_t x, int32_t y)
    {
        // Counts in bytes, so x is a column only where a pixel is one byte, as in the R8 atlases.
        return texture.GetSharedTextureData()->GetImageData()[y * texture.GetDataWidth() + x];
    }
};
} // namespace

// --- Faces ---

TEST_F(FontEngineTest, FacesTellTheirMeasures)
{
    // Without a face, the error code comes back in place of the index or the count, so callers
    // have to compare with kNoFace before they use the number.
    EXPECT_EQ(FontEngine::GetGlyphIndex('A'), kNoFace);
    EXPECT_EQ(FontEngine::GetFaceCount(), kNoFace);
    ASSERT_EQ(FontEngine::LoadFontFace(kSans.c_str(), 32), kSuccess);
    FaceInfo info;
    info.xHeight = 5;
    EXPECT_EQ(FontEngine::GetFaceInfo(info), kSuccess);
    EXPECT_EQ(info.familyName, "Liberation Sans");
    EXPECT_EQ(info.pointSize, 32);
    // The line height is more than ascender minus descender, 28.97 + 6.78 = 35.75, so it includes
    // a line gap of about 1.05. The tolerance of 0.01 would catch measures rounded to whole
    // pixels.
    EXPECT_NEAR(info.lineHeight, 36.8F, 0.01F);
    EXPECT_NEAR(info.ascender, 28.97F, 0.01F);
    EXPECT_NEAR(info.descender, -6.78F, 0.01F);
    EXPECT_EQ(info.capHeight, 22);
    EXPECT_EQ(info.strikethroughOffset, info.xHeight / 2.5F);
    EXPECT_EQ(info.spaceAdvance, 9);
    EXPECT_EQ(FontEngine::GetFontFaces(), dynamic_array<core::string>({"Liberation Sans - Regular"}));

    // Its own design, then a glyph that it lacks.
    EXPECT_EQ(FontEngine::LoadFontFace(kSans.c_str()), kSuccess);
    FontEngine::GetFaceInfo(info);
    // A face loaded without a size reports the 2048 units of its em as its point size.
    EXPECT_EQ(info.pointSize, 2048);
    Glyph glyph = {}, missing = {};
    EXPECT_TRUE(FontEngine::TryGetGlyphWithIndexValue(0, 0, missing));
    // A missing character returns false and still fills the glyph, with the metrics of glyph 0. A
    // caller that ignores the result therefore lays out the font's substitute box.
    EXPECT_FALSE(FontEngine::TryGetGlyphWithUnicodeValue(0x4E00, 0, glyph));
    EXPECT_EQ(glyph.metrics.width, missing.metrics.width);
    EXPECT_EQ(glyph.glyphRect, GlyphRect()) << "nothing was drawn";
    EXPECT_EQ(FontEngine::LoadGlyph(0x4E00, 0), kNoSuchGlyph);
}

TEST_F(FontEngineTest, FacesLiveAsLongAsTheyAreChosen)
{
    // The engine keeps the bytes that a face reads.
    Font* font = MakeObject<Font>();
    font->Reset();
    // The font has no data after its reset, which must give an error of its own and not a face.
    EXPECT_EQ(FontEngine::LoadFontFaceFromFont(font), kNoFontData);
    EXPECT_TRUE(font->GetImpl().LoadFontDataFromFile(core::string((kFolder + "LiberationMono-Regular.ttf").c_str())));
    EXPECT_EQ(FontEngine::LoadFontFaceFromFont(font, 20), kSuccess);
    DestroyObjectHighLevel(font);
    Glyph glyph = {};
    // The font object is gone by now, so this lookup works only if the engine holds on to the data
    // itself.
    EXPECT_TRUE(FontEngine::TryGetGlyphWithUnicodeValue('W', 0, glyph));
    EXPECT_EQ(glyph.metrics.advanceX, 12);

    // Fonts as bytes are told apart, whatever their first ones are.
    std::ifstream file(kSans, std::ios::binary);
    std::vector<uint8_t> bytes{std::istreambuf_iterator<char>(file), {}};
    EXPECT_EQ(FontEngine::LoadFontFaceFromMemory(bytes, 20), kSuccess);
    // Flips one bit of the last byte, so the two fonts have the same length and the same
    // beginning. An identity taken from the first bytes alone would confuse them. The second flip
    // restores the original.
    bytes.back() ^= 1;
    EXPECT_EQ(FontEngine::LoadFontFaceFromMemory(bytes, 40), kSuccess);
    bytes.back() ^= 1;
    EXPECT_EQ(FontEngine::UnloadFontFace(), kSuccess);
    // The unload above left no chosen face, so a second one has nothing to work on.
    EXPECT_EQ(FontEngine::UnloadFontFace(), kNoFace);
    EXPECT_EQ(FontEngine::LoadFontFaceFromMemory(bytes, 20), kSuccess);
    EXPECT_EQ(FontEngine::GetFontFaces().size(), 1);

    // What can't be read changes nothing.
    const std::vector<uint8_t> broken(100, 7);
    EXPECT_NE(FontEngine::LoadFontFaceFromMemory(broken), kSuccess);
    EXPECT_NE(FontEngine::LoadFontFace("/no/such/font.ttf"), kSuccess);
    // The face loaded before the two failures is still the chosen one, or this would return
    // kNoFace.
    EXPECT_NE(FontEngine::GetGlyphIndex('A'), kNoFace);
    EXPECT_EQ(FontEngine::UnloadAllFontFaces(), kSuccess);
}

TEST_F(FontEngineTest, FindsInstalledFonts)
{
    const core::string sans = "Liberation Sans", shouted = "LIBERATION SANS", bold = "Bold", odd = "Odd", none;
    // The family is found whatever its case, and a null style settles on Regular.
    EXPECT_EQ(FontEngine::LoadFontFaceByName(&shouted, nullptr, 16), kSuccess);
    FaceInfo info;
    FontEngine::GetFaceInfo(info);
    EXPECT_EQ(info.styleName, "Regular");
    // A style that the family lacks is an error; no other style takes its place. A style without a
    // family is refused as well.
    EXPECT_EQ(FontEngine::LoadFontFaceByName(&sans, &odd), kNoSuchFace);
    EXPECT_EQ(FontEngine::LoadFontFaceByName(nullptr, &bold), kNoSuchFace);
    FontReference reference;
    EXPECT_TRUE(FontEngine::TryGetSystemFontReference(&sans, &bold, reference));
    EXPECT_TRUE(reference.filePath.ends_with("LiberationSans-Bold.ttf"));
    const dynamic_array<core::string> names = FontEngine::GetSystemFontNames();
    EXPECT_TRUE(std::is_sorted(names.begin(), names.end()));
    EXPECT_EQ(names.size(), FontEngine::GetSystemFontReferences().size());
}

// --- Atlases ---

TEST_F(FontEngineTest, DrawsAtlasesInEachMode)
{
    // Six atlases side by side.
    constexpr int32_t kSize = 128;
    constexpr GlyphRenderMode kModes[] = {kGlyphRenderAntiAliased,     kGlyphRenderAntiAliasedHinted,
                                          kGlyphRenderMonoHinted,      kGlyphRenderDistanceField,
                                          kGlyphRenderDistanceField16, kGlyphRenderDistanceFieldAA};
    Texture2D& all = MakeAtlas(3 * kSize, 2 * kSize);
    for (int32_t i = 0; i < 6; ++i)
    {
        ASSERT_EQ(FontEngine::LoadFontFace(kSans.c_str(), 30), kSuccess);
        const GlyphRendering rendering = {i < 3 ? 1 : 4, kModes[i]};
        // The three bitmap modes get a free area of 127 by 127 pixels, the distance fields all 128
        // by 128.
        const int32_t gutter = i < 3 ? 1 : 0;
        Texture2D& atlas = MakeAtlas(kSize, kSize);
        GlyphAtlasSpace space = {{{0, 0, kSize - gutter, kSize - gutter}}, {}};
        // Distance fields take a padding of 4 instead of 1 around each glyph, so their text is
        // shorter to fit the same atlas.
        const dynamic_array<uint32_t> indices = GetIndices(i < 3 ? "Rag Quilty & Bone" : "Rag &Bo");
        dynamic_array<GlyphMarshallingStruct> glyphs;
        EXPECT_TRUE(
            FontEngine::TryAddGlyphsToTexture(indices, rendering, kGlyphPackBestShortSideFit, space, &atlas, glyphs));
        // The longer text has 17 characters, three of them spaces. Repeated glyphs must come back
        // once for each time they were asked for, in step with the indices.
        ASSERT_EQ(glyphs.size(), indices.size());
        // Hinted modes may round the advance to a whole pixel; 22 is still within 0.5 of 21.67.
        EXPECT_NEAR(glyphs[0].metrics.advanceX, 21.67F, 0.5F);
        const uint8_t* pixels = atlas.GetSharedTextureData()->GetImageData();
        // Copies the atlas row by row into its cell of the sheet, which is 384 bytes wide. Atlas 4
        // goes to the second row and second column, so its first byte lands at 128 x 384 + 128 =
        // 49280.
        for (int32_t y = 0; y < kSize; ++y)
            std::copy_n(pixels + y * kSize, kSize,
                        const_cast<uint8_t*>(all.GetSharedTextureData()->GetImageData()) +
                            (i / 3 * kSize + y) * 3 * kSize + i % 3 * kSize);

        // Drawn again, one by one, the glyphs are the same.
        Texture2D& again = MakeAtlas(kSize, kSize);
        EXPECT_EQ(FontEngine::RenderGlyphsToTexture(glyphs, rendering, &again), kSuccess);
        EXPECT_TRUE(std::equal(pixels, pixels + kSize * kSize, again.GetSharedTextureData()->GetImageData()));
        // Starts as zeros because the comparison covers the whole area, including pixels that no
        // glyph touches.
        dynamic_array<uint8_t> buffer(kSize * kSize, 0);
        EXPECT_EQ(FontEngine::RenderGlyphsToTextureBuffer(glyphs, rendering, buffer, kSize), kSuccess);
        EXPECT_TRUE(std::equal(pixels, pixels + kSize * kSize, buffer.data()));
        FaceInfo info;
        FontEngine::GetFaceInfo(info);
        EXPECT_EQ(info.pointSize, 30) << "the face has its size again";
    }
    // The sheet was written straight into memory, so the pixels have to be uploaded before a
    // shader can sample them.
    all.Apply(false);
    ShowTexture(all, "sampler2D", "vec4(vec3(texture(_MainTex, vec2(uv.x, uv.y)).r), 1)");
    EXPECT_TRUE(window.Shows("GlyphAtlases"));
    EXPECT_EQ(log.TakeText(), "");
}

/// Scripts say where glyphs go.
TEST_F(FontEngineTest, LeavesAllElseAlone)
{
    FontEngine::LoadFontFace(kSans.c_str(), 40);
    Texture2D& atlas = MakeAtlas(32, 32);
    GlyphMarshallingStruct glyph = {};
    glyph.index = FontEngine::GetGlyphIndex('H');
    // One rectangle sticks out on all sides, one at the right and top, one lies inside, and one
    // starts at INT32_MAX, where x + width overflows 32 bits. Each has to be clipped and still
    // count as a success.
    for (const GlyphRect& rect : {GlyphRect{-5, -5, 40, 40}, {20, 25, 40, 40}, {4, 4, 3, 5}, {INT32_MAX, 0, 9, 9}})
        for (const GlyphRenderMode mode :
             {kGlyphRenderAntiAliased, kGlyphRenderDistanceField8, kGlyphRenderDistanceFieldAA})
        {
            glyph.glyphRect = rect;
            EXPECT_EQ(FontEngine::RenderGlyphToTexture(glyph, {2, mode}, &atlas), kSuccess);
        }
    FontEngine::ResetAtlasTexture(&atlas);
    glyph.glyphRect = {4, 4, 3, 5};
    FontEngine::RenderGlyphToTexture(glyph, {0, kGlyphRenderMono}, &atlas);
    // The rectangle covers columns 4 to 6 and rows 4 to 8. An H of 40 points is far larger, so
    // column 7 and row 9 stay 0 only if drawing stops at the rectangle.
    EXPECT_EQ(GetPixel(atlas, 4, 4), 255);
    EXPECT_EQ(GetPixel(atlas, 7, 4), 0);
    EXPECT_EQ(GetPixel(atlas, 4, 9), 0);

    // A colour mode can't draw into a texture of one channel, which gives the same error as no
    // texture at all.
    EXPECT_EQ(FontEngine::RenderGlyphToTexture(glyph, {0, kGlyphRenderColor}, &atlas), kNoTexture);
    EXPECT_EQ(FontEngine::RenderGlyphToTexture(glyph, {0, kGlyphRenderMono}, nullptr), kNoTexture);
    Texture2D& colored = MakeAtlas(32, 32, kTextureFormatRGBA32);
    EXPECT_EQ(FontEngine::RenderGlyphToTexture(glyph, {0, kGlyphRenderColor}, &colored), kSuccess);
    // Here a pixel has four bytes, while GetPixel steps 32 bytes a row. It reads byte 16 x 32 + 23
    // = 535, which is 4 x 128 + 23: the alpha of pixel (5, 4).
    EXPECT_EQ(GetPixel(colored, 4 * 5 + 3, 4 * 4), 255);

    // A shared texture is good for one time.
    FontEngine::SetSharedTexture(&atlas);
    EXPECT_EQ(FontEngine::RenderGlyphsToSharedTexture({&glyph, 1}, {0, kGlyphRenderMono}), kSuccess);
    EXPECT_EQ(FontEngine::RenderGlyphsToSharedTexture({&glyph, 1}, {0, kGlyphRenderMono}), kNoTexture);
}

TEST_F(FontEngineTest, GlyphsThatDontFitAreKept)
{
    FontEngine::LoadFontFace(kSans.c_str(), 20);
    Texture2D& atlas = MakeAtlas(48, 24);
    GlyphAtlasSpace space = {{{0, 0, 47, 23}}, {}};
    dynamic_array<GlyphMarshallingStruct> toAdd, added;
    // The index is stored as the user value too, so the loop below can tell whether the two stayed
    // together while glyphs moved between the lists.
    for (const uint32_t index : GetIndices("iMWlQ"))
        toAdd.push_back({{.index = index, .userValue = int32_t(index)}});
    FontEngine::SendCancellationRequest(); // there is nothing to cancel
    EXPECT_FALSE(FontEngine::TryAddGlyphsToTextureMultiThread(toAdd, added, {1, kGlyphRenderAntiAliased},
                                                              kGlyphPackBestShortSideFit, space, &atlas));
    EXPECT_TRUE(FontEngine::IsProcessingDone());
    // Each glyph ends up in exactly one of the lists, and each placed glyph takes one used
    // rectangle.
    EXPECT_EQ(toAdd.size() + added.size(), 5);
    EXPECT_EQ(added.size(), space.used.size());
    for (const GlyphMarshallingStruct& glyph : added)
    {
        EXPECT_EQ(glyph.userValue, int32_t(glyph.index));
        int32_t sum = 0;
        // Row 3 crosses a stroke in each of these letters, so an empty rectangle would show as a
        // sum of 0.
        for (int32_t x = 0; x < glyph.glyphRect.width; ++x)
            sum += GetPixel(atlas, glyph.glyphRect.x + x, glyph.glyphRect.y + 3);
        EXPECT_GT(sum, 100);
    }
}

TEST_F(FontEngineTest, EndsBesideAThreadThatPacks)
{
    FontEngine::LoadFontFace(kSans.c_str(), 20);
    dynamic_array<GlyphMarshallingStruct> toAdd, added;
    // Sizes run from 3 by 5 to 42 by 41. The sheer number keeps the packer busy while the main
    // thread destroys the engine.
    for (int32_t i = 0; i < 4000; ++i)
        toAdd.push_back({{.glyphRect = {0, 0, 3 + i % 40, 5 + i % 37}}});
    GlyphAtlasSpace space = {{{0, 0, 4096, 4096}}, {}};
    std::thread packer(
        [&]
        {
            EXPECT_FALSE(FontEngine::TryPackGlyphsInAtlas(toAdd, added, {1, kGlyphRenderDistanceField},
                                                          kGlyphPackContactPoint, 4096, 4096, space));
        });
    // Waits until the packer has begun; destroying the engine earlier would not test an
    // interruption.
    while (FontEngine::IsProcessingDone())
        std::this_thread::yield();
    // Comes before the join on purpose: it has to stop the packing, which then returns false and
    // leaves the lists empty.
    EXPECT_EQ(FontEngine::DestroyFontEngine(), kSuccess);
    packer.join();
    EXPECT_TRUE(FontEngine::IsProcessingDone());
    EXPECT_EQ(FontEngine::GetFaceCount(), kNoFace);
    EXPECT_TRUE(toAdd.empty() && added.empty() && space.free.empty());
}

/// A picture comes into the middle.
TEST_F(FontEngineTest, CopiesTextures)
{
    Texture2D& source = MakeAtlas(4, 4);
    // Written after MakeAtlas, whose reset would wipe it. Byte 1 is column 1 of row 0.
    const_cast<uint8_t*>(source.GetSharedTextureData()->GetImageData())[1] = 255; // of the lowest row
    Texture2D& target = MakeAtlas(10, 10);
    FontEngine::RenderBufferToTexture(&source, {2, kGlyphRenderAntiAliased}, &target);
    // The picture is centred at (10 - 4) / 2 = 3, so its pixel (1, 0) lands on (4, 3).
    EXPECT_EQ(GetPixel(target, 4, 3), 255);
    FontEngine::RenderBufferToTexture(&source, {2, kGlyphRenderDistanceField}, &target);
    // Flipped, row 0 of the picture becomes row 3 + 3 = 6. Values fall by 85, a third of 255, with
    // each pixel of distance.
    EXPECT_EQ(GetPixel(target, 4, 6), 170) << "upside down";
    EXPECT_EQ(GetPixel(target, 4, 7), 85);
    // Here the picture is larger than its target, and centring gives (4 - 10) / 2 = -3. The call
    // only has to return.
    FontEngine::RenderBufferToTexture(&target, {2, kGlyphRenderDistanceFieldAA}, &source);
}

// --- Scripts ---

namespace
{
struct FontEngineCallsTest : testing::Test, ScriptingSystem
{
    ~FontEngineCallsTest() { FontEngine::DestroyFontEngine(); }
};
} // namespace

TEST_F(FontEngineCallsTest, ScriptsUseFontsAndAtlases)
{
    RunScript("Game.FontEngineCalls", "CheckFaces");
    RunScript("Game.FontEngineCalls", "CheckAtlas");
    RunScript("Game.FontEngineCalls", "CheckLayout");
}
