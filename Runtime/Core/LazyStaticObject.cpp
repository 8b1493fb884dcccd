/*
 * Makes the held object at the first request and copies the names into the holder.
 */
#include "Runtime/Core/LazyStaticObject.h"

#include "Runtime/Core/StringSplit.h"

void* LazyStaticObjectBase::Get(CreateFunction create)
{
    SimpleLock::AutoLock lock(m_CreationLock);
    // Asked again under the lock, since another thread may have stored the object while this one
    // waited.
    if (!m_Object.load())
    {
        m_Object.store(create(m_Label));
        m_Record.MarkInitialized();
    }
    return m_Object.load();
}

void LazyStaticObjectBase::SetRootNames(const char* areaName, const char* objectName)
{
    const core::string_ref area = areaName, object = objectName;
    core::CopyStringBounded(m_AreaName, sizeof(m_AreaName), area.data(), area.size());
    core::CopyStringBounded(m_ObjectName, sizeof(m_ObjectName), object.data(), object.size());
}
