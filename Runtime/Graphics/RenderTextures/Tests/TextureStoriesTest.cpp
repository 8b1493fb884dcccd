/*
 * Runs random stories in which texture calls are made on the engine and on a plain model side by
 * side, then compares the two. TextureWorld holds five textures, each a Tested with the bytes
 * expected in memory and on the device; the entries of kChanges pick from them, call the engine
 * and change the model alike. Readbacks asked for during a story wait in a list and are compared
 * at its end, after the textures themselves. Channels are painted with 0 or 1, so results can be
 * compared byte by byte in each format.
 */
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackData.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/CopyTexture.h"
#include "Runtime/Graphics/StaticVertexFormat.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Player/Settings/QualitySetting.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/DeviceConnection.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/ToldStory.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <iomanip>
#include <list>
#include <optional>
#include <sstream>

// Random stories of textures that scripts paint, copy, clear and read back, beside a naive model: the bytes of each
// level, in memory and on the device.

namespace
{
struct TestedFormat
{
    GraphicsFormat format;
    int channelCount;
    std::string one; ///< as a channel has it

    size_t GetPixelSize() const { return channelCount * one.size(); }
};
// 1 is 0x3C00 as a half float and 0x3F800000 as a float, here in little-endian order. Their zero
// bytes would end a plain literal, hence the explicit lengths. Formats are compared by address, so
// a TestedFormat in use has to be an element of this array.
const TestedFormat kFormats[] = {{kFormatRGBA8_UNorm, 4, "\xFF"},
                                 {kFormatR8_UNorm, 1, "\xFF"},
                                 {kFormatRG8_UNorm, 2, "\xFF"},
                                 {kFormatR16_SFloat, 1, std::string("\0\x3C", 2)},
                                 {kFormatRGBA16_SFloat, 4, std::string("\0\x3C", 2)},
                                 {kFormatRGBA32_SFloat, 4, std::string("\0\0\x80\x3F", 4)}};

/// Every channel is 0 or 1, which all formats have.
struct Paint
{
    // Bit 0 is red and bit 3 is alpha: 5 gives the colour (1, 0, 1, 0), and in a format with two
    // channels the bytes of 1 and then of 0.
    explicit Paint(ToldStory& story) : bits(story.Pick(16)) {}
    ColorRGBAf GetColor() const { return {Get(0), Get(1), Get(2), Get(3)}; }
    float Get(int channel) const { return float(bits >> channel & 1); }
    std::string GetBytes(const TestedFormat& format) const
    {
        std::string bytes;
        for (int i = 0; i < format.channelCount; ++i)
            bytes += Get(i) ? format.one : std::string(format.one.size(), '\0');
        return bytes;
    }

    int bits;
};

/// Pixels of one level.
struct Level
{
    // Rows are tightly packed, so the size of bytes is width * height * pixel size.
    int width, height;
    std::string bytes;

