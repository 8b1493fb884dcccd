/*
 * Plays random steps on five textures and keeps, beside each, plain byte strings of what memory
 * and device should hold. A step changes the real texture through the engine and the strings by
 * simple copying. When a story ends, FindFault reads everything back and describes the
 * differences, so an empty text means that all agree. Slots 0 to 2 hold painted textures, which
 * have pixels in memory and on the device; slots 3 and 4 hold render textures, modelled on the
 * device alone.
 */
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/Graphics/Cubemap.h"
#include "Runtime/Graphics/CubemapArray.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackData.h"
#include "Runtime/Graphics/RenderTextures/CopyTexture.h"
#include "Runtime/Graphics/Volumes/Texture2DArray.h"
#include "Runtime/Graphics/Volumes/Texture3D.h"
#include "Tests/Support/RenderingOnAllDevices.h"
#include "Tests/Support/ToldStory.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>

// Random stories of cubes, arrays and volumes that scripts fill, copy, clear and read back, beside a naive model: the
// bytes of each level, in memory and on the device.

namespace
{
// Elements have byte strings of their own, while a volume is one element whose slices share one. A
// cube has 6 elements but a volume depth of 1; an array of two cubes counts 12 in both.
struct Kind
{
    const char* name;
    TextureDimension dimension;
    int elementCount; ///< faces and slices
    int depth;
    int volumeDepth; ///< as render textures count
};
// The order matters to Pick in VolumeWorld, which gives an empty slot the kind of the same number,
// so there must be at least as many rows as slots.
constexpr Kind kKinds[] = {{"picture", kTexDim2D, 1, 1, 1},
                           {"cube", kTexDimCube, 6, 1, 1},
                           {"array", kTexDim2DArray, 3, 1, 3},
                           {"cubes", kTexDimCubeArray, 12, 1, 12},
                           {"volume", kTexDim3D, 1, 4, 4}};
// The first format stands twice to come up more often. The compressed one must stay last, as
// picking among the first 3 is how it is left out.
constexpr GraphicsFormat kFormats[] = {kFormatRGBA8_UNorm, kFormatRGBA8_UNorm, kFormatRGBA32_SFloat, kFormatBC7_UNorm};

/// A level of one element: of a volume with all its slices. All are square.
struct Level
{
    int width;
    int blocks; ///< a side, each of as many bytes as the format says
    std::string bytes;

    // Byte offset of a block, with slices stacked one after the other. With 4 blocks a side of 4
    // bytes each, slice 1, x 2, y 3 lies at ((1 * 4 + 3) * 4 + 2) * 4 = 120.
    size_t Find(int slice, int x, int y, size_t size) const { return size_t((slice * blocks + y) * blocks + x) * size; }
    /// `rect` counts in blocks.
    void Copy(const Level& source, size_t size, const RectInt& rect, int fromSlice, int x, int y, int slice)
    {
        // Each row replaces as many bytes as it brings, so the string keeps its length and later
        // offsets stay right.
        for (int row = 0; row < rect.height; ++row)
            bytes.replace(Find(slice, x, y + row, size), size_t(rect.width) * size, source.bytes,
                          source.Find(fromSlice, rect.x, rect.y + row, size), size_t(rect.width) * size);
    }
};
using Levels = std::vector<std::vector<Level>>; ///< by element and level

// A real texture with its model. `memory` and `device` may differ for a while: filling changes
// only the first, copies from render textures only the second, and applying or reloading makes
// them equal again.
struct Tested
{
    Texture* texture = nullptr;
    const Kind* kind = nullptr;
    GraphicsFormat format = kFormatNone;
    Levels memory, device;

