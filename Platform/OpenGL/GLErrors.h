#pragma once

struct GLFunctions;

/// Call it before and after code that is not the engine's own, since OpenGL keeps its errors until it is asked. Logs
/// them with this file and line, and gives up on drivers that report errors for ever. Returns true when there was none:
///
///     CheckGLError(api, "OPENGL NATIVE PLUG-IN ERROR", __FILE__, __LINE__);
bool CheckGLError(const GLFunctions& gl, const char* prefix, const char* file, int line);
