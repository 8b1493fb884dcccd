#pragma once

#include "Modules/VFX/Gpu/VFXGPUBuffer.h"

/// Stands for the first of some new entries. Upload decides where they lie among all.
using VFXIndirectArgsHandle = uint32_t;
constexpr VFXIndirectArgsHandle kInvalidVFXIndirectArgs = 0xFFFFFFFF;

struct VFXIndirectArgsEntry
{
    uint32_t words[4];
};

/// Arguments for draws whose number of particles only the graphics device knows. Systems ask for entries while they
/// update, on any thread:
///
///     const VFXIndirectArgsHandle first = context.indirectArgs.AddEntries(context.slotIndex, {kind, 0, 0, 0}, count);
///
/// Upload puts those of all threads together. Then kernels write how many particles there are, and one of the manager's
/// makes arguments of both. An entry's are kArgsStride bytes long, from kArgsStride * ResolveHandle(first) on.
class VFXIndirectArgsBuilder
{
public:
    static constexpr uint32_t kArgsStride = 40;

    /// Adds entries, and returns the first of them. Threads have slots of their own.
    VFXIndirectArgsHandle AddEntries(uint32_t slot, const VFXIndirectArgsEntry& entry, uint32_t count);

    // Only the main thread may call these, while nobody updates effects.

    uint32_t ResolveHandle(VFXIndirectArgsHandle handle) const;
    void Upload();
    void ResizeSlots(uint32_t count);
    /// Makes the buffers.
    void Reserve(uint32_t capacity);
    void Release();

    uint32_t GetTotalCount() const { return m_TotalCount; } ///< of entries, since the last Upload
    void ResetTotalCount() { m_TotalCount = 0; }
    uint32_t GetCapacity() const { return m_Capacity; }

    const GraphicsBuffer* GetCPUInput() const { return m_CPUInput.get(); }
    const GraphicsBuffer* GetGPUInput() const { return m_GPUInput.get(); }
    const GraphicsBuffer* GetArguments() const { return m_Arguments.get(); }

private:
    struct Slot
    {
        dynamic_array<VFXIndirectArgsEntry> entries{kMemVFX}; // since the last Upload
        uint32_t offset = 0;                                  // of the first, among all entries
    };

    OwnedGraphicsBuffer m_CPUInput;
    OwnedGraphicsBuffer m_GPUInput;
    OwnedGraphicsBuffer m_Arguments;
    dynamic_array<Slot> m_Slots{kMemVFX};
    uint32_t m_TotalCount = 0;
    uint32_t m_Capacity = 0;
};
