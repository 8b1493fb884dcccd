#pragma once

#include "Runtime/Allocator/Allocate.h"

#include <utility>

/// A part of a particle setting that exists from its first use on, and is copied with the setting. Once it is there, it
/// stays, so that nobody who looks at it loses it.
template <class T>
class OnDemand
{
public:
    OnDemand() = default;
    OnDemand(const OnDemand& other) : m_Value(other ? NewWithLabel<T>(kMemParticles, *other) : nullptr) {}
    OnDemand& operator=(const OnDemand& other)
    {
        if (other)
            GetOrCreate() = *other;
        return *this;
    }
    ~OnDemand() { DeleteWithLabel(m_Value, kMemParticles); }

    explicit operator bool() const { return m_Value; }
    T& operator*() const { return *m_Value; }
    T* operator->() const { return m_Value; }

    T& GetOrCreate()
    {
        if (!m_Value)
            m_Value = NewWithLabel<T>(kMemParticles);
        return *m_Value;
    }

private:
    T* m_Value = nullptr;
};
