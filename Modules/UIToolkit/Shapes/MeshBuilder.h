#pragma once

#include "Modules/UIToolkit/Shapes/MeshBuildBuffer.h"
#include "Modules/UIToolkit/Shapes/ShapeParams.h"

/// Makes the meshes behind most elements, for scripts. All share one buffer: a mesh is good until the next one is made.
/// Main thread only.
namespace MeshBuilder
{
MeshBuildBuffer& GetMeshBuilderBuffer();

MeshWriteData MakeBorder(const BorderParams& params, float depth);
MeshWriteData MakeSolidRect(const RectParams& params, float depth);
/// Makes a rectangle, in nine parts if there are slices.
MeshWriteData MakeTexturedRect(const RectParams& params, float depth);

/// Frees the buffer's memory.
void Cleanup();
} // namespace MeshBuilder
