/*
 * Makes the programs that kernels run with, one for each combination of keywords that is asked
 * for. GetProgram combines the shader's keywords with the global ones and looks among the kernel's
 * programs; if it finds none, CreateProgram picks the variant, has CanRun compare it with the
 * device, creates the handle and lets Resolve match the constant buffers with their layouts. What
 * the device can't run is kept as a program without a handle, so that it isn't tried again at each
 * dispatch.
 */
#include "Runtime/Shaders/Compute/ComputeProgram.h"

#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"

#include <bit>

/// The names of features that shaders require, by the bits of the device's capabilities. Some have two names.
static constexpr struct
{
    // The position of the bit, not a mask: 14 is tested as missing >> 14 & 1. Positions go beyond
    // 31, so the masks must have 64 bits.
    uint8_t bit;
    const char* name;
} kRequirements[] = {{1, "interpolators10"},
                     {2, "interpolators32"},
                     {3, "mrt4"},
                     {5, "derivatives"},
                     {6, "sampleLOD"},
                     {7, "fragCoord"},
                     {9, "interpolators15"},
                     {9, "integers"},
                     {10, "2darray"},
                     {11, "instancing"},
                     {12, "geometry"},
                     {13, "cubearray"},
                     {14, "compute"},
                     {15, "randomWrite"},
                     {15, "uav"},
                     {16, "tessHW"},
                     {17, "tessellation"},
                     {18, "sparsetex"},
                     {19, "framebufferfetch"},
                     {19, "fbfetch"},
                     {4, "mrt8"},
                     {20, "msaatex"},
                     {21, "setrtarrayindexfromanyshader"},
                     {22, "wavebasic"},
                     {23, "wavevote"},
                     {24, "waveballot"},
                     {25, "wavemath"},
                     {26, "wavemultiprefix"},
                     {27, "quadshuffle"},
                     {28, "int64"},
                     {29, "native16bit"},
                     {30, "barycentrics"},
                     {32, "int64bufferatomics"},
                     {33, "int64groupsharedatomics"}};

/// Returns null when there is none for the keywords. A program that the device can't run stays without a handle.
ComputeShader::Program* ComputeShader::GetProgram(uint32_t index, const GlobalShaderProperties& globals,
                                                  bool reportsErrors)
{
    Kernel& kernel = m_Kernels[index];
    ShaderKeywordSet keywords(m_KeywordSpace, kMemTempAlloc);
    m_KeywordSpace.CombineWithGlobalState(globals.keywords, m_Keywords, keywords);
    // Keywords that the kernel doesn't declare are dropped. They would otherwise make another key
    // for the same program, and find no variant.
    keywords.And(kernel.keywords);
    if (const auto found = kernel.programs.find(keywords); found != kernel.programs.end())
        return found->second;
    Program* const program = CreateProgram(index, keywords, reportsErrors);
    // The key is copied to lasting memory, as keywords is temporary. A missing variant isn't
    // stored, but a program without a handle is, so for such a program reportsErrors counts only
    // in the call that creates it.
    if (program)
        kernel.programs.insert(ShaderKeywordSet(keywords, kMemShader), program);
    return program;
}

ComputeShader::Program* ComputeShader::CreateProgram(uint32_t index, const ShaderKeywordSet& keywords,
                                                     bool reportsErrors)
{
    const Kernel& kernel = m_Kernels[index];
    const auto variant = kernel.variants.find(keywords);
    if (variant == kernel.variants.end())
    {
        LogStringOnce(core::Format("Compute shader (%s): Can't find kernel (%i) variant with keywords: %s", GetName(),
                                   int(index), keywords.ToString(m_KeywordSpace, ShaderKeywordSet::kSorted).c_str()),
                      kError, GetInstanceID());
        return nullptr;
    }
    const ComputeShaderKernel& data = kernel.data->uniqueVariants[variant->second];
    auto* const program = NewWithLabel<Program>(kMemShader);
    program->kernel = data;
    // The code is needed only once, and is taken from data, which stays with the shader's
    // variants. The rest of the description is kept even if the program gets no handle, which
    // GetKernelThreadGroupSizes relies on.
    program->kernel.code.clear_dealloc();
    if (data.code.empty() || !CanRun(index, data, reportsErrors))
        return program;

    GfxDevice& device = *GetGfxDevice();
    const core::string name = core::Format("%s.%s", GetName(), kernel.data->name.GetName());
    program->handle = device.CreateComputeProgram(data.code.data(), data.code.size(), name.c_str());
    if (!program->handle)
        return program;
    if (!Resolve(*program, m_Active->resourcesResolved))
    {
        device.DestroyComputeProgram(program->handle);
        program->handle = nullptr;
        return program;
    }
    if (reportsErrors)
        ReportLimits(*program, kernel.data->name.GetName());

    // The constants of all buffers lie one after the other, with sizes rounded up to 16 bytes:
    // buffers of 20 and 16 bytes get the sizes 32 and 16, the offsets 0 and 32, and 48 bytes in
    // all.
    uint32_t size = 0;
    for (ComputeShaderCB& layout : program->layouts)
    {
        constexpr uint32_t kAlignment = 16;
        const uint32_t byteSize = (uint32_t(std::max(layout.byteSize, 0)) + kAlignment - 1) / kAlignment * kAlignment;
        // Done once here, so that UpdateConstantBuffers can write the remaining parameters without
        // a check. The rounded size counts, so a parameter may reach into the padding.
        erase_if(layout.params, [=](const ComputeShaderParam& param) { return !FitsConstantBuffer(param, byteSize); });
        program->offsets.push_back(size);
        program->sizes.push_back(byteSize);
        size += byteSize;
    }
    program->constants.resize(size / sizeof(uint32_t), 0);
    program->buffers.resize(program->layouts.size(), nullptr);
    device.CreateComputeConstantBuffers(uint32_t(program->buffers.size()), program->sizes.data(),
                                        program->buffers.data());
    return program;
}

