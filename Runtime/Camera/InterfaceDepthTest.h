#pragma once

#include <cstdint>

/// How the shaders of user interfaces test the depth, as their "ZTest" has it. An interface in the world may be hidden
/// by what is in front of it; one that lies over the screen may not.
enum InterfaceDepthTest : uint8_t
{
    kInterfaceInWorld = 4,
    kInterfaceInFront = 8
};
void SetInterfaceDepthTest(InterfaceDepthTest test);
