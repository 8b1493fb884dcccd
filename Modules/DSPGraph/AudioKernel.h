#pragma once

#include "Runtime/Jobs/ScriptJobs/ScriptJobs.h"

#include <initializer_list>

/// The memory that one kernel has asked for. Scripts allocate it like any other, while the kernel runs: the calling
/// thread knows whose turn it is. What a kernel leaves behind goes with it.
class AudioKernelMemory
{
public:
    AudioKernelMemory() = default;
    AudioKernelMemory(const AudioKernelMemory&) = delete;
    ~AudioKernelMemory() { FreeAll(); }

    /// Makes it the memory of whatever kernel the calling thread runs, as long as the scope lasts.
    class Scope
    {
    public:
        explicit Scope(AudioKernelMemory* memory);
        Scope(const Scope&) = delete;
        ~Scope();

    private:
        AudioKernelMemory* m_Previous;
    };

    /// Allocates zeroed memory. Returns null when the calling thread runs no kernel.
    uint32_t FreeAll();

private:
    friend void* AllocateAudioKernelMemory(uint64_t size);
    friend bool FreeAudioKernelMemory(void* memory);

    struct Block;

    Block* m_First = nullptr;
};

/// Zeroed. Null when the calling thread runs no kernel.
void* AllocateAudioKernelMemory(uint64_t size);
/// Returns false unless the kernel that runs on the calling thread has allocated it.
bool FreeAudioKernelMemory(void* memory);

/// Runs the first job with the structs of all, on the calling thread, with the memory of the kernel that it is about.
/// Nothing happens when a struct or a type is missing. The types must be ready.
void RunAudioJobs(AudioKernelMemory* memory, std::initializer_list<ScriptJobStruct> jobs, int entryPoint, uint64_t a,
                  uint64_t b);

/// A script job that makes or changes sound, on the threads of the mixer: its struct, its type, and its memory.
struct AudioKernel
{
    AudioKernel() = default;
    ~AudioKernel();

    /// Why the job is run: its second argument. Scripts know the numbers.
    enum Reason : uint64_t
    {
        kExecute = 0, ///< with a DSPExecuteContext
        kInitialize = 1,
        kDispose = 2,
        kRunInGraph = 3 ///< of jobs that scripts schedule together
    };

    void Run(uint64_t argument, uint64_t reason)
    {
        RunAudioJobs(&memory, {{data, reflectionData}}, 0, argument, reason);
    }

    void* data = nullptr; ///< allocated under kMemAudio; the kernel's own
    JobReflectionData* reflectionData = nullptr;
    AudioKernelMemory memory;
};
