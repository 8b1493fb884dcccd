#pragma once

#include <type_traits>

/// Types whose objects may be moved by copying their bytes and forgetting the old place, as growing arrays do. A class
/// that holds no pointer into itself says so with `using bitwise_movable = ItsOwnName;`.
template <class T>
concept BitwiseMovable = std::is_trivially_copyable_v<T> || requires
{
    requires std::is_same_v<typename T::bitwise_movable, T>;
};
