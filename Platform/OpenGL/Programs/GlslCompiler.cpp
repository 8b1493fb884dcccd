/*
 * Turns the GLSL text of a program's stages into a linked GL program. CompileGlslProgram first
 * rejects stages that the device lacks, then compiles each text from a copy rewritten to suit the
 * driver, and checks the results. After that it numbers the vertex attributes, links, and reads
 * what draws need to know about patches and geometry input. Switches and names are found by plain
 * text search, so a change of their spelling in the text turns a rewrite off.
 */
#include "Platform/OpenGL/Programs/GlslCompiler.h"

#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"

#include <cstring>

namespace
{
constexpr size_t npos = core::string_ref::npos;

/// The names that cross-compiled vertex stages have for their inputs, in ES 2 and in all others. Attributes are
/// numbered in this order.
constexpr struct
{
    const char* names[2];
    uint32_t channel;
} kVertexAttributes[] = {
    {{"_glesVertex", "in_POSITION0"}, kChannelPosition},
    {{"_glesInternalTessPos", "in_INTERNALTESSPOS0"}, kChannelPosition},
    {{"_glesNormal", "in_NORMAL0"}, kChannelNormal},
    {{"_glesTANGENT", "in_TANGENT0"}, kChannelTangent},
    {{"_glesColor", "in_COLOR0"}, kChannelColor},
    {{"_glesMultiTexCoord0", "in_TEXCOORD0"}, kChannelTexCoord0},
    {{"_glesMultiTexCoord1", "in_TEXCOORD1"}, kChannelTexCoord0 + 1},
    {{"_glesMultiTexCoord2", "in_TEXCOORD2"}, kChannelTexCoord0 + 2},
    {{"_glesMultiTexCoord3", "in_TEXCOORD3"}, kChannelTexCoord0 + 3},
    {{"_glesMultiTexCoord4", "in_TEXCOORD4"}, kChannelTexCoord0 + 4},
    {{"_glesMultiTexCoord5", "in_TEXCOORD5"}, kChannelTexCoord0 + 5},
    {{"_glesMultiTexCoord6", "in_TEXCOORD6"}, kChannelTexCoord0 + 6},
    {{"_glesMultiTexCoord7", "in_TEXCOORD7"}, kChannelTexCoord0 + 7},
    {{"_glesBLENDWEIGHTS", "in_BLENDWEIGHTS0"}, kChannelBlendWeight},
    {{"_glesBLENDINDICES", "in_BLENDINDICES0"}, kChannelBlendIndices},
};

// --- Suiting the text to the device ---

/// Replaces the last character of the first such line.
void FlipSwitch(core::string& text, core::string_ref line, char value)
{
    // The line includes its old value, so a switch that already has another one isn't found and
    // stays as it is.
    const size_t position = text.find(line);
    if (position != npos)
        text[position + line.size() - 1] = value;
}

/// Uniforms with places of their own need the version that the context really has.
void RewriteGlslVersion(core::string& text)
{
    constexpr core::string_ref kVersion = "#version ";
    const size_t position = text.find(kVersion);
    if (position == npos || position + kVersion.size() + 2 >= text.size())
        return;
    const size_t number = position + kVersion.size();
    // ES 2's language, 1.00, keeps its number. Otherwise a 4.3 context turns "#version 150" into
    // "#version 430", and a 3.1 one turns "300 es" into "310 es"; the third digit and the suffix
    // stay.
    if (core::string_ref(text).substr(number, 3) == "100")
        return;
    text[number] = char('0' + GetGLCaps().majorVersion);
    text[number + 1] = char('0' + GetGLCaps().minorVersion);
}

void SuitToDevice(core::string& text)
{
    if (!GetGLCaps().hasUniformBuffers)
        FlipSwitch(text, "#define HLSLCC_ENABLE_UNIFORM_BUFFERS 1", '0');
    if (GetGraphicsCaps().m_HasExplicitUniformLocations)
        RewriteGlslVersion(text);
    else
        FlipSwitch(text, kGlslUniformLocationSwitch, '0');
}

/// Fragment stages must not ask for external images where vertex stages cannot read textures.
void DropExternalImageExtension(core::string& text)
{
    // The search goes back from the extension's name to the directive that holds it. The line
    // break stays, so the driver's messages keep their line numbers; without one, the rest of the
    // text goes.
    const size_t name = text.find("GL_OES_EGL_image_external");
    const size_t begin = name == npos ? npos : text.rfind("#extension", name);
    if (begin != npos)
        text.erase(begin, text.find('\n', begin) - begin);
}

GLuint CompileVertexShader(GLApi& api, core::string text)
{
    const GraphicsCapsGLES& caps = GetGLCaps();
    if (!caps.hasVertexShaderTexUnits && (text.find("texture2D") != npos || text.find("tex2D") != npos))
    {
        LogError("GLES20: vprog textures are used, but not supported.\n");
        return 0;
    }
    SuitToDevice(text);
    if (!caps.hasVertexShaderTexUnits && caps.isNvidia)
        DropExternalImageExtension(text);
    return api.CompileShader(kGLStageVertex, text.c_str());
}

/// PowerVR's drivers know these functions under other names than the extension's.
void RenameTextureLodFunctions(core::string& text)
{
    constexpr core::string_ref kName = "textureCube";
    if (text.find("textureCubeLodEXT") == npos && text.find("textureCubeGradEXT") == npos)
        return;
    PrintfConsole("textureCubeLodEXT or textureCubeGradEXT usage detected.\n");
    PrintfConsole("GL_EXT_shader_texture_lod extension is buggy on PowerVR drivers.\n");
    PrintfConsole("replacing textureCubeLodEXT->textureCubeLod and textureCubeGradEXT->textureCubeGradARB as a "
                  "workaround.\n");
    for (size_t position = 0; (position = text.find(kName, position)) != npos; position += kName.size())
    {
        const core::string_ref end = core::string_ref(text).substr(position + kName.size(), 7);
        // Both replacements keep the length. After the 11 letters of textureCube, EXT starts at 14
        // behind Lod and at 15 behind Grad: textureCubeLodEXT becomes textureCubeLod and three
        // spaces, which GLSL ignores before the bracket, and textureCubeGradEXT becomes
        // textureCubeGradARB.
        if (end.substr(0, 6) == "LodEXT")
            text.replace(position + 14, 3, "   ");
        else if (end == "GradEXT")
            text.replace(position + 15, 3, "ARB");
    }
}

GLuint CompileFragmentShader(GLApi& api, core::string text, bool renamesTextureLod, bool forcesHighPrecision)
{
    constexpr core::string_ref kPrecisionTest = "#ifdef GL_FRAGMENT_PRECISION_HIGH";
    SuitToDevice(text);
    // The test is 33 characters long and so is its padded replacement, so the text after it
    // doesn't move. With "#if 1" the high-precision branch is taken without asking the driver.
    if (const size_t position = forcesHighPrecision ? text.find(kPrecisionTest) : npos; position != npos)
        text.replace(position, kPrecisionTest.size(), core::Format("%-33s", "#if 1"));
    if (renamesTextureLod && GetGLCaps().replacesTextureLod)
        RenameTextureLodFunctions(text);
    if (GetGraphicsCaps().m_HasDynamicUniformArrayIndexingInFragmentShaders)
        FlipSwitch(text, "#define QUARN_DYNAMIC_INDEX_ES2 0", '1');
    return api.CompileShader(kGLStageFragment, text.c_str());
}

// --- Compiling and linking ---

bool IsSupported(const GlslStages& stages)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    // Either half of tessellation needs the capability, even without the other; empty stages need
    // nothing.
    return (stages[kGLStageGeometry].empty() || caps.HasShaderCapabilities(kShaderCapsGeometry)) &&
           ((stages[kGLStageHull].empty() && stages[kGLStageDomain].empty()) ||
            caps.HasShaderCapabilities(kShaderCapsTessellation));
}

