// The ground of a terrain, of up to four layers.
#pragma shader Nature/Terrain/Standard
#pragma dependency AddPassShader Hidden/TerrainEngine/Splatmap/Standard-AddPass
#pragma dependency BaseMapShader Hidden/TerrainEngine/Splatmap/Standard-Base
#pragma dependency BaseMapGenShader Hidden/TerrainEngine/Splatmap/Standard-BaseGen
#pragma tag QUEUE Geometry-100
#pragma tag RENDERTYPE Opaque
#define TERRAIN_LAYERS
#pragma include TerrainPasses.glsl
