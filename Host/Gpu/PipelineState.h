/*
 * Describes render and compute pipelines, depth and stencil tests and samplers, and the counted
 * objects that carry these descriptions. A caller fills in a plain descriptor; a state object
 * keeps one and hands it out by const reference. The state classes have no setters, so a derived
 * class has to fill in their protected members. The attribute fetcher reads the vertex
 * descriptions directly and relies on the numbers in VertexFormat.
 */
#pragma once

#include "Host/Gpu/Library.h"
#include "Host/Gpu/PixelFormat.h"

#include <array>

namespace Host::Gpu
{
/// The number of buffers that one stage of a shader can have, and so of vertex attributes.
constexpr uint32_t kMaxBufferBindings = 31;
constexpr uint32_t kMaxColorAttachments = 8;

// The numbers matter: the attribute fetcher finds the codec of Float3 by stepping two on from
// Float, 28 to 30. So the formats of one group must stay in order of their component count, and
// each value must stay below 64, the size of the fetcher's table.
enum class VertexFormat : uint8_t
{
    Invalid = 0,
    UChar2,
    UChar3,
    UChar4,
    Char2,
    Char3,
    Char4,
    UChar2Normalized,
    UChar3Normalized,
    UChar4Normalized,
    Char2Normalized,
    Char3Normalized,
    Char4Normalized,
    UShort2,
    UShort3,
    UShort4,
    Short2,
    Short3,
    Short4,
    UShort2Normalized,
    UShort3Normalized,
    UShort4Normalized,
    Short2Normalized,
    Short3Normalized,
    Short4Normalized,
    Half2,
    Half3,
    Half4,
    Float,
    Float2,
    Float3,
    Float4,
    Int,
    Int2,
    Int3,
    Int4,
    UInt,
    UInt2,
    UInt3,
    UInt4,
    // The small formats with one component stand outside the runs above, which end at UInt4 = 39,
    // so the fetcher enters them in its table one by one.
    UChar = 45,
    Char = 46,
    UShort = 49,
    Short = 50,
    Half = 53
};

/// Tells when a buffer goes on to its next element.
enum class StepFunction : uint8_t
{
    Constant,
    PerVertex,
    PerInstance,
    PerPatch,
    PerPatchControlPoint,
    ThreadPositionInGridX,
    ThreadPositionInGridY,
    ThreadPositionInGridXIndexed,
    ThreadPositionInGridYIndexed
};

struct VertexAttribute
{
    VertexFormat format = VertexFormat::Invalid; ///< Invalid: there is no such attribute
    uint32_t offset = 0;
    // Picks both the layout and the bound buffer, so it must be below kMaxBufferBindings.
    uint32_t bufferIndex = 0;
};

struct VertexBufferLayout
{
    uint32_t stride = 0; ///< 0: there is no such buffer
    StepFunction stepFunction = StepFunction::PerVertex;
    // The attribute fetcher reads it only for PerInstance: at 2, instances 0 and 1 share an
    // element. There, 0 acts as 1.
    uint32_t stepRate = 1;
};

/// How attributes lie in buffers.
struct VertexDescriptor
{
    std::array<VertexAttribute, kMaxBufferBindings> attributes;
    std::array<VertexBufferLayout, kMaxBufferBindings> layouts; ///< by buffer index
};

enum class IndexType : uint8_t
{
    UInt16,
    UInt32
};

/// Describes the elements that the threads of a kernel read, one for each thread.
struct StageInputDescriptor : VertexDescriptor
{
    IndexType indexType = IndexType::UInt16;
    uint32_t indexBufferIndex = 0; ///< only read by the indexed step functions
};

enum class BlendFactor : uint8_t
{
    Zero,
    One,
    SourceColor,
    OneMinusSourceColor,
    SourceAlpha,
    OneMinusSourceAlpha,
    DestinationColor,
    OneMinusDestinationColor,
    DestinationAlpha,
    OneMinusDestinationAlpha,
    // For colours this is min(source alpha, 1 - destination alpha), for alpha it is 1: alphas of
    // 0.75 and 0.5 give 0.5.
    SourceAlphaSaturated
};

enum class BlendOperation : uint8_t
{
    Add,
    Subtract,
    ReverseSubtract,
    // Min and Max compare the colours as they are, without the blend factors.
    Min,
    Max
};

// Single bits that can be combined, with red the highest: red and alpha together are 8 | 1 = 9.
enum ColorWriteMask : uint8_t
{
    kColorWriteMaskAlpha = 1,
    kColorWriteMaskBlue = 2,
    kColorWriteMaskGreen = 4,
    kColorWriteMaskRed = 8,
    kColorWriteMaskAll = 15
};

struct PipelineColorAttachment
{
    PixelFormat pixelFormat = PixelFormat::Invalid;
    uint8_t writeMask = kColorWriteMaskAll;
    bool isBlendingEnabled = false;
    BlendOperation rgbBlendOperation = BlendOperation::Add;
    BlendOperation alphaBlendOperation = BlendOperation::Add;
    // With these defaults, blending gives source * 1 + destination * 0, the same as no blending.
    BlendFactor sourceRGBBlendFactor = BlendFactor::One;
    BlendFactor sourceAlphaBlendFactor = BlendFactor::One;
    BlendFactor destinationRGBBlendFactor = BlendFactor::Zero;
    BlendFactor destinationAlphaBlendFactor = BlendFactor::Zero;
};

enum class PrimitiveTopologyClass : uint8_t
{
    Unspecified,
    Point,
    Line,
    Triangle
};

enum class TessellationFactorStepFunction : uint8_t
{
    Constant,
    PerPatch,
    PerInstance,
    PerPatchAndPerInstance
};

/// How a tessellator divides patches. Its factors are 16-bit floats.
struct TessellationDescriptor
{
    uint32_t partitionMode = 0;
    uint32_t outputWindingOrder = 0;
    uint32_t maxFactor = 16;
    bool isFactorScaleEnabled = false;
    TessellationFactorStepFunction factorStepFunction = TessellationFactorStepFunction::Constant;
};

struct RenderPipelineDescriptor
{
    std::string label;
    // The Refs keep both functions alive as long as a copy of the descriptor exists, and so as
    // long as the pipeline state that holds one.
    Ref<Function> vertexFunction;
    Ref<Function> fragmentFunction;
    VertexDescriptor vertexDescriptor;
    std::array<PipelineColorAttachment, kMaxColorAttachments> colorAttachments;
    PixelFormat depthAttachmentPixelFormat = PixelFormat::Invalid;
    PixelFormat stencilAttachmentPixelFormat = PixelFormat::Invalid;
    uint32_t sampleCount = 1;
    bool isAlphaToCoverageEnabled = false;
    bool isRasterizationEnabled = true;
    PrimitiveTopologyClass inputPrimitiveTopology = PrimitiveTopologyClass::Unspecified;
    TessellationDescriptor tessellation;
};

/// Shaders and all that is compiled with them. Making one is slow: keep it.
class RenderPipelineState : public Object
{
public:
    const RenderPipelineDescriptor& GetDescriptor() const { return m_Descriptor; }

protected:
    RenderPipelineDescriptor m_Descriptor;
};

struct ComputePipelineDescriptor
{
    std::string label;
    Ref<Function> computeFunction;
    uint32_t maxTotalThreadsPerThreadgroup = 0; ///< 0: what the device can do
    std::optional<StageInputDescriptor> stageInputDescriptor;
};

class ComputePipelineState : public Object
{
public:
    const ComputePipelineDescriptor& GetDescriptor() const { return m_Descriptor; }
    uint32_t GetMaxTotalThreadsPerThreadgroup() const { return m_MaxTotalThreadsPerThreadgroup; }

protected:
    ComputePipelineDescriptor m_Descriptor;
    // Kept apart from the descriptor, where 0 stands for the device's limit. A derived class must
    // set the real number here, or the getter returns 0.
    uint32_t m_MaxTotalThreadsPerThreadgroup = 0;
};

// The new value stands on the left and the stored one on the right: as a depth test, Less passes
// 0.3 over a stored 0.5.
enum class CompareFunction : uint8_t
{
    Never,
    Less,
    Equal,
    LessEqual,
    Greater,
    NotEqual,
    GreaterEqual,
    Always
};

enum class StencilOperation : uint8_t
{
    Keep,
    Zero,
    Replace,
    // Clamping stops at the end of the range and wrapping goes round: an 8-bit 255 stays 255 here,
    // but becomes 0 with IncrementWrap.
    IncrementClamp,
    DecrementClamp,
    Invert,
    IncrementWrap,
    DecrementWrap
};

// The defaults pass every value and keep what is stored, so a face left at them changes nothing.
struct StencilDescriptor
{
    CompareFunction compareFunction = CompareFunction::Always;
    StencilOperation stencilFailureOperation = StencilOperation::Keep;
    StencilOperation depthFailureOperation = StencilOperation::Keep;
    StencilOperation depthStencilPassOperation = StencilOperation::Keep;
    uint32_t readMask = ~0u;
    uint32_t writeMask = ~0u;
};

struct DepthStencilDescriptor
{
    std::string label;
    CompareFunction depthCompareFunction = CompareFunction::Always;
    bool isDepthWriteEnabled = false;
    std::optional<StencilDescriptor> frontFaceStencil;
    std::optional<StencilDescriptor> backFaceStencil;
};

class DepthStencilState : public Object
{
public:
    const DepthStencilDescriptor& GetDescriptor() const { return m_Descriptor; }

protected:
    DepthStencilDescriptor m_Descriptor;
};

enum class SamplerFilter : uint8_t
{
    Nearest,
    Linear
};

enum class SamplerMipFilter : uint8_t
{
    NotMipmapped,
    Nearest,
    Linear
};

enum class SamplerAddressMode : uint8_t
{
    ClampToEdge,
    // Mirrors once about 0, then clamps: -0.25 reads at 0.25, and -3 at the edge, 1.
    MirrorClampToEdge,
    Repeat,
    MirrorRepeat
};

struct SamplerDescriptor
{
    std::string label;
    SamplerFilter minFilter = SamplerFilter::Nearest;
    SamplerFilter magFilter = SamplerFilter::Nearest;
    SamplerMipFilter mipFilter = SamplerMipFilter::NotMipmapped;
    uint32_t maxAnisotropy = 1;
    SamplerAddressMode sAddressMode = SamplerAddressMode::ClampToEdge;
    SamplerAddressMode tAddressMode = SamplerAddressMode::ClampToEdge;
    SamplerAddressMode rAddressMode = SamplerAddressMode::ClampToEdge;
    CompareFunction compareFunction = CompareFunction::Never; ///< for shaders that compare depths
};

class SamplerState : public Object
{
public:
    const SamplerDescriptor& GetDescriptor() const { return m_Descriptor; }

protected:
    SamplerDescriptor m_Descriptor;
};
} // namespace Host::Gpu
