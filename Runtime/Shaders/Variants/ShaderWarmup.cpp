/*
 * Gets shader programs finished ahead of time by drawing a triangle with them under an empty
 * scissor rectangle. A ShaderWarmup changes the device's matrices and scissor for as long as it
 * lives and owns the triangle. Its Draw applies a pass with the given keywords, and the nested
 * class then issues the draw calls or, on some Metal devices, hands over a description of the
 * pipeline. WarmupShaders runs this over the variants of whole shaders and visits shared passes
 * and programs once. Without a usable device there is no triangle, so CanDraw has to be asked
 * before Draw.
 */
#include "Runtime/Shaders/Variants/ShaderWarmup.h"

#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/GfxDevice/GpuProgramWarmupRecord.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/InstancedDraws.h"
#include "Runtime/Graphics/StaticVertexFormat.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Programs/ShaderProgram.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>
#include <set>

static ProfilerMarker s_WarmupAllShaders("Shader.WarmupAllShaders", kProfilerLoading);
// The 3 sets two neighbouring bits, for the first texture coordinate and the channel after it.
static StaticVertexFormat s_DefaultFormat(1 << kChannelPosition | 1 << kChannelNormal | 1 << kChannelTangent |
                                          3 << kChannelTexCoord0);

const VertexFormat& GetDefaultWarmupFormat()
{
    return *s_DefaultFormat.Get();
}

/// Its corners lie in one point, for all streams of the format.
class ShaderWarmup::Triangle
{
public:
    Triangle(GfxDevice& device, const VertexFormat& format) : m_Device(device), m_Format(format)
    {
        // The stride of a stream is where its furthest channel ends: one at offset 12 that takes
        // 12 bytes makes it 24. A stream without channels keeps 0.
        for (const ChannelInfo& channel : format.GetLayout().channels)
            if (channel.IsPresent())
                m_Strides[channel.stream] = std::max(m_Strides[channel.stream], channel.offset + channel.GetSize());
        // One buffer serves all streams, so it has room for three vertices of the widest: 3 * 24 =
        // 72 bytes for a stride of 24. The lower limit of 4 keeps it from being empty for a format
        // without channels.
        const uint32_t largest = std::max(*std::max_element(m_Strides, std::end(m_Strides)), 4U);
        const dynamic_array<uint8_t> zeros(size_t(3) * largest, 0, kMemTempAlloc);
        m_Vertices = device.CreateAndInitBuffer(
            {.size = zeros.size(), .stride = largest, .target = kGfxBufferVertex, .isNotCounted = true}, zeros.data());
    }
    // A copy would delete the same buffer a second time.
    Triangle(const Triangle&) = delete;
    ~Triangle() { m_Device.DeleteBuffer(m_Vertices); }

    void Draw(const ShaderVariants& variants, uint32_t channels, uint32_t instanceCount) const
    {
        uint32_t streamCount = m_Format.GetStreamCount();
        // One place more than a format has streams, for the default stream that may follow them.
        GfxBuffer* streams[kMaxStreams + 1];
        uint32_t strides[kMaxStreams + 1];
        std::fill_n(streams, streamCount, m_Vertices);
        std::copy_n(m_Strides, streamCount, strides);
        bool usesDefaultStream;
        VertexDeclaration* const declaration = m_Format.GetVertexDeclaration(m_Device, channels, usesDefaultStream);
        // The default stream goes behind those of the format: after two of them it gets index 2,
        // and the count becomes 3.
        if (GfxBuffer* const defaults = usesDefaultStream ? m_Device.GetDefaultVertexBuffer(0) : nullptr)
        {
            streams[streamCount] = defaults;
            strides[streamCount++] = defaults->GetDesc().stride;
        }
        // This branch returns without a draw call, and the instance count has no part in the
        // record.
        if (m_Device.GetRenderer() == kGfxDeviceMetal && GetGraphicsCaps().HasAsyncPSOCreation())
        {
            // Jobs make the pipeline, while the game goes on.
            GpuProgramWarmupRecord record;
            record.vertexProgram = GetProgram(variants, kShaderVertex);
            record.fragmentProgram = GetProgram(variants, kShaderFragment);
            record.declaration = declaration;
            // With the default stream there can be one more than the format's limit, so the count
            // is cut to what the record holds.
            record.streamCount = std::min<uint32_t>(streamCount, std::size(record.strides));
            std::copy_n(strides, record.streamCount, record.strides);
            m_Device.CreateGpuProgramParams(record);
            return;
        }
        const DrawBuffersRange range = {.vertexCount = 3, .instanceCount = instanceCount};
        m_Device.DrawBuffersWithArgs(nullptr, 0, streams, strides, uint16_t(streamCount), &range, 1, declaration);
    }

private:
    static constexpr uint32_t kMaxStreams = DrawMeshData::kMaxStreams;

