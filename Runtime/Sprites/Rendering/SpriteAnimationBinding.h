#pragma once

/// Lets animation clips change the sprite of a renderer, if there is an animation module. Called while classes are
/// initialised.
void RegisterSpriteAnimationBinding();
