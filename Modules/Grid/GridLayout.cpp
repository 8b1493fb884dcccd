#include "Modules/Grid/GridLayout.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"
#include "Runtime/Transform/Transform.h"

REGISTER_ABSTRACT_CLASS(GridLayout, "Grid")
REGISTER_NATIVE_CLASS(Grid, "Grid")

template <class TransferFunction>
void GridLayout::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(GridLayout)

const GridCells& GridLayout::GetCells() const
{
    static constexpr GridCells kOnePoint = {.cellSize = Vector3f::kZero};
    const Grid* grid = GetGrid();
    return grid ? grid->m_Cells : kOnePoint;
}

Vector3f GridLayout::LocalToWorld(const Vector3f& local) const
{
    return GetTransform().TransformPoint(local);
}

Vector3f GridLayout::WorldToLocal(const Vector3f& world) const
{
    return GetTransform().InverseTransformPoint(world);
}

// --- The grid ---

template <class TransferFunction>
void Grid::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Cells.cellSize, "m_CellSize", kMetaNotAnimatable);
    transfer.Transfer(m_Cells.cellGap, "m_CellGap", kMetaNotAnimatable);
    TransferEnum(transfer, m_Cells.layout, "m_CellLayout", kMetaNotAnimatable);
    TransferEnum(transfer, m_Cells.swizzle, "m_CellSwizzle", kMetaNotAnimatable);
}
IMPLEMENT_OBJECT_TRANSFER(Grid)

void Grid::CheckConsistency()
{
    Super::CheckConsistency();
    m_Cells.cellSize = IsFinite(m_Cells.cellSize) ? Max(m_Cells.cellSize, Vector3f::kZero) : Vector3f::kOne;
    if (!IsFinite(m_Cells.cellGap))
        m_Cells.cellGap = Vector3f::kZero;
    LimitGap();
    if (uint32_t(m_Cells.layout) >= kGridCellLayoutCount)
        m_Cells.layout = kRectangleCells;
    if (uint32_t(m_Cells.swizzle) >= kGridCellSwizzleCount)
        m_Cells.swizzle = kSwizzleXYZ;
}

/// Limits the gap between cells. It may take all of a cell away, but no more.
void Grid::LimitGap()
{
    m_Cells.cellGap = m_Cells.layout == kHexagonCells ? Vector3f::kZero : Max(m_Cells.cellGap, -m_Cells.cellSize);
}

void Grid::Reset()
{
    Super::Reset();
    m_Cells = {};
}

void Grid::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (mode == kAwakeDefault || mode & (kAwakeInstantiated | kAwakeAnimated))
        NotifyChange();
}

void Grid::SetEnabled(bool enabled)
{
    Super::SetEnabled(enabled);
    NotifyChange();
}

// --- Changes ---

static void TellChildren(const Transform& transform)
{
    for (const Transform& child : transform.GetChildren())
    {
        const Grid* grid = child.GetGameObject().GetComponent<Grid>();
        if (grid && grid->GetEnabled())
            continue;
        child.GetGameObject().SendMessage(kOnGridDimensionsChanged, {});
        TellChildren(child);
    }
}

void Grid::NotifyChange()
{
    if (!GetGameObjectPtr())
        return;
    GetGameObject().SendMessage(kOnGridDimensionsChanged, {});
    if (const Transform* transform = GetGameObject().GetTransform())
        TellChildren(*transform);
}

void Grid::SetCellSize(const Vector3f& size)
{
    if (!IsFinite(size))
        return;
    m_Cells.cellSize = Max(size, Vector3f::kZero);
    ReportObjectChanged(this);
    NotifyChange();
}

void Grid::SetCellGap(const Vector3f& gap)
{
    if (!IsFinite(gap))
        return;
    if (m_Cells.layout == kHexagonCells)
        LogWarning("SetCellGap is not supported in Hexagon layout");
    m_Cells.cellGap = gap;
    LimitGap();
    ReportObjectChanged(this);
    NotifyChange();
}

void Grid::SetCellLayout(GridCellLayout layout)
{
    if (m_Cells.layout == layout)
        return;
    m_Cells.layout = layout;
    LimitGap();
    ReportObjectChanged(this);
    NotifyChange();
}

void Grid::SetCellSwizzle(GridCellSwizzle swizzle)
{
    m_Cells.swizzle = swizzle;
    ReportObjectChanged(this);
    NotifyChange();
}
