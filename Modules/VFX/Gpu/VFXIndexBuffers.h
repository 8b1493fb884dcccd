#pragma once

class GfxBuffer;

/// The shapes that particles are drawn as. Each has four or eight vertices of its own, so that shaders can tell from
/// the number of a vertex which particle it belongs to.
enum VFXShape
{
    kVFXQuads,
    kVFXOctagons,
    kVFXHexahedra,
    kVFXShapeCount
};

/// The indices of as many shapes as 65536 vertices make. For draws of more, shaders add the rest.
GfxBuffer* CreateVFXIndexBuffer(VFXShape shape);
