/*
 * Checks how colours become bytes and how bytes find their way between the processor, buffers,
 * textures and heaps. The first tests call the codecs and the block decoder directly, with bytes
 * worked out by hand. The others go through a GpuMachine: they fill a resource, let a blit move
 * the contents, and read the result from the processor's side. Managed resources need a notice in
 * each direction, DidModifyRange before the blit and Synchronize after it, while shared buffers
 * are read as they are.
 */
#include "Host/Gpu/Layer.h"
#include "Host/Gpu/Memory/BlockDecoder.h"
#include "Tests/Support/GpuMachine.h"

#include <cstring>
#include <gmock/gmock.h>

using namespace Host::Gpu;
using testing::Each;
using testing::ElementsAre;

// The codec says how many bytes a pixel has, and the vector must have that size before it is
// written to.
static std::vector<uint8_t> Encode(PixelFormat format, const Color& color)
{
    const PixelCodec& codec = PixelCodec::Get(format);
    std::vector<uint8_t> bytes(codec.bytes);
    codec.Encode(color, reinterpret_cast<char*>(bytes.data()));
    return bytes;
}

TEST(PixelCodec, WritesEachFormatAsItsNameSays)
{
    using enum PixelFormat;
    // In eight bits 0.5 is 127.5, rounded up to 128, and 0.25 is 63.75, rounded to 64. With sRGB
    // the same two become 188 and 137, while alpha stays linear at 191.
    const Color color = {1, 0.5, 0.25, 0.75};
    const struct
    {
        PixelFormat format;
        Color color;
        // In the order of memory, lowest byte first: the red of B5G6R5Unorm is in the top five
        // bits, 0xf800, and so gives 0x00, 0xf8. RGB9E5Float shares one exponent: 16 with a red of
        // 256 is 256 * 2^(16 - 15 - 9) = 1. BGR10_XR puts 0 at 384 and 1 at 894.
        std::vector<uint8_t> bytes;
    } cases[] = {
        {RGBA8Unorm, color, {255, 128, 64, 191}},
        {BGRA8Unorm_sRGB, color, {137, 188, 255, 191}},
        {B5G6R5Unorm, {1, 0, 0, 1}, {0x00, 0xf8}},
        {A1BGR5Unorm, {0, 0, 1, 1}, {0x3f, 0x00}},
        {ABGR4Unorm, {1, 0, 0, 1}, {0x0f, 0xf0}},
        {RGB10A2Unorm, {1, 0, 0, 1}, {0xff, 0x03, 0x00, 0xc0}},
        {RG8Snorm, {-1, 1, 0, 0}, {0x81, 0x7f}},
        {R16Sint, {-2}, {0xfe, 0xff}},
        {RGBA32Uint, {4294967295.0, 0, 1, 2}, {255, 255, 255, 255, 0, 0, 0, 0, 1, 0, 0, 0, 2, 0, 0, 0}},
        {RGBA16Float, {1, -2, 65504, 0}, {0x00, 0x3c, 0x00, 0xc0, 0xff, 0x7b, 0x00, 0x00}},
        {RG11B10Float, {1, 0, 2, 1}, {0xc0, 0x03, 0x00, 0x80}},
        {RGB9E5Float, {1, 0, 0.5, 1}, {0x00, 0x01, 0x00, 0x82}},
        {BGR10_XR, {0, 0, 1, 1}, {0x7e, 0x03, 0x06, 0x18}},
    };
    for (const auto& c : cases)
    {
        EXPECT_EQ(Encode(c.format, c.color), c.bytes) << int(c.format);
        const PixelCodec& codec = PixelCodec::Get(c.format);
        const Color back = codec.Decode(reinterpret_cast<const char*>(c.bytes.data()));
        // Decoded colours can't be compared with the first ones, since rounding has changed them:
        // 0.5 comes back as 128 / 255. Encoding them again must give the same bytes, though.
        EXPECT_EQ(Encode(c.format, back), c.bytes) << int(c.format);
    }
    // All halves there are come back as they were, but for NaNs.
    const PixelCodec& half = PixelCodec::Get(R16Float);
    // The counter is wider than a half, as 16 bits would never reach 0x10000. Left out is what has
    // all exponent bits and a mantissa, which are the NaNs; the infinities 0x7c00 and 0xfc00 stay
    // in.
    for (uint32_t bits = 0; bits < 0x10000; ++bits)
        if ((bits & 0x7c00) != 0x7c00 || !(bits & 0x3ff))
        {
            uint16_t written = 0;
            half.Encode(half.Decode(reinterpret_cast<const char*>(&bits)), reinterpret_cast<char*>(&written));
            ASSERT_EQ(written, bits);
        }
}

