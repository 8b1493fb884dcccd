// Places on the ground. A patch that is drawn alone has vertices; of many together, each only knows its cell, and the
// heights are read from a texture.
#pragma include StereoVertex.glsl
#pragma include ImagePlace.glsl
uniform mat4 quarn_ObjectToWorld;
#ifdef TERRAIN_DETAILS
#pragma include DetailVertex.glsl
#elif defined(INSTANCING_ON)
#ifndef QUARN_RUNTIME_INSTANCING_ARRAY_SIZE
#define QUARN_RUNTIME_INSTANCING_ARRAY_SIZE 2 // until the engine knows how many there are
#endif
struct Instance
{
    vec4 _TerrainPatchInstanceData;
};
layout(std140) uniform QuarnInstancing_Terrain
{
    Instance instances[QUARN_RUNTIME_INSTANCING_ARRAY_SIZE];
};
uniform int quarn_BaseInstanceID;
uniform vec4 _TerrainHeightmapRecipSize, _TerrainHeightmapScale;
uniform sampler2D _TerrainHeightmapTexture, _TerrainNormalmapTexture;
in vec2 in_POSITION0;
vec2 getGridPlace()
{
    vec4 tile = instances[INSTANCE_ID + quarn_BaseInstanceID]._TerrainPatchInstanceData;
    return (in_POSITION0 + tile.xy) * tile.z;
}
vec3 getPosition()
{
    vec2 grid = getGridPlace();
    float height = textureLod(_TerrainHeightmapTexture, (grid + 0.5) * _TerrainHeightmapRecipSize.xy, 0.0).r;
    return vec3(grid.x, height, grid.y) * _TerrainHeightmapScale.xyz;
}
vec3 getNormal()
{
    vec2 texel = (getGridPlace() + 0.5) * _TerrainHeightmapRecipSize.xy;
    return textureLod(_TerrainNormalmapTexture, texel, 0.0).rgb * 2.0 - 1.0;
}
vec2 getUV()
{
    return getGridPlace() * _TerrainHeightmapRecipSize.zw;
}
#else
in vec3 in_POSITION0, in_NORMAL0;
in vec2 in_TEXCOORD0;
vec3 getPosition() { return in_POSITION0; }
vec3 getNormal() { return in_NORMAL0; }
vec2 getUV() { return in_TEXCOORD0; }
#endif
#ifdef TERRAIN_DETAILS
in vec2 in_TEXCOORD1;
vec2 getGroundUV() { return in_TEXCOORD1; } // where they stand
#else
vec2 getGroundUV() { return getUV(); }
#endif
