#pragma once

#include <cstdint>

/// The binding for curves of "material._Color" and the like. Stored clips know it by this number.
constexpr uint32_t kMaterialPropertyBinding = 22;

/// Lets animation clips drive the materials and the properties of renderers, if there is an animation module. It holds
/// from when the class is initialised until it is cleaned up.
void RegisterRendererAnimationBindings();
void UnregisterRendererAnimationBindings();
