// Textures that global illumination works with, flat on the screen.
#pragma shader Hidden/GIDebug/TextureUV
#pragma property _MainTex texture white
#pragma property _StaticUV1 float 0
#pragma property _Decode_HDR vector -1 1 0 0
#pragma property _ConvertToLinearSpace float 0
#pragma property _Exposure float 0
#pragma pass
#pragma state zTest Always zWrite Off culling Off
#pragma vertex
uniform mat4 quarn_ObjectToWorld;
uniform mat4 quarn_MatrixVP;
uniform vec4 quarn_LightmapST, quarn_DynamicLightmapST;
uniform float _StaticUV1;
in vec3 in_POSITION0;
in vec2 in_TEXCOORD0;
out vec2 uv;
void main()
{
    vec4 place = _StaticUV1 > 0 ? quarn_LightmapST : quarn_DynamicLightmapST;
    uv = in_TEXCOORD0 * place.xy + place.zw;
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
}
#pragma fragment
uniform sampler2D _MainTex;
uniform vec4 _Decode_HDR; // x below 0: as it is
uniform float _ConvertToLinearSpace, _Exposure;
in vec2 uv;
out vec4 color;
void main()
{
    vec4 texel = texture(_MainTex, uv);
    vec3 light = texel.rgb;
    if (_Decode_HDR.x > 0)
        light *= _Decode_HDR.x * pow(texel.a, _Decode_HDR.y);
    light *= exp2(_Exposure);
    if (_ConvertToLinearSpace > 0) // the project's own is not: light shows as it would on surfaces
        light = pow(light, vec3(1 / 2.2));
    color = vec4(light, 1);
}
