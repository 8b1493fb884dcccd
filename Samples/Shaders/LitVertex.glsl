// What vertices of lit surfaces have in common. They may be drawn many at once, and for both eyes at once. A pass that
// only asks where they are defines PLACE_ALONE before: then each takes less room.
#pragma include ../../Resources/Shaders/StereoVertex.glsl
#pragma include ../../Resources/Shaders/ImagePlace.glsl
#ifdef INSTANCING_ON
#ifndef QUARN_RUNTIME_INSTANCING_ARRAY_SIZE
#define QUARN_RUNTIME_INSTANCING_ARRAY_SIZE 2 // until the engine knows how many there are
#endif
struct Instance
{
    mat4 quarn_ObjectToWorldArray, quarn_WorldToObjectArray;
#ifndef PLACE_ALONE
    vec4 quarn_SHArArray, quarn_SHAgArray, quarn_SHAbArray, quarn_LightmapSTArray, quarn_DynamicLightmapSTArray, _Color;
#endif
};
layout(std140) uniform QuarnInstancing_PerDraw0 { Instance instances[QUARN_RUNTIME_INSTANCING_ARRAY_SIZE]; };
uniform int quarn_BaseInstanceID;
#define INSTANCE instances[INSTANCE_ID + quarn_BaseInstanceID]
#define TO_WORLD INSTANCE.quarn_ObjectToWorldArray
#define TO_OBJECT INSTANCE.quarn_WorldToObjectArray
#define RED_AROUND INSTANCE.quarn_SHArArray
#define GREEN_AROUND INSTANCE.quarn_SHAgArray
#define BLUE_AROUND INSTANCE.quarn_SHAbArray
#define LIGHTMAP_PLACE INSTANCE.quarn_LightmapSTArray
#define REALTIME_PLACE INSTANCE.quarn_DynamicLightmapSTArray
#define COLOR INSTANCE._Color
#else
uniform mat4 quarn_ObjectToWorld, quarn_WorldToObject;
uniform vec4 quarn_SHAr, quarn_SHAg, quarn_SHAb, quarn_LightmapST, quarn_DynamicLightmapST, _Color;
#define TO_WORLD quarn_ObjectToWorld
#define TO_OBJECT quarn_WorldToObject
#define RED_AROUND quarn_SHAr
#define GREEN_AROUND quarn_SHAg
#define BLUE_AROUND quarn_SHAb
#define LIGHTMAP_PLACE quarn_LightmapST
#define REALTIME_PLACE quarn_DynamicLightmapST
#define COLOR _Color
#endif
