#pragma once

#include <cstdint>

// Recordings of what Metal draws, for developers.

/// Where a recording can go: 1 to the developer tools, 2 to a file.
bool IsCaptureDestinationSupported(int32_t destination);

/// Logs an error when the recording can't start. Only recordings into files need the path.
void StartMetalCapture(uint32_t destination, const char* outputPath);
/// Does nothing when none is running.
void StopMetalCapture();
