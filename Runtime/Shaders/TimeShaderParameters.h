#pragma once

/// Tells shaders the time, on the current device. With a negative time, it is the time since the level was loaded.
void SetTimeShaderParameters(float time);
