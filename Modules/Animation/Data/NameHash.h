#pragma once

#include "Runtime/Core/CRC32.h"
#include "Runtime/Core/StringRef.h"

/// The CRC-32 of a name, by which animation knows paths, properties, parameters and states. It is 0 for an empty name.
inline uint32_t HashName(core::string_ref name)
{
    return CRC32End(CRC32Update(CRC32Begin(), name.data(), name.size()));
}
