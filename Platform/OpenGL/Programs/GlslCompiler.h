#pragma once

#include "Platform/OpenGL/GLApi.h"
#include "Runtime/Core/String.h"
#include "Runtime/GfxDevice/GpuProgram.h"

/// The GLSL of each stage. Stages that the program lacks have an empty text.
struct GlslStages
{
    core::string& operator[](GLShaderStage stage) { return texts[stage]; }
    const core::string& operator[](GLShaderStage stage) const { return texts[stage]; }

    core::string texts[kGLStageCompute];
};

enum GlslCompileResult : uint32_t
{
    kGlslCompiled,
    kGlslStageFailed,
    kGlslLinkFailed,
    kGlslStageUnsupported
};

/// Properties of a program that the linker reports.
struct GlslProgramInfo
{
    GLuint program = 0;
    VertexInputs vertexInputs;
    GLint patchVertices = 0; ///< that the hull stage writes
    GLint geometryInput = 0; ///< what the geometry stage reads, as OpenGL names it
};

/// The line that programs begin with whose uniforms have places of their own. It is switched off where the device gives
/// them their places.
constexpr core::string_ref kGlslUniformLocationSwitch = "#define QUARN_SUPPORTS_UNIFORM_LOCATION 1";

/// Compiles and links the stages, after suiting them to the device: what it lacks is switched off in their first lines.
/// Errors go to the log, under the program's name. Without one, nothing is said of stages that can't be linked. A
/// program that was linked is the caller's.
///
/// `forcesHighPrecision` is for a second try on devices that cannot tell what their fragment stage can do.
GlslCompileResult CompileGlslProgram(GLApi& api, const char* name, const GlslStages& stages, bool forcesHighPrecision,
                                     GlslProgramInfo& info);
