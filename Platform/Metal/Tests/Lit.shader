// Diffuse light: the main light and what comes from everywhere, then every further light.
#pragma shader Lit
#pragma property _Color color 1 1 1 1
#pragma property _MainTex texture white
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
uniform vec4 _MainTex_ST;
in vec3 in_POSITION0, in_NORMAL0;
in vec2 in_TEXCOORD0;
out vec3 place, normal;
out vec2 uv;
void main()
{
    place = (quarn_ObjectToWorld * vec4(in_POSITION0, 1)).xyz;
    gl_Position = quarn_MatrixVP * vec4(place, 1);
    normal = mat3(quarn_ObjectToWorld) * in_NORMAL0;
    uv = in_TEXCOORD0 * _MainTex_ST.xy + _MainTex_ST.zw;
}
#pragma pass Base
#pragma tag LIGHTMODE ForwardBase
#pragma fragment
uniform vec4 _Color, _WorldSpaceLightPos0, _LightColor0, quarn_SHAr, quarn_SHAg, quarn_SHAb;
uniform sampler2D _MainTex;
in vec3 place, normal;
in vec2 uv;
out vec4 color;
void main()
{
    vec3 around = vec3(quarn_SHAr.w, quarn_SHAg.w, quarn_SHAb.w);
    vec3 light = around + _LightColor0.rgb * max(dot(normalize(normal), _WorldSpaceLightPos0.xyz), 0.0);
    color = texture(_MainTex, uv) * _Color * vec4(light, 1);
}
#pragma pass Add
#pragma tag LIGHTMODE ForwardAdd
#pragma state srcBlend One destBlend One destBlendAlpha One zWrite Off
#pragma fragment
uniform vec4 _Color, _WorldSpaceLightPos0, _LightColor0;
uniform mat4 quarn_WorldToLight;
uniform sampler2D _MainTex;
in vec3 place, normal;
in vec2 uv;
out vec4 color;
void main()
{
    vec3 toLight = _WorldSpaceLightPos0.xyz - place;
    float falloff = max(1.0 - length((quarn_WorldToLight * vec4(place, 1)).xyz), 0.0);
    vec3 light = _LightColor0.rgb * falloff * max(dot(normalize(normal), normalize(toLight)), 0.0);
    color = vec4((texture(_MainTex, uv) * _Color).rgb * light, 0);
}
