#pragma once

// With the engine, before any object awakes, and after the last one is gone.
void InitializePhysics2DModule();
void CleanupPhysics2DModule();
