// Grass of a terrain, seen from both sides.
#pragma shader Hidden/TerrainEngine/Details/Grass
#pragma property _MainTex texture white
#pragma property _Cutoff float 0.5
#pragma tag QUEUE AlphaTest
#pragma tag RENDERTYPE Grass
#pragma state culling Off
#define TERRAIN_DETAILS
#pragma include TerrainPasses.glsl
