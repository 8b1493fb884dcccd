#pragma once

#include "GameData/Shader.h"

#include <filesystem>

namespace GameData
{

/// The states of a pass, each row with the names of their values: the first is stored as 0, the next one as 1. Numbers
/// will do, too.
constexpr struct
{
    const char* states;
    const char* values;
} kShaderStates[] = {
    {"zClip zWrite conservative alphaToMask", "Off On"},
    {"zTest comp", "Disabled Never Less Equal LessEqual Greater NotEqual GreaterEqual Always"},
    {"culling", "Off Front Back"},
    {"srcBlend destBlend srcBlendAlpha destBlendAlpha",
     "Zero One DstColor SrcColor OneMinusDstColor SrcAlpha OneMinusSrcColor DstAlpha OneMinusDstAlpha SrcAlphaSaturate "
     "OneMinusSrcAlpha"},
    {"blendOp blendOpAlpha", "Add Sub RevSub Min Max"},
    {"colMask", "None A B BA G GA GB GBA R RA RB RBA RG RGA RGB RGBA"},
    {"pass fail zFail", // what happens to the stencil; "comp" is its test
     "Keep Zero Replace IncrementSaturate DecrementSaturate Invert IncrementWrap DecrementWrap"},
    {"stencilRef stencilReadMask stencilWriteMask offsetFactor offsetUnits", ""}};

/// Reads a shader that is written down as one text: GLSL, and lines that tell the rest.
///
///     #pragma shader Sprites/Default
///     #pragma property _MainTex texture white
///     #pragma property _Color color 1 1 1 1
///     #pragma tag QUEUE Transparent
///     #pragma dependency BaseMapShader Terrain/FarAway
///     #pragma alternative ShadowmapFilter PCF_SOFT
///     #pragma grab _Behind
///     #pragma pass
///     #pragma tag LIGHTMODE ForwardBase
///     #pragma state culling Off zWrite [_ZWrite] srcBlend One destBlend OneMinusSrcAlpha
///     #pragma keywords _ PIXELSNAP_ON
///     #pragma vertex
///     ...
///     #pragma fragment
///     ...
///
/// States, keywords and GLSL before the first pass hold for all passes; tags there are the shader's. GLSL before the
/// first stage goes into all stages. A state in brackets is what the property of that name says; kShaderStates has all
/// states. Of each line of keywords a variant has one, "_" being none and "A+B" both; the GLSL sees it defined. A grab
/// is a pass that copies the screen. An alternative has all passes again, under that tag, with the states that follow
/// it; their GLSL sees its value defined.
///
/// A property is a color, vector, float, range or int; or else a texture, volume (in 3D), cube or array (of textures),
/// with the name of the engine's texture that stands in for it, and attributes.
///
/// Uniforms are declared one statement a line, also in blocks: of others the shader's parameters say nothing.
ShaderDescription ReadShaderSource(const std::string& text);

/// With texts for Metal, too, made of the GLSL, which sees METAL defined for them. The build must know them: see
/// engine_shaders() in cmake/Engine.cmake. Another text, beside it or out of Resources/Shaders, may replace a line:
///
///     #pragma include Fog.glsl
ShaderDescription ReadShaderFile(const std::filesystem::path& path);

} // namespace GameData
