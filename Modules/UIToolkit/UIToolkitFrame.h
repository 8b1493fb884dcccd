#pragma once

// The toolkit's scripts take part in a frame through these. Main thread only.

/// Sets whether scripts want to know when the device loses its memory, and which cameras are about to render.
void SetUIRendererEventsWanted(bool areWanted);

// These are called when the module starts and ends.
void StartUIToolkitFrame();
void StopUIToolkitFrame();
