#pragma once

/// Scripts steer the GIDebugVisualisation.
void BindGIDebugCalls();
