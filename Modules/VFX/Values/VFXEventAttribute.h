#pragma once

#include "Modules/VFX/Data/VFXCPUBuffer.h"
#include "Modules/VFX/Data/VFXValueContainer.h"

class VisualEffectAsset;

/// The value that scripts get when there is none of that name.
template <class T>
T GetDefaultVFXValue()
{
    if constexpr (std::is_same_v<T, Matrix4x4f>)
        return Matrix4x4f::identity;
    else
        return T();
}

/// The named values that go with an event, for scripts: a record of its own, or that of a spawner.
///
/// Scripts hold the address, and may do so longer than the spawner lives: each holder has a reference. Main thread
/// only.
class VFXEventAttribute final : public SharedObject
{
public:
    explicit VFXEventAttribute(MemLabelId label) : SharedObject(label), m_Own(label), m_Buffer(&m_Own) {}

    // These are for a record of its own.

    void InitFromAsset(const VisualEffectAsset& asset);
    /// Gets the same names and values as the source.
    void InitFromEventAttribute(const VFXEventAttribute& source);
    void InitFromRecord(const VFXCPUBuffer& buffer, uint32_t instance);

    // These are for the record of a spawner, in a buffer of a batch.

    void Attach(VFXCPUBuffer& buffer, uint32_t instance);
    /// Called when the buffer goes. The values stay as they are.
    void Detach();

    /// The first word of the record. Null when there are no values.
    uint32_t* GetWords() { return m_Buffer->GetRecord(m_Instance); }
    const uint32_t* GetWords() const { return m_Buffer->GetRecord(m_Instance); }
    const VFXCPUBuffer& GetBuffer() const { return *m_Buffer; }

    /// Copies all values whose names both have.
    void CopyValuesFrom(const VFXEventAttribute& source);

    // These read and write values by name. A value counts only for its own type.

    template <class T>
    bool Has(FastPropertyName name) const
    {
        return Find(name, kVFXValueTypeOf<T>) != nullptr;
    }
    template <class T>
    void Set(FastPropertyName name, const T& value)
    {
        if (const uint32_t* place = Find(name, kVFXValueTypeOf<T>))
            std::memcpy(const_cast<uint32_t*>(place), &value, sizeof(T));
    }
    template <class T>
    T Get(FastPropertyName name) const
    {
        const uint32_t* place = Find(name, kVFXValueTypeOf<T>);
        if (!place)
            return GetDefaultVFXValue<T>();
        if constexpr (std::is_same_v<T, bool>)
            return (*place & 0xFF) != 0;
        else
        {
            T value;
            std::memcpy(&value, place, sizeof(T));
            return value;
        }
    }

private:
    const uint32_t* Find(FastPropertyName name, uint32_t type) const;

    VFXCPUBuffer m_Own;
    VFXCPUBuffer* m_Buffer; // never null
    uint32_t m_Instance = 0;
};
