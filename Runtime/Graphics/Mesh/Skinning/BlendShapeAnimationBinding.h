#pragma once

/// Lets animation clips drive the blend shapes of skinned meshes, where there is an animation module.
void RegisterBlendShapeAnimationBinding();
