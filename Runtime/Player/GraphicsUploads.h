#pragma once

#include <cstdint>

/// Lets the graphics device take over assets that have been read, for so long at most; the quality settings say how.
/// Once a frame, and again and again while the main thread waits for loading: objects may wait for their upload.
void UploadToGraphicsDevice(uint32_t milliseconds);
/// For as long as the quality settings allow in a frame.
void UploadToGraphicsDevice();
