#pragma once

#include "Runtime/Graphics/CubeFaces.h"
#include "Runtime/Graphics/Image.h"

class Material;
struct SphericalHarmonicsL2;

/// What a sky lights things with. False, and an empty probe, when it cannot be drawn. Main thread only.
bool ComputeSkyboxAmbientProbe(Material* material, SphericalHarmonicsL2& probe);

/// Adds the light from one side: a square image of 8-bit or floating-point colours. All six sides make up the whole.
void AddCubeFace(const ImageReference& image, CubeFace face, bool isGamma, SphericalHarmonicsL2& probe);
