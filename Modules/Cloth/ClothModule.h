#pragma once

// These are called when the engine starts and ends, as for the physics module: before any object awakes, and after the
// last one is gone.
void InitializeClothModule();
void CleanupClothModule();

/// Binds the calls of cloths for scripts.
void RegisterClothInternalCalls();
