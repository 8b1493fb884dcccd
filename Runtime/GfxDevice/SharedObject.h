#pragma once

#include "Runtime/Allocator/Allocate.h"

#include <atomic>
#include <utility>

/// Data that the main thread, jobs and the render thread use together. Make it with NewWithLabel, under the label that
/// it is given. It is freed with the last reference.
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
    /// Whether the caller, who has a reference, may write: nobody else can get one, and what others have done with the
    /// object is finished.
    bool IsOnlyReference() const { return m_RefCount.load(std::memory_order_acquire) == 1; }

protected:
    virtual ~SharedObject() = default;

private:
    template <class T>
    friend void DeleteWithLabel(T* object, MemLabelId label);

    const MemLabelId m_Label;
    mutable std::atomic<int32_t> m_RefCount{1};
};

/// Holds one reference, or none:
///
///     SharedObjectRef<const SharedLightData> data(light.GetSharedData());   // takes one more
template <class T>
class SharedObjectRef
{
public:
    using bitwise_movable = SharedObjectRef;

    SharedObjectRef() = default;
    explicit SharedObjectRef(T* object) : m_Object(object)
    {
        if (m_Object)
            m_Object->AddRef();
    }
    SharedObjectRef(const SharedObjectRef& other) : SharedObjectRef(other.m_Object) {}
    SharedObjectRef(SharedObjectRef&& other) noexcept : m_Object(std::exchange(other.m_Object, nullptr)) {}
    SharedObjectRef& operator=(SharedObjectRef other) noexcept
    {
        std::swap(m_Object, other.m_Object);
        return *this;
    }
    ~SharedObjectRef()
    {
        if (m_Object)
            m_Object->Release();
    }

    T* Get() const { return m_Object; }
    T* operator->() const { return m_Object; }
    T& operator*() const { return *m_Object; }
    explicit operator bool() const { return m_Object != nullptr; }

private:
    T* m_Object = nullptr;
};

/// Takes over the reference that the caller has, such as the first one of a new object:
///
///     const auto map = Adopt(NewWithLabel<ShadowMap>(kMemTempJobAlloc, light, cull));
template <class T>
SharedObjectRef<T> Adopt(T* object)
{
    SharedObjectRef<T> reference(object);
    if (object)
        object->Release();
    return reference;
}
