/*
 * Turns a shader's program data into compiled Metal functions and keeps the pipelines built on
 * them. Load reads the header, cuts out the entry name and the source, and brings counter buffers
 * and parameters into the current form. It compiles the identity variant at once, so that a broken
 * shader shows at load and not at the first draw. Other remap variants are compiled when
 * GetFunction asks for them, and stay in m_Functions under m_Mutex. A vertex function that takes
 * patches brings its tessellation kernels along.
 */
#include "Platform/Metal/GpuProgramMetal.h"

#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/MetalCaps.h"
#include "Platform/Metal/Programs/CounterBufferUpgrade.h"
#include "Platform/Metal/Programs/MetalLibrary.h"
#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <atomic>

namespace
{
constexpr uint32_t kVertexProgramType = 23;

std::atomic<uint32_t> s_LastNumber{0};
ProfilerMarker s_GetCachedPipeline("GpuProgramMetal.GetCachedPipeline", kProfilerRender);

std::string_view View(core::string_ref text)
{
    return {text.data(), text.size()};
}

/// Returns false when the code is damaged.
bool ReadHeader(const dynamic_array<uint8_t>& code, MetalProgramHeader& header)
{
    // Data of fewer than 12 bytes leave the remaining words zero, and nothing beyond the array is
    // read. The words are the magic, the name's offset and the version.
    uint32_t words[3] = {};
    memcpy(words, code.data(), std::min(code.size(), sizeof(words)));
    // The default flags describe texts in the current form. Headers before version 3 end ahead of
    // this field, so it must start from 0, or old sources would pass as upgraded.
    header.flags = 0;
    if (words[0] != MetalProgramHeader::kMagic)
    {
        header.nameOffset = sizeof(uint32_t);
        header.version = 0;
        header.sourceOffset = words[0];
        return true;
    }
    constexpr uint32_t kSizes[] = {32, 32, 36, 40, 44, 48}; // by version
    // A version above 5 is read as 5. Version 3 copies 40 bytes, up to and including the flags, so
    // outputColorMask and the control point fields keep their defaults.
    const size_t size = kSizes[std::min<size_t>(words[2], std::size(kSizes) - 1)];
    if (code.size() < size)
        return false;
    memcpy(static_cast<void*>(&header), code.data(), size);
    return true;
}

/// "{0,1,2,3,4,5,6,7}", as the shader's text has it.
std::string WriteRemapList(uint32_t entries)
{
    std::string list = "{";
    // The lowest four bits come first: 0x76543210 gives the numbers 0 to 7 in order.
    for (int i = 0; i < 8; ++i)
        list += std::to_string(entries >> (4 * i) & 15) + (i < 7 ? "," : "}");
    return list;
}
} // namespace

/// A program that cannot be compiled says so by IsSupported.
GpuProgram* GfxDeviceMetalBase::CreateGpuProgramImpl(uint32_t programType, const dynamic_array<uint8_t>& code,
                                                     GpuProgramCreationRecord& output)
{
    if (code.empty())
        return NewWithLabel<GpuProgram>(kMemGfxDevice); // a stage that is there, and does nothing
    auto* const program = NewWithLabel<GpuProgramMetal>(
        kMemGfxDevice, programType == kVertexProgramType ? kShaderVertex : kShaderFragment);
    program->Load(code, output);
    return program;
}

GpuProgramMetal::GpuProgramMetal(ShaderType stage) : GpuProgram(int32_t(stage)), m_Number(++s_LastNumber) {}

bool GpuProgramMetal::HasStage(ShaderType stage) const
{
    if (stage == kShaderHull || stage == kShaderDomain)
        return m_Tessellation.patchKernel != nullptr;
    return int32_t(stage) == m_Kind;
}

void GpuProgramMetal::SetStageInStrides(uint32_t controlPointStride, uint32_t patchStride)
{
    const Mutex::AutoLock lock(m_Mutex);
    if (m_Tessellation.controlPointStride != controlPointStride) // draws may read it: it changes only once
        m_Tessellation.controlPointStride = controlPointStride;
    if (m_Tessellation.patchStride != patchStride)
        m_Tessellation.patchStride = patchStride;
}

/// Creates the pipeline under a marker of its own, so that the profiler shows why a frame took long.
Gpu::Ref<Gpu::RenderPipelineState> GpuProgramMetal::CreateForDraw(const MetalPipelineKey& key)
{
    const ProfilerMarker::AutoSample sample(s_GetCachedPipeline);
    return CreateRenderPipelineState(key);
}

