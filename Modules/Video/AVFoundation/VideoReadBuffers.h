#pragma once

#include <cstdint>
#include <memory>

/// Memory for the bytes of films, which are read in pieces that are soon gone. Blocks are used again, the one that came
/// back last first; those that lie idle for some seconds are freed. Any thread may take one.
///
///     const std::shared_ptr<uint8_t> block = VideoReadBuffers::AcquireBlock(size);
namespace VideoReadBuffers
{
constexpr uint64_t kMinBlockSize = 128 * 1024;
constexpr uint64_t kMaxBlockSize = 16 * 1024 * 1024;

/// Takes a block of up to kMaxBlockSize, which comes back when nobody holds it any more. Returns null when there is no
/// memory.
std::shared_ptr<uint8_t> AcquireBlock(uint64_t size);

/// The number of blocks that nobody holds.
uint32_t GetIdleCount();
/// Frees blocks that lie idle. Runs every second while there are any.
void Sweep();
} // namespace VideoReadBuffers