    bool IsPainted() const { return !texture->IsRenderTexture(); }
    bool IsVolume() const { return kind->dimension == kTexDim3D; }
    int GetMipCount() const { return int(device[0].size()); }
    size_t GetBlockBytes() const { return size_t(GetBlockSize(format)); }
    Levels ReadMemory() const
    {
        // The copy supplies the shape, that is the number of elements and levels and their widths;
        // all its bytes are then replaced by the texture's own.
        Levels levels = device;
        for (int element = 0; element < kind->elementCount; ++element)
        {
            const TextureElementData data = texture->GetElementData(element, Texture::kToRead);
            for (int mip = 0; mip < GetMipCount(); ++mip)
                levels[element][mip].bytes.assign(reinterpret_cast<char*>(data.data) + texture->GetPixelDataOffset(mip),
                                                  texture->GetPixelDataSize(mip));
        }
        return levels;
    }
    // Writes to the pixels in memory only; the device sees them after Apply. The size is in bytes
    // whatever the format, as the data are passed as single bytes.
    void SetLevel(const std::string& bytes, int element, int mip) const
    {
        const int64_t size = int64_t(bytes.size());
        TextureAccessResult result = kTextureAccessOK;
        switch (kind->dimension)
        {
        case kTexDim2D:
            result = static_cast<Texture2D*>(texture)->SetPixelData(bytes.data(), mip, 1, size, 0);
            break;
        case kTexDimCube:
            result = static_cast<Cubemap*>(texture)->SetPixelData(bytes.data(), mip, element, 1, size, 0);
            break;
        case kTexDim2DArray:
            result = static_cast<Texture2DArray*>(texture)->SetPixelData(bytes.data(), mip, element, 1, size, 0);
            break;
        case kTexDimCubeArray:
            // Element 8 of a cube array is face 2 of cube 1.
            result = static_cast<CubemapArray*>(texture)->SetPixelData(bytes.data(), mip, element % 6, element / 6, 1,
                                                                       size, 0);
            break;
        default:
            result = static_cast<Texture3D*>(texture)->SetPixelData(bytes.data(), mip, 1, size, 0);
        }
        EXPECT_EQ(result, kTextureAccessOK);
    }
    void Apply(bool updatesMipMaps) const
    {
        if (kind->dimension == kTexDimCube || kind->dimension == kTexDim2D)
            static_cast<Texture2D*>(texture)->Apply(updatesMipMaps);
        else
            static_cast<LayeredTexture*>(texture)->Apply(updatesMipMaps);
    }
};

// Slots stay empty until a step picks them. The world owns its textures and deletes them at the
// end of the story.
struct VolumeWorld
{
    static constexpr int kPaintedCount = 3, kCount = 5;

    ~VolumeWorld()
    {
        // No render texture may still be active when it is deleted.
        RenderTexture::SetActive(nullptr);
        for (const Tested& tested : textures)
            if (tested.texture)
                DeleteObjectInternal(tested.texture);
    }

    // Returns a slot from begin up to, but not including, end, and fills it first if it is empty,
    // so steps can rely on a texture being there.
    Tested& Pick(ToldStory& story, int begin = 0, int end = kCount)
    {
        Tested& tested = textures[begin + story.Pick(end - begin)];
        if (!tested.texture)
            Make(tested, kKinds[GetNumber(tested)], 4, false, kFormatRGBA8_UNorm);
        return tested;
    }
    Tested& PickPainted(ToldStory& story) { return Pick(story, 0, kPaintedCount); }
    Tested& PickTarget(ToldStory& story) { return Pick(story, kPaintedCount); }
    // Works by address, so `tested` has to be one of the slots and not a copy.
    int GetNumber(const Tested& tested) const { return int(&tested - textures); }

