#pragma once

#include "Host/Enlighten/PrecomputedData.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/Core/String.h"

class File;
class GIFileStream;

// The files with what was precomputed for real-time global illumination. Each holds one object of one system or probe
// set, and is named for its hash:
//
//     iws  the points of its surfaces            rgb  a picture of its surfaces
//     vis  how far they see                      ecm  its TexelGroupMap
//     rsc  which light reaches its lightmap      caw  where its materials lie
//     rpc  which light reaches the probes        pos  where they are
//
// iws, rsc and rpc depend on the processor, whose name follows: "3a/3a07….iws.sse" lies in the scene's GI folder.

/// Returns the path of an object's file. With an empty extension, the path has none.
core::string GetGIFileRelativePath(const Hash128& hash, core::string_ref extension);

constexpr int32_t kGIPlatformOfThisBuild = -1;
const char* GetGIPlatformName(int32_t platform);

core::string GetGIFilePath(core::string_ref folder, core::string_ref relativePath);
/// Opens a file. What a bundle lacks is also looked for in the folder "Lightmaps". A missing file is an error in the
/// log, unless the call is to be quiet.
bool OpenGIFile(File& file, core::string_ref folder, core::string_ref relativePath, bool quiet);

// These read files. They return null if the file is damaged, or of another version. Blocks that the mask leaves out
// stay empty.

constexpr uint32_t kAllGIBlocks = ~0U;
constexpr uint32_t kRuntimeGIBlocks = 4; ///< of a RadSystemCore

Enlighten::InputWorkspace* ReadInputWorkspace(GIFileStream& stream, uint32_t mask = kAllGIBlocks);
Enlighten::RadSystemCore* ReadRadSystemCore(GIFileStream& stream, uint32_t mask = kRuntimeGIBlocks);
Enlighten::RadProbeSetCore* ReadRadProbeSetCore(GIFileStream& stream, uint32_t mask = kAllGIBlocks);
Enlighten::ClusterAlbedoWorkspaceMaterialData* ReadClusterAlbedoWorkspaceMaterialData(GIFileStream& stream);
Enlighten::PrecomputedVisibilityData* ReadVisibilityData(GIFileStream& stream);

// These free the object with its blocks, and set the pointer to null. They ignore null.

void ReleaseGIObject(Enlighten::InputWorkspace*& object);
void ReleaseGIObject(Enlighten::RadSystemCore*& object);
void ReleaseGIObject(Enlighten::RadProbeSetCore*& object);
void ReleaseGIObject(Enlighten::ClusterAlbedoWorkspaceMaterialData*& object);

/// Tells which texels of a system's albedo belong together: colours spread only among texels of the same value.
struct TexelGroupMap
{
    uint32_t* values = nullptr; ///< row by row. Null if there are none.
    uint32_t width = 0;
    uint32_t height = 0;
};

/// Returns null if there is no memory.
TexelGroupMap* CreateTexelGroupMap(uint32_t width, uint32_t height);
bool ReadTexelGroupMap(TexelGroupMap& map, GIFileStream& stream);
/// Ignores null.
void DestroyTexelGroupMap(TexelGroupMap* map);
