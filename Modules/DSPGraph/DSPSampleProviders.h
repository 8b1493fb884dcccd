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
    explicit SampleProviderRef(uint32_t id); ///< none when there is no such stream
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
    /// Whether others can still find it.
    bool IsRegistered() const;

private:
    AudioSampleProvider* m_Provider = nullptr;
    uint32_t m_ID = 0;
};

/// The streams of one of a kernel's fields: one, or a list.
using SampleProviderArray = dynamic_array<SampleProviderRef>;

/// The streams that the nodes of a graph play. Their producers hear when the first node takes one and when the last one
/// lets it go. Those that belong to the graph are then removed. The mixing side's.
class SampleProviderUses
{
public:
    explicit SampleProviderUses(MemLabelId label) : m_Uses(label) {}
    ~SampleProviderUses();

    // A missing stream counts for nothing.
    void Add(const SampleProviderRef& provider, bool isOwned);
    void Remove(const SampleProviderRef& provider);
    /// Puts another stream in the place of this one, without a word to the producer. The graph keeps what belongs to
    /// it.
    void Replace(const SampleProviderRef& provider);

private:
    struct Use
    {
        uint32_t count = 0;
        bool isOwned = false;
    };

    core::hash_map<uint32_t, Use> m_Uses; // by the stream's number
};
