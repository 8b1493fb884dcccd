#pragma once

/// Runs between scripts and animations that follow the physics: what animations move pushes others out of its way, but
/// what scripts move jumps.
void SyncPhysics();
