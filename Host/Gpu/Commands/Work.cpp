#include "Host/Gpu/Commands/Work.h"

#include <algorithm>

namespace Host::Gpu
{
void Work::AddBlock(size_t size)
{
    const size_t last = m_Blocks.empty() ? 512 : m_Blocks.back().size;
    size = std::max(size, std::min<size_t>(last * 2, 64 << 10));
    m_Blocks.push_back({std::make_unique_for_overwrite<std::byte[]>(size), size, 0});
}

void Work::Run(GpuState& gpu) const
{
    for (const Block& block : m_Blocks)
        for (size_t place = 0; place < block.used;)
        {
            const auto* command = reinterpret_cast<const Header*>(block.bytes.get() + place);
            command->run(command, gpu);
            place += command->size;
        }
}
} // namespace Host::Gpu
