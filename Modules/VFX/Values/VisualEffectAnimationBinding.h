#pragma once

/// Lets animation clips drive the exposed values of visual effects, and switch them on and off, where there is an
/// animation module. Clips call them "Vector3.Position.y", "Object.Mesh" and so on: a type, and the name.
void RegisterVFXAnimationBinding();
