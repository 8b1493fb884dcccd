#pragma once

#include "Platform/OpenGL/GLApi.h"
#include "Runtime/GfxDevice/GpuProgramParameters.h"

/// The active uniforms of a program that its parameters came from. Another program, linked from the same text with
/// another array size, needs these to find them again under their names.
struct GlslUniformSources
{
    dynamic_array<GLuint> values{kMemShader};   ///< of the loose values, in the parameters' order
    dynamic_array<GLuint> samplers{kMemShader}; ///< by texture unit
    GLuint perDrawMatrices[kShaderPerDrawMatrixCount];
};

/// Where a linked program has its loose values, and the matrices of each draw.
struct GlslUniformLocations
{
    struct Matrix
    {
        GLint location = -1;                      ///< in a constant buffer its offset
        ConstantBuffer* constantBuffer = nullptr; ///< see GetNamedConstantBuffer
    };

    dynamic_array<GLint> values{kMemShader};
    Matrix perDrawMatrices[kShaderPerDrawMatrixCount];
};

/// Asks a linked program, which must be in use, what it reads, and adds that to the parameters under the names of the
/// shader's properties, without what the cross-compiler has added to them. Gives samplers and uniform blocks their
/// places, unless the text has (`hasOwnLocations`). What cannot be used is left out, with a message in the log.
void ReflectGlslProgram(GLApi& api, GLuint program, bool hasOwnLocations, GpuProgramParameters& parameters,
                        UsedPropertyList* usedProperties, GlslUniformSources* sources);

/// Does the same for another program of the same text, which must be in use. `original` is the program that the sources
/// are about.
void ResolveVariantUniformLocations(GLApi& api, GLuint program, bool hasOwnLocations, GLuint original,
                                    const GlslUniformSources& sources, GlslUniformLocations& locations);