    size_t GetPixelSize() const { return bytes.size() / size_t(width * height); }
    void SetPixel(int x, int y, const std::string& pixel)
    {
        bytes.replace(size_t(y * width + x) * pixel.size(), pixel.size(), pixel);
    }
    void Fill(const std::string& pixel)
    {
        // SetPixel() computes y * width + x, so counting x on past the first row with y at 0
        // reaches every pixel.
        for (int i = 0; i < width * height; ++i)
            SetPixel(i, 0, pixel);
    }
    // Both levels need the same pixel size, and the rectangle has to fit both. In a source 4 wide,
    // a rectangle at (1, 2) starts with pixel 2 * 4 + 1 = 9.
    void Copy(const Level& source, const RectInt& rect, int x, int y)
    {
        const size_t size = GetPixelSize();
        for (int row = 0; row < rect.height; ++row)
            for (int column = 0; column < rect.width; ++column)
                SetPixel(x + column, y + row,
                         source.bytes.substr(size_t((rect.y + row) * source.width + rect.x + column) * size, size));
    }
};
using Levels = std::vector<Level>;

/// Colours that the first format lacks are 0 for shaders, and 1 where the engine itself converts. Alpha is 1. Nothing,
/// if some channel lies between 0 and 1 and would be rounded.
std::optional<Level> Convert(const Level& level, const TestedFormat& from, const TestedFormat& to, bool isByShader)
{
    // The same format needs no conversion, so averaged values between 0 and 1 pass as well.
    if (&from == &to)
        return level;
    const size_t size = from.one.size(), pixelSize = from.GetPixelSize();
    for (size_t i = 0; i < level.bytes.size(); i += size)
        if (const std::string value = level.bytes.substr(i, size); value != from.one && value != std::string(size, 0))
            return {};
    Level converted = {level.width, level.height, {}};
    for (size_t pixel = 0; pixel < level.bytes.size(); pixel += pixelSize)
        for (int channel = 0; channel < to.channelCount; ++channel)
        {
            // White in R8 becomes (1, 0, 0, 1) in RGBA8 for a shader, and (1, 1, 1, 1) where the
            // engine converts.
            const bool isOne = channel < from.channelCount
                                   ? level.bytes.substr(pixel + size_t(channel) * size, size) == from.one
                                   : channel == 3 || !isByShader;
            converted.bytes += isOne ? to.one : std::string(to.one.size(), 0);
        }
    return converted;
}

/// A texture beside what it should look like. Render textures have nothing in memory.
struct Tested
{
    Texture* texture = nullptr;
    const TestedFormat* format = nullptr;
    // The first is what scripts have set, the second what was uploaded or drawn; they may differ
    // until the next upload. The second also lists levels that a mipmap limit leaves out, though
    // these cannot be read from the device.
    Levels memory, device;

    bool IsPainted() const { return !texture->IsRenderTexture(); }
    /// Those before are left out by a mipmap limit.
    int GetFirstLevelOnDevice() const { return texture->GetMipmapLimitSkipCount(); }
    // These casts are unchecked. The caller relies on IsPainted() or on the texture's place in the
    // world.
    Texture2D& GetPainted() const { return static_cast<Texture2D&>(*texture); }
    RenderTexture& GetTarget() const { return static_cast<RenderTexture&>(*texture); }
    Levels ReadMemory() const
    {
        Levels levels;
        const TextureElementData data = texture->GetElementData(0, Texture::kToRead);
        for (int mip = 0; mip < texture->GetMipmapCount(); ++mip)
            levels.push_back({std::max(texture->GetDataWidth() >> mip, 1), std::max(texture->GetDataHeight() >> mip, 1),
                              std::string(reinterpret_cast<char*>(data.data) + texture->GetPixelDataOffset(mip),
                                          texture->GetPixelDataSize(mip))});
        return levels;
    }
};

/// Mesa's rasterizer threads may still be drawing what is read or copied.
void FinishDrawing()
{
    GetGfxDevice()->FinishRendering();
}

/// Asked for now, looked at later.
struct Awaited
{
    Awaited(const Tested& tested, int mip) : Awaited(tested, mip, tested.device[mip], *tested.format) {}
    // The expected bytes are copied now, so later steps may change the texture without changing
    // what has to arrive. Bytes that the readback does not write stay '?' and show up in the
    // comparison.
    Awaited(const Tested& tested, int mip, const Level& level, const TestedFormat& format)
        : expected(level.bytes), destination(expected.size(), '?')
    {
        FinishDrawing();
        // The readback gets a pointer into this object's string, so an Awaited must not move. That
        // is why the world keeps them in a list and builds them in place.
        data.Init(expected.size(), kMemTempJobAlloc, destination.data());
        data.RequestTexture(*tested.texture, TextureRegion::OfLevel(*tested.texture, uint32_t(mip)), format.format);
    }
    bool IsRight() { return data.Update(true) == kAsyncReadbackDone && destination == expected; }

    const std::string expected;
    std::string destination;
    // Declared last and so destroyed first, before the buffer it was given.
    AsyncGPUReadbackData data;
};

struct TextureWorld
{
    // Textures 0 to 2 are of type Texture2D, 3 and 4 are render textures.
    static constexpr int kPaintedCount = 3, kCount = 5;

    Tested textures[kCount];
    std::list<Awaited> awaited;

