/*
 * Counts the references to each instance ID. An AssetReference adds its ID when made and releases
 * it when destroyed; an entry goes once its count falls to zero.
 */
#include "Runtime/BaseClasses/AssetReference.h"

#include "Runtime/Core/LazyStaticObject.h"

namespace
{
LazyStaticObject<AssetReferenceStorage> s_Storage(kMemAssetReference, "Managers", "AssetReferenceStorage");
}

AssetReferenceStorage& AssetReferenceStorage::Get()
{
    return s_Storage.Get();
}

void AssetReferenceStorage::Add(int32_t instanceID)
{
    if (instanceID != 0)
        ++m_Counts[instanceID];
}

void AssetReferenceStorage::Release(int32_t instanceID)
{
    if (instanceID == 0)
        return;
    const auto found = m_Counts.find(instanceID);
    // Relies on an earlier Add of the same ID.
    if (--found->second == 0)
        m_Counts.erase(found);
}

AssetReference::AssetReference(int32_t instanceID) : m_InstanceID(instanceID)
{
    AssetReferenceStorage::Get().Add(instanceID);
}

AssetReference& AssetReference::operator=(const AssetReference& other)
{
    // Adding first keeps the count above zero when both sides hold the same ID, so its entry isn't
    // erased in between.
    AssetReferenceStorage::Get().Add(other.m_InstanceID);
    AssetReferenceStorage::Get().Release(m_InstanceID);
    m_InstanceID = other.m_InstanceID;
    return *this;
}

AssetReference::~AssetReference()
{
    AssetReferenceStorage::Get().Release(m_InstanceID);
}
