#pragma once

/// Lets animation clips drive the materials and the properties of renderers, where there is an animation module. From
/// when the class is initialised until it is cleaned up.
void RegisterRendererAnimationBindings();
void UnregisterRendererAnimationBindings();
