#include "Modules/Grid/GridLayout.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

#define GRID "QuarnEngine.Grid"
#define LAYOUT "QuarnEngine.GridLayout"

static void BindGrid()
{
    BindProperty<[](const Grid& self) { return self.GetCells().cellSize; }, &Grid::SetCellSize>(GRID, "cellSize");
    BindProperty<[](const Grid& self) { return self.GetCells().cellGap; }, &Grid::SetCellGap>(GRID, "cellGap");
    BindProperty<[](const Grid& self) { return self.GetCells().layout; }, &Grid::SetCellLayout>(GRID, "cellLayout");
    BindProperty<[](const Grid& self) { return self.GetCells().swizzle; }, &Grid::SetCellSwizzle>(GRID, "cellSwizzle");
    BindInternalCall<&SwizzleGridVector>(GRID "::Swizzle_Injected");
    BindInternalCall<&InverseSwizzleGridVector>(GRID "::InverseSwizzle_Injected");
}

static void BindLayout()
{
    using L = GridLayout;
    BindProperty<[](const L& self) { return self.GetGrid() ? self.GetCells().cellSize : Vector3f::kOne; }>(LAYOUT,
                                                                                                           "cellSize");
    BindProperty<[](const L& self) { return self.GetCells().cellGap; }>(LAYOUT, "cellGap");
    BindProperty<[](const L& self) { return self.GetCells().layout; }>(LAYOUT, "cellLayout");
    BindProperty<[](const L& self) { return self.GetCells().swizzle; }>(LAYOUT, "cellSwizzle");
    BindInternalCall(LAYOUT "::GetBoundsLocal_Injected",
                     [](const L& self, const int3_storage& cell) { return self.GetCells().GetBoundsLocal(cell); });
    BindInternalCall(LAYOUT "::GetBoundsLocalOriginSize_Injected",
                     [](const L& self, const Vector3f& origin, const Vector3f& size)
                     { return self.GetCells().GetBoundsLocal(origin, size); });
    BindInternalCall(LAYOUT "::CellToLocal_Injected",
                     [](const L& self, const int3_storage& cell) { return self.GetCells().CellToLocal(cell); });
    BindInternalCall(LAYOUT "::LocalToCell_Injected",
                     [](const L& self, const Vector3f& local) { return self.GetCells().LocalToCell(local); });
    BindInternalCall(LAYOUT "::CellToLocalInterpolated_Injected",
                     [](const L& self, const Vector3f& cell) { return self.GetCells().CellToLocal(cell); });
    BindInternalCall(LAYOUT "::LocalToCellInterpolated_Injected",
                     [](const L& self, const Vector3f& local)
                     { return self.GetCells().LocalToCellInterpolated(local); });
    BindInternalCall<&L::CellToWorld>(LAYOUT "::CellToWorld_Injected");
    BindInternalCall<&L::WorldToCell>(LAYOUT "::WorldToCell_Injected");
    BindInternalCall<&L::LocalToWorld>(LAYOUT "::LocalToWorld_Injected");
    BindInternalCall<&L::WorldToLocal>(LAYOUT "::WorldToLocal_Injected");
    BindInternalCall(LAYOUT "::GetLayoutCellCenter_Injected",
                     [](const L& self) { return self.GetGrid() ? self.GetCells().GetCellCenter() : Vector3f::kZero; });
}

static void BindCalls()
{
    BindGrid();
    BindLayout();
}

void RegisterModule_Grid()
{
    static Module module{.registerInternalCalls = &BindCalls};
    ModuleCallbacks::Get().AddModule(module);
}
