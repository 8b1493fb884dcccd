/*
 * Runs the compute kernels for translation tables and hands out the generators that use them. The
 * constructor copies code and bind points out of two compute shaders, and a kernel's first
 * Dispatch turns its code into a program that later ones reuse. If either shader is incomplete,
 * nothing is loaded and CreateGenerator refuses. Generators keep a reference to this object and
 * its kernels, so they have to be destroyed before it.
 */
#include "Modules/VirtualTexturing/Gpu/TranslationTableKernels.h"

#include "Modules/VirtualTexturing/Gpu/TranslationTableGenerator.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Shaders/Compute/ComputeShader.h"

// --- One kernel ---

void TranslationTableKernel::Load(const char* name, const ComputeShaderKernel& kernel)
{
    m_Name = core::Format("TranslationTable.%s", name);
    m_Code.assign(kernel.code.begin(), kernel.code.end());
    // A name that the kernel lacks gives kUnused. For the input, the table and the lookup texture,
    // Dispatch then leaves the binding out.
    const auto find = [](const dynamic_array<ComputeShaderResource>& resources, core::string_ref resourceName)
    {
        for (const ComputeShaderResource& resource : resources)
            if (resourceName == resource.name.GetName())
                return resource.bindPoint;
        return kUnused;
    };
    m_Constants = kernel.cbs.empty() ? kUnused : kernel.cbs[0].bindPoint;
    m_Output = find(kernel.outBuffers, "_output_buf");
    m_Input = find(kernel.inBuffers, "_input_map");
    m_Table = find(kernel.outBuffers, "translationTable");
    m_Lookup = find(kernel.textures, "lookupTexture");
}

// Once a program has been made its code is gone, so a Dispatch after its release does nothing.
void TranslationTableKernel::Release()
{
    if (m_Program)
        GetGfxDevice()->DestroyComputeProgram(m_Program);
    m_Program = nullptr;
}

void TranslationTableKernel::Dispatch(const void* constants, uint32_t size, const Resources& resources, uint32_t x,
                                      uint32_t y)
{
    GfxDevice& device = *GetGfxDevice();
    if (!m_Program && !m_Code.empty())
    {
        m_Program = device.CreateComputeProgram(m_Code.data(), m_Code.size(), m_Name.c_str());
        m_Code.clear_dealloc(); // a program that can't be created isn't tried again
    }
    // Without a program the dispatch is skipped without a message, and the output keeps its
    // contents.
    if (!m_Program)
        return;
    device.PrepareComputeProgram(m_Program);
    ConstantBuffer* const buffer = nullptr; // the device has some of its own for contents that change each time
    const uint32_t offset = 0;
    // The size is passed twice: for the data as a whole, and for the single buffer that it fills.
    device.UpdateComputeConstantBuffers(1, &buffer, 1, size, constants, &size, &offset, &m_Constants);

    constexpr uint32_t kIsTexture = 1U << 31;
    constexpr uint64_t kNoCounter = ~0ULL;
    const uint32_t lookup = resources.lookup, lookupBinding = uint32_t(m_Lookup), sampler = ~0U, dimension = kTexDim2D;
    const uint32_t input = resources.input, inputBinding = uint32_t(m_Input);
    // These arrays run in parallel. Slot 0 is the output buffer and slot 1 is one mip of the table
    // texture; each has a 0 where the other has its resource.
    const uint32_t outputs[] = {resources.output, 0}, tables[] = {0, resources.table}, dimensions[] = {0, kTexDim2D};
    const uint8_t mips[] = {0, uint8_t(resources.mip)};
    // The top bit marks a texture, so bind point 1 becomes 0x80000001. If the kernel has no table,
    // the second value is meaningless, but the count of random writes is then 1 and leaves it out.
    const uint32_t outputBindings[] = {uint32_t(m_Output), uint32_t(m_Table) | kIsTexture};
    const uint64_t counters[] = {kNoCounter, kNoCounter};
    device.UpdateComputeResources(
        {.textures = {m_Lookup != kUnused && lookup ? 1U : 0U, &lookup, &dimension, &lookupBinding, &sampler},
         .samplers = {0, nullptr, nullptr},
         .buffers = {m_Input == kUnused ? 0U : 1U, &input, &inputBinding, counters},
         .randomWrites = {m_Table == kUnused ? 1U : 2U, outputs, tables, dimensions, mips, outputBindings, counters}});
    device.DispatchComputeProgram(m_Program, x, y, 1);
}

// --- All of them ---

/// Returns null if the shader lacks any of the kernels for this device.
static const dynamic_array<ComputeShaderKernelParent>* FindKernels(const ComputeShader* shader, size_t count)
{
    const ComputeShaderPlatformVariant* const variant =
        shader ? shader->FindPlatformVariant(kGfxDeviceTypeCount, 0) : nullptr;
    // Loading takes the first unique variant of a kernel, so there must be one. More kernels than
    // needed are fine, but they have to pass the same check.
    const bool isWhole =
        variant && variant->kernels.size() >= count &&
        std::none_of(variant->kernels.begin(), variant->kernels.end(),
                     [](const ComputeShaderKernelParent& kernel) { return kernel.uniqueVariants.empty(); });
    return isWhole ? &variant->kernels : nullptr;
}

TranslationTableKernels::TranslationTableKernels(GraphineGfxDevice& device, const ComputeShader* replaceShader,
                                                 const ComputeShader* upsampleShader)
    : m_Device(device)
{
    const auto* const replace = FindKernels(replaceShader, 1);
    const auto* const upsample = FindKernels(upsampleShader, kUpsampleKernels);
    m_IsLoaded = replace && upsample;
    if (!m_IsLoaded)
        return;
    const auto load = [](TranslationTableKernel& kernel, const ComputeShaderKernelParent& data)
    { kernel.Load(data.name.GetName(), data.uniqueVariants[0]); };
    load(m_Replace, (*replace)[0]);
    // The shader must list its kernels in the order that GetUpsampleKernel computes, four for each
    // channel count. Three channels on the last level without changes give 2 * 4 + 2 + 0 = 10.
    for (uint32_t i = 0; i < kUpsampleKernels; ++i)
        load(m_Upsample[i], (*upsample)[i]);
}

TranslationTableKernels::~TranslationTableKernels()
{
    m_Replace.Release();
    for (TranslationTableKernel& kernel : m_Upsample)
        kernel.Release();
}

TileKit::Result TranslationTableKernels::CreateGenerator(TileKit::TranslationTableGeneratorBase*& generator)
{
    if (!m_IsLoaded)
        return TileKit::kNotAvailable;
    generator = NewWithLabel<TranslationTableGenerator>(kMemVirtualTexturing, m_Device, *this);
    return TileKit::kOk;
}

TileKit::Result TranslationTableKernels::DestroyGenerator(TileKit::TranslationTableGeneratorBase* generator)
{
    // The label has to be the one that CreateGenerator allocated with.
    DeleteWithLabel(static_cast<TranslationTableGenerator*>(generator), kMemVirtualTexturing);
    return TileKit::kOk;
}
