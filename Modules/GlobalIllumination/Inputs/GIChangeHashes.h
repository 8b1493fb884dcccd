#pragma once

#include "Runtime/Core/Hash128.h"

class Material;
class Matrix4x4f;
struct LightDataGI;
struct LightState;

// Tell whether anything has changed that global illumination would have to work out again. Each is the same as long as
// its subject looks the same; what moves by less than a thousandth has not moved. Main thread only.

/// The hash of the light that comes from all around.
Hash128 ComputeEnvironmentLightingHash();
Hash128 ComputeSkyboxLightingHash(const Material& skybox);
/// The hash of a material's looks when its surface is drawn for global illumination. Zero for none.
Hash128 ComputeMetaPassHash(const Material* material);
Hash128 ComputeMatrixHash(const Matrix4x4f& matrix);
Hash128 ComputeLightHash(const LightState& light);
/// The hash of a light, without what doesn't change its light.
Hash128 ComputeLightDataHash(const LightDataGI& light);
