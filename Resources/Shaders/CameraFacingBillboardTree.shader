// Pictures of trees far away that stand upright and face the head, for both eyes.
#pragma shader Hidden/TerrainEngine/CameraFacingBillboardTree
#pragma property _MainTex texture white
#pragma property _NormalTex texture black
#pragma property _AlphaToMask float 0
#pragma property _Gray color 0.5 0.5 0.5 1
#pragma tag QUEUE AlphaTest
#pragma tag IGNOREPROJECTOR True
#pragma pass
#pragma tag LIGHTMODE ForwardBase
#pragma state culling Off alphaToMask [_AlphaToMask]
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma vertex
#pragma include StereoVertex.glsl
uniform vec4 _TreeBillboardCameraPos, _TreeBillboardDistances;
in vec3 in_POSITION0;
in vec4 in_COLOR0;
in vec2 in_TEXCOORD0, in_TEXCOORD1;
out vec4 tint; // with the opacity
out vec3 right;
out vec2 uv;
void main()
{
    SELECT_EYE
    vec3 way = in_POSITION0 - _TreeBillboardCameraPos.xyz;
    right = normalize(vec3(way.z, 0.0, -way.x) + vec3(0.00001, 0.0, 0.0));
    vec3 place = in_POSITION0 + right * in_TEXCOORD1.x + vec3(0.0, in_TEXCOORD1.y, 0.0);
    if (dot(way, way) > _TreeBillboardDistances.x)
        place = in_POSITION0;
    gl_Position = quarn_MatrixVP * vec4(place, 1);
    float shown = (length(way) - _TreeBillboardDistances.z) / max(_TreeBillboardDistances.w, 0.00001);
    tint = vec4(in_COLOR0.rgb, clamp(max(shown, _TreeBillboardDistances.y), 0.0, 1.0));
    uv = vec2(in_TEXCOORD0.x, in_TEXCOORD0.y > 0.0 ? 1.0 : 0.0);
}
#pragma fragment
#pragma include TreeLight.glsl
#pragma include TreeDissolve.glsl
#pragma include Fog.glsl
uniform sampler2D _MainTex, _NormalTex;
in vec4 tint;
in vec3 right;
in vec2 uv;
out vec4 color;
void main()
{
    color = texture(_MainTex, uv);
    if (color.a < 0.5)
        discard;
    dissolve(tint.a);
    color.rgb *= tint.rgb;
    vec4 normal = texture(_NormalTex, uv);
    if (normal.a >= 0.5) // else it has light on it
    {
        vec3 n = normalize(normal.xyz * 2.0 - 1.0), axis = normalize(right);
        n = axis * n.x + vec3(0.0, n.y, 0.0) + vec3(axis.z, 0.0, -axis.x) * n.z;
        color.rgb *= getTreeLight(n);
    }
    color.rgb = inFog(color.rgb);
}
