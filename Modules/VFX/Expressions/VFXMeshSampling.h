#pragma once

#include "Runtime/GfxDevice/GfxBuffer.h"
#include "Runtime/Math/Vector4f.h"

#include <cstdint>

class Mesh;
class VFXValueContainer;

// With these, the expressions of visual effects read meshes, on any thread. A mesh may be null, or not readable: the
// result is then kNoMeshData or 0, as it is for what lies outside.

constexpr uint32_t kNoMeshData = 0xFFFFFFFF;

uint32_t VFXMeshGetIndexFormat(const Mesh* mesh); ///< a MeshIndexFormat
uint32_t VFXMeshGetIndexCount(const Mesh* mesh);
uint32_t VFXMeshGetIndex(const Mesh* mesh, uint32_t position, uint32_t indexFormat);
uint32_t VFXMeshGetVertexCount(const Mesh* mesh);

// These tell where a channel lies, in words of 4 bytes.

uint32_t VFXMeshGetVertexStride(const Mesh* mesh, uint32_t channel);
uint32_t VFXMeshGetChannelOffset(const Mesh* mesh, uint32_t channel);
/// The stream, the dimension and the format of a channel in one word, for the functions below.
uint32_t VFXMeshGetChannelInfo(const Mesh* mesh, uint32_t channel);
constexpr uint32_t VFXMeshChannelInfoGetStream(uint32_t info)
{
    return info >> 16 & 0xFF;
}

/// Reads a value. `wordPosition` counts from the beginning of the stream. Components that the channel doesn't have are
/// 0.
Vector4f VFXMeshFetchVector4(const Mesh* mesh, uint32_t wordPosition, uint32_t channelInfo);
/// Reads a colour, and converts it from gamma to linear space.
Vector4f VFXMeshFetchColor(const Mesh* mesh, uint32_t wordPosition, uint32_t channelInfo);

/// The device's buffer behind the value of a graphics buffer: one that a script has set, or that of a mesh or a skinned
/// mesh renderer. Returns kNoGfxBufferID without one.
GfxBufferID GetVFXBufferSourceHandle(const VFXValueContainer& values, uint32_t valueIndex);
