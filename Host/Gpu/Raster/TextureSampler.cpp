#include "Host/Gpu/Raster/TextureSampler.h"

#include "Host/Gpu/Commands/CallLog.h"
#include "Host/Gpu/Memory/BlockDecoder.h"

#include <cmath>

namespace Host::Gpu
{
SamplerSettings SamplerSettings::Of(const SamplerState* state)
{
    if (!state)
        return {};
    const SamplerDescriptor& d = state->GetDescriptor();
    return {d.minFilter, d.magFilter, d.mipFilter, {d.sAddressMode, d.tAddressMode, d.rAddressMode}, d.compareFunction};
}

bool Compare(CompareFunction function, double left, double right)
{
    switch (function)
    {
    case CompareFunction::Never:
        return false;
    case CompareFunction::Less:
        return left < right;
    case CompareFunction::Equal:
        return left == right;
    case CompareFunction::LessEqual:
        return left <= right;
    case CompareFunction::Greater:
        return left > right;
    case CompareFunction::NotEqual:
        return left != right;
    case CompareFunction::GreaterEqual:
        return left >= right;
    case CompareFunction::Always:
        break;
    }
    return true;
}

TexturePoint FindCubePoint(const float (&d)[3])
{
    const float x = std::abs(d[0]);
    const float y = std::abs(d[1]);
    const float z = std::abs(d[2]);
    const auto make = [](uint32_t face, float across, float down, float along) -> TexturePoint {
        return {{(across / along + 1) / 2, (down / along + 1) / 2, 0}, face};
    };
    if (x >= y && x >= z)
        return d[0] > 0 ? make(0, -d[2], -d[1], x) : make(1, d[2], -d[1], x);
    if (y >= z)
        return d[1] > 0 ? make(2, d[0], d[2], y) : make(3, d[0], -d[2], y);
    return d[2] > 0 ? make(4, d[0], -d[1], z) : make(5, -d[0], -d[1], z);
}

/// A place beyond a face's edge is on the next face. `across` and `down` go from -1 to 1 on the face itself.
static TexturePoint FindNextFace(uint32_t face, float across, float down)
{
    switch (face)
    {
    case 0:
        return FindCubePoint({1, -down, -across});
    case 1:
        return FindCubePoint({-1, -down, across});
    case 2:
        return FindCubePoint({across, 1, down});
    case 3:
        return FindCubePoint({across, -1, -down});
    case 4:
        return FindCubePoint({across, -down, 1});
    default:
        return FindCubePoint({-across, -down, -1});
    }
}

/// Is quicker than std::floor, which looks at each call whether the processor has an instruction for it.
static int64_t Floor(float value)
{
    const auto whole = int64_t(value);
    return whole - (value < whole);
}

static uint32_t Wrap(SamplerAddressMode mode, int64_t place, int64_t size)
{
    const auto repeat = [](int64_t value, int64_t period) { return ((value % period) + period) % period; };
    switch (mode)
    {
    case SamplerAddressMode::Repeat:
        return repeat(place, size);
    case SamplerAddressMode::MirrorRepeat:
        place = repeat(place, 2 * size);
        return place < size ? place : 2 * size - 1 - place;
    case SamplerAddressMode::MirrorClampToEdge:
        place = place < 0 ? -1 - place : place;
        [[fallthrough]];
    case SamplerAddressMode::ClampToEdge:
        break;
    }
    return std::clamp<int64_t>(place, 0, size - 1);
}

static Color ReadExisting(const SoftwareTexture& texture, const Origin& pixel, uint32_t slice, uint32_t level)
{
    const PixelCodec& codec = texture.GetCodec();
    const Image image = texture.GetImage(level, slice);
    if (!codec.IsCompressed())
        return codec.Decode(image.At(texture.GetBytesPerBlock(), pixel.x, pixel.y, pixel.z));
    return DecodeBlockPixel(codec.format, image.At(codec.bytes, pixel.x / 4, pixel.y / 4, pixel.z), pixel.x % 4,
                            pixel.y % 4);
}

namespace
{
/// One level of a texture, and the pixels around a point: two along each axis that is filtered.
class LevelSampler
{
public:
    LevelSampler(const SoftwareTexture& texture, const SamplerSettings& sampler, const TexturePoint& point,
                 uint32_t level, SamplerFilter filter)
        : m_Texture(texture), m_Slice(std::min(point.slice, texture.GetSliceCount() - 1)), m_Level(level)
    {
        const Extent size = texture.GetLevelSize(level);
        const uint32_t sizes[] = {size.width, size.height, size.depth};
        const bool isFiltered = filter == SamplerFilter::Linear;
        const bool isCube = texture.GetType() == TextureType::Cube || texture.GetType() == TextureType::CubeArray;
        m_FaceSize = isCube && isFiltered ? size.width : 0;
        for (int i = 0; i < 3; ++i)
        {
            m_Pixels[i][0] = 0;
            m_SecondPart[i] = 0;
            if (sizes[i] == 1 && (m_FaceSize == 0 || i == 2))
                continue;
            const float scale = sampler.isNormalized ? sizes[i] : 1;
            // Points on an edge must not miss it by what was rounded on the way.
            constexpr float kRounding = 1 / 8192.0F;
            const float place = point.coordinates[i] * scale - (isFiltered ? 0.5F : -kRounding);
            const int64_t begin = std::abs(place) < 1e9F ? Floor(place) : 0;
            const SamplerAddressMode mode = isCube ? SamplerAddressMode::ClampToEdge : sampler.addressModes[i];
            m_Pixels[i][0] = m_FaceSize ? begin : Wrap(mode, begin, sizes[i]);
            if (!isFiltered)
                continue;
            m_Pixels[i][1] = m_FaceSize ? begin + 1 : Wrap(mode, begin + 1, sizes[i]);
            m_SecondPart[i] = place - begin;
        }
    }

