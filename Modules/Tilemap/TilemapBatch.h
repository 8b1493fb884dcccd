#pragma once

#include "Modules/Tilemap/Tilemap.h"
#include "Modules/Tilemap/TilemapMessages.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/ComponentInUse.h"

/// Scripts that follow the map hear of all changes together, when the outermost of these ends.
class Tilemap::SyncBatch
{
public:
    explicit SyncBatch(Tilemap& tilemap) : m_Tilemap(tilemap), m_InUse(tilemap) { ++m_Tilemap.m_SyncBatchDepth; }
    SyncBatch(const SyncBatch&) = delete;
    ~SyncBatch()
    {
        if (--m_Tilemap.m_SyncBatchDepth == 0)
            m_Tilemap.ReportChangedCells();
    }

private:
    Tilemap& m_Tilemap;
    const ComponentInUse m_InUse;
};

/// Lets scripts of tiles say what many cells show at once.
class Tilemap::Batch
{
public:
    explicit Batch(Tilemap& tilemap) : m_Tilemap(tilemap), m_Sync(tilemap) { ++m_Tilemap.m_BatchDepth; }
    Batch(const Batch&) = delete;
    ~Batch()
    {
        if (--m_Tilemap.m_BatchDepth == 0)
            m_Tilemap.Flush();
    }

private:
    Tilemap& m_Tilemap;
    const SyncBatch m_Sync;
};

/// Tells the components beside the map, before the change and after it. Neither adds or removes tiles.
class Tilemap::TileEdit
{
public:
    TileEdit(Tilemap& tilemap, const int3_storage& cell, uint32_t changes)
        : m_Tilemap(tilemap), m_Cell(cell), m_Changes(changes)
    {
        m_Tilemap.SendTileMessage(kOnTilemapTilePreChange, m_Cell, m_Changes);
    }
    TileEdit(const TileEdit&) = delete;
    ~TileEdit()
    {
        ReportObjectChanged(&m_Tilemap);
        m_Tilemap.SendTileMessage(kOnTilemapTileChanged, m_Cell, m_Changes);
    }

private:
    Tilemap& m_Tilemap;
    const int3_storage m_Cell;
    const uint32_t m_Changes;
};
