#pragma once

/// What scripts call of the physics.
void RegisterPhysicsCalls();