    // Null for a stage that the variant doesn't have.
    static GpuProgram* GetProgram(const ShaderVariants& variants, ShaderType stage)
    {
        return variants[stage] ? variants[stage]->GetGpuProgram() : nullptr;
    }

    GfxDevice& m_Device;
    // Only a reference, so the format has to outlive the triangle.
    const VertexFormat& m_Format;
    GfxBuffer* m_Vertices;
    uint32_t m_Strides[kMaxStreams] = {};
};

// The initializers note the scissor before the body changes it. When the body returns early,
// nothing on the device has been changed here, and the null triangle tells the destructor so.
ShaderWarmup::ShaderWarmup(GfxDevice& device, const VertexFormat& format)
    : m_Device(device)
    , m_Frame(device)
    , m_Matrices(device)
    , m_WasScissorEnabled(device.IsScissorEnabled())
    , m_ScissorRect(device.GetScissorRect())
{
    if (!m_Frame.IsDeviceReady() || device.GetRenderer() == kGfxDeviceNull)
        return;
    LoadFullScreenOrthoMatrix(device);
    device.SetScissorRect(RectInt(0, 0, 0, 0)); // some shaders fill the screen whatever the vertices are
    m_Triangle = NewWithLabel<Triangle>(kMemTempAlloc, device, format);
}

// Runs before the members are destroyed, so the triangle goes and the scissor comes back while
// m_Frame still exists.
ShaderWarmup::~ShaderWarmup()
{
    if (!m_Triangle)
        return;
    DeleteWithLabel(m_Triangle, kMemTempAlloc);
    if (m_WasScissorEnabled)
        m_Device.SetScissorRect(m_ScissorRect);
    else
        m_Device.DisableScissor();
}

/// Devices that make a program again for each length of the arrays see all lengths.
template <class Function>
static void ForEachInstanceCount(const InstancingLayout& layout, Function function)
{
    const uint32_t limit = layout.GetMaxInstanceCount();
    // Here the length of the arrays makes no new program, so one short draw is enough, cut to what
    // the layout allows.
    if (!GetInstancingCapabilities().isAllocatedInSteps)
        return function(std::min(InstancingCapabilities::kShortestArray, limit));
    // Asking for one instance more than the last length leads to the next length. The loop ends
    // only because GetArraySize returns at least what it is asked for.
    for (uint32_t count = 0; count < limit;)
        function(count = layout.GetArraySize(count + 1));
}

bool ShaderWarmup::Draw(Shader& shader, ShaderPass& pass, const ShaderKeywordSet& keywords, int32_t subShaderIndex,
                        int32_t passIndex)
{
    // The set must have its keyword space by now, since it is used without a check.
    const LocalKeywordSpace& space = *keywords.GetSpace();
    if (pass.GetType() != kPassTypeNormal || space.IsGlobalKeywordEnabled(kBuiltinKeywordWeldInstancingOn, keywords) ||
        space.IsGlobalKeywordEnabled(kBuiltinKeywordProceduralInstancingOn, keywords))
        return false;
    ShaderVariants variants;
    // Picks the programs for these keywords and puts them into variants. The returned channels
    // later decide the vertex declaration.
    const uint32_t channels = pass.ApplyPass({.properties = shader.GetRuntimeShader()->GetDefaultProperties(),
                                              .globalProperties = GetGlobalShaderProperties(),
                                              .keywords = keywords,
                                              .shader = &shader,
                                              .subShaderIndex = subShaderIndex,
                                              .passIndex = passIndex,
                                              .outVariants = &variants});
    if (channels == ShaderPass::kCannotBeApplied)
        return false;

    // Unless all the conditions below hold, the layout stays without instances and a single plain
    // draw follows.
    InstancingLayout layout;
    if (pass.HasInstancingVariant() && IsGPUInstancingEnabled() &&
        space.IsGlobalKeywordEnabled(kBuiltinKeywordInstancingOn, keywords))
    {
        const GpuProgramParameters* programs[kShaderTypeCount] = {};
        // Stages without a program stay null in the array.
        for (uint32_t stage = 0; stage < kShaderTypeCount; ++stage)
            if (variants[stage] && variants[stage]->GetGpuProgram())
                programs[stage] = variants[stage]->GetGpuProgram()->GetParameters();
        layout.Build(programs);
    }
    if (!layout.IsInstanced())
    {
        m_Triangle->Draw(variants, channels, 1);
        return true;
    }
    InstanceBuffers buffers(m_Device, layout);
    ForEachInstanceCount(layout,
                         [&](uint32_t count)
                         {
                             // Has to come before each draw, as the buffers are prepared for this
                             // very count.
                             PrepareSinglePassInstanceBuffers(buffers, layout, count);
                             m_Triangle->Draw(variants, channels, count);
                         });
    return true;
}

