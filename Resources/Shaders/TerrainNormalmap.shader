// Finds the normals of a terrain's ground from its heights. The texture may have a border of the terrains around, whose
// heights may be other parts of theirs: _TerrainTilesScaleOffsets has one for each of the nine, row after row.
#pragma shader Hidden/TerrainEngine/GenerateNormalmap
#pragma property _MainTex texture black
#pragma pass
#pragma state zTest Always zWrite Off culling Off
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
uniform vec4 _MainTex_ST;
in vec3 in_POSITION0;
in vec2 in_TEXCOORD0;
out vec2 uv;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    uv = in_TEXCOORD0 * _MainTex_ST.xy + _MainTex_ST.zw;
}
#pragma fragment
uniform sampler2D _MainTex;
uniform vec4 _MainTex_TexelSize;
uniform vec4 _TerrainNormalmapGenSize;
uniform vec4 _TerrainTilesScaleOffsets[9];
in vec2 uv;
out vec4 color;
float getHeight(float x, float y)
{
    vec2 place = uv + vec2(x, y) * _MainTex_TexelSize.xy;
    int column = place.x < _MainTex_TexelSize.x ? 0 : place.x > 1.0 - _MainTex_TexelSize.x ? 2 : 1;
    int row = place.y < _MainTex_TexelSize.y ? 0 : place.y > 1.0 - _MainTex_TexelSize.y ? 2 : 1;
    vec4 tile = _TerrainTilesScaleOffsets[row * 3 + column];
    return textureLod(_MainTex, place, 0.0).r * tile.x + tile.y;
}
void main()
{
    float left = getHeight(-1.0, -1.0) + 2.0 * getHeight(-1.0, 0.0) + getHeight(-1.0, 1.0);
    float right = getHeight(1.0, -1.0) + 2.0 * getHeight(1.0, 0.0) + getHeight(1.0, 1.0);
    float below = getHeight(-1.0, -1.0) + 2.0 * getHeight(0.0, -1.0) + getHeight(1.0, -1.0);
    float above = getHeight(-1.0, 1.0) + 2.0 * getHeight(0.0, 1.0) + getHeight(1.0, 1.0);
    vec2 perMetre = (1.0 / _TerrainNormalmapGenSize.xy - 1.0) * _TerrainNormalmapGenSize.zw;
    vec3 normal = normalize(vec3((left - right) * perMetre.x, 8.0, (below - above) * perMetre.y));
    color = vec4(normal * 0.5 + 0.5, 1);
}
