/*
 * Gives each audio kernel a list of its own memory blocks and runs its jobs with that list in
 * force. RunAudioJobs opens a Scope, which sets the thread's current list; allocating and freeing
 * work on that list until the Scope puts back the previous one.
 */
#include "Modules/DSPGraph/AudioKernel.h"

#include "Runtime/Allocator/Allocate.h"

#include <utility>

namespace
{
thread_local AudioKernelMemory* t_Memory = nullptr;
}

// The alignment pads the header to 16 bytes, so the memory right behind it is aligned to 16 as
// well.
struct alignas(16) AudioKernelMemory::Block
{
    Block* next;
};

AudioKernelMemory::Scope::Scope(AudioKernelMemory* memory) : m_Previous(std::exchange(t_Memory, memory)) {}

AudioKernelMemory::Scope::~Scope()
{
    t_Memory = m_Previous;
}

uint32_t AudioKernelMemory::FreeAll()
{
    uint32_t count = 0;
    // The next link is read before the block that holds it is freed.
    for (; m_First; ++count)
        FreeWithLabel(std::exchange(m_First, m_First->next), kMemAudio);
    return count;
}

void* AllocateAudioKernelMemory(uint64_t size)
{
    using Block = AudioKernelMemory::Block;
    // The limit keeps the sum with the header from overflowing.
    if (!t_Memory || size > PTRDIFF_MAX)
        return nullptr;
    auto* block = static_cast<Block*>(CallocateWithLabel(1, sizeof(Block) + size, alignof(Block), kMemAudio));
    if (!block)
        return nullptr;
    block->next = std::exchange(t_Memory->m_First, block);
    return block + 1;
}

bool FreeAudioKernelMemory(void* memory)
{
    using Block = AudioKernelMemory::Block;
    if (!t_Memory || !memory)
        return false;
    // Searches by address, so a foreign pointer is refused and not freed. Going through links
    // makes the first block no special case.
    for (Block** link = &t_Memory->m_First; *link; link = &(*link)->next)
    {
        Block* block = *link;
        if (block + 1 != memory)
            continue;
        *link = block->next;
        FreeWithLabel(block, kMemAudio);
        return true;
    }
    return false;
}

AudioKernel::~AudioKernel()
{
    FreeWithLabel(data, kMemAudio);
}

void RunAudioJobs(AudioKernelMemory* memory, std::initializer_list<ScriptJobStruct> jobs, int entryPoint, uint64_t a,
                  uint64_t b)
{
    // Checks all structs first, so either every one is complete or nothing runs.
    for (const ScriptJobStruct& job : jobs)
        if (!job.data || !job.reflectionData)
            return;
    const AudioKernelMemory::Scope scope(memory);
    ExecuteScriptJobEntryPoint(jobs.begin(), int(jobs.size()), entryPoint, a, b, true);
}
