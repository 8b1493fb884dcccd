#include "Modules/UI/CanvasManager.h"

#include "Modules/UI/Canvas.h"
#include "Runtime/Screens/DisplayList.h"
#include "Runtime/Screens/ScreenManager.h"

#include <algorithm>
#include <cmath>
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
    return std::find(m_Canvases.begin(), m_Canvases.end(), canvas) != m_Canvases.end();
}

void CanvasManager::AddCanvas(Canvas& canvas)
{
    if (Contains(&canvas))
        return;
    Canvas** const next =
        std::find_if(m_Canvases.begin(), m_Canvases.end(),
                     [&](const Canvas* other) { return other->GetSortingOrder() > canvas.GetSortingOrder(); });
    m_Canvases.insert(next, &canvas);
}

void CanvasManager::RemoveCanvas(Canvas& canvas)
{
    m_Canvases.erase(std::remove(m_Canvases.begin(), m_Canvases.end(), &canvas), m_Canvases.end());
}

uint32_t CanvasManager::GetCanvasIndex(const Canvas& canvas) const
{
    return uint32_t(std::find(m_Canvases.begin(), m_Canvases.end(), &canvas) - m_Canvases.begin());
}

static bool IsDrawnBefore(const Canvas* a, const Canvas* b)
{
    const Canvas::RenderMode mode = a->GetRenderMode();
    const auto getDistance = [&](const Canvas* canvas)
    {
        const float distance = mode == Canvas::kScreenSpaceCamera ? canvas->GetPlaneDistance() : 0;
        return std::isnan(distance) ? -INFINITY : distance;
    };
    const auto getOrder = [&](const Canvas* canvas)
    { return mode == Canvas::kScreenSpaceOverlay ? canvas->GetSortingOrder() : 0; };
    if (mode != b->GetRenderMode())
        return mode < b->GetRenderMode();
    if (getDistance(a) != getDistance(b))
        return getDistance(a) > getDistance(b);
    return std::pair(getOrder(a), a->GetInstanceID()) < std::pair(getOrder(b), b->GetInstanceID());
}

void CanvasManager::SortCanvases()
{
    std::sort(m_Canvases.begin(), m_Canvases.end(), &IsDrawnBefore);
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
