#pragma once

#include <cstdint>

class GfxDevice;

// The shapes on which skies are drawn, around the origin. They are made when they are first drawn, and stay with the
// device.

constexpr uint32_t kSkyboxFaceCount = 6;

/// Draws one side of a cube: front, back, right, left, up, down. `channels` are those that the pass reads.
void DrawSkyboxCubeFace(GfxDevice& device, uint32_t channels, uint32_t face);
/// Draws a sphere of radius 1, whose texture coordinates are its places. It is finest at the horizon.
void DrawSkyboxSphere(GfxDevice& device, uint32_t channels);

/// Called before the device goes.
void ReleaseSkyboxMeshes();
