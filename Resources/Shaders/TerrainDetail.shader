// Small meshes on a terrain.
#pragma shader Hidden/TerrainEngine/Details/VertexLit
#pragma property _MainTex texture white
#pragma property _Cutoff float 0.5
#pragma tag QUEUE AlphaTest
#pragma tag RENDERTYPE TerrainDetail
#define TERRAIN_DETAILS
#pragma include TerrainPasses.glsl
