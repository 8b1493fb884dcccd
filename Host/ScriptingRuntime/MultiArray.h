#pragma once

#include "Host/ScriptingRuntime/Object.h"

namespace System
{

/// An array of several ranks, `float[,]` for instance: its elements lie row after row, in one run.
///
///     auto* heights = MultiArray<float, 2>::New(rows, columns);
///     heights->At(row, column) = 1;
template <class T, uint32_t kRanks>
struct MultiArray : TrenoxArray
{
    template <class... Length>
    static MultiArray* New(Length... lengths)
    {
        static_assert(sizeof...(lengths) == kRanks);
        const uintptr_t all[] = {uintptr_t(lengths)...};
        return static_cast<MultiArray*>(
            Scripting::NewArray(Scripting::GetArrayClass(Scripting::ClassOf<T>(), kRanks), all));
    }

    T* begin() { return static_cast<T*>(Data()); }
    T* end() { return begin() + m_Length; }
    uintptr_t GetLength(uint32_t rank) const { return m_Bounds[rank]; }

    template <class... Index>
    T& At(Index... indices)
    {
        static_assert(sizeof...(indices) == kRanks);
        uintptr_t place = 0;
        const uintptr_t* length = m_Bounds;
        for (const uintptr_t index : {uintptr_t(indices)...})
        {
            if (index >= *length) [[unlikely]]
                Scripting::ThrowIndexOutOfRange();
            place = place * *length++ + index;
        }
        return begin()[place];
    }
};

} // namespace System
