#pragma once

// What the rest of the engine reaches through GetPhysicsModuleInterface and GetPhysicsQueryInterface.

void InstallPhysicsInterfaces();
void RemovePhysicsInterfaces();