void GpuProgramMetal::AddPipeline(const MetalPipelineKey& key)
{
    // Two jobs may both miss the key and build the same pipeline; InsertIfAbsent then settles
    // which one stays. A failure is not remembered, so the next call tries again.
    if (!HasPipeline(key))
        if (Gpu::Ref<Gpu::RenderPipelineState> pipeline = CreateRenderPipelineState(key))
            m_Pipelines.InsertIfAbsent(key, std::move(pipeline));
}

// --- Creation ---

void GpuProgramMetal::Load(const dynamic_array<uint8_t>& code, GpuProgramCreationRecord& record)
{
    const core::string_ref bytes(reinterpret_cast<const char*>(code.data()), code.size());
    const bool isWhole = ReadHeader(code, m_Header);
    const size_t nameEnd = bytes.find('\0', m_Header.nameOffset);
    // Rejects a header cut short, a source that would start at or past the end, and a name without
    // its closing zero, before substr relies on the offsets.
    if (!isWhole || m_Header.sourceOffset >= code.size() || nameEnd == bytes.npos)
    {
        LogError("The program data of shader '%s' are damaged.", record.shaderName);
        m_Failed = true;
        return;
    }
    m_EntryName = bytes.substr(m_Header.nameOffset, nameEnd - m_Header.nameOffset);
    // m_Failed may change only after this call, because GetFunction, which does the first compile,
    // gives up once it is set.
    m_Failed = !CreateFromSource(bytes.substr(m_Header.sourceOffset), record);
    if (m_Failed)
        PrintfConsole("Metal: Failed to create a program of shader '%s'\n", record.shaderName);
    if (HasFlag(kProgramFlagUsesSamplePosition) && !GetMetalCaps().supportsProgrammableSamplePositions)
        SubmitLogFormat(kWarning | kNoStackTrace, 0, __FILE__, __LINE__,
                        "%s '%s' uses GetSamplePosition, but GPU does not support programmable samples position.The "
                        "result might be different from the real sample position.",
                        m_Kind == kShaderVertex ? "Vertex Shader" : "Fragment Shader", record.shaderName);
}

bool GpuProgramMetal::CreateFromSource(core::string_ref source, GpuProgramCreationRecord& record)
{
    if (HasFlag(kProgramFlagUpgraded))
    {
        // The upper half of an index holds the counter's binding plus 1. 0x00050002 means buffer 2
        // with its counter at binding 4, so entry 2 becomes 5; an index up to 0xFFFF has no
        // counter.
        for (const GpuProgramParameters::BufferParameter& buffer : record.parameters.m_BufferParams)
            if (const uint32_t binding = buffer.index & 0xFFFF;
                buffer.index > 0xFFFF && binding < m_CounterTable.size())
                m_CounterTable[binding] = uint8_t(buffer.index >> 16);
        m_Source = source;
    }
    else
    {
        core::string error;
        // False with an empty error means that the source is taken as it is.
        if (UpgradeCounterBuffers(source, m_Source, m_CounterTable, error))
            UpgradeParameters(record);
        else
            m_Source = source;
        if (!error.empty())
        {
            PrintfConsole("%s", error.c_str());
            return false;
        }
        m_Header.flags |= kProgramFlagUpgraded;
    }
    return GetFunction(kIdentityRemapKey) != nullptr;
}

/// Gives the program parameters of its own, since the shader's know nothing of the counters.
void GpuProgramMetal::UpgradeParameters(GpuProgramCreationRecord& record)
{
    m_Parameters = GpuProgramParameters::Create(record);
    *m_Parameters = record.parameters;
    // The reverse of the loop in CreateFromSource: entry 5 for binding 2 turns index 2 into
    // 0x00050002. The OR counts on an empty upper half.
    for (GpuProgramParameters::BufferParameter& buffer : m_Parameters->m_BufferParams)
        if (const uint32_t binding = buffer.index & 0xFFFF; binding < m_CounterTable.size())
            buffer.index |= m_CounterTable[binding] << 16;
}

// No header is read here, so the defaults of MetalProgramHeader hold: the text must already keep
// counters in buffers of their own and take its remap from function constants.
bool GpuProgramMetal::CreateFromSourceText(std::string_view source, const char* entryName)
{
    m_Source = core::string_ref(source);
    m_EntryName = entryName;
    m_Failed = !GetFunction(kIdentityRemapKey);
    return !m_Failed;
}

