#pragma once

#include "Runtime/Lighting/SharedLightData.h"

class GlobalKeywordState;

// Whether there are shadows at all, and how shaders know of them.

/// Whether the project, the device and the quality level all allow them.
bool AreShadowsEnabled();
bool AreSoftShadowsEnabled();

/// Where a shader finds whether a place lies in shadow.
enum ShadowSource
{
    kShadowsFromLight, ///< in the light's own map: flat, or a cube of a point light
    kShadowsFromScreen ///< in what was collected for the whole image. The main light's are always read in this way.
};
void SetShadowKeywords(const LightState& light, ShadowSource source, bool allowsSoft, GlobalKeywordState& keywords);
void DisableShadowKeywords(GlobalKeywordState& keywords);