    void Make(Tested& tested, const Kind& kind, int size, bool hasMipMap, GraphicsFormat format)
    {
        // Resets the whole slot, model included, and keeps the old texture's pointer for deletion
        // or reuse.
        Texture* const old = std::exchange(tested, {.kind = &kind, .format = format}).texture;
        const bool isPainted = GetNumber(tested) < kPaintedCount;
        if (old && isPainted)
            DeleteObjectInternal(old);
        const uint32_t flags = hasMipMap ? uint32_t(kTextureCreateMipChain) : 0;
        if (!isPainted)
        {
            RenderTextureDesc desc;
            desc.width = desc.height = size;
            desc.volumeDepth = kind.volumeDepth;
            desc.dimension = kind.dimension;
            desc.colorFormat = format;
            desc.depthStencilFormat = kFormatNone;
            desc.flags = kRTFlagAllowVerticalFlip | (hasMipMap ? uint32_t(kRTFlagMipMap) : 0);
            // An existing render texture is released and described anew instead of being replaced,
            // so that stories also cover one object changing its kind, size and format.
            RenderTexture& target = old ? static_cast<RenderTexture&>(*old) : *MakeObject<RenderTexture>();
            target.Release();
            target.SetRenderTextureDesc(desc);
            EXPECT_TRUE(target.Create());
            tested.texture = &target;
        }
        else if (kind.dimension == kTexDim2D)
        {
            tested.texture = Texture2D::Create();
            static_cast<Texture2D*>(tested.texture)->Reinitialize(size, size, format, 0, kTexturePlain, flags);
        }
        else if (kind.dimension == kTexDimCube)
        {
            Cubemap& cube = *MakeObject<Cubemap>();
            EXPECT_TRUE(cube.InitTexture(size, size, format, {.flags = flags}));
            tested.texture = &cube;
        }
        else if (kind.dimension == kTexDim2DArray)
        {
            Texture2DArray& array = *MakeObject<Texture2DArray>();
            EXPECT_TRUE(array.InitTexture(size, size, kind.elementCount, format, flags));
            tested.texture = &array;
        }
        else if (kind.dimension == kTexDimCubeArray)
        {
            CubemapArray& array = *MakeObject<CubemapArray>();
            // Takes the number of cubes, not of faces: 12 / 6 = 2.
            EXPECT_TRUE(array.InitTexture(size, size, kind.elementCount / 6, format, flags));
            tested.texture = &array;
        }
        else
        {
            Texture3D& volume = *MakeObject<Texture3D>();
            EXPECT_TRUE(volume.InitTexture(size, size, kind.depth, format, flags));
            tested.texture = &volume;
        }

        tested.device.resize(size_t(kind.elementCount));
        for (auto& levels : tested.device)
            for (int mip = 0; mip < tested.texture->GetMipmapCount(); ++mip)
            {
                // A volume of size 8 and depth 4 has levels of 8 by 8 by 4, 4 by 4 by 2, 2 by 2 by
                // 1 and 1 by 1 by 1.
                const int side = std::max(size >> mip, 1), depth = std::max(kind.depth >> mip, 1);
                // In a compressed format with blocks of 4 pixels, a side of 8 makes 2 blocks, and
                // a side of 2 is rounded up to 1 block. In the other formats a block is a pixel.
                levels.push_back({side, AlignToBlockWidth(side, format) / GetBlockWidth(format),
                                  std::string(ComputeTextureSize3D(side, side, depth, format), '\0')});
            }
        // The model starts with zeros, so the texture has to be given zeros too; otherwise the
        // first comparison would depend on whatever its memory held. Painted textures are written
        // level by level and then uploaded, the others cleared.
        if (tested.IsPainted())
        {
            for (int element = 0; element < kind.elementCount; ++element)
                for (int mip = 0; mip < tested.GetMipCount(); ++mip)
                    tested.SetLevel(tested.device[element][mip].bytes, element, mip);
            tested.memory = tested.device;
            tested.Apply(false);
        }
        else
            for (int mip = 0; mip < tested.GetMipCount(); ++mip)
                Clear(tested, mip, {0, 0, 0, 0});
    }

    // A part is what can be drawn into or copied at once. A volume of depth 4 has 4, 2 and 1 parts
    // at levels 0, 1 and 2; the other kinds have as many parts as elements at each level.
    static int CountParts(const Tested& target, int mip)
    {
        return target.IsVolume() ? std::max(target.kind->depth >> mip, 1) : target.kind->elementCount;
    }
    static void ClearPart(const Tested& target, int mip, int part, const ColorRGBAf& color)
    {
        // A cube's part is passed as a face, with slice 0. For the other kinds, cube arrays
        // included, it is passed as a slice, with -1 for the face.
        const bool isCube = target.kind->dimension == kTexDimCube;
        RenderTexture::SetActive(static_cast<RenderTexture*>(target.texture), mip, isCube ? part : -1,
                                 isCube ? 0 : part);
        GetGfxDevice()->Clear(kGfxClearColor, color, 1, 0);
        RenderTexture::SetActive(nullptr);
    }
    static void Clear(const Tested& target, int mip, const ColorRGBAf& color)
    {
        for (int part = 0; part < CountParts(target, mip); ++part)
            ClearPart(target, mip, part, color);
    }