    /// Returns the mean of the function's results for all pixels, weighted by how near they are.
    template <class Function>
    Color GetMean(const Function& function) const
    {
        Color sum = {};
        for (int i = 0; i < 8; ++i)
        {
            const int x = i & 1;
            const int y = i >> 1 & 1;
            const int z = i >> 2;
            if ((x && !m_SecondPart[0]) || (y && !m_SecondPart[1]) || (z && !m_SecondPart[2]))
                continue;
            const float weight = (x ? m_SecondPart[0] : 1 - m_SecondPart[0]) *
                                 (y ? m_SecondPart[1] : 1 - m_SecondPart[1]) *
                                 (z ? m_SecondPart[2] : 1 - m_SecondPart[2]);
            const Color color = function(Read(m_Pixels[0][x], m_Pixels[1][y], m_Pixels[2][z]));
            for (int channel = 0; channel < 4; ++channel)
                sum[channel] += color[channel] * weight;
        }
        return sum;
    }

private:
    bool IsOnFace(int32_t pixel) const { return pixel >= 0 && pixel < m_FaceSize; }

    Color Read(int32_t x, int32_t y, int32_t z) const
    {
        if (m_FaceSize == 0 || (IsOnFace(x) && IsOnFace(y)))
            return ReadExisting(m_Texture, {uint32_t(x), uint32_t(y), uint32_t(z)}, m_Slice, m_Level);
        return IsOnFace(x) || IsOnFace(y) ? ReadBeside(x, y) : ReadCorner(x, y);
    }

    /// Reads the corner of a face. Three faces meet there, and each stands for a third of the pixel that isn't there.
    Color ReadCorner(int32_t x, int32_t y) const
    {
        const int32_t last = m_FaceSize - 1;
        Color mean = {};
        for (const Color& color : {Read(std::clamp(x, 0, last), std::clamp(y, 0, last), 0),
                                   ReadBeside(x, std::clamp(y, 0, last)), ReadBeside(std::clamp(x, 0, last), y)})
            for (int channel = 0; channel < 4; ++channel)
                mean[channel] += color[channel] / 3;
        return mean;
    }

