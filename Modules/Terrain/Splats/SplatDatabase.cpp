#include "Modules/Terrain/SplatDatabase.h"

void SplatDatabase::AwakeFromLoad()
{
    m_Splats.clear_dealloc();
}
