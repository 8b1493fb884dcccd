#pragma once

struct GLFunctions;

/// OpenGL keeps its errors until it is asked, so that they are looked for around code that is not the engine's own.
/// Logs what it finds, as of this file and line, and gives up on drivers that never end. Returns true when there was
/// none:
///
///     CheckGLError(api, "OPENGL NATIVE PLUG-IN ERROR", __FILE__, __LINE__);
bool CheckGLError(const GLFunctions& gl, const char* prefix, const char* file, int line);
