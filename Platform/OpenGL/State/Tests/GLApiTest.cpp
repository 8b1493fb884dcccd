/*
 * Runs GLApi on an offscreen context and compares the outcome with what OpenGL itself reports. The
 * tests cover buffer bindings, vertex attributes, texture units, the targets of textures, and
 * shaders that fail to compile or link. Several delete objects and create new ones, since a new
 * object can get an old name and a stale record would then hide a binding that is needed.
 */
#include "Platform/OpenGL/State/Tests/OffscreenGL.h"
#include "Platform/OpenGL/State/VertexAttributesGLES.h"
#include "Runtime/GfxDevice/VertexFormat.h"
#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>
#include <random>

// Keeps its own model of the bindings beside GLApi's and changes both at random. After each step
// OpenGL is asked for all of them, so a failure shows up at the step that caused it.
TEST(GLApiTest, KnowsWhereBuffersAreBoundAfterOthersAreGone)
{
    OffscreenGL gl;
    std::mt19937 random(3);
    const auto pick = [&](uint32_t count) { return random() % count; };
    GLuint buffers[6] = {};
    GLuint uniforms[8] = {}; // as they should be bound
    GLuint elements = 0;
    GLuint attributes[4] = {};
    for (int i = 0; i < 4000; ++i)
    {
        GLuint& buffer = buffers[pick(std::size(buffers))];
        const uint32_t place = pick(4);
        // 0 means never created, and kNoGLObject is what a deletion leaves.
        if (buffer == 0 || buffer == kNoGLObject)
            buffer = gl.api.CreateGLBuffer(kGLArrayBuffer, 64, nullptr, GL_STATIC_DRAW);
        switch (pick(5))
        {
        case 0:
            // The assignment inside the call updates the model together with OpenGL.
            gl.api.BindUniformBufferBase(place, uniforms[place] = buffer);
            break;
        case 1:
            // Ranges use the places 4 to 7, and whole buffers 0 to 3. The size changes between 16
            // and 32, so the same buffer is also bound again with another range.
            gl.api.BindUniformBufferRange(place + 4, uniforms[place + 4] = buffer, 0, 16 + 16 * pick(2));
            break;
        case 2:
            gl.api.BindElementArrayBuffer(elements = buffer);
            break;
        case 3:
            gl.api.SetVertexAttribute(place, attributes[place] = buffer, kVertexFloat, 2, 8, 8 * pick(2));
            break;
        default:
            // Deleting a buffer unbinds it everywhere in the current context. The model has to
            // follow before the call, which overwrites the name in `buffer`.
            std::replace(std::begin(uniforms), std::end(uniforms), buffer, 0U);
            std::replace(std::begin(attributes), std::end(attributes), buffer, 0U);
            elements = elements == buffer ? 0 : elements;
            gl.api.DeleteGLBuffer(buffer); // whose name the next one gets
        }
        for (GLuint index = 0; index < std::size(uniforms); ++index)
            ASSERT_EQ(GLuint(gl.Get(GL_UNIFORM_BUFFER_BINDING, index)), uniforms[index]) << i;
        ASSERT_EQ(GLuint(gl.Get(GL_ELEMENT_ARRAY_BUFFER_BINDING)), elements);
        for (GLuint index = 0; index < std::size(attributes); ++index)
        {
            GLint bound = 0;
            GLint isEnabled = 0;
            gl.api.glGetVertexAttribiv(index, GL_VERTEX_ATTRIB_ARRAY_BUFFER_BINDING, &bound);
            gl.api.glGetVertexAttribiv(index, GL_VERTEX_ATTRIB_ARRAY_ENABLED, &isEnabled);
            ASSERT_EQ(GLuint(bound), attributes[index]) << i;
            // OpenGL drops the binding of a deleted buffer but leaves the attribute's array
            // enabled, so GLApi has to disable it.
            ASSERT_EQ(isEnabled != 0, attributes[index] != 0) << i;
        }
    }
    EXPECT_EQ(gl.api.glGetError(), GLenum(GL_NO_ERROR));
}

