#pragma once

#include <cstdint>

/// The pass that a script has set last, for what it draws by itself. Main thread only.
struct ImmediatePass
{
    static constexpr uint32_t kNone = 0xFFFFFFFF;

    int32_t shaderID = 0;      ///< instance ID
    uint32_t channels = kNone; ///< ShaderChannel bits of what it reads of each vertex
};

inline ImmediatePass& GetImmediatePass()
{
    static ImmediatePass s_Pass;
    return s_Pass;
}
