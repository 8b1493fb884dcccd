#pragma once

// Scripts and files have angles in degrees; the functions of Runtime/Math want radians, unless they say otherwise.

inline constexpr float kPi = 3.1415927F;
inline constexpr float kFullTurn = 6.2831855F; ///< in radians
inline constexpr float kDegreesToRadians = 0.017453292F;
inline constexpr float kRadiansToDegrees = 57.29578F;