// --- All variants of shaders ---

/// The stage that tells the variants apart best. Null when there is none.
static const ShaderProgram* GetProgramWithMostVariants(const ShaderPass& pass)
{
    const ShaderProgram* const vertex = pass.GetState().GetProgram(kShaderVertex);
    const ShaderProgram* const fragment = pass.GetState().GetProgram(kShaderFragment);
    if (!vertex || !fragment)
        return vertex ? vertex : fragment;
    // When both have equally many, the fragment program is taken.
    return vertex->GetVariants().size() > fragment->GetVariants().size() ? vertex : fragment;
}

WarmedUpShaders WarmupShaders(std::span<Shader* const> shaders, const VertexFormat& format)
{
    WarmedUpShaders result;
    ShaderWarmup warmup(*GetGfxDevice(), format);
    if (!warmup.CanDraw())
        return result;
    std::set<const void*> done; // passes and programs, which shaders share
    const auto warmUpPass = [&](ShaderPass& pass)
    {
        // Shaders can share a pass, so its owner may be another shader than the one whose passes
        // are being visited. Keywords and properties have to come from the owner.
        Shader* const owner = pass.GetOwner();
        if (pass.GetType() != kPassTypeNormal || !owner || !done.insert(&pass).second)
            return;
        const ShaderProgram* const program = GetProgramWithMostVariants(pass);
        // A pass with neither a vertex nor a fragment program counts as one variant, though
        // nothing is drawn for it.
        if (!program)
            ++result.variantCount;
        else if (done.insert(program).second)
            for (const ShaderSubProgram* variant : program->GetVariants())
            {
                ShaderKeywordSet keywords(variant->GetKeywords(), kMemTempAlloc);
                // Draw looks up the built-in keywords through this space, so it must be set first.
                keywords.SetSpace(&owner->GetKeywordSpace());
                // Adds 1 for a variant that was drawn and 0 for one that Draw turned down.
                result.variantCount += warmup.Draw(*owner, pass, keywords, -1, -1);
            }
    };
    for (const Shader* const shader : shaders)
    {
        const RuntimeShader* const runtime = shader->GetRuntimeShader();
        if (!runtime)
            continue;
        // Counts the shader even if all its passes were already done for another one.
        ++result.shaderCount;
        for (uint32_t i = 0; i < runtime->GetSubShaderCount(); ++i)
            for (const SubShader::PassEntry& entry : runtime->GetSubShader(i).GetPasses())
                warmUpPass(*entry.pass);
    }
    return result;
}

void WarmupAllShaders()
{
    const ProfilerMarker::AutoSample sample(s_WarmupAllShaders);
    const double start = GetTimeSinceStartup();
    const dynamic_array<Shader*> shaders = FindAllObjects<Shader>();
    // If the device cannot draw, both counts are 0 and the line in the log says so.
    const WarmedUpShaders warmedUp = WarmupShaders(shaders, GetDefaultWarmupFormat());
    PrintfConsole("Shader warmup: %i shaders %i combinations %.3fs\n", warmedUp.shaderCount, warmedUp.variantCount,
                  GetTimeSinceStartup() - start);
}
