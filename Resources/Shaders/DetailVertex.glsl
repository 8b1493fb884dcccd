// Grass, and small things on the ground. The wind moves them as far as the alpha of their colour says.
#pragma include ColorSpace.glsl
uniform vec4 _CameraPosition, _WaveAndDistance, _WavingTint;
in vec3 in_POSITION0, in_NORMAL0;
in vec4 in_COLOR0;
in vec2 in_TEXCOORD0;
out vec4 tint;
#ifdef DETAIL_BILLBOARDS
uniform vec4 _CameraRight, _CameraUp;
in vec4 in_TANGENT0; // the corner, from where it stands
vec3 getStillPosition() { return in_POSITION0 + in_TANGENT0.x * _CameraRight.xyz + in_TANGENT0.y * _CameraUp.xyz; }
#else
vec3 getStillPosition() { return in_POSITION0; }
#endif
vec3 getPosition()
{
    vec3 place = getStillPosition();
    // Gusts run over the ground, and shorter waves with them.
    float phase = dot(in_POSITION0.xz, vec2(4.0, 2.8)) * _WaveAndDistance.y - _WaveAndDistance.x * 120.0;
    float wave = sin(phase) * 0.7 + sin(phase * 2.3 + in_POSITION0.z) * 0.3;
    float bend = in_COLOR0.a * _WaveAndDistance.z;
    place.xz += vec2(0.05, 0.02) * (bend * wave);
    tint.rgb = fromScreen(in_COLOR0.rgb) * mix(vec3(1), _WavingTint.rgb, clamp(wave * bend * 0.2, 0.0, 1.0));
    vec3 way = (quarn_ObjectToWorld * vec4(place, 1)).xyz - _CameraPosition.xyz;
    tint.a = clamp(2.0 - 2.0 * dot(way, way) * _CameraPosition.w, 0.0, 1.0); // the farthest ones fade
    return place;
}
vec3 getNormal() { return in_NORMAL0; }
vec2 getUV() { return in_TEXCOORD0; }