    ~TextureWorld()
    {
        // Pending readbacks go while their textures still exist. The mipmap limit and the active
        // target are global, so both are reset for the next story, and the target is left before
        // it is deleted.
        awaited.clear();
        Texture::SetMipmapLimitSettings(0, {}, {});
        RenderTexture::SetActive(nullptr);
        for (const Tested& tested : textures)
            if (tested.texture)
                DeleteObjectInternal(tested.texture);
    }

    Tested& PickPainted(ToldStory& story) { return Pick(story, 0, kPaintedCount); }
    Tested& PickTarget(ToldStory& story) { return Pick(story, kPaintedCount, kCount); }
    Tested& PickAny(ToldStory& story) { return Pick(story, 0, kCount); }
    // Works for elements of the array, not for a copy of one.
    int GetNumber(const Tested& tested) const { return int(&tested - textures); }

private:
    /// One that nobody has made yet has a single white pixel.
    Tested& Pick(ToldStory& story, int begin, int end)
    {
        Tested& tested = textures[begin + story.Pick(end - begin)];
        if (!tested.texture)
            Make(tested, 1, 1, false, kFormats[0]);
        return tested;
    }

public:
    void Make(Tested& tested, int width, int height, bool hasMipMap, const TestedFormat& format, int samples = 1)
    {
        tested.format = &format;
        if (GetNumber(tested) < kPaintedCount)
        {
            if (!tested.texture)
                tested.texture = Texture2D::Create();
            Texture2D& texture = tested.GetPainted();
            texture.Reinitialize(width, height, format.format, 0, kTexturePlain,
                                 hasMipMap ? uint32_t(kTextureCreateMipChain) : 0);
            const std::vector<ColorRGBAf> white(size_t(width * height), ColorRGBAf(1, 1, 1, 1));
            texture.SetPixels({0, 0, width, height}, white.size(), white.data(), 0);
            texture.Apply();
            // The engine has made the lower levels, and the model takes them over instead of
            // averaging by itself.
            tested.memory = tested.device = tested.ReadMemory();
            return;
        }
        if (!tested.texture)
            tested.texture = MakeObject<RenderTexture>();
        RenderTexture& texture = tested.GetTarget();
        // The old surfaces may still be the active target, and setters are refused while surfaces
        // exist, so both go first.
        RenderTexture::SetActive(nullptr);
        texture.Release();
        texture.SetWidth(width);
        texture.SetHeight(height);
        texture.SetColorFormat(format.format);
        texture.SetDepthStencilFormat(kFormatNone);
        texture.SetAntiAliasing(samples);
        texture.SetMipMapCount(-1);
        // Lower levels then change when GenerateMips() is called or when they are targets
        // themselves, so the model can treat each level apart.
        texture.SetMipMap(false); // of its own
        texture.SetUseMipMap(hasMipMap);
        texture.Create();
        tested.device.clear();
        // New surfaces have no defined content, so each level is cleared to the zeros that the
        // model starts with.
        for (int mip = 0; mip < texture.GetMipmapCount(); ++mip)
        {
            const int levelWidth = std::max(width >> mip, 1), levelHeight = std::max(height >> mip, 1);
            tested.device.push_back(
                {levelWidth, levelHeight, std::string(levelWidth * levelHeight * format.GetPixelSize(), '\0')});
            Clear(tested, mip, {0, 0, 0, 0});
        }
    }

    // Changes the device alone; the caller has to change the model.
    void Clear(const Tested& target, int mip, const ColorRGBAf& color) const
    {
        RenderTexture::SetActive(&target.GetTarget(), mip);
        GetGfxDevice()->Clear(kGfxClearColor, color, 1, 0);
        LeaveTarget();
    }
    /// Or others look at it while it may still be drawn into.
    void LeaveTarget() const
    {
        if (!keepsTargets)
            RenderTexture::SetActive(nullptr);
    }