TEST(BlockDecoder, FindsPixelsInBlocks)
{
    using enum PixelFormat;
    // Red and blue, with the four choices in the first row; then an alpha or a channel that falls from 1 to 0.
    const char colors[] = "\x00\xf8\x1f\x00\xe4\0\0\0";
    const char channel[] = "\xff\x00\x88\xc6\xfa\0\0\0";             // 0, 1, 2, 3, 4, ...
    // Each end has seven bits a channel and one more, common to its channels, as the lowest. Both
    // of these are 1, so a stored 127 becomes 255 and a stored 0 becomes 1, which is why 1 / 255
    // is expected and not 0. Pixel 0 has the index 0 and takes the first end, pixel 1 has 15 and
    // takes the second.
    const char bc7[] = "\xc0\x3f\0\0\0\0\xfe\xff\xf1\0\0\0\0\0\0\0"; // one pair of ends
    // The alpha block comes first, then the colours. Lengths are given because the blocks contain
    // zeros, at which a plain string would end.
    const std::string bc3 = std::string(channel, 8) + std::string(colors, 8);
    const struct
    {
        PixelFormat format;
        std::string block;
        // Also the index that the pixel has in the first two blocks. With the larger end first,
        // index 2 lies a third of the way from red to blue. With the ends swapped, index 3 is
        // transparent black instead.
        uint32_t x;
        Color color;
    } cases[] = {
        {BC1_RGBA, {colors, 8}, 0, {1, 0, 0, 1}},
        {BC1_RGBA, {colors, 8}, 1, {0, 0, 1, 1}},
        {BC1_RGBA, {colors, 8}, 2, {2 / 3.0, 0, 1 / 3.0, 1}},
        {BC1_RGBA, std::string("\x1f\x00\x00\xf8\xe4\0\0\0", 8), 3, {0, 0, 0, 0}},
        {BC3_RGBA, bc3, 1, {0, 0, 1, 0}},
        {BC3_RGBA, bc3, 2, {2 / 3.0, 0, 1 / 3.0, 6 / 7.0}},
        {BC4_RUnorm, {channel, 8}, 3, {5 / 7.0, 0, 0, 1}},
        {BC4_RSnorm, std::string("\x81\x7f\x30\0\0\0\0\0", 8), 1, {-1, 0, 0, 1}}, // 6 is the least there is
        {BC7_RGBAUnorm, {bc7, 16}, 0, {1, 1 / 255.0, 1 / 255.0, 1}},
        {BC7_RGBAUnorm, {bc7, 16}, 1, {1 / 255.0, 1 / 255.0, 1 / 255.0, 1}},
    };
    for (const auto& c : cases)
    {
        const Color color = DecodeBlockPixel(c.format, c.block.data(), c.x, 0);
        for (int i = 0; i < 4; ++i)
            EXPECT_NEAR(color[i], c.color[i], 1e-9) << int(c.format) << " " << c.x << " " << i;
    }
}

/// The CPU and the GPU each have a copy of managed resources: whoever forgets to tell the other is found out.
TEST(GpuMemory, ManagedResourcesShowWhatTheyWereToldOf)
{
    GpuMachine machine;
    const Ref<Buffer> source = machine.device->NewBuffer(16, kStorageModeManaged);
    const Ref<Buffer> destination = machine.device->NewBuffer(16, kStorageModeManaged);
    memcpy(source->GetContents(), "0123456789abcdef", 16);
    // Only bytes 4 to 7 are announced, so the card's copy keeps zeros in the rest, and the blit
    // carries those zeros on.
    source->DidModifyRange(4, 4);
    machine.Blit([&](BlitCommandEncoder& blit) { blit.Copy(source, 0, destination, 0, 16); });
    // The pointer is used again after Synchronize, which must therefore fill the same memory and
    // not replace it.
    const auto* seen = static_cast<const char*>(destination->GetContents());
    // The blit wrote to the card's copy only; the processor's still has the zeros it began with.
    EXPECT_EQ(std::string(seen, 16), std::string(16, '\0'));
    machine.Blit([&](BlitCommandEncoder& blit) { blit.Synchronize(destination); });
    EXPECT_EQ(std::string(seen, 16), std::string(4, '\0') + "4567" + std::string(8, '\0'));

    // Here the descriptor is of the Apple family, so memory is unified and one copy serves both
    // sides.
    const GpuMachine unified(DescribeAppleDevice());
    const Ref<Buffer> both = unified.device->NewBuffer("abcd", 4, kStorageModeManaged);
    EXPECT_EQ(std::string(static_cast<const char*>(both->GetContents()), 4), "abcd");
}

