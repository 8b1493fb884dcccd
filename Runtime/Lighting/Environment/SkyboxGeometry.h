#pragma once

#include <cstdint>

class GfxDevice;

// What skies are drawn on: shapes around the middle. They are made when they are first drawn, and stay with the device.

constexpr uint32_t kSkyboxFaceCount = 6;

/// One side of a cube: front, back, right, left, up, down. `channels` is what the pass reads of each vertex.
void DrawSkyboxCubeFace(GfxDevice& device, uint32_t channels, uint32_t face);
/// A sphere of length 1, whose texture coordinates are its places. It is finest at the horizon.
void DrawSkyboxSphere(GfxDevice& device, uint32_t channels);

/// The device goes.
void ReleaseSkyboxMeshes();
