/*
 * Draws small scenes with the device's shaders and compares the pixels with pictures worked out by
 * hand. The fixture holds one pass and one pipeline description that the tests change between
 * draws; Draw makes a new pipeline state from them, binds the buffers and records the call, and
 * ReadPicture turns the target into rows of letters. As the load action decides whether a draw
 * starts afresh or adds to the last, a test that builds on earlier pixels must set it to Load. The
 * tessellator, the cube filter, kernels and the number functions are also tested more directly,
 * without the fixture.
 */
#include "Host/Gpu/Raster/Tessellator.h"
#include "Host/Gpu/Raster/TextureSampler.h"
#include "Host/Gpu/Shaders/MetalLibrary.h"
#include "Patch.metal.h"
#include "Platform/Metal/Shaders/Blit.metal.h"
#include "Platform/Metal/Shaders/Clear.metal.h"
#include "Scene.metal.h"
#include "Tests/Support/GpuMachine.h"

#include <cstring>
#include <gmock/gmock.h>
#include <random>

using namespace Host::Gpu;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;

namespace
{
// The attributes of the pipeline are described by the offsets in here, 0, 12 and 20, with a stride
// of 28 bytes. A vertex that gives only its position is opaque white.
struct Vertex
{
    float position[3];
    _Float16 color[4] = {1, 1, 1, 1};
    float uv[2] = {};
};

/// A small target, and what draws into it. Its pictures are read as letters: one for each colour.
class GpuRasterTest : public testing::Test
{
protected:
    // The target goes from -1 to 1, so a pixel is 0.25 wide, and its middle lies 0.125 from its
    // edges.
    static constexpr uint32_t kSize = 8;

    GpuRasterTest()
    {
        pass.colorAttachments[0].texture = NewTarget(PixelFormat::RGBA8Unorm);
        pass.colorAttachments[0].loadAction = LoadAction::Clear;
        pass.colorAttachments[0].storeAction = StoreAction::Store;

        // Attributes 0, 1 and 4 all come from buffer 0, one Vertex after another. The gap in the
        // numbers matters: they have to match those that the shader's inputs carry.
        pipeline.vertexDescriptor.attributes[0] = {VertexFormat::Float3, offsetof(Vertex, position), 0};
        pipeline.vertexDescriptor.attributes[1] = {VertexFormat::Half4, offsetof(Vertex, color), 0};
        pipeline.vertexDescriptor.attributes[4] = {VertexFormat::Float2, offsetof(Vertex, uv), 0};
        pipeline.vertexDescriptor.layouts[0] = {sizeof(Vertex)};
        pipeline.colorAttachments[0].pixelFormat = PixelFormat::RGBA8Unorm;
        UseFunctions(kSceneShader, "SceneVertex", "SceneColor");
        // The identity matrix and then four ones, 80 bytes in all. With it, positions and colours
        // reach the target as the tests give them.
        const float globals[20] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 1, 1, 1, 1};
        SetGlobals(globals);
        // Left at zero, so that nothing is moved unless a test writes steps into it.
        places = machine.device->NewBuffer(64, kStorageModeShared);
    }

    // More than one sample needs the multisample type, so the type follows from the count. The
    // storage is private: the processor can't read such a target itself, and ReadPixels copies it
    // into a buffer. ShaderRead lets a later draw use the picture as its source.
    Ref<Texture> NewTarget(PixelFormat format, uint32_t samples = 1)
    {
        TextureDescriptor descriptor = {.pixelFormat = format, .width = kSize, .height = kSize, .sampleCount = samples};
        descriptor.type = samples > 1 ? TextureType::Type2DMultisample : TextureType::Type2D;
        descriptor.usage = kTextureUsageRenderTarget | kTextureUsageShaderRead;
        descriptor.resourceOptions = kStorageModePrivate;
        return machine.device->NewTexture(descriptor);
    }

    // Changes only the description. The next Prepare builds a state from it, so a call takes
    // effect for later draws and not for those already recorded. A null fragment name leaves the
    // pipeline without a fragment function.
    void UseFunctions(const char* source, const char* vertex, const char* fragment)
    {
        std::optional<Error> error;
        const Ref<Library> library = machine.device->NewLibrary(source, {}, error);
        pipeline.vertexFunction = library->NewFunction(vertex, nullptr, error);
        pipeline.fragmentFunction = fragment ? library->NewFunction(fragment, nullptr, error) : nullptr;
        EXPECT_FALSE(error);
    }
    // The parameter is a reference to an array, so sizeof gives all 80 bytes and not the size of a
    // pointer.
    void SetGlobals(const float (&values)[20])
    {
        globals = machine.device->NewBuffer(values, sizeof values, kStorageModeShared);
    }

