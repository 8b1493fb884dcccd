#pragma once

#include "Runtime/GfxDevice/GraphicsFormat.h"

struct AsyncReadbackRequest;

/// The last step of a texture's read-back: brings the pixels to the caller, in the wanted format. The layers lie packed
/// on both sides.
void DeliverTextureReadback(const AsyncReadbackRequest& request, GraphicsFormat format, const uint8_t* pixels);