    Tested textures[kCount];
};

// Each of the four low bits sets a channel to 0 or 1, which the formats of render textures hold
// exactly: 5 gives red and blue 1, green and alpha 0.
ColorRGBAf GetColor(int bits)
{
    return {float(bits & 1), float(bits >> 1 & 1), float(bits >> 2 & 1), float(bits >> 3 & 1)};
}
// The bytes that a clear with GetColor should leave in one pixel: for 5, FF 00 FF 00 in the 8 bit
// format, or four floats in 16 bytes. Render textures never get the compressed format, so these
// two cases are enough.
std::string GetBytes(int bits, GraphicsFormat format)
{
    std::string bytes;
    for (int channel = 0; channel < 4; ++channel)
    {
        const float value = float(bits >> channel & 1);
        if (format == kFormatRGBA8_UNorm)
            bytes += char(value ? 0xFF : 0);
        else
            bytes.append(reinterpret_cast<const char*>(&value), sizeof(value));
    }
    return bytes;
}

/// Where a copy begins or ends.
struct Place
{
    // The level is picked before the part, because a volume has fewer parts at smaller levels.
    // This relies on the order in which the members are declared.
    Place(Tested& inTested, ToldStory& story)
        : tested(inTested)
        , mip(story.Pick(tested.GetMipCount()))
        , part(story.Pick(VolumeWorld::CountParts(tested, mip)))
    {
    }
    int GetElement() const { return tested.IsVolume() ? 0 : part; }
    int GetSlice() const { return tested.IsVolume() ? part : 0; }
    Level& GetDeviceLevel() const { return tested.device[GetElement()][mip]; }
    // A volume's slice is given as counted at level 0: part 1 of level 1 becomes slice 2.
    TextureLevel GetLevel() const { return {tested.texture, tested.IsVolume() ? part << mip : part, mip}; }

