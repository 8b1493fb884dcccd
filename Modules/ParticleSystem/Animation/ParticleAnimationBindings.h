#pragma once

// These let animation clips drive particle systems and force fields, where there is an animation module.

void RegisterParticleSystemAnimationBinding();
void RegisterForceFieldAnimationBinding();