    /// Reads a pixel just across an edge of this face. It lies on the next face, and touches this one's pixel.
    Color ReadBeside(int32_t x, int32_t y) const
    {
        const auto place = [this](int32_t pixel)
        {
            constexpr float kAcross = 1 + 1e-5F;
            return std::clamp((2 * float(pixel) + 1) / float(m_FaceSize) - 1, -kAcross, kAcross);
        };
        const TexturePoint next = FindNextFace(m_Slice % 6, place(x), place(y));
        const auto pixel = [&](int axis)
        { return std::min(uint32_t(next.coordinates[axis] * float(m_FaceSize)), uint32_t(m_FaceSize) - 1); };
        return ReadExisting(m_Texture, {pixel(0), pixel(1), 0}, m_Slice / 6 * 6 + next.slice, m_Level);
    }

    const SoftwareTexture& m_Texture;
    const uint32_t m_Slice;
    const uint32_t m_Level;
    int32_t m_FaceSize; ///< of a cube that is filtered across its edges; else 0
    int32_t m_Pixels[3][2];
    float m_SecondPart[3];
};
} // namespace

/// Returns whether the texture can be read, and reports it if not.
static bool CanRead(const SoftwareTexture& texture)
{
    const bool canRead = !texture.GetCodec().IsCompressed() || CanDecodeBlocks(texture.GetPixelFormat());
    if (!canRead)
        Fault("the GPU layer can't look into the compressed texture \"%s\" of format %u", texture.label.c_str(),
              uint32_t(texture.GetPixelFormat()));
    return canRead;
}

template <class Function>
static Color SampleLevels(const SoftwareTexture* texture, const SamplerSettings& sampler, const TexturePoint& point,
                          const Function& function)
{
    if (!texture || !CanRead(*texture))
        return {};
    const float last = texture->GetMipmapLevelCount() - 1;
    const float level = sampler.mipFilter == SamplerMipFilter::NotMipmapped ? 0 : std::clamp(point.level, 0.0F, last);
    const SamplerFilter filter = point.level > 0 ? sampler.minFilter : sampler.magFilter;
    const auto sample = [&](uint32_t at)
    { return LevelSampler(*texture, sampler, point, at, filter).GetMean(function); };
    if (sampler.mipFilter != SamplerMipFilter::Linear || level == std::floor(level))
        return sample(uint32_t(level + 0.5F));
    Color color = sample(uint32_t(level));
    const Color smaller = sample(uint32_t(level) + 1);
    for (int channel = 0; channel < 4; ++channel)
        color[channel] += (smaller[channel] - color[channel]) * (level - std::floor(level));
    return color;
}

Color SampleTexture(const SoftwareTexture* texture, const SamplerSettings& sampler, const TexturePoint& point)
{
    return SampleLevels(texture, sampler, point, [](const Color& color) { return color; });
}

float CompareTexture(const SoftwareTexture* texture, const SamplerSettings& sampler, const TexturePoint& point,
                     float reference)
{
    return SampleLevels(texture, sampler, point,
                        [&](const Color& color)
                        { return Color{Compare(sampler.compareFunction, reference, color[0]) ? 1.0 : 0.0}; })[0];
}

static bool Contains(const SoftwareTexture* texture, const Origin& pixel, uint32_t slice, uint32_t level)
{
    if (!texture || level >= texture->GetMipmapLevelCount() || slice >= texture->GetSliceCount())
        return false;
    const Extent size = texture->GetLevelSize(level);
    return pixel.x < size.width && pixel.y < size.height && pixel.z < size.depth;
}

Color ReadPixel(const SoftwareTexture* texture, const Origin& pixel, uint32_t slice, uint32_t level)
{
    const bool isThere = Contains(texture, pixel, slice, level) && CanRead(*texture);
    return isThere ? ReadExisting(*texture, pixel, slice, level) : Color{};
}

void WritePixel(SoftwareTexture* texture, const Origin& pixel, uint32_t slice, uint32_t level, const Color& color)
{
    if (!Contains(texture, pixel, slice, level))
        return;
    if (!(texture->GetUsage() & kTextureUsageShaderWrite))
        return Fault("a shader writes into the texture \"%s\", which is not made for it", texture->label.c_str());
    texture->GetCodec().Encode(
        color, texture->GetImage(level, slice).At(texture->GetBytesPerBlock(), pixel.x, pixel.y, pixel.z));
}
} // namespace Host::Gpu
