#pragma once

#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/MinMaxAABB.h"

class LightProbeContext;

/// Places in a box, each in the middle of a cell, and the textures that get the light there: 3D ones, four times as
/// wide as the grid. From left to right they have a block for red, green and blue, with the first four coefficients of
/// the probe as shaders want them, and one for the baked lights' occlusion.
struct ProbeGrid
{
    uint32_t GetCount() const { return size[0] * size[1] * size[2]; }

    uint32_t size[3];
    MinMaxAABB bounds;
    Matrix4x4f toWorld;
    int32_t hint;       ///< a cell of light probes near the first place; -1: unknown
    bool hasHalfFloats; ///< the textures do
    uint8_t* light;     ///< from all probes
    uint8_t* realtime;  ///< what real-time global illumination adds, alone. May be null
};

/// Works on several threads, and returns when it is done. The result tells whether there are places beyond all probes,
/// which get the ambient light.
bool FillProbeGrid(const ProbeGrid& grid, const LightProbeContext& probes);
