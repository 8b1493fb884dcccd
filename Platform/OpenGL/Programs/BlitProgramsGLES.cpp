/*
 * Builds small shader programs from text templates and draws one oversized triangle with them,
 * either to copy a texture or to run fragments that are all discarded. A Create function must
 * succeed before the matching draw: it fills the templates to suit the context's level, Build
 * compiles and links them, and the vertex buffer follows. One object holds one program at a time,
 * and the blit relies on the stereo mode, sampler and uniform locations that were set with it.
 */
#include "Platform/OpenGL/Programs/BlitProgramsGLES.h"

#include "Platform/OpenGL/State/RenderStateCacheGLES.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/VertexChannelLayout.h"

#include <algorithm>
#include <iterator>

namespace
{
// A triangle that covers the viewport: places, and texture coordinates for the blit.
constexpr float kBlitVertices[] = {-1, 3, 0, 2, -1, -1, 0, 0, 3, -1, 2, 0};
// The blit's corners without texture coordinates. The viewport's upper right corner (1, 1) is the
// middle of the edge from (-1, 3) to (3, -1), so one triangle covers the square, and the blit's
// coordinates there are the mean of (0, 2) and (2, 0), which is (1, 1).
constexpr float kDiscardVertices[] = {-1, 3, -1, -1, 3, -1};
constexpr uint16_t kIndices[] = {0, 1, 2};

constexpr char kVertexText[] = "%s\n%s\nprecision highp float;\nATTRIBUTE_IN vec4 vertex;\n"
                               "uniform vec4 uvOffsetAndScale;\nVARYING_OUT vec2 texCoord;\nvoid main()\n{\n"
                               "    gl_Position = vec4(vertex.xy, 0.0, 1.0);\n"
                               "    texCoord = vertex.zw * uvOffsetAndScale.zw + uvOffsetAndScale.xy;\n}\n";
// The gaps take the version, the defines, a helper function or nothing, and the output expression.
// Only the defines for newer levels declare an output variable; ES 2 writes the built-in
// gl_FragColor.
constexpr char kFragmentText[] = "%s\n%s\nprecision mediump float;\nVARYING_IN vec2 texCoord;\n"
                                 "#ifdef DECLARE_FRAG_COLOR\n    DECLARE_FRAG_COLOR;\n#endif\nuniform sampler2D tex;\n"
                                 "%svoid main()\n{\n    vec4 c = SAMPLE_TEXTURE_2D(tex, texCoord);\n"
                                 "    FRAG_COLOR = %s;\n}\n";
constexpr char kES2Defines[] = "#define ATTRIBUTE_IN attribute\n#define VARYING_IN varying\n"
                               "#define VARYING_OUT varying\n#define FRAG_COLOR gl_FragColor\n"
                               "#define SAMPLE_TEXTURE_2D texture2D\n";
constexpr char kDefines[] = "#define ATTRIBUTE_IN in\n#define VARYING_IN in\n#define VARYING_OUT out\n"
                            "#define DECLARE_FRAG_COLOR out vec4 fragColor\n#define FRAG_COLOR fragColor\n"
                            "#define SAMPLE_TEXTURE_2D texture\n";
// step() yields 0 or 1 per channel, so mix() picks the straight part below 0.00313 and the power
// curve from there on. A linear 0.5 becomes about 0.735; at the threshold both parts give about
// 0.040, so there is no jump.
constexpr char kLinearToSRGB[] = "vec3 LinearToSRGB(vec3 c)\n{\n    return mix(c * 12.92, "
                                 "pow(c, vec3(0.41666)) * 1.055 - vec3(0.055), step(vec3(0.003130), c));\n}\n";

constexpr char kStereoVertexText[] =
    "%s\n%s\nprecision highp float;\nin vec4 vertex;\nuniform vec4 uvOffsetAndScale;\nout vec2 texCoord;\n"
    "flat out int stereoTargetEyeIndex;\nvec2 maliHack[2] = vec2[](vec2(0, 0), vec2(1, 1));\nvoid main()\n{\n"
    "    gl_Position = vec4(vertex.xy, 0.0, 1.0);\n"
    "    texCoord = vertex.zw * uvOffsetAndScale.zw + uvOffsetAndScale.xy;\n    %s;\n}\n";
constexpr char kStereoFragmentText[] =
    "%s\nprecision mediump float;\nin vec2 texCoord;\nflat in int stereoTargetEyeIndex;\nout vec4 fragColor;\n"
    "uniform mediump sampler2DArray tex;\nvoid main()\n{\n"
    "    vec4 c = texture(tex, vec3(texCoord.xy, stereoTargetEyeIndex));\n    fragColor = c;\n}\n";
constexpr char kInstancedExtension[] = "#extension GL_AMD_vertex_shader_layer : require";
// Instance 0 goes to layer 0 and instance 1 to layer 1, which is why DrawBlit asks for two
// instances in this mode. The template adds the last semicolon.
constexpr char kInstancedEye[] = "stereoTargetEyeIndex = int(gl_InstanceID & 1);gl_Layer = int(stereoTargetEyeIndex)";
constexpr char kMultiviewExtension[] = "#extension GL_OVR_multiview2 : require\nlayout(num_views = 2) in;\n";
constexpr char kMultiviewEye[] = "stereoTargetEyeIndex = int(maliHack[int(gl_ViewID_OVR)].x)";

constexpr char kDiscardVertexText[] = "%s\nprecision highp float;\nin vec2 vertex;\n"
                                      "void main() { gl_Position = vec4(vertex, 0.0, 1.0); }\n";
constexpr char kDiscardFragmentText[] = "%s\nprecision mediump float;\nvoid main() { discard; }\n";

const char* GetVersion()
{
    const uint32_t level = GetGLCaps().level;
    return level == kGfxLevelES2 ? "" : IsESLevel(level) ? "#version 300 es" : "#version 150";
}
} // namespace

