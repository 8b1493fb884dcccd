#pragma once

#include "Host/Gpu/Raster/VertexStage.h"

namespace Host::Gpu
{
constexpr uint32_t kMaxSamples = 8;

/// Gives the inputs of the fragment function at a place of the target.
class Interpolator
{
public:
    virtual void Fill(Invocation& invocation, float x, float y) const = 0;
};

/// A pixel that a primitive covers, wholly or in part.
struct Fragment
{
    uint32_t x;
    uint32_t y;
    uint32_t coverage; ///< a bit for each sample
    std::array<float, kMaxSamples> depths;
};

/// Runs the fragment function, and puts its results into the targets of one layer.
class PixelStage
{
public:
    PixelStage(GpuState& gpu, uint32_t layer);

    uint32_t GetSampleCount() const { return m_SampleCount; }
    PixelFormat GetDepthFormat() const { return m_Pipeline.depthAttachmentPixelFormat; }
    void Draw(const Fragment& fragment, const Interpolator& interpolator, bool isFrontFacing);

private:
    struct Target
    {
        Image image = {};
        const PixelCodec* codec = nullptr; // null: there is none
        uint32_t bytesPerPixel = 0;        // of all its samples

        char* At(uint32_t x, uint32_t y, uint32_t sample) const
        {
            return image.At(bytesPerPixel, x, y, 0) + sample * codec->bytes;
        }
    };
    Target MakeTarget(const RenderPassAttachment& attachment, uint32_t layer) const;

    uint32_t TestSamples(const Fragment& fragment, const std::array<float, kMaxSamples>& depths, uint32_t coverage,
                         bool isFrontFacing) const;
    bool TestSample(const Fragment& fragment, uint32_t sample, float depth, const StencilDescriptor* stencil) const;
    void RunFunction(const Fragment& fragment, const Interpolator& interpolator);
    bool NeedsSlopes() const;
    void WriteColors(const Fragment& fragment, uint32_t coverage) const;

    const GpuState& m_Gpu;
    const RenderPipelineDescriptor& m_Pipeline;
    const CompiledFunction* m_Function; // null: only depths are drawn
    const bool m_NeedsSlopes;
    bool m_HasResults; // beside depths
    uint32_t m_SampleCount = 1;
    std::array<Target, kMaxColorAttachments> m_Colors;
    Target m_Depth;
    Target m_Stencil;
    Invocation m_Invocation;
};
} // namespace Host::Gpu
