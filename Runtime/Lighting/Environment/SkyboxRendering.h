#pragma once

#include <cstdint>

class Camera;
class GfxDevice;
class Material;

/// Draws the material as the camera's sky, behind everything: as far away as the depth buffer can tell.
///
/// Its shader knows the sun, as "_WorldSpaceLightPos0" and "_LightColor0". With six passes it has a picture for each
/// side: front, back, right, left, up, down. Any others draw a sphere.
void RenderSkybox(Material& material, Camera& camera);

// These draw skies without a camera. The device's matrices are set.

bool IsSixSidedSkybox(const Material& material);
void DrawSkyboxFace(GfxDevice& device, Material& material, uint32_t pass);
void DrawSkyboxMesh(GfxDevice& device, Material& material);
