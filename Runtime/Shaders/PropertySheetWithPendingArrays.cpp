/*
 * Gathers the vectors of many arrays end to end in one list, then copies them into the sheet at
 * once. Arrays are kept as offsets, as the list may move when it grows.
 */
#include "Runtime/Shaders/PropertySheetWithPendingArrays.h"

Vector4f* PropertySheetWithPendingArrays::AddPendingArray(FastPropertyName name, uint32_t count)
{
    const auto first = uint32_t(m_Vectors.size());
    // The new vectors hold no value yet, so the caller has to write all of them before the commit.
    m_Vectors.resize_uninitialized(first + count);
    m_Arrays.push_back({name, first, count});
    return m_Vectors.data() + first;
}

std::span<Vector4f> PropertySheetWithPendingArrays::FindPendingArray(FastPropertyName name)
{
    for (const PendingArray& array : m_Arrays)
        if (array.name == name)
            return {m_Vectors.data() + array.first, array.count};
    return {};
}

void PropertySheetWithPendingArrays::CommitPendingArrays()
{
    sheet.Reserve(sheet.GetPropertyCount() + uint32_t(m_Arrays.size()));
    sheet.ReserveValues(uint32_t(m_Vectors.size()), kShaderPropVector);
    for (const PendingArray& array : m_Arrays)
        sheet.SetArray(array.name, kShaderPropVector, m_Vectors.data() + array.first, array.count);
    m_Arrays.clear();
    m_Vectors.clear();
}