    // When true, a target stays active after the step, so later steps sample, copy or read a
    // texture that is still bound.
    bool keepsTargets = false;
};

RectInt PickRect(ToldStory& story, int width, int height)
{
    // Pick(n) gives 0 to n - 1, so the rectangle is never empty and stays inside: with a width of
    // 4 and x = 3, it is 1 + Pick(1) = 1 wide. A braced list is evaluated from left to right,
    // which keeps the order of the picks fixed.
    const int x = story.Pick(width), y = story.Pick(height);
    return {x, y, 1 + story.Pick(width - x), 1 + story.Pick(height - y)};
}

bool CanDraw(const Tested& from, const Tested& to)
{
    // Level 0 must be on the device on both sides, which a mipmap limit can prevent.
    return &from != &to && from.GetFirstLevelOnDevice() == 0 && to.GetFirstLevelOnDevice() == 0;
}
bool CanCopy(const Tested& from, const Tested& to)
{
    return CanDraw(from, to) && from.format == to.format;
}

// An entry does one step: it picks, tells, calls the engine and changes the model to match. It may
// return early if the pick does not suit, as long as neither side has been changed by then. A new
// entry has to keep both in step, or later comparisons fail for a reason that lies far back in the
// story.
void (*const kChanges[])(TextureWorld& world, ToldStory& story) = {
    [](TextureWorld& world, ToldStory& story)
    {
        world.keepsTargets = story.Toss();
        story.Tell(world.keepsTargets ? "targets stay what is drawn into" : "targets are left at once");
    },
    [](TextureWorld& world, ToldStory& story)
    {
        // 16x16 is listed twice, so two textures agree in size more often, which whole copies and
        // draws depend on. Odd sizes give levels that do not halve evenly, such as 13, 6, 3, 1.
        static constexpr int kSizes[][2] = {{4, 4}, {16, 16}, {16, 16}, {5, 3}, {13, 33}, {1, 8}};
        Tested& tested = world.PickAny(story);
        const auto& size = story.Pick(kSizes);
        const bool hasMipMap = story.Toss();
        // The first format comes up in 1/2 + 1/2 * 1/6 = 7/12 of the cases, so two textures often
        // share it and can be copied.
        const TestedFormat& format = story.Toss() ? kFormats[0] : story.Pick(kFormats);
        const int samples = !hasMipMap && story.Toss() ? 4 : 1;
        story.Tell("new %d: %d x %d, format %d%s%s", world.GetNumber(tested), size[0], size[1], int(format.format),
                   hasMipMap ? ", with levels" : "", samples > 1 ? ", with samples" : "");
        world.Make(tested, size[0], size[1], hasMipMap, format, samples);
    },
    [](TextureWorld& world, ToldStory& story)
    {
        Tested& tested = world.PickPainted(story);
        const int mip = story.Pick(int(tested.memory.size()));
        Level& level = tested.memory[mip];
        const RectInt rect = PickRect(story, level.width, level.height);
        std::vector<ColorRGBAf> colors;
        // Colours run row by row: in a rectangle 3 wide, i = 4 is column 1 of row 1. Memory alone
        // changes here; the device has to wait for an upload.
        for (int i = 0; i < rect.width * rect.height; ++i)
        {
            const Paint paint(story);
            colors.push_back(paint.GetColor());
            level.SetPixel(rect.x + i % rect.width, rect.y + i / rect.width, paint.GetBytes(*tested.format));
        }
        story.Tell("paint %d, level %d", world.GetNumber(tested), mip);
        tested.GetPainted().SetPixels(rect, colors.size(), colors.data(), mip);
    },
    [](TextureWorld& world, ToldStory& story)
    {
        Tested& tested = world.PickPainted(story);
        Level& level = tested.memory[0];
        const int x = story.Pick(level.width), y = story.Pick(level.height);
        const Paint paint(story);
        story.Tell("set a pixel of %d", world.GetNumber(tested));
        const GLTextureSettings& settings = tested.texture->GetSettings();
        const bool repeats = settings.m_WrapU == kTexWrapRepeat && settings.m_WrapV == kTexWrapRepeat;
        // Where both directions repeat, a coordinate that is one size off must wrap to the same
        // pixel: in a 4x4 level, x = 1 is given as 5 and y = 1 as -3.
        tested.GetPainted().SetPixel(0, 0, x + (repeats ? level.width : 0), y - (repeats ? level.height : 0),
                                     paint.GetColor());
        level.SetPixel(x, y, paint.GetBytes(*tested.format));
    },
    [](TextureWorld& world, ToldStory& story)
    {
        Tested& tested = world.PickPainted(story);
        const bool updatesMipMaps = story.Toss();
        story.Tell("apply %d%s", world.GetNumber(tested), updatesMipMaps ? ", and make its levels" : "");
        tested.GetPainted().Apply(updatesMipMaps);
        if (updatesMipMaps) // others test what they look like
        {
            // Level 0 stays the model's own, while the averaged levels are taken from the engine.
            // This has to come before the device's copy is made, or that would miss them.
            const Levels made = tested.ReadMemory();
            std::copy(made.begin() + 1, made.end(), tested.memory.begin() + 1);
        }
        tested.device = tested.memory;
    },
    [](TextureWorld& world, ToldStory& story)
    {
        Tested& target = world.PickTarget(story);
        const int mip = story.Pick(int(target.device.size()));
        const Paint paint(story);
        story.Tell("clear %d, level %d", world.GetNumber(target), mip);
        world.Clear(target, mip, paint.GetColor());
        target.device[mip].Fill(paint.GetBytes(*target.format));
    },
    [](TextureWorld& world, ToldStory& story)
    {
        Tested &from = world.PickAny(story), &to = world.PickAny(story);
        const Level& size = from.device[0];
        if (!CanCopy(from, to) || from.device.size() != to.device.size() || size.width != to.device[0].width ||
            size.height != to.device[0].height)
            return;
        story.Tell("copy %d to %d", world.GetNumber(from), world.GetNumber(to));
        FinishDrawing();
        Graphics::CopyTexture(from.texture, to.texture);
        // A painted texture that gets its pixels from a render texture keeps its old memory, so
        // from here on memory and device may differ until the next upload.
        if (from.IsPainted() && to.IsPainted())
            to.memory = from.memory;
        to.device = from.device;
    },
    [](TextureWorld& world, ToldStory& story)
    {
        Tested &from = world.PickAny(story), &to = world.PickAny(story);
        const int fromMip = story.Pick(int(from.device.size())), toMip = story.Pick(int(to.device.size()));
        if (!CanCopy(from, to))
            return;
        const Level &source = from.device[fromMip], &destination = to.device[toMip];
        // The smaller of the two levels limits the rectangle, and the room that is left limits the
        // offset: 5 pixels in a width of 16 can start at 0 to 11.
        const RectInt rect =
            PickRect(story, std::min(source.width, destination.width), std::min(source.height, destination.height));
        const int x = story.Pick(destination.width - rect.width + 1);
        const int y = story.Pick(destination.height - rect.height + 1);
        story.Tell("copy a part of %d, level %d, to %d, level %d", world.GetNumber(from), fromMip, world.GetNumber(to),
                   toMip);
        FinishDrawing();
        Graphics::CopyTextureRegion({from.texture, 0, fromMip}, rect, {to.texture, 0, toMip}, x, y);
        to.device[toMip].Copy(Level(source), rect, x, y);
        if (from.IsPainted() && to.IsPainted())
            to.memory[toMip].Copy(Level(from.memory[fromMip]), rect, x, y);
    },
    [](TextureWorld& world, ToldStory& story)
    {
        Tested &target = world.PickTarget(story), &to = world.PickPainted(story);
        const std::optional<Level> seen = Convert(target.device[0], *target.format, *to.format, true);
        if (!seen || target.format->channelCount < to.format->channelCount) // devices differ in what is missing
            return;
        const Level &source = *seen, &destination = to.memory[0];
        const RectInt rect =
            PickRect(story, std::min(source.width, destination.width), std::min(source.height, destination.height));
        const int x = story.Pick(destination.width - rect.width + 1);
        const int y = story.Pick(destination.height - rect.height + 1);
        story.Tell("read pixels of %d into %d", world.GetNumber(target), world.GetNumber(to));
        // ReadPixels() takes its pixels from the active target. They reach the memory of the
        // texture, not yet the device.
        RenderTexture::SetActive(&target.GetTarget());
        to.GetPainted().ReadPixels(0, rect.x, rect.y, rect.width, rect.height, x, y,
                                   GetGfxDevice()->GetInvertProjectionMatrix(), false);
        world.LeaveTarget();
        to.memory[0].Copy(source, rect, x, y);
    },
    [](TextureWorld& world, ToldStory& story)
    {
        Tested &from = world.PickAny(story), &to = world.PickTarget(story);
        Level& destination = to.device[0];
        const std::optional<Level> drawn = Convert(from.device[0], *from.format, *to.format, true);
        // With equal sizes each pixel falls on one texel, so even a smooth filter has nothing to
        // blend.
        if (!drawn || !CanDraw(from, to) || drawn->width != destination.width || drawn->height != destination.height)
            return;
        story.Tell("draw %d into %d", world.GetNumber(from), world.GetNumber(to));
        if (to.format->one.size() == sizeof(float)) // which shows the last bits of what a filter rounds
            from.texture->SetFilterMode(kTexFilterPoint);
        Graphics::BlitCopy(from.texture, &to.GetTarget());
        world.LeaveTarget();
        destination = *drawn;
    },
    [](TextureWorld& world, ToldStory& story)
    {
        Tested& target = world.PickTarget(story);
        if (target.device.size() < 2)
            return;
        const Paint paint(story);
        story.Tell("clear %d, and make its levels", world.GetNumber(target));
        world.Clear(target, 0, paint.GetColor());
        target.GetTarget().GenerateMips();
        // One colour averages to itself, so the expected bytes are known for each level.
        for (Level& level : target.device)
            level.Fill(paint.GetBytes(*target.format));
    },
    [](TextureWorld& world, ToldStory& story)
    {
        // The model stays as it is: no sampling setting may change what is stored. The wrap modes
        // do steer the step that sets a single pixel.
        Texture& texture = *world.PickAny(story).texture;
        const int filter = story.Pick(3), anisotropy = story.Pick(2); // with more, Mesa blurs what it draws
        story.Tell("filter %d, anisotropy %d", filter, anisotropy);
        texture.SetFilterMode(TextureFilterMode(filter));
        texture.SetAnisoLevel(anisotropy);
        texture.SetWrapModeU(TextureWrapMode(story.Pick(4)));
        texture.SetWrapModeV(TextureWrapMode(story.Pick(4)));
    },
    [](TextureWorld& world, ToldStory& story)
    {
        Tested& tested = world.PickPainted(story);
        const bool hasAll = story.Toss();
        story.Tell("%d has %s levels", world.GetNumber(tested), hasAll ? "all its" : "only those allowed");
        const int first = tested.GetFirstLevelOnDevice();
        tested.GetPainted().ChangeIgnoreMipmapLimit(hasAll);
        // The upload comes from memory, so pixels painted without Apply() reach the device now,
        // and those copied there from a render texture are lost.
        if (tested.GetFirstLevelOnDevice() != first)
            tested.device = tested.memory; // it was uploaded again
    },
    [](TextureWorld& world, ToldStory& story)
    {
        Tested& tested = world.PickPainted(story);
        story.Tell("reload %d", world.GetNumber(tested));
        tested.texture->UnloadFromGfxDevice(false);
        tested.texture->UploadToGfxDevice();
        tested.device = tested.memory;
    },
    [](TextureWorld& world, ToldStory& story)
    {
        // 0 is listed twice because copies and draws need level 0 on the device.
        const int limit = story.Pick({0, 0, 1, 2});
        story.Tell("leave out %d levels", limit);
        if (limit == Texture::GetGlobalMipmapLimit())
            return;
        Texture::SetMipmapLimitSettings(limit, {}, {});
        // Painted textures with one level, and those that ignore the limit, are not uploaded again
        // and keep what the device has.
        for (Tested& tested : world.textures)
            if (tested.texture && tested.IsPainted() && tested.device.size() > 1 &&
                !tested.texture->IgnoreMipmapLimit())
                tested.device = tested.memory; // it was uploaded again
    },
    [](TextureWorld& world, ToldStory& story)
    {
        Tested& tested = world.PickPainted(story);
        story.Tell("clone %d, in its place", world.GetNumber(tested));
        Object& clone = *CloneObject(*tested.texture);
        // Readbacks of the deleted texture may still be pending, and they have to deliver what was
        // asked for all the same.
        DeleteObjectInternal(tested.texture);
        tested.texture = static_cast<Texture*>(&clone);
        tested.device = tested.memory;
    },
    [](TextureWorld& world, ToldStory& story)
    {
        const Tested& tested = world.PickAny(story);
        const int first = tested.GetFirstLevelOnDevice();
        // Levels that were left out cannot be read: with five levels and two left out, 2 + Pick(3)
        // gives 2 to 4.
        const int mip = first + story.Pick(int(tested.device.size()) - first);
        story.Tell("look later at %d, level %d", world.GetNumber(tested), mip);
        const TestedFormat& format = story.Toss() ? *tested.format : story.Pick(kFormats);
        if (const std::optional<Level> level = Convert(tested.device[mip], *tested.format, format, false))
            world.awaited.emplace_back(tested, mip, *level, format);
    },
};

std::string PrintBytes(const std::string& bytes)
{
    std::ostringstream text;
    // Without uint8_t, a byte such as 0xFF could be negative and print as ffffffff. The width
    // holds for one number, so it is set each time.
    for (const char byte : bytes)
        text << std::hex << std::setw(2) << std::setfill('0') << int(uint8_t(byte));
    return text.str();
}

struct TextureStoriesTest : GameObjectSystem, OnAllDevices
{
    TextureStoriesTest()
    {
        GetGraphicsCaps().FinishInitialization();
        ResolveStaticVertexFormats();
        InitializeBuiltinTextures();
        SetManagerPtrInContext(kShaderNameRegistry, MakeObject<ShaderNameRegistry>());
        RenderBufferManager::Initialize();
        AddEngineShader("BlitCopy");
        // The frame stays open for all the stories, until the destructor ends it.
        GetGfxDevice()->BeginFrame();
    }
    // Undoes the constructor while there is still a device. The pool is emptied before its manager
    // shuts down, and the registry leaves the context before DestroyAllObjects() deletes it.
    ~TextureStoriesTest() override
    {
        GetGfxDevice()->EndFrame();
        RenderBufferManager::Get()->Cleanup();
        RenderBufferManager::Shutdown();
        ReleaseBlitResources();
        SetManagerPtrInContext(kShaderNameRegistry, nullptr);
        DestroyAllObjects();
        Shader::ReleaseErrorRuntimeShader();
        ClearStaticVertexFormats();
        ResetBuiltinTextures();
    }