bool ComputeShader::CanRun(uint32_t index, const ComputeShaderKernel& data, bool reportsErrors) const
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    if (const uint64_t missing = uint64_t(data.requirements) & ~caps.m_ShaderCaps)
    {
        core::string names;
        // A bit with two names adds both. One that isn't in the table adds none, yet the kernel is
        // still refused.
        for (const auto& requirement : kRequirements)
            if (missing >> requirement.bit & 1)
                names += core::Format(" '%s'", requirement.name);
        if (reportsErrors)
            LogErrorObject(GetInstanceID(),
                           "%s.compute: Kernel at index (%i) requires features which are unavailable on the current "
                           "platform -%s. Make sure '#pragma require' is used correctly as unnecessary arguments can "
                           "restrict platform reach.",
                           GetName(), int(index), names.c_str());
        return false;
    }
    const ComputeThreadGroupSize& size = data.threadGroupSize;
    // A 0 on any axis means that the size isn't known, and the limits aren't applied. Otherwise
    // the product counts too: with at most 1024 on each axis and 1024 in all, 64 x 32 x 1 passes
    // on each axis but fails with 2048.
    const bool isKnown = size.x && size.y && size.z;
    if (isKnown && (size.x > caps.m_MaxComputeWorkGroupSizeX || size.y > caps.m_MaxComputeWorkGroupSizeY ||
                    size.z > caps.m_MaxComputeWorkGroupSizeZ ||
                    uint64_t(size.x) * size.y * size.z > caps.m_MaxComputeWorkGroupSize))
    {
        if (reportsErrors)
            LogStringOnce(
                core::Format("Compute shader (%s): Kernel (%i) size exceeds device limits.", GetName(), int(index)),
                kError, GetInstanceID());
        return false;
    }
    return true;
}

/// Finds out where the program has its resources, and how its constant buffers are laid out.
bool ComputeShader::Resolve(Program& program, bool areResourcesKnown) const
{
    const GfxDeviceType renderer = GetGfxDevice()->GetRenderer();
    if (renderer == kGfxDeviceOpenGLCore || renderer == kGfxDeviceOpenGLES2 || renderer == kGfxDeviceOpenGLES3)
    {
        dynamic_array<ComputeUniform> looseValues(kMemTempAlloc);
        // Emptied before the device's call, which gets cbs and layouts together: entry i of both
        // has to describe the same buffer.
        program.kernel.cbs.clear();
        return GetGfxDevice()->ResolveComputeProgramResources(program.handle, &program.kernel, &program.layouts,
                                                              &looseValues, areResourcesKnown);
    }
    for (size_t i = 0; i < program.kernel.cbs.size(); ++i)
    {
        const dynamic_array<uint32_t>& indices = program.kernel.cbVariantIndices;
        // The indices lead from the kernel's buffers to the shared layouts: with {2, 0}, buffer 0
        // has layout 2. An index that is absent or too large gives an empty layout rather than
        // none, so that later buffers keep their places.
        const bool isThere = i < indices.size() && indices[i] < m_Active->constantBuffers.size();
        program.layouts.push_back(isThere ? m_Active->constantBuffers[indices[i]] : ComputeShaderCB());
    }
    return true;
}

// Only logs; the program is kept and can still be dispatched. A count equal to the limit passes: 8
// uavs are accepted, 9 are reported.
void ComputeShader::ReportLimits(const Program& program, const char* kernelName) const
{
    const ComputeShaderKernel& kernel = program.kernel;
    const struct
    {
        size_t count;
        int most;
        const char* what;
    } limits[] = {{kernel.cbs.size(), 16, "constant buffers"},
                  {kernel.textures.size(), 64, "textures"},
                  {kernel.builtinSamplers.size(), 32, "texture samplers"},
                  {kernel.inBuffers.size(), 32, "buffers"},
                  {kernel.outBuffers.size(), 8, "uavs"}};
    for (const auto& limit : limits)
        if (limit.count > size_t(limit.most))
            LogErrorObject(GetInstanceID(),
                           "There are more %s (%d) than the maximum supported (%d) in ComputeShader '%s' kernel '%s'.",
                           limit.what, int(limit.count), limit.most, GetName(), kernelName);
}
