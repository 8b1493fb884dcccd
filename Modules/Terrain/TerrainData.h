#pragma once

#include "Modules/Terrain/DetailDatabase.h"
#include "Modules/Terrain/Heightmap.h"
#include "Modules/Terrain/SplatDatabase.h"
#include "Runtime/BaseClasses/NamedObject.h"

/// All that a terrain is made of: its ground, how that is painted, and what stands on it.
///
/// Provisional: it is loaded for the sake of colliders. Terrains that show it, and scripts that change it, are missing;
/// files of earlier versions are read as far as their fields are still there.
class TerrainData final : public NamedObject
{
    DECLARE_NATIVE_CLASS(TerrainData, NamedObject, 156)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void MainThreadCleanup() override;

    Heightmap& GetHeightmap() { return m_Heightmap; }
    const TreeDatabase& GetTrees() const { return m_DetailDatabase.m_Trees; }

private:
    SplatDatabase m_SplatDatabase;
    DetailDatabase m_DetailDatabase;
    Heightmap m_Heightmap{*this};
    dynamic_array<PPtr<Shader>> m_PreloadShaders;
};
