#pragma once

#include "Host/Gpu/Commands/GpuState.h"

namespace Host::Gpu
{
struct IndexPlace
{
    SoftwareBuffer* buffer = nullptr; ///< null: vertices are numbered as they come
    uint64_t offset = 0;
    IndexType type = IndexType::UInt16;
};

constexpr uint32_t GetIndexSize(IndexType type)
{
    return type == IndexType::UInt16 ? 2 : 4;
}

struct DrawCall
{
    PrimitiveType type;
    uint32_t first = 0; ///< vertex, or index
    uint32_t count = 0;
    int32_t baseVertex = 0; ///< added to each index
    uint32_t firstInstance = 0;
    uint32_t instances = 1;
    IndexPlace indices;
};

struct PatchCall
{
    uint32_t first;
    uint32_t count;
    uint32_t firstInstance;
    uint32_t instances;
};

// Both draw into the targets of the present pass.
void Draw(GpuState& gpu, const DrawCall& call);
void DrawPatches(GpuState& gpu, const PatchCall& call);

/// Runs a kernel: threadgroups, and the threads of each.
void Dispatch(GpuState& gpu, const Extent& threadgroups, const Extent& threadsPerThreadgroup);
} // namespace Host::Gpu
