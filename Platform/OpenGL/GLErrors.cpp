/*
 * Drains OpenGL's pending errors and puts them in the log as assert entries, up to a limit.
 * CheckGLError asks the driver in a loop, Describe turns the code into fixed text, and
 * ReportGLError adds the prefix and submits it with the caller's file and line.
 */
#include "Platform/OpenGL/GLErrors.h"

#include "Platform/OpenGL/GLFunctions.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"

static const char* Describe(GLenum error)
{
    switch (error)
    {
    case GL_INVALID_ENUM:
        return "GL_INVALID_ENUM: enum argument out of range";
    case GL_INVALID_VALUE:
        return "GL_INVALID_VALUE: Numeric argument out of range";
    case GL_INVALID_OPERATION:
        return "GL_INVALID_OPERATION: Operation illegal in current state";
    case GL_STACK_OVERFLOW:
        return "GL_STACK_OVERFLOW_KHR: OpenGL stack overflow";
    case GL_STACK_UNDERFLOW:
        return "GL_STACK_UNDERFLOW_KHR: OpenGL stack underflow";
    case GL_OUT_OF_MEMORY:
        return "GL_OUT_OF_MEMORY: Not enough memory left to execute command";
    case GL_INVALID_FRAMEBUFFER_OPERATION:
        return "GL_INVALID_FRAMEBUFFER_OPERATION: Framebuffer is not complete or incompatible with command";
    default:
        return "Unknown error";
    }
}

static void ReportGLError(const char* prefix, const char* error, const char* file, int line)
{
    // A null prefix gives the bare error text. The string is a named local so that the pointer
    // taken from it stays valid while SubmitLogEntry runs.
    const core::string message = prefix ? core::Format("%s: %s", prefix, error) : core::string(error);
    LogEntry entry;
    entry.message = message.c_str();
    entry.file = file;
    entry.line = line;
    entry.mode = kAssert;
    SubmitLogEntry(entry);
}

bool CheckGLError(const GLFunctions& gl, const char* prefix, const char* file, int line)
{
    constexpr int kFurtherErrors = 10;
    if (!gl.glGetError)
        return true;
    // Counts from 0 to 10 inclusive, so up to eleven errors are logged before it gives up.
    for (int count = 0; count <= kFurtherErrors; ++count)
    {
        const GLenum error = gl.glGetError();
        // With one error waiting, the second pass gets here with count 1 and returns false.
        if (error == GL_NO_ERROR)
            return count == 0;
        ReportGLError(prefix, Describe(error), file, line);
    }
    PrintfConsole("GLES: error count exceeds %i, stop reporting errors\n", kFurtherErrors);
    return false;
}
