#pragma once

/// The managers that cameras and command buffers ask, with the settings of a new project, and what lies in the engine's
/// memory for them. Needs an ObjectSystem and a graphics device: a RenderingSystem has all of it.
void InitializeRenderingManagers();
/// Call it once the objects are gone.
void CleanupRenderingManagers();
