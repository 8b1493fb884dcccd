#include "Runtime/Core/GlobalCallbacks.h"

namespace
{
constinit GlobalCallbacks s_GlobalCallbacks = {}; // ready before any static constructor registers
}

GlobalCallbacks& GlobalCallbacks::Get()
{
    return s_GlobalCallbacks;
}