    CapturedLog log;
};
} // namespace

TEST_P(TextureStoriesTest, MemoryAndDeviceHoldWhatScriptsPutThere)
{
    TellStories({.count = 100, .length = 25},
                [&](ToldStory& story) -> std::string
                {
                    // Each story gets a world of its own, so none starts with the textures of
                    // another.
                    TextureWorld world;
                    while (story.NextStep())
                        story.Pick(kChanges)(world, story);
                    std::ostringstream fault;
                    for (const Tested& tested : world.textures)
                    {
                        if (!tested.texture)
                            continue;
                        const Levels memory = tested.IsPainted() ? tested.ReadMemory() : Levels();
                        // Levels that a limit leaves out are skipped, and their memory is not
                        // compared either.
                        for (size_t mip = size_t(tested.GetFirstLevelOnDevice()); mip < tested.device.size(); ++mip)
                        {
                            const std::string place =
                                std::to_string(world.GetNumber(tested)) + ", level " + std::to_string(mip);
                            if (!memory.empty() && memory[mip].bytes != tested.memory[mip].bytes)
                                fault << place << ", in memory: " << PrintBytes(memory[mip].bytes) << " not "
                                      << PrintBytes(tested.memory[mip].bytes) << "\n";
                            if (Awaited seen(tested, int(mip)); !seen.IsRight())
                                fault << place << ", on the device: " << PrintBytes(seen.destination) << " not "
                                      << PrintBytes(seen.expected) << "\n";
                        }
                    }
                    for (Awaited& seen : world.awaited)
                        if (!seen.IsRight())
                            fault << "seen later: " << PrintBytes(seen.destination) << " not "
                                  << PrintBytes(seen.expected) << "\n";
                    // An empty text means that the story went well. A message in the log counts as
                    // a fault too, and taking it keeps it out of the next story.
                    return fault.str() + log.TakeText().c_str();
                });
}

INSTANTIATE_ON_ALL_DEVICES(TextureStoriesTest);