    // Binds the vertices at 0, the globals at 1 and the places at 2. The pipeline state is made
    // anew each time, so that changes to the description since the last draw count.
    void Prepare(RenderCommandEncoder& encoder, const std::vector<Vertex>& vertices)
    {
        std::optional<Error> error;
        encoder.SetRenderPipelineState(machine.device->NewRenderPipelineState(pipeline, error));
        // The description is read only if the expectation fails, so an empty error is never
        // followed.
        EXPECT_FALSE(error) << error->description;
        const Ref<Buffer> buffer =
            machine.device->NewBuffer(vertices.data(), vertices.size() * sizeof(Vertex), kStorageModeShared);
        encoder.SetBuffer(Stage::Vertex, buffer, 0, 0);
        encoder.SetBuffer(Stage::Vertex, globals, 0, 1);
        encoder.SetBuffer(Stage::Vertex, places, 0, 2);
    }
    // The caller's function runs after Prepare and before the draw, and can therefore replace what
    // Prepare has bound, such as the offset of a buffer.
    void Draw(
        const std::vector<Vertex>& vertices, PrimitiveType type = PrimitiveType::Triangle,
        const std::function<void(RenderCommandEncoder&)>& prepare = [](RenderCommandEncoder&) {})
    {
        machine.Render(pass,
                       [&](RenderCommandEncoder& encoder)
                       {
                           Prepare(encoder, vertices);
                           prepare(encoder);
                           encoder.DrawPrimitives(type, 0, vertices.size());
                       });
    }

    // For formats of four bytes a pixel and targets of kSize only. The numbers are returned as
    // stored, so an R32Uint target gives its integers and an RGBA8Unorm one has red in the lowest
    // byte.
    std::vector<uint32_t> ReadPixels(const Ref<Texture>& texture)
    {
        const Ref<Buffer> buffer = machine.device->NewBuffer(kSize * kSize * 4, kStorageModeShared);
        machine.Blit(
            [&](BlitCommandEncoder& blit) {
                blit.Copy(texture, 0, 0, {}, {kSize, kSize}, buffer, 0, kSize * 4, 0);
            });
        std::vector<uint32_t> pixels(kSize * kSize);
        memcpy(pixels.data(), buffer->GetContents(), pixels.size() * 4);
        return pixels;
    }
    /// '.' is black; red, green and blue have their letters, full mixtures others, '?' is anything else.
    std::string ReadPicture()
    {
        std::string picture;
        for (const uint32_t pixel : ReadPixels(pass.colorAttachments[0].texture))
        {
            // The lowest bit of red, green and blue, gathered into a number from 0 to 7.
            // 0xffff00ff has red and blue: 1 | 4 = 5.
            const uint32_t bits = (pixel & 1) | (pixel >> 7 & 2) | (pixel >> 14 & 4);
            // Builds the full colour for these bits, 0xff00ff for 5, which the pixel must equal
            // apart from its alpha. Without the comparison a red of 0x81 would pass for a full
            // one, since its lowest bit is set too.
            const uint32_t pure = (bits & 1) * 0xff | (bits >> 1 & 1) * 0xff00 | (bits >> 2) * 0xff0000;
            picture += (pixel & 0xffffff) == pure ? ".RGYBMCW"[bits] : '?';
            // A row is eight letters and a line break. After the eighth letter the size is 8, and
            // 9 divides by 9; the break then counts towards the next row, which ends at 17.
            if ((picture.size() + 1) % (kSize + 1) == 0)
                picture += '\n';
        }
        return picture;
    }

    // Declared before the resources below, so it is made first and goes last, after they have been
    // given up.
    GpuMachine machine;
    RenderPassDescriptor pass;
    RenderPipelineDescriptor pipeline;
    Ref<Buffer> globals;
    Ref<Buffer> places; // added to the vertices of each instance
};
} // namespace

TEST_F(GpuRasterTest, DrawsTrianglesLinesAndPointsWithinTheScissor)
{
    Draw({{{-1, 1, 0}, {1, 0, 0, 1}}, {{1, 1, 0}, {1, 0, 0, 1}}, {{-1, -1, 0}, {1, 0, 0, 1}}});
    // The middles that lie on the long edge belong to a neighbour below.
    EXPECT_EQ(ReadPicture(), "RRRRRRR.\n"
                             "RRRRRR..\n"
                             "RRRRR...\n"
                             "RRRR....\n"
                             "RRR.....\n"
                             "RR......\n"
                             "R.......\n"
                             "........\n");
    // The next two draws go on top of the red triangle.
    pass.colorAttachments[0].loadAction = LoadAction::Load;
    // Leaves columns 2 to 5, in all rows.
    const auto cut = [](RenderCommandEncoder& encoder) { encoder.SetScissorRect({2, 0, 4, 8}); };
    // The line is at (1 + 0.6) * 4 = 6.4 from the top, in row 6. It spans the whole width, and the
    // scissor leaves four pixels of it.
    Draw({{{-1, -0.6F, 0}, {0, 1, 0, 1}}, {{1, -0.6F, 0}, {0, 1, 0, 1}}}, PrimitiveType::Line, cut);
    // The first point falls on column 7 and is cut off. The second is at 1.4 * 4 = 5.6 and 0.9 * 4
    // = 3.6, so in column 5 of row 3.
    Draw({{{0.9F, 0.9F, 0}, {0, 0, 1, 1}}, {{0.4F, 0.1F, 0}, {0, 0, 1, 1}}}, PrimitiveType::Point, cut);
    EXPECT_EQ(ReadPicture(), "RRRRRRR.\n"
                             "RRRRRR..\n"
                             "RRRRR...\n"
                             "RRRR.B..\n"
                             "RRR.....\n"
                             "RR......\n"
                             "R.GGGG..\n"
                             "........\n");
}

