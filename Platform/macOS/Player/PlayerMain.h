#pragma once

/// The one entry of the player library. The application's launcher passes its arguments through; the result is the
/// process's exit code.
int PlayerMain(int argumentCount, const char** arguments);
