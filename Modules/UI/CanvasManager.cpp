#include "Modules/UI/CanvasManager.h"

#include "Modules/UI/Canvas.h"
#include "Runtime/Screens/DisplayList.h"
#include "Runtime/Screens/ScreenManager.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

static CanvasManager* s_Manager;

CanvasManager* GetCanvasManager()
{
    return s_Manager;
}

void CanvasManager::Initialize()
{
    s_Manager = NewWithLabel<CanvasManager>(kMemRenderer);
    SetUIRenderingInterface(s_Manager);
    JoinFrame();
}

void CanvasManager::Cleanup()
{
    LeaveFrame();
    SetUIRenderingInterface(nullptr);
    DeleteWithLabel(s_Manager, kMemRenderer);
    s_Manager = nullptr;
}

// --- The sorting roots ---

bool CanvasManager::Contains(const Canvas* canvas) const
{
    return contains(m_Canvases, canvas);
}

void CanvasManager::AddCanvas(Canvas& canvas)
{
    if (Contains(&canvas))
        return;
    canvas.m_Arrival = ++m_Arrivals;
    Canvas** const next =
        std::find_if(m_Canvases.begin(), m_Canvases.end(),
                     [order = canvas.GetSortingOrder()](const Canvas* other)
                     { return other->GetSortingOrder() > order; });
    m_Canvases.insert(next, &canvas);
}

void CanvasManager::RemoveCanvas(Canvas& canvas)
{
    erase(m_Canvases, &canvas);
    ++m_Removals;
}

uint32_t CanvasManager::GetCanvasIndex(const Canvas& canvas)
{
    const dynamic_array<Canvas*>& canvases = GetSortedCanvases();
    return uint32_t(std::find(canvases.begin(), canvases.end(), &canvas) - canvases.begin());
}

/// Of canvases whose place is the same, the last one to arrive lies on top.
static std::tuple<Canvas::RenderMode, float, int32_t> GetPlace(const Canvas& canvas)
{
    const Canvas::RenderMode mode = canvas.GetRenderMode();
    const float distance = mode == Canvas::kScreenSpaceCamera ? canvas.GetPlaneDistance() : 0;
    return {mode, std::isnan(distance) ? INFINITY : -distance,
            mode == Canvas::kScreenSpaceOverlay ? canvas.GetSortingOrder() : 0};
}

const dynamic_array<Canvas*>& CanvasManager::GetSortedCanvases()
{
    if (std::exchange(m_MustSort, false))
        std::sort(m_Canvases.begin(), m_Canvases.end(),
                  [](const Canvas* a, const Canvas* b)
                  { return std::pair(GetPlace(*a), a->m_Arrival) < std::pair(GetPlace(*b), b->m_Arrival); });
    return m_Canvases;
}

void CanvasManager::PutCanvasesInPlace()
{
    const auto isBefore = [](const Canvas* a, const Canvas* b) { return GetPlace(*a) < GetPlace(*b); };
    if (!std::is_sorted(m_Canvases.begin(), m_Canvases.end(), isBefore))
        std::stable_sort(m_Canvases.begin(), m_Canvases.end(), isBefore);
}

// --- Displays ---

bool CanvasManager::HasContentForDisplay(int32_t display)
{
    return std::any_of(m_Canvases.begin(), m_Canvases.end(),
                       [&](const Canvas* canvas) { return canvas->GetTargetDisplay() == display; });
}

Vector2f CanvasManager::GetDisplaySize(int32_t display) const
{
    if (size_t(display) < std::size(m_DisplaySizes) && m_DisplaySizes[display].x != 0)
        return m_DisplaySizes[display];
    const ScreenManager* const screen = GetScreenManagerPtr();
    int32_t width = screen ? screen->GetWidth() : 0;
    int32_t height = screen ? screen->GetHeight() : 0;
    if (display != GetMainDisplayIndex())
        GetDisplayRenderingSize(display, width, height);
    return Vector2f(float(width), float(height));
}