BlitProgramGLES::BlitProgramGLES(RenderStateCacheGLES& state) : m_State(state), m_Api(state.GetApi()) {}

void BlitProgramGLES::Release()
{
    m_Api.DeleteProgram(m_Program);
    m_Api.DeleteGLBuffer(m_VertexBuffer);
    m_Api.DeleteGLBuffer(m_IndexBuffer);
    m_Api.DeleteSamplerObject(m_Sampler);
    // Zero in m_Program lets a Create function build anew, and zero in m_Sampler keeps DrawBlit
    // from binding one.
    m_Program = m_VertexBuffer = m_IndexBuffer = m_Sampler = 0;
}

bool BlitProgramGLES::Build(const core::string& vertexText, const core::string& fragmentText)
{
    constexpr char kName[] = "<built-in>";
    GLuint vertex = m_Api.CompileShader(kGLStageVertex, vertexText.c_str());
    GLuint fragment = m_Api.CompileShader(kGLStageFragment, fragmentText.c_str());
    const bool areCompiled = m_Api.CheckShaderCompile(vertex, kName, 0) && m_Api.CheckShaderCompile(fragment, kName, 0);
    if (areCompiled)
    {
        m_Program = m_Api.CreateProgram(vertex, 0, 0, 0, fragment);
        // Locations take effect at linking, so this must come before LinkProgram. Both draws feed
        // their vertices through attribute 0.
        m_Api.glBindAttribLocation(m_Program, 0, "vertex");
        m_Api.LinkProgram(m_Program);
    }
    m_Api.DeleteShader(vertex);
    m_Api.DeleteShader(fragment);
    if (areCompiled && m_Api.CheckProgramLink(m_Program, kName))
        return true;
    m_Program = 0;
    return false;
}

bool BlitProgramGLES::CreateBlitProgram(bool keepsSRGB, BlitStereoMode stereo)
{
    // An existing program is kept whatever the arguments say; a change of mode or colour handling
    // needs Release first.
    if (m_Program != 0)
        return true;
    m_Stereo = stereo;
    // There are two ways to keep the curve: a sampler that skips the decoding, or, for one eye, a
    // shader that applies the curve again after it. Doing both would encode twice.
    const bool skipsDecode = keepsSRGB && GetGLCaps().hasSRGBDecode && GetGLCaps().hasSamplerObjects;
    if (stereo == kBlitOneEye)
    {
        const char* const defines = GetGLCaps().level == kGfxLevelES2 ? kES2Defines : kDefines;
        const bool encodes = keepsSRGB && !skipsDecode;
        if (!Build(core::Format(kVertexText, GetVersion(), defines),
                   core::Format(kFragmentText, GetVersion(), defines, encodes ? kLinearToSRGB : "",
                                encodes ? "vec4(LinearToSRGB(c.rgb), c.a)" : "c")))
            return false;
    }
    else
    {
        const char* const version = IsESLevel(GetGLCaps().level) ? "#version 300 es" : "#version 410";
        const bool isInstanced = stereo == kBlitInstancedEyes;
        if (!Build(core::Format(kStereoVertexText, version, isInstanced ? kInstancedExtension : kMultiviewExtension,
                                isInstanced ? kInstancedEye : kMultiviewEye),
                   core::Format(kStereoFragmentText, version)))
            return false;
    }
    m_TextureLocation = m_Api.glGetUniformLocation(m_Program, "tex");
    m_UVLocation = m_Api.glGetUniformLocation(m_Program, "uvOffsetAndScale");
    m_VertexBuffer = m_Api.CreateGLBuffer(kGLArrayBuffer, sizeof(kBlitVertices), kBlitVertices, GL_STATIC_DRAW);
    m_IndexBuffer = m_Api.CreateGLBuffer(kGLElementArrayBuffer, sizeof(kIndices), kIndices, GL_STATIC_DRAW);
    constexpr int kBilinear = 1, kClamp = 1;
    if (skipsDecode)
        m_Sampler = m_Api.CreateSamplerObject(GL_TEXTURE_2D, kBilinear, kClamp, kClamp, kClamp, 1, false);
    return true;
}

