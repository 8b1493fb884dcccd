#pragma once

#include "Modules/Grid/GridCells.h"
#include "Runtime/BaseClasses/MessageIdentifier.h"
#include "Runtime/GameCode/Behaviour.h"

class Grid;

/// The base of everything that lies on the cells of a grid: the Grid itself, and the components below it that hold
/// something in its cells. Their local space is that of their own transform.
class GridLayout : public Behaviour
{
    DECLARE_NATIVE_CLASS(GridLayout, Behaviour, 1742807556)
    DECLARE_OBJECT_TRANSFER()

public:
    using Behaviour::Behaviour;

    /// Returns null while there is no grid.
    virtual const Grid* GetGrid() const = 0;

    /// The cells of the grid. Without a grid, all cells are one point.
    const GridCells& GetCells() const;
    Vector3f CellToWorld(const int3_storage& cell) const { return LocalToWorld(GetCells().CellToLocal(cell)); }
    int3_storage WorldToCell(const Vector3f& world) const
    {
        return GetCells().LocalToCell(WorldToLocal(world), WorldToLocal(Vector3f::kZero));
    }
    Vector3f LocalToWorld(const Vector3f& local) const;
    Vector3f WorldToLocal(const Vector3f& world) const;
};

/// Gives the tilemaps on its game object and below it their cells. Tilemaps with another Grid on the way use that one.
class Grid final : public GridLayout
{
    DECLARE_NATIVE_CLASS(Grid, GridLayout, 156049354)
    DECLARE_OBJECT_TRANSFER()

public:
    Grid(MemLabelId label, ObjectCreationMode mode) : GridLayout(label, mode, true) {}

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void SetEnabled(bool enabled) override;
    void AddToManager() override {}
    void RemoveFromManager() override { NotifyChange(); }

    const Grid* GetGrid() const override { return this; }

    void SetCellSize(const Vector3f& size);
    void SetCellGap(const Vector3f& gap); ///< hexagons have none
    void SetCellLayout(GridCellLayout layout);
    void SetCellSwizzle(GridCellSwizzle swizzle);

private:
    friend class GridLayout;

    void NotifyChange();
    void LimitGap();

    GridCells m_Cells;
};

/// Tells whatever lies on a grid that it has changed, or has been switched on or off.
inline MessageIdentifier kOnGridDimensionsChanged("OnGridDimensionsChanged");