/// Triangles that share an edge leave no gap, and draw no pixel twice.
TEST_F(GpuRasterTest, NeighboursCoverEachPixelOnce)
{
    // With One as the destination's factor, colours add up, and a pixel tells how often it was
    // drawn: 0 is a gap, 0x40 is once, 0x80 is twice.
    PipelineColorAttachment& blending = pipeline.colorAttachments[0];
    blending.isBlendingEnabled = true;
    blending.destinationRGBBlendFactor = BlendFactor::One;
    // A fixed seed, so that a round that fails does so again.
    std::mt19937 random(1);
    // Keeps the middle inside the square. Then its four triangles fill the square without folding
    // over each other.
    std::uniform_real_distribution<float> place(-0.95F, 0.95F);
    for (int round = 0; round < 200; ++round)
    {
        const _Float16 quarter = 0.25F;
        const Vertex middle = {{place(random), place(random), 0}, {quarter, 0, 0, 1}};
        std::vector<Vertex> fan;
        // The first corner is repeated at the end, so that i + 1 closes the fan without a
        // remainder.
        const float corners[5][2] = {{-1, -1}, {-1, 1}, {1, 1}, {1, -1}, {-1, -1}};
        for (int i = 0; i < 4; ++i)
            for (const Vertex& vertex : {middle, Vertex{{corners[i][0], corners[i][1], 0}, {quarter, 0, 0, 1}},
                                         Vertex{{corners[i + 1][0], corners[i + 1][1], 0}, {quarter, 0, 0, 1}}})
                fan.push_back(vertex);
        // The pass still clears, so each round starts from black.
        Draw(fan);
        // A quarter of 255 is 63.75, rounded to 0x40.
        ASSERT_THAT(ReadPixels(pass.colorAttachments[0].texture), Each(0xff000040)) << round;
    }
}

/// Several threads draw the rows of what is large.
TEST_F(GpuRasterTest, DrawsLargeTrianglesLikeSmallOnes)
{
    constexpr uint32_t kLarge = 512;
    TextureDescriptor descriptor = pass.colorAttachments[0].texture->GetDescriptor();
    // Everything but the size comes from the fixture's own target, so the pipeline still fits.
    descriptor.width = descriptor.height = kLarge;
    const Ref<Texture> large = pass.colorAttachments[0].texture = machine.device->NewTexture(descriptor);
    // One triangle, with legs twice as long as the target, covers all of it without an inner edge.
    Draw({{{-1, 1, 0}, {1, 0, 0, 1}}, {{3, 1, 0}, {1, 0, 0, 1}}, {{-1, -3, 0}, {1, 0, 0, 1}}});
    const Ref<Buffer> buffer = machine.device->NewBuffer(kLarge * kLarge * 4, kStorageModeShared);
    machine.Blit(
        [&](BlitCommandEncoder& blit) {
            blit.Copy(large, 0, 0, {}, {kLarge, kLarge}, buffer, 0, kLarge * 4, 0);
        });
    const auto* pixels = static_cast<const uint32_t*>(buffer->GetContents());
    EXPECT_EQ(std::count(pixels, pixels + kLarge * kLarge, 0xff0000ff), kLarge * kLarge);
}

TEST_F(GpuRasterTest, TestsDepthAndStencilAndCullsBacks)
{
    const Ref<Texture> depth = NewTarget(PixelFormat::Depth32Float_Stencil8);
    // One texture holds both depth and stencil, so both attachments name it, and the pipeline must
    // give its format for both.
    pass.depthAttachment.texture = depth;
    pass.depthAttachment.loadAction = LoadAction::Clear;
    pass.stencilAttachment.texture = depth;
    pass.stencilAttachment.loadAction = LoadAction::Clear;
    pipeline.depthAttachmentPixelFormat = pipeline.stencilAttachmentPixelFormat = depth->GetPixelFormat();
    DepthStencilDescriptor state = {.depthCompareFunction = CompareFunction::Less, .isDepthWriteEnabled = true};
    // Counts how many triangles have passed at a pixel, starting from the cleared 0.
    state.frontFaceStencil = {.depthStencilPassOperation = StencilOperation::IncrementClamp};
    // Refers to the state instead of copying it, so the same function sets the new one for the
    // second draw.
    const auto set = [&](RenderCommandEncoder& encoder)
    {
        encoder.SetDepthStencilState(machine.device->NewDepthStencilState(state));
        encoder.SetCullMode(CullMode::Back);
        // Only the second state compares with it. The first merely counts.
        encoder.SetStencilReferenceValue(2);
    };
    // Green is even; red, which comes first, leans through it. Blue shows its back.
    const std::vector<Vertex> vertices = {
        {{-1, 1, 0}, {1, 0, 0, 1}},    {{3, 1, 2}, {1, 0, 0, 1}},      {{-1, -3, 0}, {1, 0, 0, 1}},
        {{-1, 1, 0.5F}, {0, 1, 0, 1}}, {{3, 1, 0.5F}, {0, 1, 0, 1}},   {{-1, -3, 0.5F}, {0, 1, 0, 1}},
        {{-1, 1, 0.1F}, {0, 0, 1, 1}}, {{-1, -3, 0.1F}, {0, 0, 1, 1}}, {{3, 1, 0.1F}, {0, 0, 1, 1}}};
    // Without this the counts would be lost with the pass, and the next one couldn't load them.
    pass.stencilAttachment.storeAction = StoreAction::Store;
    Draw(vertices, PrimitiveType::Triangle, set);
    // Two rows with their line breaks make 18 letters. The scene doesn't change from top to
    // bottom.
    EXPECT_EQ(ReadPicture().substr(0, 18), "RRRRGGGG\nRRRRGGGG\n");

    // Where both passed the stencil counts 2: white is drawn only there.
    pass.colorAttachments[0].loadAction = pass.stencilAttachment.loadAction = LoadAction::Load;
    // Replaces the whole state, so nothing of the depth test or the counting remains. The stencil
    // must equal the reference, 2, which it does where both red and green were drawn.
    state = {.frontFaceStencil = StencilDescriptor{.compareFunction = CompareFunction::Equal}};
    Draw({{{-1, 1, 0}}, {{3, 1, 0}}, {{-1, -3, 0}}}, PrimitiveType::Triangle, set);
    EXPECT_EQ(ReadPicture().substr(0, 18), "RRRRWWWW\nRRRRWWWW\n");
}

