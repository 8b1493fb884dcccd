#pragma once

/// Lets animation clips change the sprite of a renderer, where there is an animation module. While classes are
/// initialised.
void RegisterSpriteAnimationBinding();
