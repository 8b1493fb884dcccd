// Surfaces with a picture, in the light of the sun, of lamps, and of all that is around. They throw shadows, and can be
// mirrors. Those with a _Cull of 0 have two sides.
#pragma shader Standard
#pragma property _MainTex texture white
#pragma property _Color color 1 1 1 1
#pragma property _EmissionColor color 0 0 0 1
#pragma property _Mirror float 0
#pragma property _Cull float 2
#pragma property _Gray color 0.5 0.5 0.5 1
#pragma tag RENDERTYPE Opaque
#pragma state culling [_Cull]

// The sun, and the surroundings
#pragma pass
#pragma tag LIGHTMODE ForwardBase
#pragma keywords _ SHADOWS_SCREEN
#pragma keywords _ DYNAMICLIGHTMAP_ON LIGHTMAP_ON LIGHTMAP_ON+LIGHTMAP_SHADOW_MIXING LIGHTMAP_ON+LIGHTMAP_SHADOW_MIXING+SHADOWS_SHADOWMASK LIGHTMAP_ON+DYNAMICLIGHTMAP_ON
#pragma keywords _ INSTANCING_ON
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma vertex
#pragma include LitVertex.glsl
#ifdef EYE
#define EYE_PLACE quarn_StereoWorldSpaceCameraPos[EYE]
#else
uniform vec4 _WorldSpaceCameraPos;
#define EYE_PLACE _WorldSpaceCameraPos
#endif
uniform vec4 _MainTex_ST;
in vec3 in_POSITION0, in_NORMAL0;
in vec2 in_TEXCOORD0;
out vec3 place, normal, sight;
out vec2 texCoord;
out vec4 tint;
#ifdef SHADOWS_SCREEN
out vec3 inImage;
#endif
#ifdef LIGHTMAP_ON
in vec2 in_TEXCOORD1;
out vec2 lightmapCoord;
#endif
#ifdef DYNAMICLIGHTMAP_ON
in vec2 in_TEXCOORD2;
out vec2 realtimeCoord;
#endif
#if !defined(LIGHTMAP_ON) && !defined(DYNAMICLIGHTMAP_ON)
flat out vec4 redAround, greenAround, blueAround;
#endif
void main()
{
    SELECT_EYE
    place = (TO_WORLD * vec4(in_POSITION0, 1)).xyz;
    sight = place - EYE_PLACE.xyz;
    normal = in_NORMAL0 * mat3(TO_OBJECT);
    texCoord = in_TEXCOORD0 * _MainTex_ST.xy + _MainTex_ST.zw;
    tint = COLOR;
#ifdef LIGHTMAP_ON
    lightmapCoord = in_TEXCOORD1 * LIGHTMAP_PLACE.xy + LIGHTMAP_PLACE.zw;
#endif
#ifdef DYNAMICLIGHTMAP_ON
    realtimeCoord = in_TEXCOORD2 * REALTIME_PLACE.xy + REALTIME_PLACE.zw;
#endif
#if !defined(LIGHTMAP_ON) && !defined(DYNAMICLIGHTMAP_ON)
    redAround = RED_AROUND;
    greenAround = GREEN_AROUND;
    blueAround = BLUE_AROUND;
#endif
    gl_Position = quarn_MatrixVP * vec4(place, 1);
#ifdef SHADOWS_SCREEN
    inImage = getPlaceInImage(gl_Position);
#endif
}
#pragma fragment
#pragma include ../../Resources/Shaders/Fog.glsl
#pragma include ../../Resources/Shaders/ColorSpace.glsl
uniform sampler2D _MainTex;
uniform vec4 _WorldSpaceLightPos0, _LightColor0, _LightShadowData;
in vec3 place, normal, sight;
in vec2 texCoord;
in vec4 tint;
out vec4 color;
#pragma include ../../Resources/Shaders/ImageShadow.glsl
#ifdef SHADOWS_SCREEN
#pragma include ../../Resources/Shaders/ShadowFade.glsl
float getFade() { return getShadowFade(place, getDepth()); }
uniform vec4 _ShadowOffsets1;
float withBakedShadow(float drawn, float baked)
{
    // They begin where the drawn ones end, which have faded as much, unless only what moves draws any.
    return _ShadowOffsets1.w > 0.0 ? drawn + mix(1.0, baked, getFade()) - 1.0 : min(drawn, baked);
}
#else
float getFade() { return 1.0; }
float withBakedShadow(float drawn, float baked) { return baked; }
#endif
#pragma include ../../Resources/Shaders/FurtherLamps.glsl
#pragma include ../../Resources/Shaders/RealtimeLight.glsl
#ifdef LIGHTMAP_ON
#pragma include ../../Resources/Shaders/BakedLight.glsl
in vec2 lightmapCoord;
vec3 getLight(vec4 n, vec3 sun)
{
    return getBakedLightAndSun(lightmapCoord, n.xyz, sun, getImageShadow(), getFade()) + getRealtimeLight();
}
#elif defined(DYNAMICLIGHTMAP_ON)
vec3 getLight(vec4 n, vec3 sun)
{
    return getRealtimeLight() + sun * getImageShadow() + getFurtherLamps(place, n.xyz);
}
#else
#pragma include ../../Resources/Shaders/ProbeVolume.glsl
uniform vec4 quarn_OcclusionMaskSelector;
flat in vec4 redAround, greenAround, blueAround;
vec3 getLight(vec4 n, vec3 sun)
{
    vec3 around = getProbeLight(place, n, vec3(dot(redAround, n), dot(greenAround, n), dot(blueAround, n)));
    float shadow = withBakedShadow(getImageShadow(), getProbeShadow(place, quarn_OcclusionMaskSelector));
    return fromLinear(max(around, vec3(0))) + sun * shadow + getFurtherLamps(place, n.xyz);
}
#endif
uniform samplerCube quarn_SpecCube0, quarn_SpecCube1;
uniform vec4 quarn_SpecCube0_HDR, quarn_SpecCube0_BoxMin, quarn_SpecCube0_BoxMax, quarn_SpecCube0_ProbePosition;
uniform vec4 quarn_SpecCube1_HDR, quarn_SpecCube1_BoxMin, quarn_SpecCube1_BoxMax, quarn_SpecCube1_ProbePosition;
uniform vec4 _EmissionColor;
uniform float _Mirror;
#pragma include ../../Resources/Shaders/ProbeReflection.glsl
vec3 getReflection(vec3 n)
{
    vec3 direction = reflect(sight, n);
    vec3 first = seenFromProbe(place, direction, quarn_SpecCube0_ProbePosition, quarn_SpecCube0_BoxMin.xyz,
                               quarn_SpecCube0_BoxMax.xyz);
    vec3 second = seenFromProbe(place, direction, quarn_SpecCube1_ProbePosition, quarn_SpecCube1_BoxMin.xyz,
                                quarn_SpecCube1_BoxMax.xyz);
    // The finest level: the others are for what is rough, and far puddles would mirror nothing.
    return mix(textureLod(quarn_SpecCube1, second, 0.0).rgb * quarn_SpecCube1_HDR.x,
               textureLod(quarn_SpecCube0, first, 0.0).rgb * quarn_SpecCube0_HDR.x, quarn_SpecCube0_BoxMin.w);
}
void main()
{
    vec4 n = vec4(normalize(gl_FrontFacing ? normal : -normal), 1);
    vec3 sun = _LightColor0.rgb * max(dot(n.xyz, _WorldSpaceLightPos0.xyz), 0.0);
    color = texture(_MainTex, texCoord) * tint * vec4(getLight(n, sun), 1);
    if (_Mirror > 0.0)
        color.rgb = mix(color.rgb, getReflection(n.xyz), _Mirror);
    color.rgb = inFog(color.rgb + _EmissionColor.rgb);
}

