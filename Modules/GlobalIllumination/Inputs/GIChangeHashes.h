#pragma once

#include "Runtime/Core/Hash128.h"

class Material;
class Matrix4x4f;
struct LightDataGI;
struct LightState;

// Tell whether anything has changed that global illumination would have to work out again. Each is the same as long as
// its subject looks the same; what moves by less than a thousandth has not moved. Main thread only.

/// Returns the hash of the light that comes from all around.
Hash128 ComputeEnvironmentLightingHash();
Hash128 ComputeSkyboxLightingHash(const Material& skybox);
/// Returns the hash of how a material's surface looks when it is drawn for global illumination. It is zero if there is
/// no material.
Hash128 ComputeMetaPassHash(const Material* material);
Hash128 ComputeMatrixHash(const Matrix4x4f& matrix);
Hash128 ComputeLightHash(const LightState& light);
/// Returns the hash of a light, without settings that don't change what it lights.
Hash128 ComputeLightDataHash(const LightDataGI& light);
