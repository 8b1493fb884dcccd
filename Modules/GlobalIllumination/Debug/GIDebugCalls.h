#pragma once

/// Binds the calls by which scripts control the GIDebugVisualisation.
void BindGIDebugCalls();