TEST_F(GpuRasterTest, FindsWhatIsDrawnTwiceInCoarseDepths)
{
    const Ref<Texture> depth = pass.depthAttachment.texture = NewTarget(PixelFormat::Depth16Unorm);
    // The format has only 16 bits, so a depth changes when it is written.
    pass.depthAttachment.loadAction = LoadAction::Clear;
    pipeline.depthAttachmentPixelFormat = depth->GetPixelFormat();
    DepthStencilDescriptor state = {.depthCompareFunction = CompareFunction::Less, .isDepthWriteEnabled = true};
    const auto set = [&](RenderCommandEncoder& encoder)
    { encoder.SetDepthStencilState(machine.device->NewDepthStencilState(state)); };
    std::vector<Vertex> vertices = {
        {{-1, 1, 0.1F}, {1, 0, 0, 1}}, {{3, 1, 0.7F}, {1, 0, 0, 1}}, {{-1, -3, 0.2F}, {1, 0, 0, 1}}};
    pass.depthAttachment.storeAction = StoreAction::Store;
    Draw(vertices, PrimitiveType::Triangle, set);

    pass.colorAttachments[0].loadAction = pass.depthAttachment.loadAction = LoadAction::Load;
    // Equal passes only if the second draw rounds its depths just as the first did before they are
    // compared. An unrounded depth would miss the stored one.
    state = {.depthCompareFunction = CompareFunction::Equal};
    // Turns red into yellow and leaves the positions as they are, so each pixel gets the same
    // depth again.
    for (Vertex& vertex : vertices)
        vertex.color[1] = 1;
    Draw(vertices, PrimitiveType::Triangle, set);
    // A red pixel left over is one where the depths didn't match.
    EXPECT_EQ(ReadPicture().find('R'), std::string::npos);
}

TEST_F(GpuRasterTest, SamplesTexturesInPerspectiveAndByLevel)
{
    UseFunctions(kSceneShader, "SceneVertex", "SceneTexture");
    const Ref<Texture> texture = machine.device->NewTexture({.width = 8, .height = 8, .mipmapLevelCount = 4});
    // A colour for each level, from the largest: red, green, blue, white. The picture then tells
    // which level was read.
    const uint32_t levelColors[] = {0xff0000ff, 0xff00ff00, 0xffff0000, 0xffffffff};
    for (uint32_t level = 0; level < 4; ++level)
    {
        // Enough pixels for the largest level. Smaller ones take the beginning of each row of 32
        // bytes, and all pixels have the same colour anyway.
        const std::vector<uint32_t> pixels(64, levelColors[level]);
        texture->ReplaceRegion({{}, {8u >> level, 8u >> level}}, level, 0, pixels.data(), 32, 0);
    }
    const uint32_t clear = 0;
    texture->ReplaceRegion({{0, 0, 0}, {1, 1}}, 0, 0, &clear, 4, 0);
    // Nearest takes a single level, so two colours are never mixed.
    SamplerDescriptor sampler = {.mipFilter = SamplerMipFilter::Nearest};
    sampler.sAddressMode = sampler.tAddressMode = SamplerAddressMode::Repeat;
    const auto set = [&](RenderCommandEncoder& encoder)
    {
        encoder.SetTexture(Stage::Fragment, texture, 2);
        encoder.SetSamplerState(Stage::Fragment, machine.device->NewSamplerState(sampler), 1);
    };
    // The triangle is twice as long as the target, and so are its coordinates: across the target
    // itself the texture goes exactly the given number of times.
    const auto quad = [](float repeats) -> std::vector<Vertex>
    {
        return {{{-1, 1, 0}, {1, 1, 1, 1}, {0, 0}},
                {{3, 1, 0}, {1, 1, 1, 1}, {2 * repeats, 0}},
                {{-1, -3, 0}, {1, 1, 1, 1}, {0, 2 * repeats}}};
    };
    const struct
    {
        float repeats;
        char color;
    } cases[] = {{1, 'R'}, {2, 'G'}, {4, 'B'}, {8, 'W'}, {100, 'W'}};
    // Repeated once, 8 texels meet 8 pixels, which is level 0. Twice makes two texels a pixel and
    // level 1, four times level 2, eight times level 3. A hundred times would ask for a still
    // smaller level, and gets the last there is.
    for (const auto& c : cases)
    {
        Draw(quad(c.repeats), PrimitiveType::Triangle, set);
        // The first pixel of the largest level has no alpha, and is discarded.
        const std::string row = std::string(8, c.color) + "\n";
        // Only level 0 has the clear pixel, so only the first case begins with black. The second
        // row is whole in all of them.
        EXPECT_EQ(ReadPicture().substr(0, 18), (c.repeats == 1 ? "." + row.substr(1) : row) + row) << c.repeats;
    }
}

