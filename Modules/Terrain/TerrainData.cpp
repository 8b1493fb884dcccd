#include "Modules/Terrain/TerrainData.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Shaders/Shader.h"

REGISTER_NATIVE_CLASS(TerrainData, "Terrain")

template <class TransferFunction>
void TerrainData::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_SplatDatabase, "m_SplatDatabase", kMetaHidden);
    transfer.Transfer(m_DetailDatabase, "m_DetailDatabase", kMetaHidden);
    transfer.Transfer(m_Heightmap, "m_Heightmap", kMetaHidden);
    transfer.Transfer(m_PreloadShaders, "m_PreloadShaders", kMetaHidden);
}
IMPLEMENT_OBJECT_TRANSFER(TerrainData)

void TerrainData::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    m_Heightmap.ReplacePhysicsHeightField(false);
}

void TerrainData::MainThreadCleanup()
{
    m_Heightmap.ReplacePhysicsHeightField(true);
    Super::MainThreadCleanup();
}
