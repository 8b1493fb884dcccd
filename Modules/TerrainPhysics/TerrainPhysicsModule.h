#pragma once

/// From here on terrains get their colliders through TerrainPhysicsModuleInterface.
void InitializeTerrainPhysicsModule();
void CleanupTerrainPhysicsModule();
