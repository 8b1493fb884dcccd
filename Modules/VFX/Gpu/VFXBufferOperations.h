#pragma once

#include "Modules/VFX/Batches/VFXTaskCommandList.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Shaders/Compute/ComputeShader.h"

#include <utility>

class GraphicsBuffer;
class RenderingCommandBuffer;
class VFXIndirectArgsBuilder;

/// The number of threads in a group, in every kernel of effects that works on a list.
constexpr uint32_t kVFXThreadsPerGroup = 64;

/// The columns and rows of groups for so many threads. Kernels know the columns as "dispatchWidth". There may be a few
/// groups too few, but never more columns than a device can do.
std::pair<uint32_t, uint32_t> ComputeDispatchSize(uint32_t count, uint32_t threadsPerGroup);
/// The size of a dispatch with one more column where groups would be missing.
std::pair<uint32_t, uint32_t> ComputeWholeDispatchSize(uint32_t count);

/// Describes a sort: `elementCount` elements of each effect. The result ends in `output`; the others are overwritten.
struct VFXSortRequest
{
    const GraphicsBuffer& input;
    const GraphicsBuffer& scratch;
    const GraphicsBuffer& output;
    uint32_t elementCount;
    uint32_t instanceCount;      ///< effects that are sorted
    uint32_t totalInstanceCount; ///< those that the buffers have room for
    uint32_t instanceOffset = 0;
};

/// A pass of a sort.
struct VFXSortPass
{
    const GraphicsBuffer* input;
    const GraphicsBuffer* output;
    uint32_t kernel;
    uint32_t x, y;
    uint32_t elementCount;
    uint32_t instanceCount;
    uint32_t totalInstanceCount;
    uint32_t instanceOffset;
    uint32_t subArraySize; ///< of what is sorted already. kNoSubArray: nothing is
    static constexpr uint32_t kNoSubArray = 0xFFFFFFFF;
};

/// Copies, clears and sorts the buffers of effects on the graphics device. The compute shaders for it are part of the
/// game's data; without them all that runs on the device stands still.
///
/// Offsets and counts are in elements. Operations are recorded into the commands of SetCommands; those that say so run
/// at once. Main thread only, but for ScheduleSort.
class VFXBufferOperations
{
public:
    /// Looks for the kernels, once. Returns false when one is missing that effects can't do without.
    bool InitializeKernels();
    /// Called when the shaders may have changed.
    void InvalidateKernels();
    bool AreKernelsReady() const { return m_State == kReady; }

    /// The commands to which operations are added at present. Null between them.
    RenderingCommandBuffer* GetCommands() const { return m_Commands; }
    void SetCommands(RenderingCommandBuffer* commands) { m_Commands = commands; }

    /// Copies a part of a buffer. It does so at once if there are no commands.
    void CopyBuffer(const GraphicsBuffer& destination, uint32_t destinationOffset, const GraphicsBuffer& source,
                    uint32_t sourceOffset, uint32_t count, bool structured);
    /// Fills the buffer at once with count - 1, count - 2, and so on, down to 0.
    void InitializeDeadListBuffer(GraphicsBuffer& buffer, uint32_t count, uint32_t offset, bool forceCPU);
    /// Writes zeros, at once or by the commands.
    void ZeroInitializeBuffer(GraphicsBuffer& buffer, uint32_t count, uint32_t offset, bool forceCPU, bool useCommands);
    /// Fills the buffer with empty boxes, at once.
    void InitializeBoundsBuffer(const GraphicsBuffer& buffer, uint32_t count);
    /// Copies the number of particles that are to be drawn, for so many effects. With `keyValue`, the buffer holds
    /// pairs.
    void CopyIndirectCount(const GraphicsBuffer& source, const GraphicsBuffer& destination, uint32_t destinationOffset,
                           bool keyValue, uint32_t count);
    /// Makes arguments for draws out of the entries.
    void FillIndirectRenderArgs(const VFXIndirectArgsBuilder& builder);

    /// Adds the passes of a sort to the list, from the key on. Returns their number. Any thread may call it.
    uint32_t ScheduleSort(VFXTaskCommandList& list, uint32_t key, const VFXSortRequest& request,
                          const VFXBatch* batch) const;
    void ExecuteSortPass(const VFXSortPass& pass);

    // These are stored.
    PPtr<ComputeShader> indirectShader;
    PPtr<ComputeShader> copyBufferShader;
    PPtr<ComputeShader> sortShader;

private:
    enum Kernel
    {
        kIndirectArgs,
        kCopy,
        kCopyStruct,
        kSort128,
        kSort1024,
        kSort2048,
        kSort4096,
        kSortPrePass,
        kMergePass,
        kFinalMergePass,
        kCopyCountUint,
        kCopyCountKeyValue,
        kFirstOptionalKernel,
        kInitDeadList = kFirstOptionalKernel,
        kZeroInit,
        kInitBounds,
        kKernelCount
    };
    class Dispatch;

    enum State
    {
        kNotLookedUp,
        kMissing,
        kReady
    };

    RenderingCommandBuffer* m_Commands = nullptr;
    State m_State = kNotLookedUp;
    int32_t m_Kernels[kKernelCount] = {}; // -1: missing
};
