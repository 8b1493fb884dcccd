#pragma once

#include <cstdint>

/// Returns a greater number for the object that was made later, by its instance ID: those of a file come before all
/// that is made while the game runs. So things that are alike in all else keep one order, however often a scene is
/// loaded.
constexpr uint32_t GetObjectAge(int32_t instanceID)
{
    // IDs count up for what is stored, and down for what is made.
    return instanceID > 0 ? uint32_t(instanceID) : uint32_t(instanceID) ^ 0x7FFFFFFF;
}
