#pragma once

#include "Tests/Support/GameData/Shader.h"

#include <filesystem>

namespace GameData
{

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
///     #pragma state culling 0 zWrite [_ZWrite] srcBlend 1 destBlend 10
///     #pragma keywords _ PIXELSNAP_ON
///     #pragma vertex
///     ...
///     #pragma fragment
///     ...
///
/// States, keywords and GLSL before the first pass hold for all passes; tags there are the shader's. GLSL before the
/// first stage goes into all stages. A state in brackets is what the property of that name says. Of each line of
/// keywords a variant has one, "_" being none and "A+B" both; the GLSL sees it defined. A property is a color, vector,
/// float, range, int, or texture ("texture:4" is a cube, by the number of its dimension; attributes may follow). A grab
/// is a pass that copies the screen. An alternative has all passes again, under that tag, with the states that follow
/// it; their GLSL sees its value defined.
///
/// Uniforms are declared one statement a line, also in blocks: of others the shader's parameters say nothing.
ShaderDescription ReadShaderSource(const std::string& text);

/// With texts for Metal, too, made of the GLSL, which sees METAL defined for them. The build must know them: see
/// engine_shaders() in cmake/Engine.cmake. Another text beside it may come in the place of a line:
///
///     #pragma include TerrainVertex.glsl
ShaderDescription ReadShaderFile(const std::filesystem::path& path);

} // namespace GameData
