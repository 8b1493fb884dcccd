#pragma once

#include "Runtime/Graphics/GraphicsBuffer.h"

class SharedMeshRenderingData;

/// A vertex buffer of the record for scripts, or its index buffer for -1. It holds a reference of its own.
GraphicsBuffer* WrapBuffer(SharedMeshRenderingData& data, int32_t stream);
