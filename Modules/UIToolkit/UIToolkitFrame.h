#pragma once

// Where the toolkit's scripts take part in a frame. Main thread only.

/// Whether scripts want to know when the device loses its memory, and which cameras are about to render.
void SetUIRendererEventsWanted(bool areWanted);

// With the module.
void StartUIToolkitFrame();
void StopUIToolkitFrame();
