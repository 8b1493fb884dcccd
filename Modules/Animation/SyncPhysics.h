#pragma once

/// For animations that follow the physics, between scripts and them: what they move pushes others out of its way, but
/// what scripts move jumps.
void SyncPhysics();
