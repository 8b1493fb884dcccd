#pragma once

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Threads/SimpleLock.h"

#include <algorithm>
#include <atomic>
#include <concepts>

/// The part of a holder that does not depend on the type.
class LazyStaticObjectBase
{
public:
    const char* GetAreaName() const { return m_AreaName; }
    const char* GetObjectName() const { return m_ObjectName; }

protected:
    using CreateFunction = void* (*)(MemLabelId label);

    LazyStaticObjectBase(MemLabelId label, const char* areaName, const char* objectName,
                         InitializeCleanupRecord::Function initialize, InitializeCleanupRecord::Function cleanup)
        : m_Label(label), m_Record(initialize, cleanup, 0, this)
    {
        SetRootNames(areaName, objectName);
    }

    /// Creates the object unless another thread was quicker.
    void* Get(CreateFunction create);

    std::atomic<void*> m_Object{nullptr};
    MemLabelId m_Label;

private:
    void SetRootNames(const char* areaName, const char* objectName);

    char m_AreaName[32];
    char m_ObjectName[32];
    InitializeCleanupRecord m_Record;
    SimpleLock m_CreationLock;
};

/// A process-wide object that is made on first use, or when the engine starts, and destroyed when it stops:
///
///     static LazyStaticObject<TagTable> s_Tags(kMemManager, "Managers", "TagTable");
///     s_Tags->Add("Player");
///
/// The names tell memory reports what it is. A constructor that takes a MemLabelId gets the holder's. Any thread may be
/// the first to ask; what the object itself allows is its own affair.
template <class T>
class LazyStaticObject : public LazyStaticObjectBase
{
public:
    LazyStaticObject(MemLabelId label, const char* areaName, const char* objectName)
        : LazyStaticObjectBase(
              label, areaName, objectName, [](void* holder) { Self(holder).Get(); },
              [](void* holder) { Self(holder).Destroy(); })
    {
    }

    T& Get()
    {
        void* object = m_Object.load(std::memory_order_acquire);
        return *static_cast<T*>(object ? object : LazyStaticObjectBase::Get(&Create));
    }
    T* operator->() { return &Get(); }
    T& operator*() { return Get(); }

    bool IsCreated() const { return m_Object.load(std::memory_order_acquire) != nullptr; }

private:
    static LazyStaticObject& Self(void* holder)
    {
        return static_cast<LazyStaticObject&>(*static_cast<LazyStaticObjectBase*>(holder));
    }

    static void* Create(MemLabelId label)
    {
        void* memory = AllocateWithLabel(sizeof(T), std::max<size_t>(alignof(T), 16), label);
        if (!memory)
            throw std::bad_alloc();
        if constexpr (std::constructible_from<T, MemLabelId>)
            return new (memory) T(label);
        else
            return new (memory) T();
    }

    void Destroy() { DeleteWithLabel(static_cast<T*>(m_Object.exchange(nullptr)), m_Label); }
};
