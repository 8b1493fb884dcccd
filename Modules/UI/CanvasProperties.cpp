// How canvases are drawn, and in which order.

#include "Modules/UI/Canvas.h"
#include "Modules/UI/CanvasManager.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/BaseClasses/TagManager.h"
#include "Runtime/Camera/Camera.h"

#include <algorithm>
#include <cmath>
#include <utility>

static constexpr float kLeastScale = 0.0001F;

Canvas::RenderMode Canvas::GetRenderMode() const
{
    const Canvas& root = GetRootCanvas();
    const bool lacksCamera = root.m_RenderMode == kScreenSpaceCamera && !root.FindCamera();
    return lacksCamera ? kScreenSpaceOverlay : root.m_RenderMode;
}

void Canvas::SetRenderMode(RenderMode mode)
{
    Canvas& root = GetRootCanvas();
    if (root.m_RenderMode == mode)
        return;
    root.m_RenderMode = mode;
    if (mode == kScreenSpaceOverlay)
    {
        root.m_SortingLayerID = GetTagManager().SortingLayerNameToID("Default");
        root.RefreshSortingLayerValue();
    }
    ReportObjectChanged(&root);
    root.UpdateCanvasRectTransform(true);
}

void Canvas::SetWorldCamera(PPtr<Camera> camera)
{
    Canvas& root = GetRootCanvas();
    if (root.m_Camera == camera)
        return;
    root.m_Camera = camera;
    if (root.m_RenderMode == kScreenSpaceCamera)
    {
        root.UpdateCanvasRectTransform(true);
        root.BroadcastDimensionsChange();
    }
    ReportObjectChanged(&root);
}

void Canvas::SetScaleFactor(float factor)
{
    factor = std::max(factor, kLeastScale);
    if (m_ParentCanvas || std::isnan(factor) || factor == m_ScaleFactor)
        return;
    m_ScaleFactor = factor;
    UpdateCanvasRectTransform(true);
    BroadcastDimensionsChange();
}

void Canvas::SetReferencePixelsPerUnit(float pixels)
{
    Canvas& root = GetRootCanvas();
    pixels = std::max(pixels, kLeastScale);
    if (pixels == root.m_ReferencePixelsPerUnit)
        return;
    root.m_ReferencePixelsPerUnit = pixels;
    root.BroadcastDimensionsChange();
}

void Canvas::SetTargetDisplay(int32_t display)
{
    if (m_ParentCanvas || display == m_TargetDisplay || GetRenderMode() != kScreenSpaceOverlay)
        return;
    m_TargetDisplay = int8_t(display);
    ReportObjectChanged(this);
}

float Canvas::GetNormalizedSortingGridSize() const
{
    constexpr float kUsualSize = 0.1F;
    const float size = GetRootCanvas().m_SortingBucketNormalizedSize;
    return size == 0 ? kUsualSize : size;
}

void Canvas::SetNormalizedSortingGridSize(float size)
{
    size = std::clamp(size, 0.0F, 1.0F);
    if (m_ParentCanvas || size == m_SortingBucketNormalizedSize)
        return;
    m_SortingBucketNormalizedSize = m_Applied.sortingGridSize = size;
    m_BatchData.Mark(CanvasBatchData::kRebatchAndRebuild);
    ReportObjectChanged(this);
}

void Canvas::SetPlaneDistance(float distance)
{
    if (distance == m_PlaneDistance)
        return;
    m_PlaneDistance = m_Applied.planeDistance = distance;
    OnPlaneDistanceChanged();
    ReportObjectChanged(this);
}

void Canvas::OnPlaneDistanceChanged()
{
    if (m_ParentCanvas)
        return;
    GetCanvasManager()->SortCanvases();
    m_BatchData.Mark(CanvasBatchData::kRebatchAndRebuild);
}

bool Canvas::GetPixelPerfect() const
{
    const Canvas* canvas = this;
    while (canvas->m_ParentCanvas && !canvas->m_OverridePixelPerfect)
        canvas = canvas->m_ParentCanvas;
    return canvas->m_PixelPerfect;
}

void Canvas::SetPixelPerfect(bool isPixelPerfect)
{
    if (isPixelPerfect == m_PixelPerfect)
        return;
    m_PixelPerfect = m_Applied.isPixelPerfect = isPixelPerfect;
    BroadcastDimensionsChange();
    ReportObjectChanged(this);
}

void Canvas::SetOverridePixelPerfect(bool overrides)
{
    if (std::exchange(m_OverridePixelPerfect, overrides) != overrides)
        BroadcastDimensionsChange(); // images fit themselves to the pixels, or no longer
}

void Canvas::SetAdditionalShaderChannels(uint32_t channels)
{
    if (channels == m_AdditionalShaderChannels)
        return;
    m_AdditionalShaderChannels = channels;
    m_BatchData.Mark(CanvasBatchData::kRebatchAndRebuild);
    ReportObjectChanged(this);
}

void Canvas::SetVertexColorAlwaysGammaSpace(bool isAlways)
{
    m_VertexColorAlwaysGammaSpace = isAlways;
    m_BatchData.Mark(CanvasBatchData::kRebatchAndRebuild);
    ReportObjectChanged(this);
}

// --- The order ---

void Canvas::SetOverrideSorting(bool overrides)
{
    if (!m_ParentCanvas || overrides == m_OverrideSorting)
        return;
    m_OverrideSorting = overrides;
    UpdateOverrideSorting();
    ReportObjectChanged(this);
}

void Canvas::SetSortingOrder(int16_t order)
{
    if (!IsSortingRoot())
        return;
    m_SortingOrder = order;
    ReportObjectChanged(this);
    if (GetRenderMode() == kScreenSpaceOverlay)
        GetCanvasManager()->SortCanvases();
}

void Canvas::SetSortingLayerID(uint32_t uniqueID)
{
    if (!IsSortingRoot() || GetRenderMode() == kScreenSpaceOverlay)
        return;
    if (!GetTagManager().IsSortingLayerUniqueIDValid(uniqueID))
        uniqueID = 0;
    if (uniqueID == m_SortingLayerID)
        return;
    m_SortingLayerID = uniqueID;
    RefreshSortingLayerValue();
    ReportObjectChanged(this);
}

core::string Canvas::GetSortingLayerName() const
{
    return GetTagManager().SortingLayerIDToName(m_SortingLayerID);
}

void Canvas::SetSortingLayerName(core::string_ref name)
{
    SetSortingLayerID(GetTagManager().SortingLayerNameToID(name));
}

void Canvas::RefreshSortingLayerValue()
{
    m_SortingLayerValue = int16_t(GetTagManager().GetSortingLayerIndexFromUniqueID(m_SortingLayerID));
}

uint32_t Canvas::GetRenderOrder() const
{
    return GetCanvasManager()->GetCanvasIndex(*this);
}
