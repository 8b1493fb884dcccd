#pragma once

#include <cstring>
#include <functional>
#include <map>
#include <mutex>

/// Keeps what is slow to make, by the bytes of its description.
///
///     m_Samplers.GetOrCreate(key, [](const SamplerKey& key) { return CreateSamplerState(key); });
///
/// Any thread may ask. Keys have no gaps.
// Provisional: one lock for all, and no way to forget a single object.
template <class Key, class Value>
class StateObjectCache
{
public:
    /// Makes it the first time. One thread at a time does.
    template <class Create>
    Value GetOrCreate(const Key& key, Create create)
    {
        const std::lock_guard lock(m_Mutex);
        const auto found = m_Objects.find(key);
        return found != m_Objects.end() ? found->second : m_Objects.emplace(key, create(key)).first->second;
    }
    void Clear()
    {
        const std::lock_guard lock(m_Mutex);
        m_Objects.clear();
    }

private:
    struct CompareBytes
    {
        bool operator()(const Key& a, const Key& b) const { return memcmp(&a, &b, sizeof(Key)) < 0; }
    };
    std::mutex m_Mutex;
    std::map<Key, Value, CompareBytes> m_Objects;
};