    Tested& tested;
    int mip, part;
};

/// On the device, and where both have pixels in memory, there as well. `rect` counts in blocks.
void CopyPart(const Place& from, const RectInt& rect, const Place& to, int x)
{
    const auto copy = [&](const Levels& source, Levels& destination)
    {
        destination[to.GetElement()][to.mip].Copy(Level(source[from.GetElement()][from.mip]),
                                                  from.tested.GetBlockBytes(), rect, from.GetSlice(), x, 0,
                                                  to.GetSlice());
    };
    // A copy that involves a render texture changes only the device's bytes. The destination's
    // memory then keeps its old pixels, which come back with the next apply or reload.
    copy(from.tested.device, to.tested.device);
    if (from.tested.IsPainted() && to.tested.IsPainted())
        copy(from.tested.memory, to.tested.memory);
}

// The steps, of which a story picks one at a time. They pick what they work on first and return
// early when the textures don't suit each other, so a story may hold steps that change no pixels.
void (*const kChanges[])(VolumeWorld& world, ToldStory& story) = {
    [](VolumeWorld& world, ToldStory& story)
    {
        // Takes the slot as it is, without Pick, which would fill an empty one just to have it
        // replaced.
        Tested& tested = world.textures[story.Pick(VolumeWorld::kCount)];
        const bool isPainted = world.GetNumber(tested) < VolumeWorld::kPaintedCount;
        const Kind& kind = story.Pick(kKinds);
        const int size =
            isPainted ? story.Pick({4, 8, 8, 6}) : story.Pick({4, 8}); // cubes that are drawn into are powers of two
        const bool hasMipMap = story.Toss();
        // The compressed format needs whole blocks of 4 pixels, so a size of 6 picks among the
        // first 3, as do volumes and render textures.
        const GraphicsFormat format =
            kFormats[story.Pick(isPainted && kind.dimension != kTexDim3D && size % 4 == 0 ? 4 : 3)];
        story.Tell("new %d: a %s of %d, format %d%s", world.GetNumber(tested), kind.name, size, int(format),
                   hasMipMap ? ", with levels" : "");
        world.Make(tested, kind, size, hasMipMap, format);
    },
    [](VolumeWorld& world, ToldStory& story)
    {
        Tested& tested = world.PickPainted(story);
        const int element = story.Pick(tested.kind->elementCount), mip = story.Pick(tested.GetMipCount());
        story.Tell("fill %d, element %d, level %d", world.GetNumber(tested), element, mip);
        // Only the memory's model changes; the device keeps its old bytes until the texture is
        // applied, reloaded or cloned.
        std::string& bytes = tested.memory[element][mip].bytes;
        // Bytes reach from 0 to 0x3E, so the exponent of a float made of them is never all ones.
        // That leaves out NaN and infinity, whose bits might not survive a copy.
        for (char& byte : bytes)
            byte = char(story.Pick(0x3F)); // also as floats
        tested.SetLevel(bytes, element, mip);
    },
    [](VolumeWorld& world, ToldStory& story)
    {
        Tested& tested = world.PickPainted(story);
        // Levels can't be made from compressed pixels.
        const bool updatesMipMaps = !IsCompressedFormat(tested.format) && story.Toss();
        story.Tell("apply %d%s", world.GetNumber(tested), updatesMipMaps ? ", and make its levels" : "");
        tested.Apply(updatesMipMaps);
        if (updatesMipMaps) // others test what they look like
        {
            // The made levels are taken over from the texture, not computed. Level 0 is left out,
            // so that it is still compared with what was filled in. With a single level nothing is
            // copied.
            const Levels made = tested.ReadMemory();
            for (size_t element = 0; element < made.size(); ++element)
                std::copy(made[element].begin() + 1, made[element].end(), tested.memory[element].begin() + 1);
        }
        // Applying uploads every level, so whatever copies had put on the device is replaced by
        // the memory's pixels.
        tested.device = tested.memory;
    },
    [](VolumeWorld& world, ToldStory& story)
    {
        Tested& target = world.PickTarget(story);
        const Place place(target, story);
        const int bits = story.Pick(16);
        story.Tell("clear %d, part %d, level %d", world.GetNumber(target), place.part, place.mip);
        VolumeWorld::ClearPart(target, place.mip, place.part, GetColor(bits));
        const std::string pixel = GetBytes(bits, target.format);
        Level& level = place.GetDeviceLevel();
        // Pixels of one slice. In a level 4 pixels wide, slice 1 covers pixels 16 to 31 of the
        // string; for other kinds the slice is 0 and the element has a string of its own.
        const size_t count = size_t(level.width * level.width);
        for (size_t i = 0; i < count; ++i)
            level.bytes.replace((size_t(place.GetSlice()) * count + i) * pixel.size(), pixel.size(), pixel);
    },
    [](VolumeWorld& world, ToldStory& story)
    {
        Tested& target = world.PickTarget(story);
        const int bits = story.Pick(16);
        story.Tell("clear %d, and make its levels", world.GetNumber(target));
        if (target.GetMipCount() < 2)
            return;
        // Only level 0 is cleared. As all its pixels are alike, any averaging gives the same color
        // again, so the model can fill each level with it without knowing the filter.
        VolumeWorld::Clear(target, 0, GetColor(bits));
        static_cast<RenderTexture*>(target.texture)->GenerateMips();
        const std::string pixel = GetBytes(bits, target.format);
        for (auto& levels : target.device)
            for (Level& level : levels)
                for (size_t i = 0; i < level.bytes.size(); i += pixel.size())
                    level.bytes.replace(i, pixel.size(), pixel);
    },
    [](VolumeWorld& world, ToldStory& story)
    {
        Tested &from = world.Pick(story), &to = world.Pick(story);
        // A whole copy needs the same format, kind, number of levels and size. Kinds are compared
        // by address, since both point into kKinds.
        if (&from == &to || from.format != to.format || from.kind != to.kind ||
            from.GetMipCount() != to.GetMipCount() || from.device[0][0].width != to.device[0][0].width)
            return;
        story.Tell("copy %d to %d", world.GetNumber(from), world.GetNumber(to));
        Graphics::CopyTexture(from.texture, to.texture);
        if (from.IsPainted() && to.IsPainted())
            to.memory = from.memory;
        to.device = from.device;
    },
    [](VolumeWorld& world, ToldStory& story)
    {
        // The two places are made in the order written, so the picks of a story come in a fixed
        // order.
        const Place from(world.Pick(story), story), to(world.Pick(story), story);
        const Level &source = from.GetDeviceLevel(), &destination = to.GetDeviceLevel();
        // Only the widths of the two levels have to agree, not the kinds or level numbers: level 1
        // of a cube of 8 may go into level 0 of a volume of 4.
        if (&from.tested == &to.tested || from.tested.format != to.tested.format || source.width != destination.width)
            return;
        story.Tell("copy part %d of %d, level %d, to part %d of %d, level %d", from.part, world.GetNumber(from.tested),
                   from.mip, to.part, world.GetNumber(to.tested), to.mip);
        Graphics::CopyTextureSlice(from.GetLevel(), to.GetLevel());
        CopyPart(from, {0, 0, source.blocks, source.blocks}, to, 0);
    },
    [](VolumeWorld& world, ToldStory& story)
    {
        const Place from(world.Pick(story), story), to(world.Pick(story), story);
        const Level &source = from.GetDeviceLevel(), &destination = to.GetDeviceLevel();
        // The size is from 1 to the smaller width, and each start leaves room for it: 3 pixels out
        // of 8 can start at 0 to 5.
        const int size = 1 + story.Pick(std::min(source.width, destination.width));
        const int fromX = story.Pick(source.width - size + 1), toX = story.Pick(destination.width - size + 1);
        // With compressed formats left out, a block is a pixel, so the same rectangle serves the
        // engine and CopyPart, which counts in blocks.
        if (&from.tested == &to.tested || from.tested.format != to.tested.format ||
            IsCompressedFormat(from.tested.format))
            return;
        story.Tell("copy %d pixels at %d of part %d of %d, level %d, to part %d of %d, level %d", size, fromX,
                   from.part, world.GetNumber(from.tested), from.mip, to.part, world.GetNumber(to.tested), to.mip);
        const RectInt rect(fromX, 0, size, size);
        Graphics::CopyTextureRegion(from.GetLevel(), rect, to.GetLevel(), toX, 0);
        CopyPart(from, rect, to, toX);
    },
    [](VolumeWorld& world, ToldStory& story)
    {
        Tested& tested = world.PickPainted(story);
        story.Tell("reload %d", world.GetNumber(tested));
        // The device's texture is thrown away and made again from memory. Copies that existed on
        // the device alone are lost, and fills that were not yet applied become visible.
        tested.texture->UnloadFromGfxDevice(false);
        tested.texture->UploadToGfxDevice();
        tested.device = tested.memory;
    },
    [](VolumeWorld& world, ToldStory& story)
    {
        Tested& tested = world.PickPainted(story);
        story.Tell("clone %d, in its place", world.GetNumber(tested));
        // The clone is made before the original is deleted, and takes over its slot. Its device
        // texture comes from the pixels in memory, hence the same change of the model as for a
        // reload.
        Object& clone = *CloneObject(*tested.texture);
        DeleteObjectInternal(tested.texture);
        tested.texture = static_cast<Texture*>(&clone);
        tested.device = tested.memory;
    },
};

// Reads textures back from the device and compares them with the model, on each device the tests
// run on.
struct VolumeStoriesTest : RenderingOnAllDevices
{
    /// All elements of a level, one after the other.
    static std::string ReadDevice(const Tested& tested, int mip, size_t size)
    {
        // The question marks make bytes that the readback leaves untouched show up as a
        // difference.
        std::string bytes(size, '?');
        const Texture* texture = tested.texture;
        GetGfxDevice()->FinishRendering(); // Mesa's rasterizer threads may still be drawing what is read
        AsyncGPUReadbackData data;
        // The readback writes straight into the string, which therefore has to stay in place until
        // Update has waited for the end.
        data.Init(bytes.size(), kMemTempJobAlloc, bytes.data());
        data.RequestTexture(*texture, TextureRegion::OfLevel(*texture, uint32_t(mip)), tested.format);
        // A failed readback gives a text that doesn't match the expected bytes, and so is reported
        // like any other difference.
        return data.Update(true) == kAsyncReadbackDone ? bytes : "nothing";
    }
    /// What is compressed can't be read: its blocks become pixels.
    static std::string ReadBlocks(const Tested& tested, int mip)
    {
        // A compressed block has 16 bytes, as many as a pixel of four floats, so the copy keeps
        // the bits. A level of 8 by 8 pixels becomes 2 by 2 pixels here, or 64 bytes for each
        // part.
        std::string all;
        // Element 0 stands for all, as the elements of a texture have levels of the same shape.
        const Level& level = tested.device[0][mip];
        Texture2D& blocks = *Texture2D::Create();
        blocks.Reinitialize(level.blocks, level.blocks, kFormatRGBA32_SFloat, 0, kTexturePlain, 0);
        blocks.Apply(false);
        for (int part = 0; part < VolumeWorld::CountParts(tested, mip); ++part)
        {
            Graphics::CopyTextureSlice({tested.texture, tested.IsVolume() ? part << mip : part, mip}, {&blocks});
            // Has neither kind nor model, which is enough, as ReadDevice uses only the texture and
            // the format.
            Tested plain = {.texture = &blocks, .format = kFormatRGBA32_SFloat};
            all += ReadDevice(plain, 0, size_t(level.blocks * level.blocks) * 16);
        }
        DeleteObjectInternal(&blocks);
        return all;
    }

