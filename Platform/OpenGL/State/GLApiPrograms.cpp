/*
 * Compiles shaders, links them into programs, reports failures and tracks which program is in use.
 * Compiling and checking are separate calls: CompileShader returns a shader whether or not it
 * compiled, and CheckShaderCompile later reads the result. A failed check logs the reason, deletes
 * the object and sets the caller's name to kNoGLObject. UseProgram also records whether draws must
 * be sent as patches.
 */
#include "Platform/OpenGL/GLApi.h"
#include "Runtime/Core/String.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"

// Shaders and programs.

GLuint GLApi::CompileShader(GLShaderStage stage, const char* source)
{
    // Indexed by GLShaderStage, so the order must match that enum.
    static constexpr GLenum kTypes[kGLStageCount] = {GL_VERTEX_SHADER,          GL_TESS_CONTROL_SHADER,
                                                     GL_TESS_EVALUATION_SHADER, GL_GEOMETRY_SHADER,
                                                     GL_FRAGMENT_SHADER,        GL_COMPUTE_SHADER};
    const GLuint shader = glCreateShader(kTypes[stage]);
    glShaderSource(shader, 1, &source, nullptr);
    glCompileShader(shader);
    return shader;
}

/// The driver's log. Empty when it says nothing.
template <class GetParameter, class GetLog>
static core::string ReadInfoLog(GLuint object, GetParameter getParameter, GetLog getLog)
{
    GLint size = 0;
    getParameter(object, GL_INFO_LOG_LENGTH, &size);
    core::string log;
    if (size > 0)
    {
        log.resize(size_t(size));
        GLsizei length = 0;
        getLog(object, size, &length, log.data());
        // The reported size counts the closing zero, the written length does not: a log "abc"
        // reports 4 and is cut to 3. A log of only the zero becomes empty.
        log.resize(size_t(length));
    }
    return log;
}

bool GLApi::CheckShaderCompile(GLuint& shader, const char* programName, int instanceID)
{
    GLint isCompiled = GL_FALSE;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &isCompiled);
    if (isCompiled == GL_TRUE)
        return true;
    // The log has to be read before DeleteShader below, which gives up the shader that holds it.
    const core::string log = ReadInfoLog(shader, glGetShaderiv, glGetShaderInfoLog);
    if (log.empty())
        LogErrorObject(instanceID, "Shader %s: GLSL compilation failed, no infolog provided", programName);
    else
        PrintfConsole("%s\n", log.c_str());
    DeleteShader(shader);
    return false;
}

void GLApi::DeleteShader(GLuint& shader)
{
    if (shader == 0 || shader == kNoGLObject)
        return;
    glDeleteShader(shader);
    shader = kNoGLObject;
}

// Attaches the stages but doesn't link. An absent stage must be passed as 0, since kNoGLObject
// would be attached like a real name.
GLuint GLApi::CreateProgram(GLuint vertex, GLuint hull, GLuint domain, GLuint geometry, GLuint fragment)
{
    const GLuint program = glCreateProgram();
    // The hint only counts for a later link, so it is set here.
    if (GetGLCaps().hintsProgramBinaries)
        glProgramParameteri(program, GL_PROGRAM_BINARY_RETRIEVABLE_HINT, GL_TRUE);
    for (GLuint shader : {vertex, hull, domain, geometry, fragment})
    {
        if (shader != 0)
            glAttachShader(program, shader);
    }
    return program;
}

GLuint GLApi::CreateLinkedComputeProgram(GLuint shader)
{
    const GLuint program = glCreateProgram();
    glAttachShader(program, shader);
    LinkProgram(program);
    return program;
}

// A null programName keeps a failure silent, but the program is still deleted.
bool GLApi::CheckProgramLink(GLuint& program, const char* programName)
{
    GLint isLinked = GL_FALSE;
    glGetProgramiv(program, GL_LINK_STATUS, &isLinked);
    if (isLinked == GL_TRUE)
        return true;
    const core::string log = ReadInfoLog(program, glGetProgramiv, glGetProgramInfoLog);
    if (programName && log.empty())
        LogWarning("-------- Shader %s\n-------- GLSL link failed, no info log provided.", programName);
    else if (programName) // else the caller has another way
        LogWarning("-------- Shader %s\n-------- GLSL link error: %s\n\n", programName, log.c_str());
    DeleteProgram(program);
    return false;
}

void GLApi::DeleteProgram(GLuint& program)
{
    if (program == 0 || program == kNoGLObject)
        return;
    // OpenGL keeps a program alive while it is in use. Releasing it first lets the delete take
    // effect and clears m_Program, so a new program with the same name isn't taken for the current
    // one.
    if (program == m_Program)
        UseProgram(0, false);
    glDeleteProgram(program);
    program = kNoGLObject;
}

void GLApi::UseProgram(GLuint program, bool usesPatches)
{
    // Only the name is compared, so a program must come with the same usesPatches each time.
    if (m_IsCaching && program == m_Program)
        return;
    m_Program = program;
    m_UsesPatches = usesPatches;
    glUseProgram(program);
}
