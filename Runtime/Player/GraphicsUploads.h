#pragma once

#include "Runtime/Files/AsyncUploadHandle.h"

#include <cstdint>

class Object;

/// Lets the graphics device take over what has been read, for no longer than this: the quality settings say how. Called
/// every frame, and again and again while the main thread waits for loading: objects may wait for their upload.
void UploadToGraphicsDevice(uint32_t milliseconds);
/// Does so for as long as the quality settings allow in a frame.
void UploadToGraphicsDevice();
/// Goes on with uploads while the main thread waits anyway, until that time since startup: else a level would come at
/// the pace of the frames. Returns earlier when there are none.
void UploadInSpareTime(double end);

/// The upload of the object's own data, for which the object should wait before it awakes. There is none when the
/// device has them already. Any thread may ask, as long as nobody else knows the object.
AsyncUploadHandle GetPendingUpload(Object& object);
bool IsUploadPending(const AsyncUploadHandle& upload);