/// One sees no seam across an edge, at any level.
TEST(TextureSampler, FiltersCubesAcrossTheirEdges)
{
    GpuMachine machine;
    const Ref<Texture> cube =
        machine.device->NewTexture({.type = TextureType::Cube, .width = 4, .height = 4, .mipmapLevelCount = 3});
    std::mt19937 random(1);
    for (uint32_t level = 0; level < 3; ++level)
        for (uint32_t face = 0; face < 6; ++face)
        {
            // Enough for the largest level; a level of one pixel uses the first only.
            std::vector<uint32_t> pixels(16);
            for (uint32_t& pixel : pixels)
                pixel = random();
            cube->ReplaceRegion({{}, {4u >> level, 4u >> level}}, level, face, pixels.data(), 16u >> level, 0);
        }
    // Linear within a level and nearest between levels, so each level is checked by itself.
    const SamplerSettings sampler = {SamplerFilter::Linear, SamplerFilter::Linear, SamplerMipFilter::Nearest};
    for (int edge = 0; edge < 12; ++edge)
        for (const float along : {-0.95F, -0.25F, 0.0F, 0.6F})
        {
            float direction[3];
            // An edge runs along one axis, with the other two at 1 or -1: three axes times four
            // signs make twelve. Edge 7 runs along y, as 7 % 3 is 1; z is -1, as 7 / 3 % 2 is 0;
            // and x is positive, as 7 / 6 is 1.
            direction[edge % 3] = along;
            direction[(edge + 1) % 3] = edge / 3 % 2 ? 1 : -1;
            Color colors[2][3];
            for (const int side : {0, 1})
            {
                // The largest component chooses the face. Just above and just below 1, this one
                // wins or loses against its neighbour, and so the two directions lie on either
                // side of the edge.
                direction[(edge + 2) % 3] = (edge / 6 ? 1 : -1) * (side ? 1.0001F : 0.9999F);
                for (int level = 0; level < 3; ++level)
                {
                    TexturePoint point = FindCubePoint(direction);
                    // Replaces the level of the point, so that all three are read for the same
                    // direction.
                    point.level = float(level);
                    colors[side][level] =
                        SampleTexture(static_cast<const SoftwareTexture*>(cube.Get()), sampler, point);
                }
            }
            for (int level = 0; level < 3; ++level)
                for (int channel = 0; channel < 4; ++channel)
                    EXPECT_NEAR(colors[0][level][channel], colors[1][level][channel], 0.001)
                        << "edge " << edge << " at " << along << ", level " << level;
        }
}

TEST_F(GpuRasterTest, FillsSeveralTargetsForEachInstance)
{
    UseFunctions(kSceneShader, "SceneVertex", "SceneInstance");
    // Holds a whole number for each pixel, here that of the instance which drew it.
    const Ref<Texture> numbers = NewTarget(PixelFormat::R32Uint);
    pass.colorAttachments[1].texture = numbers;
    pass.colorAttachments[1].loadAction = LoadAction::Clear;
    pass.colorAttachments[1].storeAction = StoreAction::Store;
    pipeline.colorAttachments[1].pixelFormat = PixelFormat::R32Uint;
    // The second instance moves one unit to the right and the third one unit down. The lower right
    // quarter stays empty.
    const float steps[][2] = {{0, 0}, {1, 0}, {0, -1}};
    memcpy(places->GetContents(), steps, sizeof steps);
    // A square in the upper left quarter, whose texture goes once across it.
    const std::vector<Vertex> square = {
        {{-1, 1, 0}, {}, {0, 0}}, {{0, 1, 0}, {}, {1, 0}}, {{-1, 0, 0}, {}, {0, 1}}, {{0, 0, 0}, {}, {1, 1}}};
    // The 9 has no vertex and must be skipped: the draw starts at index 1.
    const uint16_t indices[] = {9, 0, 1, 2, 2, 1, 3};
    const Ref<Buffer> indexBuffer = machine.device->NewBuffer(indices, sizeof indices, kStorageModeShared);
    // Six indices, three instances, first index 1, then nothing added to vertices or instances.
    const uint32_t arguments[] = {6, 3, 1, 0, 0};
    const Ref<Buffer> argumentBuffer = machine.device->NewBuffer(arguments, sizeof arguments, kStorageModeShared);
    machine.Render(pass,
                   [&](RenderCommandEncoder& encoder)
                   {
                       Prepare(encoder, square);
                       encoder.DrawIndexedPrimitivesIndirect(PrimitiveType::Triangle, IndexType::UInt16, indexBuffer, 0,
                                                             argumentBuffer, 0);
                   });
    const std::vector<uint32_t> pixels = ReadPixels(numbers);
    // The four corners of the target: instances 0, 1 and 2, and the cleared 0 where no square
    // went.
    EXPECT_THAT((std::vector{pixels[0], pixels[7], pixels[7 * 8], pixels[63]}), ElementsAre(0, 1, 2, 0));
    // The square is 4 pixels wide and its texture coordinates go from 0 to 1, so they grow by 0.25
    // from pixel to pixel, in red and green alike: 0x40.
    EXPECT_EQ(ReadPixels(pass.colorAttachments[0].texture)[0], 0xff004040); // a quarter a pixel
}

