#pragma once

#include "Host/Enlighten/PrecomputedData.h"

// Which colours the surfaces of a system have, and how they glow. The game draws both into textures, from which the
// system's input points pick theirs; the glow of one surface can also be set directly. The caller provides the memory,
// aligned to 16 bytes. A size of -1, null or false means that the data are of another make, or don't fit together.
//
//     AlbedoBuffer* albedo = CreateAlbedoBuffer(workspace, Geo::Allocate(CalcAlbedoBufferSize(workspace), 16, "..."));
//     InitialiseAlbedoBufferFromTexture(materialData, {texels, width, height, 4 * width}, albedo);
//     system.SetMaterialInput(albedo, emissive);

namespace Enlighten
{
/// The values that were set for single surfaces.
struct DynamicMaterialWorkspace;
/// A colour for each input point.
struct AlbedoBuffer;
struct EmissiveBuffer;

struct TextureParameters
{
    const void* texels;
    uint32_t width;
    uint32_t height;
    uint32_t rowBytes;
};

int32_t CalcDynamicMaterialWorkspaceSize(const ClusterAlbedoWorkspaceMaterialData* data);
DynamicMaterialWorkspace* CreateDynamicMaterialWorkspace(const ClusterAlbedoWorkspaceMaterialData* data, void* memory);
int32_t CalcAlbedoBufferSize(const InputWorkspace* workspace);
AlbedoBuffer* CreateAlbedoBuffer(const InputWorkspace* workspace, void* memory);
int32_t CalcEmissiveBufferSize(const InputWorkspace* workspace);
EmissiveBuffer* CreateEmissiveBuffer(const InputWorkspace* workspace, void* memory);

/// Takes the colours from a texture with four bytes a texel, in sRGB encoding.
bool InitialiseAlbedoBufferFromTexture(const ClusterAlbedoWorkspaceMaterialData* data, const TextureParameters& texture,
                                       AlbedoBuffer* albedo);
/// Takes the glow from a texture with four half-precision floats a texel. Surfaces whose glow was set keep it.
bool InitialiseEmissiveBufferFromTexture(const DynamicMaterialWorkspace* materials,
                                         const ClusterAlbedoWorkspaceMaterialData* data,
                                         const TextureParameters& texture, EmissiveBuffer* emissive);

/// From now on, the surface glows in this colour, whatever its material looks like. Returns false when the system has
/// no such surface.
bool SetMaterialEmissiveColour(DynamicMaterialWorkspace* materials, const ClusterAlbedoWorkspaceMaterialData* data,
                               const GeoGuid& surface, const float (&linearColour)[4]);
/// Writes the glow that was set since then into the buffer.
bool UpdateEmissiveBuffer(const DynamicMaterialWorkspace* materials, const ClusterAlbedoWorkspaceMaterialData* data,
                          EmissiveBuffer* emissive);
} // namespace Enlighten
