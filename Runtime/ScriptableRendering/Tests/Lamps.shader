// Things in the light of lamps: by a pass for each of them, or all in one.
#pragma shader Lamps
layout(std140) uniform QuarnPerDraw
{
    mat4 quarn_ObjectToWorld, quarn_WorldToObject;
    vec4 quarn_LODFade, quarn_WorldTransformParams;
    vec4 quarn_LightData;
    vec4 quarn_LightIndices0[2];
};
layout(std140) uniform QuarnPerMaterial
{
    vec4 _Color;
};
vec3 getLight(vec4 lamp, vec3 color, vec3 place, vec3 normal)
{
    vec3 way = lamp.xyz - place * lamp.w; // a sun has a direction
    float distance = max(length(way), 0.001); // there may be no lamp
    return color * max(dot(way, normal) / distance, 0.0) / (1.0 + lamp.w * distance * distance);
}
#pragma pass
#pragma tag LIGHTMODE ForwardBase
#pragma vertex
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0, in_NORMAL0;
out vec3 place, normal;
void main()
{
    place = (quarn_ObjectToWorld * vec4(in_POSITION0, 1)).xyz;
    normal = normalize(in_NORMAL0 * mat3(quarn_WorldToObject));
    gl_Position = quarn_MatrixVP * vec4(place, 1);
}
#pragma fragment
uniform vec4 _WorldSpaceLightPos0, _LightColor0;
in vec3 place, normal;
out vec4 color;
void main() { color = vec4(getLight(_WorldSpaceLightPos0, _LightColor0.rgb, place, normal), 1); }
#pragma pass
#pragma tag LIGHTMODE ForwardAdd
#pragma state srcBlend 1 destBlend 1 zWrite 0
#pragma vertex
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0, in_NORMAL0;
out vec3 place, normal;
void main()
{
    place = (quarn_ObjectToWorld * vec4(in_POSITION0, 1)).xyz;
    normal = normalize(in_NORMAL0 * mat3(quarn_WorldToObject));
    gl_Position = quarn_MatrixVP * vec4(place, 1);
}
#pragma fragment
uniform vec4 _WorldSpaceLightPos0, _LightColor0;
in vec3 place, normal;
out vec4 color;
void main() { color = vec4(getLight(_WorldSpaceLightPos0, _LightColor0.rgb, place, normal), 1); }
#pragma pass
#pragma tag LIGHTMODE Lamps
#pragma vertex
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0, in_NORMAL0;
out vec3 place, normal;
void main()
{
    place = (quarn_ObjectToWorld * vec4(in_POSITION0, 1)).xyz;
    normal = normalize(in_NORMAL0 * mat3(quarn_WorldToObject));
    gl_Position = quarn_MatrixVP * vec4(place, 1);
}
#pragma fragment
uniform vec4 _Lamps[8];
uniform vec4 _LampColors[8];
in vec3 place, normal;
out vec4 color;
void main()
{
    color = vec4(0, 0, 0, 1);
    for (int i = 0; i < int(quarn_LightData.y); ++i)
    {
        int lamp = int(quarn_LightIndices0[i / 4][i % 4]);
        color.rgb += getLight(_Lamps[lamp], _LampColors[lamp].rgb, place, normal);
    }
}
