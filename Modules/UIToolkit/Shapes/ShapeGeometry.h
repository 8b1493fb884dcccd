#pragma once

#include "Modules/UIToolkit/Shapes/ShapeParams.h"

struct MeshBuildBuffer;

// These make the shapes behind most elements. Each is written into an empty buffer, with `depth` as the z of its
// vertices. Nothing is written for rectangles without a size.

/// Makes a rectangle in one colour or, when `isTextured`, with a texture from edge to edge.
void RectGeometry(const RectParams& params, MeshBuildBuffer& buffer, bool isTextured, float depth);

/// Makes a border. Its four sides may differ in width and colour, and its corners may be round.
void BorderGeometry(const BorderParams& params, MeshBuildBuffer& buffer, float depth);

/// Makes a texture whose corners keep their size while the rest is stretched. Its corners are never round.
void NineSliceGeometry(const RectParams& params, MeshBuildBuffer& buffer, float depth);
