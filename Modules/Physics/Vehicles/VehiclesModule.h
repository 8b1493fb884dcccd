#pragma once

// With the engine, like the physics module: before any object awakes, and after the last one is gone.
void InitializeVehiclesModule();
void CleanupVehiclesModule();

/// Binds the calls of wheels for scripts.
void RegisterVehiclesInternalCalls();
