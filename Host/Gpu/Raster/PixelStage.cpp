/*
 * Takes the pixels that a primitive covers through the depth and stencil tests, the fragment
 * function and blending, into the attachments of one layer. Draw leads the way: it tests before
 * the function if that can't alter the outcome, otherwise after it. A coverage mask with a bit per
 * sample passes through these steps and only ever loses bits; once it is empty, no color is
 * written. For slopes, RunFunction runs the function for two neighboring pixels first, and
 * GetSlopes compares their values with the pixel's own. All runs share m_Invocation, so what one
 * leaves there must be reset for the next.
 */
#include "Host/Gpu/Raster/PixelStage.h"

#include "Host/Gpu/Raster/TextureSampler.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace Host::Gpu
{
thread_local Invocation* Invocation::t_Current = nullptr;

// In the neighbors' runs this only records the value and returns zeros. In the pixel's own run the
// nth call is matched with the nth value of each neighbor, so all three runs should make their
// calls in the same order. A value of 0.25 here and 0.5 to the right gives a slope of 0.25.
Invocation::Slopes Invocation::GetSlopes(const Float4& value)
{
    if (neighbor != Neighbor::None)
    {
        (neighbor == Neighbor::Right ? valuesRight : valuesBelow).push_back(value);
        return {};
    }
    const size_t number = valueCount++;
    const auto subtract = [&](const std::vector<Float4>& others)
    {
        Float4 slope = {};
        // A neighbor that took another branch may have recorded fewer values; the slope is then 0.
        for (int i = 0; i < 4 && number < others.size(); ++i)
            slope[i] = others[number][i] - value[i];
        return slope;
    };
    return {subtract(valuesRight), subtract(valuesBelow)};
}

// The layer selects a depth plane in a volume and a slice in other textures. Both are limited to
// the last one there is: slice 2 plus layer 1 in a texture of 3 slices gives slice 2. Without a
// texture the codec stays null, by which the other methods recognize a missing target.
PixelStage::Target PixelStage::MakeTarget(const RenderPassAttachment& attachment, uint32_t layer) const
{
    if (!attachment.texture)
        return {};
    const auto& texture = static_cast<const SoftwareTexture&>(*attachment.texture);
    const bool isVolume = texture.GetType() == TextureType::Type3D;
    const uint32_t slice = std::min(attachment.slice + (isVolume ? 0 : layer), texture.GetSliceCount() - 1);
    const uint32_t plane =
        std::min(attachment.depthPlane + (isVolume ? layer : 0), texture.GetLevelSize(attachment.level).depth - 1);
    return {texture.GetImage(attachment.level, slice, {0, 0, plane}), &texture.GetCodec(), texture.GetBytesPerBlock()};
}

// NeedsSlopes is called while the members are still being initialized. It reads m_Gpu and
// m_Function, so these must stay declared before m_NeedsSlopes.
PixelStage::PixelStage(GpuState& gpu, uint32_t layer)
    : m_Gpu(gpu)
    , m_Pipeline(gpu.renderPipeline->GetDescriptor())
    , m_Function(m_Pipeline.fragmentFunction
                     ? &static_cast<const SoftwareFunction&>(*m_Pipeline.fragmentFunction).compiled
                     : nullptr)
    , m_NeedsSlopes(m_Function && NeedsSlopes())
    , m_SampleCount(m_Pipeline.sampleCount)
{
    for (uint32_t i = 0; i < kMaxColorAttachments; ++i)
        m_Colors[i] = MakeTarget(gpu.pass->colorAttachments[i], layer);
    m_Depth = MakeTarget(gpu.pass->depthAttachment, layer);
    m_Stencil = MakeTarget(gpu.pass->stencilAttachment, layer);
    m_Invocation.bindings = &gpu.bindings[size_t(Stage::Fragment)];
    // Without these results, a function that can't affect the tests need not run at all.
    m_HasResults = m_Function && (m_Function->writesMemory ||
                                  std::ranges::any_of(m_Colors, [](const Target& color) { return color.codec; }));
}

// Slopes cost two more runs per pixel, so they are avoided where possible. A function that only
// samples textures needs them to choose a mipmap level, which matters only if a bound texture has
// more than one.
bool PixelStage::NeedsSlopes() const
{
    if (m_Function->usesSlopes || !m_Function->samplesTextures)
        return m_Function->usesSlopes;
    for (const SoftwareTexture* texture : m_Gpu.bindings[size_t(Stage::Fragment)].textures)
        if (texture && texture->GetMipmapLevelCount() > 1)
            return true;
    return false;
}

// Works on 32 bits and may leave the range of a byte: 255 incremented with wrapping is 256, and 0
// decremented is all ones. The caller cuts the result to its low byte, which makes these 0 and
// 255.
static uint32_t ChangeStencil(StencilOperation operation, uint32_t value, uint32_t reference)
{
    switch (operation)
    {
    case StencilOperation::Keep:
        return value;
    case StencilOperation::Zero:
        return 0;
    case StencilOperation::Replace:
        return reference;
    case StencilOperation::IncrementClamp:
        return std::min(value + 1, 255u);
    case StencilOperation::DecrementClamp:
        return value ? value - 1 : 0;
    case StencilOperation::Invert:
        return ~value;
    case StencilOperation::IncrementWrap:
        return value + 1;
    case StencilOperation::DecrementWrap:
        return value - 1;
    }
    return value;
}

/// A codec would do, but this is asked for every sample.
static float ReadDepth(const PixelCodec& codec, const char* pixel)
{
    if (codec.kind != PixelCodec::kFloat)
        return codec.Decode(pixel)[0];
    float depth;
    memcpy(&depth, pixel, sizeof depth);
    return depth;
}

// For a float only its own four bytes are written, so a stencil behind it in the same pixel is
// kept.
static void WriteDepth(const PixelCodec& codec, float depth, char* pixel)
{
    if (codec.kind != PixelCodec::kFloat)
        codec.Encode({depth}, pixel);
    else
        memcpy(pixel, &depth, sizeof depth);
}

/// Rounds a depth as storing it would. A shape that is drawn a second time then has exactly the stored depth.
static float RoundDepth(const PixelCodec& codec, float depth)
{
    // A float is stored as it is, so there is nothing to round.
    if (codec.kind == PixelCodec::kFloat)
        return depth;
    char pixel[sizeof(uint64_t)];
    codec.Encode({depth}, pixel);
    return codec.Decode(pixel)[0];
}

// The stencil is tested first, then the depth. Exactly one of the three stencil operations is
// applied, depending on how far the sample gets. A missing attachment counts as a passed test. The
// caller makes sure that there is a depth stencil state.
bool PixelStage::TestSample(const Fragment& fragment, uint32_t sample, float depth,
                            const StencilDescriptor* stencil) const
{
    const DepthStencilDescriptor& state = m_Gpu.depthStencil->GetDescriptor();
    char* stencilPixel = nullptr;
    uint8_t old = 0;
    if (stencil && m_Stencil.codec)
    {
        // The stencil is the last byte of a pixel, even behind a depth.
        stencilPixel = m_Stencil.At(fragment.x, fragment.y, sample) + m_Stencil.codec->bytes - 1;
        old = *stencilPixel;
    }
    // Only bits in the write mask change: an old value of 0x5A, a new one of 0x33 and a mask of
    // 0x0F give 0x53.
    const auto change = [&](StencilOperation operation)
    {
        const uint32_t changed = ChangeStencil(operation, old, m_Gpu.stencilReference);
        *stencilPixel = char((old & ~stencil->writeMask) | (changed & stencil->writeMask));
    };
    // The reference is cut to 8 bits like the stored value; otherwise one of 0x101 could never
    // equal a stored 1.
    if (stencilPixel &&
        !Compare(stencil->compareFunction, m_Gpu.stencilReference & stencil->readMask & 255, old & stencil->readMask))
    {
        change(stencil->stencilFailureOperation);
        return false;
    }
    char* depthPixel = m_Depth.codec ? m_Depth.At(fragment.x, fragment.y, sample) : nullptr;
    if (depthPixel &&
        !Compare(state.depthCompareFunction, RoundDepth(*m_Depth.codec, depth), ReadDepth(*m_Depth.codec, depthPixel)))
    {
        if (stencilPixel)
            change(stencil->depthFailureOperation);
        return false;
    }
    if (stencilPixel)
        change(stencil->depthStencilPassOperation);
    if (depthPixel && state.isDepthWriteEnabled)
        WriteDepth(*m_Depth.codec, depth, depthPixel);
    return true;
}

// Returns the samples that pass. If coverage is 1011 in binary and sample 1 fails, 1001 is left.
// Without a depth stencil state, everything passes and nothing is stored.
uint32_t PixelStage::TestSamples(const Fragment& fragment, const std::array<float, kMaxSamples>& depths,
                                 uint32_t coverage, bool isFrontFacing) const
{
    if (!m_Gpu.depthStencil)
        return coverage;
    const DepthStencilDescriptor& state = m_Gpu.depthStencil->GetDescriptor();
    const auto& stencil = isFrontFacing ? state.frontFaceStencil : state.backFaceStencil;
    for (uint32_t i = 0; i < m_SampleCount; ++i)
        if (coverage >> i & 1 && !TestSample(fragment, i, depths[i], stencil ? &*stencil : nullptr))
            coverage &= ~(1u << i);
    return coverage;
}

void PixelStage::RunFunction(const Fragment& fragment, const Interpolator& interpolator)
{
    const auto run = [&](Invocation::Neighbor neighbor, float x, float y)
    {
        m_Invocation.neighbor = neighbor;
        interpolator.Fill(m_Invocation, x, y);
        m_Function->run(m_Invocation);
    };
    // Pixels are evaluated at their centers, so the neighbors' centers lie exactly one further.
    const float x = fragment.x + 0.5F;
    const float y = fragment.y + 0.5F;
    Invocation::t_Current = &m_Invocation;
    if (m_NeedsSlopes)
    {
        // The neighbors must come before the pixel itself, which reads their lists. Lists and
        // counter start empty, or values of the previous pixel would be matched.
        m_Invocation.valuesRight.clear();
        m_Invocation.valuesBelow.clear();
        m_Invocation.valueCount = 0;
        run(Invocation::Neighbor::Right, x + 1, y);
        run(Invocation::Neighbor::Below, x, y + 1);
    }
    // Reset only now, since a neighbor's run may have discarded or masked its own pixel, which
    // must not affect this one.
    m_Invocation.isDiscarded = false;
    m_Invocation.sampleMask = ~0u;
    run(Invocation::Neighbor::None, x, y);
}

void PixelStage::Draw(const Fragment& fragment, const Interpolator& interpolator, bool isFrontFacing)
{
    // If the function can't change the result of the tests, they come first.
    const bool isTestedFirst =
        !m_Function || (!m_Function->writesDepth && !m_Function->mayDiscard && !m_Pipeline.isAlphaToCoverageEnabled);
    uint32_t coverage = fragment.coverage;
    if (isTestedFirst)
        coverage = TestSamples(fragment, fragment.depths, coverage, isFrontFacing);
    // With late tests the function has to run even if it has no other results, as it decides which
    // samples count and may set their depth.
    if (!coverage || !m_Function || (isTestedFirst && !m_HasResults))
        return;

    m_Invocation.isFrontFacing = isFrontFacing;
    RunFunction(fragment, interpolator);
    coverage &= m_Invocation.sampleMask;
    if (m_Invocation.isDiscarded)
        return;
    if (m_Pipeline.isAlphaToCoverageEnabled)
    {
        // Alpha becomes a number of samples, taken from the lowest bit up: 0.5 of 4 samples is 2,
        // and (1 << 2) - 1 leaves samples 0 and 1. An alpha of 0 leaves none.
        const double alpha = std::clamp(m_Invocation.colors[0][3], 0.0, 1.0);
        coverage &= (1u << std::lround(alpha * m_SampleCount)) - 1;
    }
    if (!isTestedFirst)
    {
        // The function gives one depth for the whole pixel, which replaces the interpolated depths
        // of all samples.
        std::array<float, kMaxSamples> depths = fragment.depths;
        if (m_Function->writesDepth)
            depths.fill(std::clamp(m_Invocation.depth, 0.0F, 1.0F));
        // Coverage has been narrowed by now, so samples that the function dropped change neither
        // depth nor stencil.
        coverage = TestSamples(fragment, depths, coverage, isFrontFacing);
    }
    if (coverage)
        WriteColors(fragment, coverage);
}

static double GetFactor(BlendFactor factor, const Color& source, const Color& destination, int channel)
{
    switch (factor)
    {
    case BlendFactor::Zero:
        return 0;
    case BlendFactor::One:
        return 1;
    case BlendFactor::SourceColor:
        return source[channel];
    case BlendFactor::OneMinusSourceColor:
        return 1 - source[channel];
    case BlendFactor::SourceAlpha:
        return source[3];
    case BlendFactor::OneMinusSourceAlpha:
        return 1 - source[3];
    case BlendFactor::DestinationColor:
        return destination[channel];
    case BlendFactor::OneMinusDestinationColor:
        return 1 - destination[channel];
    case BlendFactor::DestinationAlpha:
        return destination[3];
    case BlendFactor::OneMinusDestinationAlpha:
        return 1 - destination[3];
    case BlendFactor::SourceAlphaSaturated:
        // Limits the source to the room that the destination's alpha leaves: alphas of 0.5 and
        // 0.75 give 0.25. The alpha channel itself is taken whole.
        return channel == 3 ? 1 : std::min(source[3], 1 - destination[3]);
    }
    return 0;
}

// Alpha has its own factors and operation. For a source of 0.8 with alpha 0.25 over 0.4, adding
// with SourceAlpha and OneMinusSourceAlpha gives 0.8 * 0.25 + 0.4 * 0.75 = 0.5.
static Color Blend(const PipelineColorAttachment& blending, const Color& source, const Color& destination)
{
    Color result;
    for (int i = 0; i < 4; ++i)
    {
        const bool isAlpha = i == 3;
        const double from =
            source[i] * GetFactor(isAlpha ? blending.sourceAlphaBlendFactor : blending.sourceRGBBlendFactor, source,
                                  destination, i);
        const double to = destination[i] *
                          GetFactor(isAlpha ? blending.destinationAlphaBlendFactor : blending.destinationRGBBlendFactor,
                                    source, destination, i);
        switch (isAlpha ? blending.alphaBlendOperation : blending.rgbBlendOperation)
        {
        case BlendOperation::Add:
            result[i] = from + to;
            break;
        case BlendOperation::Subtract:
            result[i] = from - to;
            break;
        case BlendOperation::ReverseSubtract:
            result[i] = to - from;
            break;
        // Min and Max compare the plain colors and ignore the factors.
        case BlendOperation::Min:
            result[i] = std::min(source[i], destination[i]);
            break;
        case BlendOperation::Max:
            result[i] = std::max(source[i], destination[i]);
            break;
        }
    }
    return result;
}

void PixelStage::WriteColors(const Fragment& fragment, uint32_t coverage) const
{
    for (uint32_t target = 0; target < kMaxColorAttachments; ++target)
    {
        const Target& to = m_Colors[target];
        const PipelineColorAttachment& state = m_Pipeline.colorAttachments[target];
        if (!to.codec || !state.writeMask)
            continue;
        Color source = m_Invocation.colors[target];
        // These formats hold 0 to 1, so the source is limited before blending, not just when
        // stored: a source of 2 with a factor of 0.5 has to contribute 0.5, not 1.
        if (to.codec->kind == PixelCodec::kUnorm || to.codec->kind == PixelCodec::kSRGB)
            for (double& channel : source)
                channel = std::clamp(channel, 0.0, 1.0);
        // Such a color replaces the pixel whole, so the old one needn't be decoded.
        const bool isPlain = !state.isBlendingEnabled && state.writeMask == kColorWriteMaskAll;
        // Clears the lowest set bit each time, so a coverage of 1010 in binary visits samples 1
        // and 3.
        for (uint32_t samples = coverage; samples; samples &= samples - 1)
        {
            char* pixel = to.At(fragment.x, fragment.y, std::countr_zero(samples));
            if (isPlain)
            {
                to.codec->Encode(source, pixel);
                continue;
            }
            // Each sample blends with its own old color; source stays unchanged for the next.
            const Color old = to.codec->Decode(pixel);
            Color color = state.isBlendingEnabled ? Blend(state, source, old) : source;
            // The bit for red, shifted right by i, is that of channel i. A channel without its bit
            // gets back its old value, even after blending.
            for (int i = 0; i < 4; ++i)
                if (!(state.writeMask & kColorWriteMaskRed >> i))
                    color[i] = old[i];
            to.codec->Encode(color, pixel);
        }
    }
}
} // namespace Host::Gpu