bool BlitProgramGLES::CreateDiscardProgram()
{
    if (m_Program != 0)
        return true;
    if (!Build(core::Format(kDiscardVertexText, GetVersion()), core::Format(kDiscardFragmentText, GetVersion())))
        return false;
    m_VertexBuffer = m_Api.CreateGLBuffer(kGLArrayBuffer, sizeof(kDiscardVertices), kDiscardVertices, GL_STATIC_DRAW);
    return true;
}

void BlitProgramGLES::SetStates()
{
    if (!m_DepthState)
    {
        m_DepthState = m_State.CreateDepthState({.depthWrite = false, .depthFunc = kFuncDisabled});
        m_StencilState = m_State.CreateStencilState({});
        m_BlendState = m_State.CreateBlendState({});
        m_RasterState = m_State.CreateRasterState({.cullMode = kCullOff});
    }
    RenderTargetSetup targets; // all that there is may be written
    m_State.SetBlendState(m_BlendState, targets);
    m_State.SetDepthState(m_DepthState, targets);
    m_State.SetStencilState(m_StencilState, 0);
    m_State.SetRasterState(m_RasterState, {});
}

void BlitProgramGLES::DrawBlit(GLuint texture, const float (&uvOffsetAndScale)[4])
{
    constexpr uint32_t kStride = 4 * sizeof(float);
    // The target has to match the program's sampler type: sampler2D for one eye, sampler2DArray
    // for both.
    const GLenum target = m_Stereo == kBlitOneEye ? GL_TEXTURE_2D : GL_TEXTURE_2D_ARRAY;
    m_Api.UseProgram(m_Program, false);
    m_Api.SetVertexAttribute(0, m_VertexBuffer, kVertexFloat, 4, kStride, 0);
    m_Api.BindElementArrayBuffer(m_IndexBuffer);
    m_State.SetTextureUnit(texture, target, 0);
    // A sampler object overrides the texture's own sampling settings for its unit; without one,
    // the texture's apply.
    if (m_Sampler != 0)
        m_Api.BindSamplerObject(0, m_Sampler);
    m_Api.glUniform1i(m_TextureLocation, 0);
    m_Api.glUniform4fv(m_UVLocation, 1, uvOffsetAndScale);
    SetStates();
    // In wireframe mode only the triangle's edges would be copied, so filling is forced for this
    // draw and the mode put back after it.
    const bool isWireframe = m_Api.IsWireframe();
    m_Api.ApplyPolygonMode(false);
    m_Api.DrawElements(kPrimitiveTriangles, 0, std::size(kIndices), 0, m_Stereo == kBlitInstancedEyes ? 2 : 1,
                       sizeof(kIndices[0]));
    m_Api.ApplyPolygonMode(isWireframe);
    m_Api.BindElementArrayBuffer(0);
    // Left bound, the sampler would also govern whatever later draws read from unit 0.
    if (m_Sampler != 0)
        m_Api.BindSamplerObject(0, 0);
}

void BlitProgramGLES::DrawBlitRect(int sourceWidth, int sourceHeight, GLuint texture, const RectInt& source,
                                   const RectInt& destination)
{
    // The viewport places the copy, since the triangle fills whatever it spans, and the scissor
    // test could cut it. Both are put back afterwards, unlike the states that DrawBlit sets.
    GLint viewport[4];
    m_Api.glGetIntegerv(GL_VIEWPORT, viewport);
    const bool isScissoring = m_Api.IsCapEnabled(kGLScissorTest);
    m_Api.glViewport(destination.x, destination.y, destination.width, destination.height);
    m_Api.DisableCap(kGLScissorTest);
    // The casts keep the division from dropping fractions, and the texture's sizes must not be 0.
    // For a 256 by 256 texture and a source at (64, 0) sized 128 by 256, this passes {0.25, 0,
    // 0.5, 1}.
    DrawBlit(texture, {float(source.x) / sourceWidth, float(source.y) / sourceHeight, float(source.width) / sourceWidth,
                       float(source.height) / sourceHeight});
    m_Api.glViewport(viewport[0], viewport[1], viewport[2], viewport[3]);
    if (isScissoring)
        m_Api.EnableCap(kGLScissorTest);
}

void BlitProgramGLES::DrawDiscard()
{
    m_Api.UseProgram(m_Program, false);
    m_Api.SetVertexAttribute(0, m_VertexBuffer, kVertexFloat, 2, 2 * sizeof(float), 0);
    SetStates();
    m_Api.DrawArrays(kPrimitiveTriangles, 0, 3, 1);
}
