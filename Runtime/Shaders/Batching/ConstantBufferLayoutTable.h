#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/FastPropertyName.h"

/// Finds out whether all programs of a shader have a constant buffer laid out alike. Each tells what it has:
///
///     ConstantBufferLayoutTable table;
///     if (!table.Init(size) || !table.AddProperty({name, offset, byteCount}))
///         // another one has it otherwise
class ConstantBufferLayoutTable
{
public:
    struct Property
    {
        bool operator==(const Property&) const = default;

        FastPropertyName name;
        int32_t offset;
        int32_t size; ///< in bytes, as the offset
    };

    /// Forgets all.
    void Reset();
    /// Returns false unless the size is above 0, and that of the first buffer.
    bool Init(int32_t size);
    /// Returns false when another property lies there already, or the property goes beyond the end.
    bool AddProperty(const Property& property);

    int32_t GetSize() const { return m_Size; } ///< -1: nobody has told yet

private:
    static constexpr int32_t kSlotSize = 2; ///< no number is smaller

    int32_t m_Size = -1;
    dynamic_array<Property> m_Slots{kMemTempJobAlloc};
};