TEST(GpuMemory, TexturesAreCopiedByRegionAndThroughBuffers)
{
    GpuMachine machine;
    TextureDescriptor descriptor = {.type = TextureType::Type2DArray, .width = 8, .height = 4, .mipmapLevelCount = 2};
    descriptor.arrayLength = 3;
    const Ref<Texture> texture = machine.device->NewTexture(descriptor);
    std::vector<uint32_t> pixels(8 * 4);
    for (uint32_t i = 0; i < pixels.size(); ++i)
        pixels[i] = i;
    // Goes to slice 2, where pixel (x, y) now holds y * 8 + x. The other slices stay zero.
    texture->ReplaceRegion({{}, {8, 4}}, 0, 2, pixels.data(), 32, 0);

    const Ref<Buffer> buffer = machine.device->NewBuffer(64, kStorageModeShared);
    const Ref<Texture> copy = machine.device->NewTexture({.width = 4, .height = 4});
    machine.Blit(
        [&](BlitCommandEncoder& blit)
        {
            // Takes 10, 11, 12 and 18, 19, 20 from slice 2 and puts them one pixel from the left
            // on level 1 of slice 0, which is 4 by 2.
            blit.Copy(texture, 2, 0, {2, 1, 0}, {3, 2}, texture, 0, 1, {1, 0, 0});
            blit.Copy(texture, 0, 1, {0, 0, 0}, {4, 2}, buffer, 8, 16, 0);
            // Byte 12 is word 3: the copy above began at word 2 with a zero, which is skipped
            // here. The rows are 16 bytes apart in both.
            blit.Copy(buffer, 12, 16, 0, {3, 2}, copy, 0, 0, {1, 2, 0});
            // GetBytes reads the processor's copy, which has to be brought up to date first.
            blit.Synchronize(copy);
        });
    std::vector<uint32_t> words(16);
    memcpy(words.data(), buffer->GetContents(), 64);
    EXPECT_THAT(words, ElementsAre(0, 0, 0, 10, 11, 12, 0, 18, 19, 20, 0, 0, 0, 0, 0, 0));
    copy->GetBytes(words.data(), 16, {{}, {4, 4}}, 0);
    EXPECT_THAT(words, ElementsAre(0, 0, 0, 0, 0, 0, 0, 0, 0, 10, 11, 12, 0, 18, 19, 20));

    // A compressed level that is smaller than a block still has one.
    const Ref<Texture> blocks = machine.device->NewTexture(
        {.pixelFormat = PixelFormat::BC1_RGBA, .width = 8, .height = 8, .mipmapLevelCount = 4});
    // Level 3 of 8 by 8 is a single pixel, and still takes the 8 bytes of a whole block.
    blocks->ReplaceRegion({{}, {1, 1}}, 3, 0, "01234567", 8, 0);
    // One byte more than a block, so that the text ends with a zero for the comparison.
    char block[9] = {};
    blocks->GetBytes(block, 8, {{}, {1, 1}}, 3);
    EXPECT_STREQ(block, "01234567");

    // One level and the one slice 2, seen as a plain texture. Its slice 0 is the array's slice 2,
    // and the pixel at (4, 2) there is 2 * 8 + 4 = 20.
    const Ref<Texture> view = texture->NewTextureView(PixelFormat::RGBA8Unorm, TextureType::Type2D, {0, 1}, {2, 1});
    view->GetBytes(words.data(), 16, {{4, 2, 0}, {4, 2}}, 0);
    EXPECT_EQ(words[0], 20);
}

