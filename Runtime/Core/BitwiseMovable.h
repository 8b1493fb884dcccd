#pragma once

#include <cstddef>
#include <new>
#include <type_traits>
#include <utility>

/// Types whose objects may be moved by copying their bytes and forgetting the old place, as growing arrays do. A class
/// that holds no pointer into itself says so with `using bitwise_movable = ItsOwnName;`.
template <class T>
concept BitwiseMovable = std::is_trivially_copyable_v<T> || requires
{
    requires std::is_same_v<typename T::bitwise_movable, T>;
};

/// Moves objects to a place that holds none, and leaves none behind. The two places may overlap.
template <class T>
void RelocateObjects(T* first, T* last, T* target)
{
    if (first == last || first == target)
        return;
    if constexpr (BitwiseMovable<T>)
    {
        __builtin_memmove(static_cast<void*>(target), static_cast<const void*>(first), (last - first) * sizeof(T));
    }
    else
    {
        const size_t count = last - first;
        for (size_t i = 0; i < count; ++i)
        {
            const size_t index = target < first ? i : count - 1 - i;
            ::new (static_cast<void*>(target + index)) T(std::move(first[index]));
            first[index].~T();
        }
    }
}