    static std::string FindFault(const VolumeWorld& world);
};

std::string VolumeStoriesTest::FindFault(const VolumeWorld& world)
{
    std::ostringstream fault;
    for (const Tested& tested : world.textures)
    {
        if (!tested.texture)
            continue;
        // Render textures leave this empty, and the loop below then skips the comparison in
        // memory.
        const Levels memory = tested.IsPainted() ? tested.ReadMemory() : Levels();
        for (int mip = 0; mip < tested.GetMipCount(); ++mip)
        {
            // Levels only get narrower, so the rest can be left out as well. For a compressed
            // texture of 8, levels 0 and 1 are compared, and those of 2 and 1 pixels are not, in
            // memory either.
            if (tested.device[0][mip].width < GetBlockWidth(tested.format))
                break; // Metal has no such levels
            // The elements are joined in order, as the device's reading returns them. A volume
            // adds a single string that already holds all its slices.
            std::string expected;
            for (int element = 0; element < tested.kind->elementCount; ++element)
            {
                expected += tested.device[element][mip].bytes;
                if (!memory.empty() && memory[element][mip].bytes != tested.memory[element][mip].bytes)
                    fault << world.GetNumber(tested) << ", element " << element << ", level " << mip
                          << " differs in memory\n";
            }
            const std::string seen =
                IsCompressedFormat(tested.format) ? ReadBlocks(tested, mip) : ReadDevice(tested, mip, expected.size());
            // mismatch stops at the end of the shorter string, so a reading of the wrong length is
            // reported too, at the first byte that differs or is missing.
            if (seen != expected)
                fault << world.GetNumber(tested) << ", level " << mip << " differs on the device from byte "
                      << std::ranges::mismatch(seen, expected).in1 - seen.begin() << " of " << expected.size()
                      << " on\n";
        }
    }
    return fault.str();
}
} // namespace

// Runs 100 stories of 25 steps, each with a new world, so no texture outlives its story.
TEST_P(VolumeStoriesTest, MemoryAndDeviceHoldWhatScriptsPutThere)
{
    TellStories({.count = 100, .length = 25},
                [&](ToldStory& story) -> std::string
                {
                    VolumeWorld world;
                    while (story.NextStep())
                        story.Pick(kChanges)(world, story);
                    // Whatever was logged is added to the differences, so an error message from
                    // the engine fails a story even if all bytes agree.
                    return FindFault(world) + log.TakeText().c_str();
                });
}

INSTANTIATE_ON_ALL_DEVICES(VolumeStoriesTest);
