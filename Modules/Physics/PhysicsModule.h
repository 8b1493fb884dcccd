#pragma once

// Called with the engine's start, before any object awakes, and with its end, after the last one is gone.
void InitializePhysicsModule();
void CleanupPhysicsModule();