TEST_F(GpuRasterTest, ResolvesTheSamplesOfEdges)
{
    // The fixture's plain target receives the result, since ReadPixels can't copy one with several
    // samples.
    const Ref<Texture> resolved = pass.colorAttachments[0].texture;
    pass.colorAttachments[0].resolveTexture = resolved;
    pass.colorAttachments[0].texture = NewTarget(PixelFormat::RGBA8Unorm, 4);
    pass.colorAttachments[0].storeAction = StoreAction::MultisampleResolve;
    // Must agree with the target's number of samples.
    pipeline.sampleCount = 4;
    Draw({{{-1, 1, 0}, {1, 0, 0, 1}},
          {{0.125F, 1, 0}, {1, 0, 0, 1}},
          {{-1, -1, 0}, {1, 0, 0, 1}},
          {{0.125F, 1, 0}, {1, 0, 0, 1}},
          {{0.125F, -1, 0}, {1, 0, 0, 1}},
          {{-1, -1, 0}, {1, 0, 0, 1}}});
    // The edge goes through the middle of the fifth pixel.
    const std::vector<uint32_t> pixels = ReadPixels(resolved);
    // The rectangle ends at 1.125 * 4 = 4.5 pixels. Two of the four samples of pixel 4 are red,
    // which gives 2 * 255 / 4, rounded to 0x80. The pixels beside it are wholly in or out.
    EXPECT_THAT((std::vector{pixels[3], pixels[4], pixels[5]}), ElementsAre(0xff0000ff, 0xff000080, 0xff000000));
}

TEST_F(GpuRasterTest, LeavesOutDrawsThatLackBuffers)
{
    const std::vector<Vertex> vertices = {{{-1, 1, 0}}, {{3, 1, 0}}, {{-1, -3, 0}}};
    // From byte 4 on, only 76 of the 80 bytes of the globals remain.
    Draw(vertices, PrimitiveType::Triangle,
         [&](RenderCommandEncoder& encoder) { encoder.SetBufferOffset(Stage::Vertex, 4, 1); });
    EXPECT_THAT(machine.TakeFaults(), ElementsAre(HasSubstr("\"SceneVertex\" needs 80 bytes in the buffer at 1")));
    // The draw is left out as a whole, while the pass goes on and still clears.
    EXPECT_THAT(ReadPixels(pass.colorAttachments[0].texture), Each(0xff000000));
    // Skips the first vertex. Two remain, elements 0 and 1, while the draw asks for three.
    Draw(vertices, PrimitiveType::Triangle,
         [&](RenderCommandEncoder& encoder) { encoder.SetBufferOffset(Stage::Vertex, sizeof(Vertex), 0); });
    EXPECT_THAT(machine.TakeFaults(), ElementsAre(HasSubstr("no element 2 for the attribute \"position\"")));
}

