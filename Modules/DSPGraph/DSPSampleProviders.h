#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"

#include <utility>

class AudioSampleProvider;

/// One reference to a stream of samples, or none.
class SampleProviderRef
{
public:
    using bitwise_movable = SampleProviderRef;

    SampleProviderRef() = default;
    explicit SampleProviderRef(uint32_t id); ///< refers to nothing if there is no such stream
    SampleProviderRef(SampleProviderRef&& other) noexcept
        : m_Provider(std::exchange(other.m_Provider, nullptr)), m_ID(std::exchange(other.m_ID, 0))
    {
    }
    SampleProviderRef& operator=(SampleProviderRef other) noexcept
    {
        std::swap(m_Provider, other.m_Provider);
        std::swap(m_ID, other.m_ID);
        return *this;
    }
    ~SampleProviderRef();

    explicit operator bool() const { return m_Provider; }
    AudioSampleProvider* Get() const { return m_Provider; }
    uint32_t GetID() const { return m_ID; }
    /// Returns whether others can still find the stream.
    bool IsRegistered() const;

private:
    AudioSampleProvider* m_Provider = nullptr;
    uint32_t m_ID = 0;
};

/// The streams of one field of a kernel: a single one, or a list.
using SampleProviderArray = dynamic_array<SampleProviderRef>;

/// The streams that the nodes of a graph play. A producer is told when the first node takes its stream, and when the
/// last one lets it go. Streams that belong to the graph are then removed. Only the mixing side uses this.
class SampleProviderUses
{
public:
    explicit SampleProviderUses(MemLabelId label) : m_Uses(label) {}
    ~SampleProviderUses();

    // Adds a use of the stream. A missing stream is ignored.
    void Add(const SampleProviderRef& provider, bool isOwned);
    void Remove(const SampleProviderRef& provider);
    /// Replaces this stream by another one, without telling the producer. The graph keeps the streams that belong to
    /// it.
    void Replace(const SampleProviderRef& provider);

private:
    struct Use
    {
        uint32_t count = 0;
        bool isOwned = false;
    };

    core::hash_map<uint32_t, Use> m_Uses; // by the number of the stream
};
