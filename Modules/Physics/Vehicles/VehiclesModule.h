#pragma once

// Called with the engine's start and end, like the functions of the physics module.
void InitializeVehiclesModule();
void CleanupVehiclesModule();

/// Binds the calls of wheels for scripts.
void RegisterVehiclesInternalCalls();
