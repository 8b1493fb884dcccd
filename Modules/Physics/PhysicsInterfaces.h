#pragma once

// The parts of the physics that the rest of the engine reaches through GetPhysicsModuleInterface and
// GetPhysicsQueryInterface.

void InstallPhysicsInterfaces();
void RemovePhysicsInterfaces();
