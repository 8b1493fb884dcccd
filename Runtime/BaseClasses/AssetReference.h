#pragma once

#include "Runtime/Core/HashMap.h"

/// Keeps an asset from being unloaded as unused while native code still knows it by its instance ID:
///
///     m_Clip = AssetReference(clip->GetInstanceID());
///
/// Main thread only.
class AssetReference
{
public:
    AssetReference() = default;
    explicit AssetReference(int32_t instanceID);
    AssetReference(const AssetReference& other) : AssetReference(other.m_InstanceID) {}
    AssetReference& operator=(const AssetReference& other);
    ~AssetReference();

    int32_t GetInstanceID() const { return m_InstanceID; }

private:
    int32_t m_InstanceID = 0;
};

/// The references to every asset that has some.
class AssetReferenceStorage
{
public:
    static AssetReferenceStorage& Get();

    explicit AssetReferenceStorage(MemLabelId label) : m_Counts(label) {}

    void Add(int32_t instanceID);
    void Release(int32_t instanceID);

    const core::hash_map<int32_t, int32_t>& GetCounts() const { return m_Counts; } ///< by instance ID, never 0

private:
    core::hash_map<int32_t, int32_t> m_Counts;
};
