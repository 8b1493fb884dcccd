#pragma once

#include "Runtime/Core/DynamicArray.h"

#include <span>

/// The parts of the state that all nodes of a cluster must have alike, so that they compute the same frame.
enum ClusterStatePart : uint32_t
{
    kClusterRandomNumbers = 1,
    kClusterInputManagerState = 2,
    kClusterTime = 4,
    kClusterInputValues = 8,
    kClusterFrame = 15 ///< all of them
};

void WriteClusterState(uint32_t parts, dynamic_array<uint8_t>& bytes);
/// False, and all is as it was, when the bytes end too early. There may be more of them.
bool ReadClusterState(uint32_t parts, std::span<const uint8_t> bytes);
