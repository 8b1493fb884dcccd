#pragma once

#include "Runtime/Allocator/Allocate.h"

#include <atomic>

/// Data that the main thread, jobs and the render thread use together. Made by NewWithLabel under the label that it is
/// given; whoever drops the last reference frees it.
class SharedObject
{
public:
    explicit SharedObject(MemLabelId label) : m_Label(label) {}
    SharedObject(const SharedObject&) = delete;

    void AddRef() const { m_RefCount.fetch_add(1, std::memory_order_relaxed); }
    void Release() const
    {
        if (m_RefCount.fetch_sub(1, std::memory_order_acq_rel) == 1)
            DeleteWithLabel(const_cast<SharedObject*>(this), m_Label);
    }
    int GetRefCount() const { return m_RefCount.load(std::memory_order_relaxed); }

protected:
    virtual ~SharedObject() = default;

private:
    template <class T>
    friend void DeleteWithLabel(T* object, MemLabelId label);

    const MemLabelId m_Label;
    mutable std::atomic<int32_t> m_RefCount{1};
};