// Hatched, the darker the denser
#pragma pass
#pragma tag LIGHTMODE Print
#pragma vertex
#pragma include LitVertex.glsl
in vec3 in_POSITION0, in_NORMAL0;
out vec3 normal, inImage;
out vec4 tint;
void main()
{
    gl_Position = quarn_MatrixVP * (TO_WORLD * vec4(in_POSITION0, 1));
    inImage = getPlaceInImage(gl_Position);
    normal = in_NORMAL0 * mat3(TO_OBJECT);
    tint = COLOR;
}
#pragma fragment
uniform vec4 _ScreenParams;
in vec3 normal, inImage;
in vec4 tint;
out vec4 color;
void main()
{
    float light = dot(normalize(normal), vec3(0.4, 0.75, -0.53)) * 0.45 + 0.5;
    float line = abs(fract(dot(inImage.xy / inImage.z, _ScreenParams.xy) / 9.0) - 0.5) * 2.0;
    vec3 paper = mix(vec3(0.93, 0.88, 0.76), tint.rgb, 0.3);
    color = vec4(mix(paper, vec3(0.16, 0.13, 0.2), smoothstep(light - 0.1, light + 0.1, line)), 1);
}

// The surface alone, for cameras that light everything together
#pragma pass
#pragma tag LIGHTMODE Deferred
#pragma keywords _ DYNAMICLIGHTMAP_ON LIGHTMAP_ON LIGHTMAP_ON+DYNAMICLIGHTMAP_ON
#pragma keywords _ SHADOWS_SHADOWMASK
#pragma keywords _ QUARN_HDR_ON
#pragma keywords _ INSTANCING_ON
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma vertex
#pragma include LitVertex.glsl
uniform vec4 _MainTex_ST;
in vec3 in_POSITION0, in_NORMAL0;
in vec2 in_TEXCOORD0;
out vec3 place, normal;
out vec2 texCoord;
out vec4 tint;
#ifdef LIGHTMAP_ON
in vec2 in_TEXCOORD1;
out vec2 lightmapCoord;
#endif
#ifdef DYNAMICLIGHTMAP_ON
in vec2 in_TEXCOORD2;
out vec2 realtimeCoord;
#endif
#if !defined(LIGHTMAP_ON) && !defined(DYNAMICLIGHTMAP_ON)
flat out vec4 redAround, greenAround, blueAround;
#endif
void main()
{
    SELECT_EYE
    place = (TO_WORLD * vec4(in_POSITION0, 1)).xyz;
    normal = in_NORMAL0 * mat3(TO_OBJECT);
    texCoord = in_TEXCOORD0 * _MainTex_ST.xy + _MainTex_ST.zw;
    tint = COLOR;
#ifdef LIGHTMAP_ON
    lightmapCoord = in_TEXCOORD1 * LIGHTMAP_PLACE.xy + LIGHTMAP_PLACE.zw;
#endif
#ifdef DYNAMICLIGHTMAP_ON
    realtimeCoord = in_TEXCOORD2 * REALTIME_PLACE.xy + REALTIME_PLACE.zw;
#endif
#if !defined(LIGHTMAP_ON) && !defined(DYNAMICLIGHTMAP_ON)
    redAround = RED_AROUND;
    greenAround = GREEN_AROUND;
    blueAround = BLUE_AROUND;
#endif
    gl_Position = quarn_MatrixVP * vec4(place, 1);
}
#pragma fragment
#extension GL_ARB_explicit_attrib_location : require
#pragma include ../../Resources/Shaders/ColorSpace.glsl
uniform sampler2D _MainTex;
uniform vec4 _EmissionColor;
uniform float _Mirror;
in vec3 place, normal;
in vec2 texCoord;
in vec4 tint;
layout(location = 0) out vec4 surface;
layout(location = 1) out vec4 reflection;
layout(location = 2) out vec4 direction;
layout(location = 3) out vec4 light;
#ifdef SHADOWS_SHADOWMASK
layout(location = 4) out vec4 bakedShadows;
uniform vec4 quarn_ProbesOcclusion;
#endif
#pragma include ../../Resources/Shaders/RealtimeLight.glsl
#ifdef LIGHTMAP_ON
#pragma include ../../Resources/Shaders/BakedLight.glsl
in vec2 lightmapCoord;
vec3 getSurroundings(vec4 n) { return getBakedLight(lightmapCoord, n.xyz) + getRealtimeLight(); }
#elif defined(DYNAMICLIGHTMAP_ON)
vec3 getSurroundings(vec4 n) { return getRealtimeLight(); }
#else
#pragma include ../../Resources/Shaders/ProbeVolume.glsl
flat in vec4 redAround, greenAround, blueAround;
vec3 getSurroundings(vec4 n)
{
    vec3 around = getProbeLight(place, n, vec3(dot(redAround, n), dot(greenAround, n), dot(blueAround, n)));
    return fromLinear(max(around, vec3(0)));
}
#endif
void main()
{
    vec3 n = normalize(gl_FrontFacing ? normal : -normal);
    surface = texture(_MainTex, texCoord) * tint * vec4(vec3(1.0 - _Mirror), 1);
    reflection = vec4(_Mirror);
    direction = vec4(n * 0.5 + 0.5, 1);
    light = vec4(surface.rgb * getSurroundings(vec4(n, 1)) + _EmissionColor.rgb, 1);
#ifndef QUARN_HDR_ON
    light = exp2(-light);
#endif
#ifdef SHADOWS_SHADOWMASK
#ifdef LIGHTMAP_ON
    bakedShadows = texture(quarn_ShadowMask, lightmapCoord);
#elif defined(DYNAMICLIGHTMAP_ON)
    bakedShadows = quarn_ProbesOcclusion;
#else
    bakedShadows = hasProbeVolume() ? readProbeVolume(place, 3) : quarn_ProbesOcclusion;
#endif
#endif
}

