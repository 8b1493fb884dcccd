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
    return color * max(dot(way, normal) / distance, 0.0) / (1.0 + 0.2 * lamp.w * distance * distance);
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
#pragma state srcBlend One destBlend One zWrite Off
#pragma keywords _ SPOT
#pragma keywords _ SHADOWS_DEPTH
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
uniform mat4 quarn_WorldToLight, quarn_WorldToShadow0;
#ifdef SHADOWS_DEPTH
uniform sampler2DShadow _ShadowMapTexture;
#endif
in vec3 place, normal;
out vec4 color;
void main()
{
    vec4 inLight = quarn_WorldToLight * vec4(place, 1);
    float light = _WorldSpaceLightPos0.w * dot(inLight.xyz, inLight.xyz) < 1.0 ? 1.0 : 0.0; // within its range
#ifdef SPOT
    light *= inLight.z > 0.0 && length(inLight.xy / inLight.w) < 0.5 ? 1.0 : 0.0;
#endif
#ifdef SHADOWS_DEPTH
    vec4 inMap = quarn_WorldToShadow0 * vec4(place, 1);
    light *= step(0.5, texture(_ShadowMapTexture, inMap.xyz / inMap.w));
#endif
    color = vec4(getLight(_WorldSpaceLightPos0, _LightColor0.rgb, place, normal) * light, 1);
}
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
uniform vec4 _LampColors[8]; // and the range
uniform vec4 _LampCones[8]; // the direction, and the cosine of the angle
uniform vec4 _LampShadows[8]; // how many parts, and how much of a part's tile they fill; 0: there are none
uniform vec4 _LampSpheres[32]; // around what lies in each part, with the square of the radius
uniform mat4 _LampMatrices[32];
uniform sampler2DShadow _LampShadowMap; // all tiles, side by side
in vec3 place, normal;
out vec4 color;
void main()
{
    color = vec4(0, 0, 0, 1);
    for (int i = 0; i < int(quarn_LightData.y); ++i)
    {
        int lamp = int(quarn_LightIndices0[i / 4][i % 4]);
        vec3 way = place - _Lamps[lamp].xyz;
        float light = step(_LampCones[lamp].w, dot(normalize(way), _LampCones[lamp].xyz));
        light *= step(_Lamps[lamp].w * length(way), _LampColors[lamp].w);
        int parts = int(_LampShadows[lamp].x);
        if (parts > 0)
        {
            int part = lamp * 4;
            for (int j = 1; j < parts; ++j)
            {
                vec3 offset = place - _LampSpheres[part].xyz;
                part += dot(offset, offset) > _LampSpheres[part].w ? 1 : 0;
            }
            vec4 inMap = _LampMatrices[part] * vec4(place, 1);
            vec3 coord = inMap.xyz / inMap.w;
            float halfTexel = 0.5 / 512.0 / _LampShadows[lamp].y;
            coord.xy = clamp(coord.xy, vec2(halfTexel), vec2(1.0 - halfTexel)) * _LampShadows[lamp].y;
            coord.x = (coord.x + float(part)) / 16.0;
            light *= step(0.5, texture(_LampShadowMap, coord));
        }
        color.rgb += getLight(_Lamps[lamp], _LampColors[lamp].rgb, place, normal) * light;
    }
}
#pragma pass
#pragma tag LIGHTMODE ShadowCaster
#pragma vertex
uniform mat4 quarn_MatrixVP;
uniform float _LampBias;
in vec3 in_POSITION0;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    float bias = _LampBias > 0.0 ? _LampBias : 0.04; // the engine's own lamps have none
#ifdef METAL
    gl_Position.z -= bias / 2.0; // near things have the greater depth
#else
    gl_Position.z += bias;
#endif
}
#pragma fragment
out vec4 color;
void main() { color = vec4(0); }
