#pragma once

#include "Host/Gpu/Object.h"

#include <cstddef>
#include <memory>
#include <type_traits>
#include <vector>

namespace Host::Gpu
{
struct GpuState;

/// What an encoder writes and the GPU runs later: a list of small functions, one behind the other in memory.
///
///     work.Add([=](GpuState& gpu) { gpu.cullMode = mode; });
///
/// They may capture numbers and plain pointers. Whatever those point to must be held.
class Work : public Object
{
public:
    template <class Command>
    void Add(const Command& command)
    {
        static_assert(std::is_trivially_copyable_v<Command>);
        struct Entry : Header
        {
            Command command;
        };
        const auto run = [](const Header* header, GpuState& gpu) { static_cast<const Entry*>(header)->command(gpu); };
        new (Reserve(sizeof(Entry))) Entry{{run, sizeof(Entry)}, command};
    }

    /// Keeps the object alive until this work is gone. Holding the same object again costs next to nothing.
    void Hold(const Object* object)
    {
        const Object*& known = m_LastHeld[reinterpret_cast<uintptr_t>(object) / 64 % std::size(m_LastHeld)];
        if (object && known != object)
            m_Held.emplace_back(known = object);
    }

    void Run(GpuState& gpu) const;

private:
    struct alignas(8) Header
    {
        void (*run)(const Header* self, GpuState& gpu);
        size_t size;
    };
    struct Block
    {
        std::unique_ptr<std::byte[]> bytes;
        size_t size;
        size_t used;
    };

    void* Reserve(size_t size)
    {
        if (m_Blocks.empty() || m_Blocks.back().used + size > m_Blocks.back().size)
            AddBlock(size);
        Block& block = m_Blocks.back();
        block.used += size;
        return block.bytes.get() + block.used - size;
    }
    void AddBlock(size_t size);

    std::vector<Block> m_Blocks;
    std::vector<Ref<const Object>> m_Held;
    const Object* m_LastHeld[64] = {}; // of which m_Held has a reference, by address
};
} // namespace Host::Gpu