// A lamp
#pragma pass
#pragma tag LIGHTMODE ForwardAdd
#pragma state srcBlend One destBlend One destBlendAlpha One zWrite Off
#pragma keywords POINT POINT+SHADOWS_CUBE POINT_COOKIE POINT_COOKIE+SHADOWS_CUBE SPOT SPOT+SHADOWS_DEPTH DIRECTIONAL DIRECTIONAL+SHADOWS_SCREEN DIRECTIONAL_COOKIE DIRECTIONAL_COOKIE+SHADOWS_SCREEN
#pragma keywords _ INSTANCING_ON
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma vertex
#pragma include LitVertex.glsl
uniform vec4 _MainTex_ST;
in vec3 in_POSITION0, in_NORMAL0;
in vec2 in_TEXCOORD0, in_TEXCOORD1;
out vec3 place, normal, inImage;
out vec2 texCoord, lightmapCoord;
out vec4 tint;
void main()
{
    SELECT_EYE
    lightmapCoord = in_TEXCOORD1 * LIGHTMAP_PLACE.xy + LIGHTMAP_PLACE.zw;
    place = (TO_WORLD * vec4(in_POSITION0, 1)).xyz;
    normal = in_NORMAL0 * mat3(TO_OBJECT);
    texCoord = in_TEXCOORD0 * _MainTex_ST.xy + _MainTex_ST.zw;
    tint = COLOR;
    gl_Position = quarn_MatrixVP * vec4(place, 1);
    inImage = getPlaceInImage(gl_Position);
}
#pragma fragment
#pragma include ../../Resources/Shaders/Fog.glsl
#pragma include ../../Resources/Shaders/LampLight.glsl
#pragma include ../../Resources/Shaders/BakedLight.glsl
#pragma include ../../Resources/Shaders/ProbeVolume.glsl
uniform sampler2D _MainTex;
uniform float _Mirror;
in vec3 place, normal;
in vec2 texCoord, lightmapCoord;
in vec4 tint;
out vec4 color;
void main()
{
    vec3 n = normalize(gl_FrontFacing ? normal : -normal);
    float baked = min(getBakedShadow(lightmapCoord), getProbeShadow(place, quarn_OcclusionMaskSelector)); // one is 1
    vec3 light = getLampLight(place, n, baked) * getClearness();
    color = vec4(texture(_MainTex, texCoord).rgb * tint.rgb * light * (1.0 - _Mirror), 0);
}