/// A kernel reads the vertices by their indices and writes control points, which the tessellator's patches read again.
TEST_F(GpuRasterTest, CutsPatchesWhoseControlPointsAKernelWrote)
{
    std::optional<Error> error;
    const Ref<Library> library = machine.device->NewLibrary(kPatchShader, {}, error);
    const Vertex corners[] = {{{-1, -1, 0}}, {{1, -1, 0}}, {{-1, 1, 0}}, {{1, 1, 0}}};
    // Two triangles that share the diagonal, six indices for four corners.
    const uint16_t indices[] = {0, 1, 2, 2, 1, 3};
    const Ref<Buffer> vertexBuffer = machine.device->NewBuffer(corners, sizeof corners, kStorageModeShared);
    const Ref<Buffer> indexBuffer = machine.device->NewBuffer(indices, sizeof indices, kStorageModeShared);
    // Six control points of four floats. The processor never looks at them, so they can stay
    // private.
    const Ref<Buffer> points = machine.device->NewBuffer(6 * 16, kStorageModePrivate);
    // Eight bytes for each of the two patches: halves for three edges and the inside.
    const Ref<Buffer> factors = machine.device->NewBuffer(2 * 8, kStorageModePrivate);

    ComputePipelineDescriptor kernel = {.computeFunction = library->NewFunction("patchKernel", nullptr, error)};
    StageInputDescriptor& input = kernel.stageInputDescriptor.emplace();
    input.attributes[0] = {VertexFormat::Float3, offsetof(Vertex, position), 4};
    // The x of a thread selects an entry of the index buffer, and that entry selects the vertex.
    input.layouts[4] = {sizeof(Vertex), StepFunction::ThreadPositionInGridXIndexed};
    input.indexBufferIndex = 3;
    const Ref<CommandBuffer> commands = machine.queue->NewCommandBuffer();
    const Ref<ComputeCommandEncoder> compute = commands->NewComputeCommandEncoder();
    compute->SetComputePipelineState(machine.device->NewComputePipelineState(kernel, error));
    compute->SetStageInRegion({{}, {6, 1, 1}});
    // The place in the array is the index of the buffer. The description above relies on 3 for the
    // indices and 4 for the vertices; 2 is left empty.
    const Ref<Buffer> buffers[] = {points, factors, {}, indexBuffer, vertexBuffer};
    const uint64_t offsets[5] = {};
    compute->SetBuffers(Stage::Compute, buffers, offsets, 0);
    // Two groups of three threads make the six of the region, one thread for each control point
    // and one group for each patch.
    compute->DispatchThreadgroups({2, 1, 1}, {3, 1, 1});
    compute->EndEncoding();
    // Not waited for: what is committed later to the same queue runs after it, and finds the
    // points and factors written.
    commands->Commit();

    pipeline.vertexFunction = library->NewFunction("PatchVertex", nullptr, error);
    pipeline.fragmentFunction = library->NewFunction("PatchColor", nullptr, error);
    // Stops here on a failure, as the next lines follow the pointer to the function.
    ASSERT_FALSE(error);
    EXPECT_EQ(pipeline.vertexFunction->GetPatchType(), PatchType::Triangle);
    EXPECT_TRUE(pipeline.vertexFunction->GetAttributes()[0].isPatchControlPointData);
    // The fixture's description is for Vertex. What the kernel wrote is plain float4, 16 bytes
    // each, read once for each control point.
    pipeline.vertexDescriptor = {};
    pipeline.vertexDescriptor.attributes[0] = {VertexFormat::Float4, 0, 0};
    pipeline.vertexDescriptor.layouts[0] = {16, StepFunction::PerPatchControlPoint};
    pipeline.tessellation.factorStepFunction = TessellationFactorStepFunction::PerPatch;
    machine.Render(pass,
                   [&](RenderCommandEncoder& encoder)
                   {
                       encoder.SetRenderPipelineState(machine.device->NewRenderPipelineState(pipeline, error));
                       encoder.SetBuffer(Stage::Vertex, points, 0, 0);
                       encoder.SetTessellationFactorBuffer(factors, 0, 0);
                       encoder.DrawPatches(3, 0, 2);
                   });
    // The function pulls the square into a disc, which only has a round edge when it was cut.
    EXPECT_EQ(ReadPicture(), "..RRRR..\n"
                             ".RRRRRR.\n"
                             "RRRRRRRR\n"
                             "RRRRRRRR\n"
                             "RRRRRRRR\n"
                             "RRRRRRRR\n"
                             ".RRRRRR.\n"
                             "..RRRR..\n");
}

/// Whatever the factors, the triangles fill the patch once, and neighbours that agree on an edge have the same points.
TEST(Tessellator, FillsThePatch)
{
    std::mt19937 random(7);
    // Reaches below 1, where an edge still counts as one piece.
    std::uniform_real_distribution<float> factor(0.5F, 9);
    for (int round = 0; round < 2000; ++round)
    {
        const PatchType type = round % 2 ? PatchType::Quad : PatchType::Triangle;
        // The first twenty rounds take the whole factors 1, 2 and 3 in turn. Two rounds share
        // each, so both kinds of patch get it.
        const bool isWhole = round < 20; // also the simplest cases
        const auto next = [&] { return isWhole ? float(1 + round / 2 % 3) : factor(random); };
        const TessellationFactors factors = {{next(), next(), next(), next()}, {next(), next()}};
        const TessellatedPatch patch = Tessellate(type, factors, 64);
        double area = 0;
        for (const auto& [a, b, c] : patch.triangles)
        {
            const auto& p = patch.points;
            // Twice the area of the triangle, with a sign that tells which way its corners go
            // round.
            const double part = (p[b][0] - p[a][0]) * (p[c][1] - p[a][1]) - (p[c][0] - p[a][0]) * (p[b][1] - p[a][1]);
            ASSERT_GT(part, -1e-6) << round; // all go round the same way
            area += part / 2;
        }
        // The unit square has the area 1 and the triangle half of it. As no part is turned round,
        // an overlap would make the sum too large and a gap too small.
        ASSERT_NEAR(area, type == PatchType::Quad ? 1 : 0.5, 1e-5) << round;
        const auto isOnLeftEdge = [](const auto& point) { return point[0] == 0; };
        // A factor is rounded up to whole pieces, and n pieces have n + 1 points: 2.3 gives 3
        // pieces and 4 points. The count depends on this edge's own factor alone, so a neighbour
        // with the same one has as many.
        ASSERT_EQ(std::ranges::count_if(patch.points, isOnLeftEdge), std::ceil(std::max(factors.edges[0], 1.0F)) + 1);
    }
    // An edge with the factor 0 drops the whole patch.
    EXPECT_TRUE(Tessellate(PatchType::Triangle, {{1, 0, 1}, {1}}, 64).triangles.empty());
}

