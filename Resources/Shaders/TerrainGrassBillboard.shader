// Grass of a terrain that turns to the camera.
#pragma shader Hidden/TerrainEngine/Details/GrassBillboard
#pragma property _MainTex texture white
#pragma property _Cutoff float 0.5
#pragma tag QUEUE AlphaTest
#pragma tag RENDERTYPE GrassBillboard
#pragma state culling Off
#define TERRAIN_DETAILS
#define DETAIL_BILLBOARDS
#pragma include TerrainPasses.glsl
