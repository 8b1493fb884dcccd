#pragma once

#include <cstdint>

/// Where a recording of what Metal draws can go: 1 to the developer tools, 2 to a file.
// Provisional: there is no Metal device whose drawing could be recorded.
inline bool IsCaptureDestinationSupported(int32_t destination)
{
    return false;
}
