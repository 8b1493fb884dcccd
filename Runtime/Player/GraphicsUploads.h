#pragma once

#include "Runtime/Files/AsyncUploadHandle.h"

#include <cstdint>

class Object;

/// Lets the graphics device take over assets that have been read, for so long at most; the quality settings say how.
/// Once a frame, and again and again while the main thread waits for loading: objects may wait for their upload.
void UploadToGraphicsDevice(uint32_t milliseconds);
/// For as long as the quality settings allow in a frame.
void UploadToGraphicsDevice();

/// Of the object's own data, as long as the graphics device does not have it yet. The object should not awake before.
/// Nothing when it need not wait. Any thread, as long as nobody else knows the object.
AsyncUploadHandle GetPendingUpload(Object& object);
bool IsUploadPending(const AsyncUploadHandle& upload);
