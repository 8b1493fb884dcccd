#pragma once

/// Binds the calls of QuarnEngine.Input, and those of sensors, which no desktop has.
void RegisterInputCalls();