TEST(GLApiTest, TellsShadersWhereTheirInputsAre)
{
    OffscreenGL gl;
    const GLuint buffer = gl.api.CreateGLBuffer(kGLArrayBuffer, 1024, nullptr, GL_STATIC_DRAW);
    const GLuint defaults = gl.api.CreateGLBuffer(kGLArrayBuffer, 64, nullptr, GL_STATIC_DRAW);
    // The stride is 20: 12 bytes of position, 4 of colour and 4 of blend indices.
    const VertexStreamGLES stream = {buffer, 20};
    const VertexStreamGLES defaultStream = {defaults, 0};
    ChannelInfo channels[kShaderChannelCount] = {};
    channels[kChannelPosition] = {0, 0, kVertexFloat, 3};
    channels[kChannelColor] = {0, 12, kVertexUNorm8, 4};
    channels[kChannelTexCoord0] = {1, 4, kVertexUNorm8, 4}; // what the vertices lack
    channels[kChannelBlendIndices] = {0, 16, kVertexUInt8, 4};
    // The channels in the mask get attributes 0, 1, 2 and so on without gaps, here position,
    // colour, texture coordinates and blend indices.
    constexpr uint32_t kMask =
        1 << kChannelPosition | 1 << kChannelColor | 1 << kChannelTexCoord0 | 1 << kChannelBlendIndices;
    SetupVertexAttributes(gl.api, kMask, channels, &stream, 1, &defaultStream, 10);

    const auto get = [&](GLuint index, GLenum name)
    {
        GLint value = 0;
        gl.api.glGetVertexAttribiv(index, name, &value);
        return value;
    };
    EXPECT_EQ(get(0, GL_VERTEX_ATTRIB_ARRAY_SIZE), 3);
    EXPECT_EQ(get(1, GL_VERTEX_ATTRIB_ARRAY_NORMALIZED), GL_TRUE);
    EXPECT_EQ(get(1, GL_VERTEX_ATTRIB_ARRAY_STRIDE), 20);
    // The texture coordinates name stream 1, but only one stream is given, so no array is read for
    // them.
    EXPECT_EQ(get(2, GL_VERTEX_ATTRIB_ARRAY_ENABLED), GL_FALSE);
    // Unnormalized bytes have to reach the shader as integers, not converted to floats.
    EXPECT_EQ(get(3, GL_VERTEX_ATTRIB_ARRAY_INTEGER), GL_TRUE);
    // With the colour alone in the mask, it moves from attribute 1 to 0 and has 4 components
    // there. The attributes of the first setup have to be switched off again.
    SetupVertexAttributes(gl.api, 1 << kChannelColor, channels, &stream, 1, nullptr, 0);
    EXPECT_EQ(get(0, GL_VERTEX_ATTRIB_ARRAY_SIZE), 4);
    EXPECT_EQ(get(3, GL_VERTEX_ATTRIB_ARRAY_ENABLED), GL_FALSE);
    EXPECT_EQ(gl.api.glGetError(), GLenum(GL_NO_ERROR));
}

TEST(GLApiTest, DeletedTexturesLeaveTheirUnits)
{
    OffscreenGL gl;
    GLuint texture = gl.api.GenTexture();
    const GLuint other = gl.api.GenTexture();
    gl.api.BindTextureUnit(0, GL_TEXTURE_2D, texture);
    gl.api.BindTextureUnit(5, GL_TEXTURE_2D, texture);
    // Makes unit 3 the active one. The deletion below concerns units 0 and 5 and has to leave 3
    // active.
    gl.api.BindTextureUnit(3, GL_TEXTURE_2D, other);
    gl.api.DeleteGLTexture(texture);
    EXPECT_EQ(texture, kNoGLObject);
    EXPECT_EQ(gl.Get(GL_ACTIVE_TEXTURE), GL_TEXTURE0 + 3);
    texture = gl.api.GenTexture(); // the same name again
    // If the record of unit 5 still held the deleted texture, this call could pass for a
    // repetition and be skipped. The query below reads the active unit, which is 5 by now.
    gl.api.BindTextureUnit(5, GL_TEXTURE_3D, texture);
    EXPECT_EQ(GLuint(gl.Get(GL_TEXTURE_BINDING_3D)), texture);
    EXPECT_EQ(gl.api.glGetError(), GLenum(GL_NO_ERROR));
}

