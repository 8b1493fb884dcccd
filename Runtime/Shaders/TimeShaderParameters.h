#pragma once

/// Sets what shaders read of the time, on the current device. A negative time is that since the level was loaded.
void SetTimeShaderParameters(float time);
