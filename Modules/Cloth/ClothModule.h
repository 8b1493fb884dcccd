#pragma once

// With the engine, like the physics module: before any object awakes, and after the last one is gone.
void InitializeClothModule();
void CleanupClothModule();

/// What scripts call of cloths.
void RegisterClothInternalCalls();
