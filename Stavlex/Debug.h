#pragma once

/// Whether a debugger follows the process. Asks the system at most once a second, so that it may be called often.
bool Stavlex_Debug_IsDebuggerAttached();