TEST(GLApiTest, FindsOutTheTargetsOfTexturesThatOthersMade)
{
    for (const bool asks : {true, false}) // else it tries them
    {
        SCOPED_TRACE(asks);
        OffscreenGL gl;
        // Overrides what the context reported, so both ways of finding the target run on the same
        // machine.
        GetGLCaps().hasDirectStateAccess = asks;
        const auto create = [&](GLenum target, int mipCount)
        {
            const GLuint texture = gl.api.GenTexture();
            bool hasStorage = false;
            // A texture of 256 by 256 has 9 levels, from 256 down to 1. A request for 20 is
            // therefore cut to 9, while a request for 1 stays.
            EXPECT_EQ(gl.api.AllocateTextureStorage(texture, target, kFormatRGBA8_UNorm, mipCount, 1, 256, 256, 1,
                                                    hasStorage),
                      std::min(mipCount, 9));
            return texture;
        };
        const GLuint rectangle = create(GL_TEXTURE_RECTANGLE, 1);
        EXPECT_EQ(gl.api.GetTextureTarget(kTexDim2D, create(GL_TEXTURE_2D, 20)), GLenum(GL_TEXTURE_2D));
        // Both 2D and rectangle textures come as kTexDim2D, so the dimension alone can't decide.
        EXPECT_EQ(gl.api.GetTextureTarget(kTexDim2D, rectangle), GLenum(GL_TEXTURE_RECTANGLE));
        // No texture was created under the name 77. The answer has to be the usual target of the
        // dimension.
        EXPECT_EQ(gl.api.GetTextureTarget(kTexDimCube, 77), GLenum(GL_TEXTURE_CUBE_MAP));
        // Only the 2D target is named here, yet both bindings have to read 0 afterwards: no
        // rectangle may be left over from the search.
        gl.api.BindTexture(GL_TEXTURE_2D, 0);
        EXPECT_EQ(gl.Get(GL_TEXTURE_BINDING_2D), 0);
        EXPECT_EQ(gl.Get(GL_TEXTURE_BINDING_RECTANGLE), 0);
    }
}

TEST(GLApiTest, TellsWhyShadersAreBad)
{
    OffscreenGL gl;
    // The output f is a float, which the second fragment shader below takes as a vec3. Each
    // compiles by itself, and only linking finds the conflict.
    const char* const vertexText = "#version 150\nout float f; void main() { f = 1.0; gl_Position = vec4(0.0); }";
    GLuint vertex = gl.api.CompileShader(kGLStageVertex, vertexText);
    EXPECT_TRUE(gl.api.CheckShaderCompile(vertex, "Good", 0));
    GLuint fragment = gl.api.CompileShader(kGLStageFragment, "#version 150\nvoid main() { nonsense; }");
    EXPECT_FALSE(gl.api.CheckShaderCompile(fragment, "Bad", 0));
    // A failed check also gives up the shader and marks its name, so that it can't be attached by
    // mistake.
    EXPECT_EQ(fragment, kNoGLObject);

    // Its input has another type.
    fragment = gl.api.CompileShader(kGLStageFragment, "#version 150\nin vec3 f; out vec3 c; void main() { c = f; }");
    // The zeros stand for stages that the program doesn't have.
    GLuint program = gl.api.CreateProgram(vertex, 0, 0, 0, fragment);
    gl.api.LinkProgram(program);
    // Starts after the failed compilation above, whose message would otherwise come first.
    CapturedLog log;
    EXPECT_FALSE(gl.api.CheckProgramLink(program, "Unfit"));
    EXPECT_EQ(program, kNoGLObject);
    // Searching backwards from position 0 can only match at the very start, so this tests the
    // beginning of the log. What follows is the driver's own text.
    EXPECT_EQ(log.GetText().rfind("-------- Shader Unfit\n-------- GLSL link error: ", 0), 0U) << log.GetText();
}
