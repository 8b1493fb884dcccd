#pragma once

// With the engine, before any object awakes, and after the last one is gone.
void InitializePhysicsModule();
void CleanupPhysicsModule();
