#pragma once

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/InitializeCleanupRecord.h"

/// A process-wide object that is made when the engine starts, and destroyed when it stops:
///
///     static StaticObject<LightManager> s_Manager(kMemManager);
///
///     LightManager& GetLightManager() { return *s_Manager; }
///
/// In between it costs no more than a pointer. What somebody may need earlier is a LazyStaticObject.
template <class T>
class StaticObject
{
public:
    /// Objects of a lower order come first, and go last: see InitializeCleanupRecord.
    explicit StaticObject(MemLabelId label, int32_t order = 0)
        : m_Label(label), m_Record(&Create, &Destroy, order, this)
    {
    }

    T& operator*() const { return *m_Object; }
    T* operator->() const { return m_Object; }

private:
    static void Create(void* self)
    {
        auto& holder = *static_cast<StaticObject*>(self);
        holder.m_Object = NewWithLabel<T>(holder.m_Label);
    }
    static void Destroy(void* self)
    {
        auto& holder = *static_cast<StaticObject*>(self);
        DeleteWithLabel(holder.m_Object, holder.m_Label);
        holder.m_Object = nullptr;
    }

    T* m_Object = nullptr;
    MemLabelId m_Label;
    InitializeCleanupRecord m_Record;
};
