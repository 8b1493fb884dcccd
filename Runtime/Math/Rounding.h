#pragma once

#include <type_traits>

// Whole numbers, none of them below 0.

/// How many parts of a size hold everything: DivideUp(9, 4) is 3.
template <class A, class B>
constexpr auto DivideUp(A value, B size)
{
    return (value + size - 1) / size;
}

/// The least multiple of `step` that is not below the value: RoundUp(9, 4) is 12.
template <class A, class B>
constexpr auto RoundUp(A value, B step)
{
    return (value + step - 1) / step * step;
}

/// The same without a division, for powers of 2.
template <class A, class B>
constexpr std::common_type_t<A, B> AlignUp(A value, B alignment)
{
    const std::common_type_t<A, B> below = alignment - 1;
    return (value + below) & ~below;
}
