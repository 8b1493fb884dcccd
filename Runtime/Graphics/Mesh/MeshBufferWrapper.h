#pragma once

#include "Runtime/Graphics/GraphicsBuffer.h"

class SharedMeshRenderingData;

/// Makes a buffer for scripts of one of the record's vertex buffers, or of its index buffer for -1. It holds a
/// reference of its own.
GraphicsBuffer* WrapBuffer(SharedMeshRenderingData& data, int32_t stream);
