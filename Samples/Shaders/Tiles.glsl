// How a shader reads a texture that is in memory only tile by tile: the stack "Ground" with one layer. The first pass
// shows it, the second one tells which tiles are in sight.
#pragma pass
#pragma state culling Off
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma vertex
#pragma include ../../Resources/Shaders/StereoVertex.glsl
uniform mat4 quarn_ObjectToWorld;
in vec3 in_POSITION0;
in vec2 in_TEXCOORD0;
out vec2 place;
void main()
{
    SELECT_EYE
    place = in_TEXCOORD0;
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
}
#pragma fragment
uniform vec4 Ground_atlasparams[2];
uniform sampler2D Ground_transtab;
uniform sampler2DArray Ground_c0;
in vec2 place;
out vec4 color;
void main()
{
    // In tiles of the finest level
    vec2 size = vec2(textureSize(Ground_transtab, 0));
    vec2 tiles = (Ground_atlasparams[0].xy + place * Ground_atlasparams[0].zw) * size;
    vec2 slopeX = dFdx(tiles) * Ground_atlasparams[1].z;
    vec2 slopeY = dFdy(tiles) * Ground_atlasparams[1].z;
    float lod = 0.5 * log2(max(max(dot(slopeX, slopeX), dot(slopeY, slopeY)), 0.000001));
    float level = clamp(floor(lod + 0.5), 0.0, Ground_atlasparams[1].x);
    vec2 cell = floor(tiles * exp2(0.0 - level));
    float entry = texelFetch(Ground_transtab, ivec2(int(cell.x), int(cell.y)), int(level)).x;
    // The page, and the level of the tile that lies there
    float slice = floor(entry / 65536.0);
    float rest = entry - slice * 65536.0;
    float row = floor(rest / 1024.0);
    rest = rest - row * 1024.0;
    float column = floor(rest / 16.0);
    float widthLog2 = rest - column * 16.0;
    vec2 inside = fract(tiles * (exp2(widthLog2) / size.x)) * Ground_atlasparams[1].z;
    float border = (Ground_atlasparams[1].y - Ground_atlasparams[1].z) * 0.5;
    vec2 texel = vec2(column, row) * Ground_atlasparams[1].y + vec2(border, border) + inside;
    vec4 found = textureLod(Ground_c0, vec3(texel / float(textureSize(Ground_c0, 0).x), slice), 0.0);
    color = entry < 0.0 ? vec4(0.5, 0.5, 0.5, 1) : found;
}
#pragma pass
#pragma tag LIGHTMODE Feedback
#pragma state culling Off
#pragma vertex
uniform mat4 quarn_ObjectToWorld;
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
in vec2 in_TEXCOORD0;
out vec2 place;
void main()
{
    place = in_TEXCOORD0;
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
}
#pragma fragment
uniform vec4 Ground_atlasparams[2];
uniform vec4 _Feedback; // how many pixels of the screen one of this pass covers
uniform sampler2D Ground_transtab;
in vec2 place;
out vec4 color;
void main()
{
    vec2 size = vec2(textureSize(Ground_transtab, 0));
    vec2 tiles = (Ground_atlasparams[0].xy + place * Ground_atlasparams[0].zw) * size;
    vec2 slopeX = dFdx(tiles) * Ground_atlasparams[1].z / _Feedback.x;
    vec2 slopeY = dFdy(tiles) * Ground_atlasparams[1].z / _Feedback.x;
    float lod = 0.5 * log2(max(max(dot(slopeX, slopeX), dot(slopeY, slopeY)), 0.000001));
    float level = clamp(floor(lod + 0.5), 0.0, Ground_atlasparams[1].x);
    vec2 cell = floor(tiles * exp2(0.0 - level));
    uint tile = uint(cell.x) | (uint(cell.y) << 11) | ((uint(level) + 1u) << 22) |
                (uint(Ground_atlasparams[1].w) << 26);
    color = vec4(float(tile & 255u), float((tile >> 8) & 255u), float((tile >> 16) & 255u), float(tile >> 24)) / 255.0;
}
