#pragma once

#include "Modules/Tilemap/Tilemap.h"
#include "Modules/Tilemap/TilemapMessages.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/ComponentInUse.h"

/// While one of these lives, scripts that follow the map hear of no changes. They hear of all together when the
/// outermost one ends.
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

/// While one of these lives, tiles aren't asked what they show. All are asked at once when the outermost one ends.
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

/// Tells the components beside the map of a change, before it and after it. The change must not add or remove tiles.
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