GLuint CompileStage(GLApi& api, GLShaderStage stage, const core::string& original, bool forcesHighPrecision)
{
    core::string text = original;
    // GLSL ES wants the version first in the text. The 100 put in here also makes
    // RewriteGlslVersion leave the number alone.
    if ((stage == kGLStageVertex || stage == kGLStageFragment) && IsESLevel(GetGLCaps().level) &&
        text.find("#version") == npos)
        text.insert(0, "#version 100\n");
    if (stage == kGLStageVertex)
        return CompileVertexShader(api, std::move(text));
    if (stage == kGLStageFragment)
        return CompileFragmentShader(api, std::move(text), false, forcesHighPrecision);
    SuitToDevice(text);
    return api.CompileShader(stage, text.c_str());
}

bool BindVertexAttributeLocations(GLApi& api, const core::string& vertexText, GLuint program, VertexInputs& inputs)
{
    inputs = VertexInputs();
    inputs.channels = 0;
    uint32_t count = 0;
    // Locations count up without gaps over the names that occur. A text with in_POSITION0,
    // in_NORMAL0 and in_TEXCOORD0 gets 0, 1 and 2, and the slots map each channel back to its
    // location.
    for (const auto& [names, channel] : kVertexAttributes)
        for (const char* name : names)
        {
            if (vertexText.find(name) == npos)
                continue;
            if (count == GetGLCaps().maxAttributes)
            {
                LogError("Shader uses too many vertex attributes for this platform (max is %i)", int(count));
                return false;
            }
            // The number holds only from the next link on, so the caller links after this.
            api.glBindAttribLocation(program, count, name);
            inputs.channels |= 1 << channel;
            inputs.slots[channel] = int8_t(count);
            ++count;
        }
    return true;
}

