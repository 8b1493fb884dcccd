#pragma once

#include "Runtime/Core/DynamicArray.h"

#include <type_traits>

class VFXBatch;
struct VFXCullVisibility;

/// The type of a function's parameter, for VFXTaskCommandList::Add.
template <class T>
struct VFXTaskPayload;
template <class T>
struct VFXTaskPayload<void (*)(const T&)>
{
    using Type = T;
};

/// Work that has to wait until the effects are updated, or until a camera is known: mostly for the graphics device.
/// Commands run by their keys, from the lowest on, and those with the same key in the order in which they came.
///
///     list.Add<&CopyCount>(MakeKey(layer, 12), {source, destination}, batch);     // void CopyCount(const CopyTask&)
///
/// Each thread that updates effects has lists of its own; the manager runs those of all threads together, step by step:
/// see VFXManager. Nobody adds to a list that runs.
class VFXTaskCommandList
{
public:
    static constexpr uint32_t kNoKey = 0xFFFFFFFF;
    static constexpr uint32_t kLastInStage = 0xFFFF;
    /// Makes a key. Stages run one after the other; systems of higher layers have higher ones.
    static constexpr uint32_t MakeKey(uint32_t stage, uint32_t order) { return stage << 16 | order; }

    explicit VFXTaskCommandList(MemLabelId label) : m_Buckets(label), m_Payloads(label) {}

    /// Adds a command. The function gets a copy of the payload. A command for a batch is left out for cameras that see
    /// none of its effects.
    template <auto kFunction>
    void Add(uint32_t key, const typename VFXTaskPayload<decltype(kFunction)>::Type& payload,
             const VFXBatch* batch = nullptr)
    {
        using Payload = typename VFXTaskPayload<decltype(kFunction)>::Type;
        static_assert(std::is_trivially_copyable_v<Payload> && alignof(Payload) <= sizeof(uint64_t));
        const auto run = [](const void* data) { kFunction(*static_cast<const Payload*>(data)); };
        AddCommand(key, run, &payload, sizeof(Payload), batch);
    }

    /// Runs the commands with the key, if they come next. Returns the next key that has commands, or kNoKey. When
    /// called with kNoKey, it runs nothing and begins a new round. Without a camera, all commands run.
    uint32_t ExecuteStep(uint32_t key, const VFXCullVisibility* camera);

    /// Whether a key has ever been used since the last Reset.
    bool HasKeys() const { return !m_Buckets.empty(); }
    /// The stage of the last command; 0 without any.
    uint32_t GetLastStage() const;

    /// Removes all commands, but keeps the memory for the next frame.
    void Clear();
    void Reset();

private:
    struct Command
    {
        void (*run)(const void* payload);
        const VFXBatch* batch;
        size_t payload; ///< the place of its first word
    };
    struct Bucket
    {
        uint32_t key;
        dynamic_array<Command> commands;
    };

    void AddCommand(uint32_t key, void (*run)(const void*), const void* payload, size_t payloadSize,
                    const VFXBatch* batch);
    Bucket& GetBucket(uint32_t key);

    dynamic_array<Bucket> m_Buckets; // by ascending key, each key once
    size_t m_Cursor = 0;             // where the next key is looked for, and which one runs next
    dynamic_array<uint64_t> m_Payloads;
};