// --- Functions ---

Gpu::Ref<Gpu::Function> GpuProgramMetal::GetFunction(RemapKey key)
{
    // Held while compiling, too, so that threads asking for the same key wait for one compile
    // instead of starting their own.
    const Mutex::AutoLock lock(m_Mutex);
    const auto found = m_Functions.find(key);
    return found != m_Functions.end() ? found->second : m_Failed ? nullptr : CreateFunctionVariant(key);
}

Gpu::Ref<Gpu::Function> GpuProgramMetal::CreateFunctionVariant(RemapKey key)
{
    std::string remapped;
    std::string_view source = View(m_Source);
    // Inputs lie in the lower 32 bits of the key and outputs in the upper, with four bits for each
    // of eight slots.
    const uint32_t inputs = uint32_t(key), outputs = uint32_t(key >> 32);
    if (!HasFlag(kProgramFlagConstantRemap) && key != kIdentityRemapKey)
    {
        remapped =
            "#define XLT_REMAP_I " + WriteRemapList(inputs) + "\n#define XLT_REMAP_O " + WriteRemapList(outputs) + "\n";
        // The defines must stand before the text. The view now points into remapped, which is
        // declared outside this block so that it lives until the compile.
        source = remapped += source;
    }
    const Gpu::Ref<Gpu::Library> library = CompileMetalLibrary(source);
    if (!library)
        return {};
    const uint32_t canFetch = GetGraphicsCaps().HasShaderCapabilities(kShaderCapsFramebufferFetch);
    const Gpu::FunctionConstantValues constants = {
        {0, {Gpu::DataType::UInt, inputs}}, {1, {Gpu::DataType::UInt, outputs}}, {2, {Gpu::DataType::Bool, canFetch}}};
    // Only fragment functions are specialised with constants. With kProgramFlagConstantRemap a
    // vertex program therefore compiles to the same code for every key.
    Gpu::Ref<Gpu::Function> function =
        GetLibraryFunction(*library, m_EntryName.c_str(), m_Kind == kShaderFragment ? &constants : nullptr);
    if (!function)
        return {};
    m_Functions.emplace(key, function);
    const bool isTessellated = m_Kind == kShaderVertex && GetMetalCaps().supportsTessellation &&
                               function->GetPatchType() != Gpu::PatchType::None;
    return isTessellated && !FindTessellationKernels(*library, *function) ? nullptr : function;
}

bool GpuProgramMetal::FindTessellationKernels(Gpu::Library& library, const Gpu::Function& function)
{
    constexpr uint32_t kThreads = 32, kMostFactor = 64;
    m_Tessellation.patchType = function.GetPatchType();
    m_Tessellation.controlPointCount = function.GetPatchControlPointCount();
    // Fills a threadgroup of 32 threads with whole patches: 3 control points give 10 patches, 4
    // give 8. The second test avoids a division by zero.
    if (m_Header.patchesPerThreadgroup == 0 && m_Tessellation.controlPointCount > 0)
        m_Header.patchesPerThreadgroup = kThreads / m_Tessellation.controlPointCount;
    // 0 stands for the most, 64. Odd factors are rounded up to even: 5 becomes 6, and 6 stays 6. A
    // call for another variant finds an even number and leaves it alone.
    m_Header.maxTessellationFactor =
        m_Header.maxTessellationFactor == 0 ? kMostFactor : (m_Header.maxTessellationFactor + 1) & ~1U;

    Gpu::Ref<Gpu::Library> patchLibrary(&library);
    if (HasFlag(kProgramFlagSplitHullKernels))
    {
        const Gpu::Ref<Gpu::Library> vertexLibrary =
            CompileMetalLibrary(View(m_Source), MetalLibraryKind::PrePatchVertex);
        patchLibrary = vertexLibrary ? CompileMetalLibrary(View(m_Source), MetalLibraryKind::Patch) : nullptr;
        if (!patchLibrary)
            return false;
        m_Tessellation.prePatchVertexKernel = GetLibraryFunction(*vertexLibrary, "prePatchVertexKernel");
    }
    // Without a kernel for patches, all of them have the same factors.
    m_Tessellation.patchKernel =
        GetLibraryFunction(*patchLibrary, "patchKernel", nullptr, !HasFlag(kProgramFlagSplitHullKernels));
    if (m_Tessellation.patchKernel)
        m_Tessellation.stepFunction = Gpu::TessellationFactorStepFunction::PerPatch;
    return true;
}