struct StageShaders
{
    // Runs on every way out of CompileGlslProgram once the stages are compiled. GL puts off
    // deleting a shader that is still attached until it is detached or its program goes.
    ~StageShaders()
    {
        for (GLuint& shader : shaders)
            api.DeleteShader(shader);
    }

    GLApi& api;
    GLuint shaders[kGLStageCompute] = {};
};
} // namespace

GlslCompileResult CompileGlslProgram(GLApi& api, const char* name, const GlslStages& stages, bool forcesHighPrecision,
                                     GlslProgramInfo& info)
{
    info = GlslProgramInfo();
    if (!IsSupported(stages))
        return kGlslStageUnsupported;

    StageShaders compiled{api};
    auto& shaders = compiled.shaders;
    // The stages are all compiled before any is checked, since asking for a result can make the
    // caller wait until the driver has finished that stage.
    for (uint32_t stage = 0; stage < kGLStageCompute; ++stage)
        if (!stages.texts[stage].empty())
            shaders[stage] = CompileStage(api, GLShaderStage(stage), stages.texts[stage], forcesHighPrecision);
    bool isGood = true;
    for (const GLShaderStage stage : {kGLStageVertex, kGLStageFragment, kGLStageGeometry, kGLStageHull, kGLStageDomain})
    {
        if (shaders[stage] == 0 || api.CheckShaderCompile(shaders[stage], name ? name : "<unknown>", 0))
            continue;
        // The renamed functions are a second try, made only when the text failed as it was. It
        // starts from the original text, as the first try changed a copy.
        if (stage == kGLStageFragment && GetGLCaps().replacesTextureLod)
        {
            shaders[stage] = CompileFragmentShader(api, stages[stage], true, forcesHighPrecision);
            if (api.CheckShaderCompile(shaders[stage], name ? name : "<unknown>", 0))
                continue;
        }
        isGood = false;
    }
    if (!isGood)
        return kGlslStageFailed;

    info.program = api.CreateProgram(shaders[kGLStageVertex], shaders[kGLStageHull], shaders[kGLStageDomain],
                                     shaders[kGLStageGeometry], shaders[kGLStageFragment]);
    if (!BindVertexAttributeLocations(api, stages[kGLStageVertex], info.program, info.vertexInputs))
    {
        api.DeleteProgram(info.program);
        return kGlslLinkFailed;
    }
    api.LinkProgram(info.program);
    if (!api.CheckProgramLink(info.program, name))
        return kGlslLinkFailed;
    // GL reports an error for these queries when the program lacks the stage, so each waits for
    // its shader.
    if (shaders[kGLStageHull] != 0)
        api.glGetProgramiv(info.program, GL_TESS_CONTROL_OUTPUT_VERTICES, &info.patchVertices);
    if (shaders[kGLStageGeometry] != 0)
        api.glGetProgramiv(info.program, GL_GEOMETRY_INPUT_TYPE, &info.geometryInput);
    // The linked code stays in the program, so the shaders aren't needed any more; once detached,
    // they can really be freed when `compiled` goes out of scope.
    if (!GetGLCaps().keepsShadersAttached)
        for (const GLuint shader : shaders)
            if (shader != 0)
                api.glDetachShader(info.program, shader);
    return kGlslCompiled;
}