/// The texts that the graphics device brings along.
TEST_F(GpuRasterTest, KnowsTheDevicesOwnShaders)
{
    // Kept because the pass gets another target later: the clear shader draws into this texture
    // and the blit shader reads it.
    const Ref<Texture> source = pass.colorAttachments[0].texture;
    UseFunctions(kClearShader, "clear_vprog", "clear_fshader");
    // Offers the colour at index 3 as well, from the same bytes of the vertex.
    pipeline.vertexDescriptor.attributes[3] = pipeline.vertexDescriptor.attributes[1];
    Draw({{{-1, -1, 0}, {1, 0, 1, 1}}, {{-1, 1, 0}, {1, 0, 1, 1}}, {{1, 1, 0}, {1, 0, 1, 1}}});
    const std::string picture = ReadPicture();
    EXPECT_EQ(picture.substr(0, 18), "MMMMMMM.\nMMMMMM..\n");

    // A definition in front of the text is accepted, unlike the declaration that
    // RefusesTextsThatNobodyCompiled puts there.
    UseFunctions((std::string("#define XLT_REMAP_I {0,1,2,3,4,5,6,7}\n") + kBlitShader).c_str(), "vprog", "fshader");
    pipeline.vertexDescriptor = {};
    pipeline.vertexDescriptor.attributes[0] = {VertexFormat::Float4, 0, 0};
    pipeline.vertexDescriptor.layouts[0] = {16};
    // Position in the first two numbers, texture coordinates in the others. The coordinates start
    // at the top left, so the picture isn't turned over.
    const float quad[][4] = {{-1, 1, 0, 0}, {-1, -1, 0, 1}, {1, -1, 1, 1}, {1, 1, 1, 0}};
    const uint16_t indices[] = {0, 1, 2, 2, 3, 0};
    // The bytes given at creation reach the card's copy too, so no DidModifyRange follows.
    const Ref<Buffer> vertexBuffer = machine.device->NewBuffer(quad, sizeof quad, kStorageModeManaged);
    const Ref<Buffer> indexBuffer = machine.device->NewBuffer(indices, sizeof indices, kStorageModeManaged);
    // A new target, since the old one is now the source.
    pass.colorAttachments[0].texture = NewTarget(PixelFormat::RGBA8Unorm);
    // The square covers each pixel, so what was there before doesn't matter.
    pass.colorAttachments[0].loadAction = LoadAction::DontCare;
    std::optional<Error> error;
    machine.Render(pass,
                   [&](RenderCommandEncoder& encoder)
                   {
                       encoder.SetRenderPipelineState(machine.device->NewRenderPipelineState(pipeline, error));
                       encoder.SetBuffer(Stage::Vertex, vertexBuffer, 0, 0);
                       encoder.SetTexture(Stage::Fragment, source, 0);
                       encoder.DrawIndexedPrimitives(PrimitiveType::Triangle, 6, IndexType::UInt16, indexBuffer, 0);
                   });
    EXPECT_EQ(ReadPicture(), picture);
}

TEST(GpuKernel, RunsThreadsAndTheirBarriers)
{
    GpuMachine machine;
    std::optional<Error> error;
    const Ref<Library> library = machine.device->NewLibrary(kSceneShader, {}, error);
    // A name that the library lacks gives null. The error is reset afterwards because the next
    // calls share it.
    EXPECT_FALSE(library->NewFunction("Missing", nullptr, error));
    error.reset();
    const Ref<ComputePipelineState> pipeline =
        machine.device->NewComputePipelineState({"", library->NewFunction("AddUp", nullptr, error), 0, {}}, error);
    ASSERT_FALSE(error);
    std::vector<uint32_t> numbers(64);
    for (uint32_t i = 0; i < numbers.size(); ++i)
        numbers[i] = i * i;
    const Ref<Buffer> input = machine.device->NewBuffer(numbers.data(), 256, kStorageModeShared);
    const Ref<Buffer> sum = machine.device->NewBuffer(4, kStorageModeShared);
    const Ref<CommandBuffer> commands = machine.queue->NewCommandBuffer();
    const Ref<ComputeCommandEncoder> encoder = commands->NewComputeCommandEncoder();
    encoder->SetComputePipelineState(pipeline);
    encoder->SetBuffer(Stage::Compute, input, 0, 0);
    encoder->SetBuffer(Stage::Compute, sum, 0, 1);
    // Eight groups of eight threads, one for each of the 64 numbers.
    encoder->DispatchThreadgroups({8, 1, 1}, {8, 1, 1});
    encoder->EndEncoding();
    commands->Commit();
    // The sum is in shared memory, so waiting is enough before it is read.
    commands->WaitUntilCompleted();
    // The squares from 0 to 63 add up to 63 * 64 * 127 / 6 = 85344.
    EXPECT_EQ(*static_cast<uint32_t*>(sum->GetContents()), 85344);
}

TEST(GpuKernel, RefusesTextsThatNobodyCompiled)
{
    GpuMachine machine;
    std::optional<Error> error;
    // Correct as a kernel, but the device only knows texts that were compiled beforehand, and
    // finds nothing for this one.
    EXPECT_FALSE(machine.device->NewLibrary("kernel void f() {}", {}, error));
    EXPECT_THAT(error->description, HasSubstr("not compiled"));
    error.reset();
    // A known text with a line before it is another text, and is refused instead of being taken
    // for the one it contains.
    EXPECT_FALSE(machine.device->NewLibrary("int x;\n" + std::string(kSceneShader), {}, error));
}

TEST(MetalLibraryTest, TakesWhatIsANumber)
{
    // Of two arguments the one that is a number wins, in either position. clamp follows from that:
    // the larger of NaN and 2 is 2, and the smaller of 2 and 3 is 2 again. A NaN that came through
    // would fail the comparison, as it equals nothing.
    const float none = std::nanf("");
    for (const float value : {metal::min(none, 2), metal::min(2.0F, none), metal::max(none, 2), metal::max(2.0F, none),
                              metal::clamp(none, 2, 3)})
        EXPECT_EQ(value, 2);
}
