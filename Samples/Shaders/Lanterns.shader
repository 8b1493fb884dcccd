// Paper lanterns whose places lie in a buffer, with four corners each. Where the effect is upside down, they are mirrored
// in water.
#pragma shader Lanterns/Lanterns
#pragma property _InstanceIndex float 0
#pragma tag QUEUE Transparent
#pragma pass
#pragma state culling Off zWrite Off srcBlend One destBlend One srcBlendAlpha Zero destBlendAlpha One
#pragma keywords _ INSTANCING_ON
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma vertex
#pragma include ../../Resources/Shaders/StereoVertex.glsl
layout(std430, binding = 0) readonly buffer attributeBuffer { vec4 lanterns[]; };
#ifdef INSTANCING_ON
#ifndef QUARN_RUNTIME_INSTANCING_ARRAY_SIZE
#define QUARN_RUNTIME_INSTANCING_ARRAY_SIZE 2 // until the engine knows how many there are
#endif
struct Instance
{
    mat4 quarn_ObjectToWorldArray;
    float _InstanceIndex;
};
layout(std140) uniform QuarnInstancing_PerDraw0
{
    Instance instances[QUARN_RUNTIME_INSTANCING_ARRAY_SIZE];
};
#define TO_WORLD instances[gl_VertexID / 256].quarn_ObjectToWorldArray
#define INDEX instances[gl_VertexID / 256]._InstanceIndex
#else
uniform mat4 quarn_ObjectToWorld;
uniform float _InstanceIndex;
#define TO_WORLD quarn_ObjectToWorld
#define INDEX _InstanceIndex
#endif
out vec3 inLantern; // and its brightness
out float ripples;
void main()
{
    SELECT_EYE
    vec4 lantern = lanterns[floatBitsToUint(INDEX) * 64u + uint(gl_VertexID) / 4u % 64u];
    int i = gl_VertexID % 4;
    vec2 corner = vec2(i & 1, i >> 1) * 2.0 - 1.0;
    inLantern = vec3(corner, min(lantern.w * 2.0, 1.0));
    vec4 place = TO_WORLD * vec4(lantern.xyz + vec3(corner, 0), 1);
    ripples = TO_WORLD[1][1] < 0.0 ? place.y : 0.0;
    gl_Position = quarn_MatrixVP * place;
}
#pragma fragment
in vec3 inLantern;
in float ripples;
out vec4 color;
void main()
{
    vec2 place = inLantern.xy;
    place.x += 0.06 * sin(ripples * 23.0);
    // Wider above than below, and brightest over its flame
    vec2 outside = abs(place) - vec2(0.2 + place.y * 0.1, 0.27);
    float paper = 1.0 - smoothstep(-0.03, 0.02, max(outside.x, outside.y));
    float flame = exp(-8.0 * dot(place + vec2(0, 0.15), place + vec2(0, 0.15)));
    float glow = 0.3 * exp(-7.0 * dot(place, place)) * (1.0 - smoothstep(0.7, 1.0, length(place)));
    vec3 light = vec3(1, 0.45, 0.12) * (paper * 0.75 + glow) + vec3(0.3, 0.4, 0.3) * paper * flame;
    color = vec4(light * inLantern.z * (ripples < 0.0 ? 0.4 : 1.0), 0);
}
