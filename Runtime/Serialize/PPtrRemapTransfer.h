#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Serialize/TransferBase.h"

/// Says which reference should replace another one.
class InstanceIDRemapper
{
public:
    virtual ~InstanceIDRemapper() = default;
    virtual int32_t Remap(int32_t instanceID, uint32_t metaFlags) = 0;
};

/// Visits the object references of an object, and nothing else. With write-back the remapper's answers are stored;
/// without it the family gathers references.
class PPtrRemapTransfer : public TransferBase
{
public:
    static constexpr bool kIsRemapping = true;

    PPtrRemapTransfer(uint64_t flags, InstanceIDRemapper& remapper, bool writeBack, bool remapManagedFields = false)
        : TransferBase(flags), m_Remapper(remapper), m_WriteBack(writeBack), m_RemapManagedFields(remapManagedFields)
    {
    }

    template <class T>
    void Transfer(T& data, const char* name, uint32_t metaFlags = kMetaNone)
    {
        if constexpr (SerializeTraits<T>::kMayHoldReferences)
        {
            PushMetaFlag(metaFlags);
            SerializeTraits<T>::Transfer(data, *this);
            PopMetaFlag();
        }
    }

    template <class T>
    void TransferArray(dynamic_array<T>& array)
    {
        if constexpr (SerializeTraits<T>::kMayHoldReferences)
            for (T& element : array)
                SerializeTraits<T>::Transfer(element, *this);
    }

    /// Returns true when the answer was stored.
    bool RemapReference(int32_t& instanceID)
    {
        const int32_t remapped = m_Remapper.Remap(instanceID, m_MetaFlags);
        if (m_WriteBack)
            instanceID = remapped;
        return m_WriteBack;
    }
    bool IsWritingBack() const { return m_WriteBack; }
    bool IsRemappingManagedFields() const { return m_RemapManagedFields; }

    /// Flags of a field hold for everything inside it.
    void PushMetaFlag(uint32_t metaFlags)
    {
        m_OuterMetaFlags.push_back(m_MetaFlags);
        m_MetaFlags |= metaFlags;
    }
    void PopMetaFlag()
    {
        m_MetaFlags = m_OuterMetaFlags.back();
        m_OuterMetaFlags.pop_back();
    }

    void Align() {}
    template <class T>
    void TransferBasicData(T&)
    {
    }
    void TransferStringData(core::string&) {}
    void TransferTypelessData(uint32_t, const char*, uint32_t = kMetaNone) {}
    void TransferTypelessDataData(uint32_t, const void*) {}

private:
    InstanceIDRemapper& m_Remapper;
    dynamic_array<uint32_t> m_OuterMetaFlags{kMemTempAlloc};
    uint32_t m_MetaFlags = kMetaNone;
    bool m_WriteBack;
    bool m_RemapManagedFields;
};