TEST(GpuMemory, HeapsHaveRoomOnceResourcesGoOrBecomeAliasable)
{
    GpuMachine machine;
    const Ref<Heap> heap = machine.device->NewHeap({.size = 1024});
    // Takes up 512, as the used size below shows: 512 + 256 = 768, which leaves 256 of the 1024.
    Ref<Buffer> first = heap->NewBuffer(500, kStorageModePrivate);
    const Ref<Buffer> second = heap->NewBuffer(256, kStorageModePrivate);
    EXPECT_EQ(heap->GetUsedSize(), 768);
    EXPECT_EQ(heap->GetMaxAvailableSize(256), 256);
    EXPECT_FALSE(heap->NewBuffer(257, kStorageModePrivate));
    // Gives up the place while the buffer itself lives on, so the third can have it although only
    // 256 bytes were free before.
    first->MakeAliasable();
    const Ref<Buffer> third = heap->NewBuffer(512, kStorageModePrivate);
    EXPECT_EQ(third->GetHeap(), heap);
    first = {}; // its place is the third's now
    EXPECT_EQ(heap->GetUsedSize(), 768);
}

TEST(GpuMemory, SparseTexturesHaveMemoryForMappedTilesOnly)
{
    GpuMachine machine(DescribeAppleDevice());
    const uint64_t tileBytes = machine.device->GetSparseTileSizeInBytes();
    // Room for exactly two tiles, which the tile at (1, 2) and the tail use up.
    const Ref<Heap> heap = machine.device->NewHeap({.type = HeapType::Sparse, .size = 2 * tileBytes});
    TextureDescriptor descriptor = {.width = 256, .height = 256, .mipmapLevelCount = 9};
    descriptor.resourceOptions = kStorageModePrivate;
    const Ref<Texture> texture = heap->NewTexture(descriptor);
    EXPECT_EQ(machine.device->GetSparseTileSize(TextureType::Type2D, PixelFormat::RGBA8Unorm, 1), (Extent{64, 64}));
    // The levels are 256, 128, 64 and 32 wide. Level 2 still fills one tile; level 3 is the first
    // that is smaller.
    EXPECT_EQ(texture->GetFirstMipmapInTail(), 3);

    const auto map = [&](SparseTextureMappingMode mode, Origin tile, uint32_t level)
    {
        const auto commands = machine.queue->NewCommandBuffer();
        const auto encoder = commands->NewResourceStateCommandEncoder();
        encoder->UpdateTextureMapping(texture, mode, {tile, {}}, level, 0);
        encoder->EndEncoding();
        commands->Commit();
    };
    // The string is gone at the end of this statement, so the buffer must have copied its bytes by
    // then.
    const Ref<Buffer> buffer = machine.device->NewBuffer(std::string(tileBytes, 'x').data(), tileBytes, 0);
    const auto fill = [&](Origin tile)
    {
        machine.Blit(
            [&](BlitCommandEncoder& blit) {
                // Tiles are counted in steps of 64 pixels, and a row of them has 64 * 4 = 256
                // bytes.
                blit.Copy(buffer, 0, 256, 0, {64, 64}, texture, 0, 0, {tile.x * 64, tile.y * 64, 0});
            });
    };
    map(SparseTextureMappingMode::Map, {1, 2, 0}, 0);
    map(SparseTextureMappingMode::Map, {0, 0, 0}, 5); // the tail
    fill({1, 2, 0});
    EXPECT_THAT(machine.TakeFaults(), ElementsAre());
    // Nobody mapped this tile, so the write finds no memory. The mapping after it is the third and
    // finds the heap full. The two faults are expected in that order.
    fill({2, 2, 0});
    map(SparseTextureMappingMode::Map, {0, 0, 0}, 0);
    EXPECT_THAT(machine.TakeFaults(), ElementsAre(testing::HasSubstr("no tile"), testing::HasSubstr("full")));

    map(SparseTextureMappingMode::Unmap, {1, 2, 0}, 0);
    machine.Blit(
        [&](BlitCommandEncoder& blit) {
            // Reads the tile at (1, 2), once filled with 'x' and now unmapped. The buffer is still
            // full of 'x' itself, so the zeros expected below must come from this copy.
            blit.Copy(texture, 0, 0, {64, 128, 0}, {64, 64}, buffer, 0, 256, 0);
        });
    const auto* bytes = static_cast<const char*>(buffer->GetContents());
    EXPECT_THAT(std::vector<char>(bytes, bytes + tileBytes), Each(0));
}
