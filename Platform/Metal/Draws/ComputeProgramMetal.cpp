/*
 * Turns a compute shader's stored data into a pipeline that can be dispatched. ReadKernel splits
 * the data into the text and its thread counts, whichever of the two layouts they have. Create
 * then upgrades the text if needed, compiles it, finds the entry point and builds the pipeline,
 * and gives up with null at the first step that fails.
 */
#include "Platform/Metal/Draws/ComputeProgramMetal.h"

#include "Platform/Metal/MetalCaps.h"
#include "Platform/Metal/Programs/ComputePipelines.h"
#include "Platform/Metal/Programs/CounterBufferUpgrade.h"
#include "Platform/Metal/Programs/MetalLibrary.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"

#include <cstring>

namespace
{
enum KernelFlags : uint16_t
{
    kKernelIsUpgraded = 1, ///< its text needs no changes
    kKernelUsesSamplePosition = 2
};

/// The header before a kernel's text in the shader's data.
struct KernelHeader
{
    static constexpr uint32_t kMagic = 0xDEADCAFE;

    uint32_t magic;
    uint32_t reserved;
    uint32_t size;
    uint16_t threads[3];
    uint16_t flags;
};
static_assert(sizeof(KernelHeader) == 20);

/// Returns the kernel's text, or nothing if the data are damaged. Older data have three words behind the text in place
/// of a header.
core::string_ref ReadKernel(core::string_ref data, KernelHeader& header)
{
    // Zeroed, so that data shorter than a header fail the test of the magic number.
    header = {};
    if (data.size() >= sizeof(header))
        memcpy(&header, data.data(), sizeof(header));
    // The size is where the text begins, not its length: with 20 in data of 100 bytes, the text is
    // the last 80. A size that leaves no text counts as damage.
    if (header.magic == KernelHeader::kMagic)
        return header.size >= sizeof(header) && header.size < data.size() ? data.substr(header.size)
                                                                          : core::string_ref();
    uint32_t threads[3];
    if (data.size() <= sizeof(threads))
        return {};
    const size_t size = data.size() - sizeof(threads);
    memcpy(threads, data.data() + size, sizeof(threads));
    // The copy above may have filled this with bytes of the text.
    header.flags = 0;
    for (size_t i = 0; i < std::size(threads); ++i)
        header.threads[i] = uint16_t(threads[i]);
    return data.substr(0, size);
}
} // namespace

ComputeProgramMetal* ComputeProgramMetal::Create(const void* code, size_t size, const char* name)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    if (!caps.HasShaderCapabilities(kShaderCapsCompute))
        return nullptr;
    const char* const shownName = name ? name : "";
    KernelHeader header;
    core::string_ref source = ReadKernel({static_cast<const char*>(code), size}, header);
    if (header.flags & kKernelUsesSamplePosition && !GetMetalCaps().supportsProgrammableSamplePositions)
        LogWarning("Compute program '%s' uses GetSamplePosition, but GPU does not support programmable samples "
                   "position.The result might be different from the real sample position.",
                   shownName);

    // Kept on the stack until all has succeeded, so the early returns have nothing to free.
    ComputeProgramMetal program;
    core::string upgraded(kMemShader), error;
    if (!(header.flags & kKernelIsUpgraded))
    {
        // From here the source points into the upgraded string, which has to live until the
        // compilation. False without an error leaves the text as it was.
        if (UpgradeCounterBuffers(source, upgraded, program.m_Counters, error))
            source = upgraded;
        if (!error.empty())
        {
            PrintfConsole("%s", error.c_str());
            return nullptr;
        }
    }
    const Gpu::Ref<Gpu::Library> library = source.empty() ? nullptr : CompileMetalLibrary(source);
    if (!library)
    {
        PrintfConsole("Metal: Failed to create compute library\n");
        return nullptr;
    }
    const Gpu::Ref<Gpu::Function> function = GetLibraryFunction(*library, "computeMain", nullptr, true);
    if (!function)
    {
        PrintfConsole("Metal: Failed to get shader entry point\n");
        return nullptr;
    }
    function->label = shownName;

    program.m_Threads = {header.threads[0], header.threads[1], header.threads[2]};
    // Three 16-bit factors can exceed 32 bits, so the product is made in 64.
    const uint64_t threadCount = uint64_t(header.threads[0]) * header.threads[1] * header.threads[2];
    program.m_Pipeline = CreateComputePipelineState(MakeComputePipelineDescriptor(*function, uint32_t(threadCount)));
    if (!program.m_Pipeline)
        return nullptr;
    // Just a message: with 32 * 32 * 2 = 2048 threads and a limit of 1024, the program is still
    // returned.
    if (const uint32_t most = program.m_Pipeline->GetMaxTotalThreadsPerThreadgroup(); threadCount > most)
        PrintfConsole("Metal: Compute shader (%s) has %d threads in a threadgroup which is more than the supported "
                      "max of %d in this device\n",
                      shownName, int(threadCount), int(most));
    return NewWithLabel<ComputeProgramMetal>(kMemGfxDevice, program);
}
