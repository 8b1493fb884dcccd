#pragma once

#include "Runtime/Core/CRC32.h"
#include "Runtime/Core/StringRef.h"

/// By this, animation knows paths, properties, parameters and states: the CRC-32 of the name. Of an empty one it is 0.
inline uint32_t HashName(core::string_ref name)
{
    return CRC32End(CRC32Update(CRC32Begin(), name.data(), name.size()));
}