// Its shadow, and how far away it is from cameras that ask
#pragma pass
#pragma tag LIGHTMODE ShadowCaster
#pragma keywords _ INSTANCING_ON
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma vertex
#define PLACE_ALONE
#pragma include LitVertex.glsl
#pragma include ../../Resources/Shaders/ShadowVertex.glsl
in vec3 in_POSITION0, in_NORMAL0;
void main()
{
    SELECT_EYE
    gl_Position = getShadowPosition((TO_WORLD * vec4(in_POSITION0, 1)).xyz, in_NORMAL0 * mat3(TO_OBJECT));
}
#pragma fragment
out vec4 color;
void main()
{
    color = vec4(0);
}

// Its colours, flat as its lightmap has them: light that goes from surface to surface takes them along
#pragma pass
#pragma tag LIGHTMODE Meta
#pragma state culling Off
#pragma vertex
#pragma include LitVertex.glsl
uniform vec4 _MainTex_ST;
in vec2 in_TEXCOORD0, in_TEXCOORD2;
out vec2 texCoord;
void main()
{
    texCoord = in_TEXCOORD0 * _MainTex_ST.xy + _MainTex_ST.zw;
    gl_Position = quarn_MatrixVP * vec4(in_TEXCOORD2 * REALTIME_PLACE.xy + REALTIME_PLACE.zw, 0, 1);
}
#pragma fragment
uniform sampler2D _MainTex;
uniform vec4 _Color, quarn_MetaFragmentControl, _EmissionColor;
uniform float quarn_OneOverOutputBoost, quarn_MaxOutputValue;
in vec2 texCoord;
out vec4 color;
void main()
{
    vec3 surface = pow(texture(_MainTex, texCoord).rgb * _Color.rgb, vec3(quarn_OneOverOutputBoost));
    color = vec4(min(surface, vec3(quarn_MaxOutputValue)) * quarn_MetaFragmentControl.x +
                 _EmissionColor.rgb * quarn_MetaFragmentControl.y, 1);
}
