#pragma once

#include "Runtime/GfxDevice/GfxBuffer.h"
#include "Runtime/GfxDevice/SharedObject.h"

/// A mesh's buffers on the graphics device. Draws and scripts may keep them longer than the mesh does.
// Provisional: meshes upload nothing yet.
class SharedMeshRenderingData : public SharedObject
{
public:
    static constexpr uint32_t kMaxStreams = 4;

    using SharedObject::SharedObject;

    GfxBuffer* indexBuffer = nullptr;
    GfxBuffer* vertexBuffers[kMaxStreams] = {};
};
