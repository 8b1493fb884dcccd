#pragma once

/// Starts the module. From then on, terrains get their colliders through TerrainPhysicsModuleInterface.
void InitializeTerrainPhysicsModule();
void CleanupTerrainPhysicsModule();
