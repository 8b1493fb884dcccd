// What scripts ask of canvases.

#include "Modules/UI/CanvasCalls.h"

#include "Modules/UI/Canvas.h"
#include "Modules/UI/CanvasGroup.h"
#include "Modules/UI/CanvasManager.h"
#include "Modules/UI/RectTransformUtility.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/RectTransform.h"

#define CANVAS "QuarnEngine.Canvas"
#define GROUP "QuarnEngine.CanvasGroup"
#define UTILITY "QuarnEngine.RectTransformUtility"
#define PROFILER "QuarnEngine.UISystemProfilerApi"

static void BindOrder()
{
    BindProperty<&Canvas::GetRenderOrder>(CANVAS, "renderOrder");
    BindProperty<&Canvas::GetOverrideSorting, &Canvas::SetOverrideSorting>(CANVAS, "overrideSorting");
    BindProperty<[](const Canvas& self) { return int32_t(self.GetSortingOrder()); },
                 [](Canvas& self, int32_t order) { self.SetSortingOrder(int16_t(order)); }>(CANVAS, "sortingOrder");
    BindProperty<&Canvas::GetSortingLayerID, &Canvas::SetSortingLayerID>(CANVAS, "sortingLayerID");
    BindProperty<&Canvas::GetSortingLayerName, &Canvas::SetSortingLayerName>(CANVAS, "sortingLayerName");
    BindProperty<[](const Canvas& self) { return int32_t(self.GetSortingLayerValue()); }>(CANVAS,
                                                                                          "cachedSortingLayerValue");
    BindProperty<&Canvas::GetNormalizedSortingGridSize, &Canvas::SetNormalizedSortingGridSize>(
        CANVAS, "normalizedSortingGridSize");
    BindProperty<[](const Canvas& self) { return int32_t(self.GetNormalizedSortingGridSize()); },
                 [](Canvas& self, int32_t size) { self.SetNormalizedSortingGridSize(float(size)); }>(
        CANVAS, "sortingGridNormalizedSize");
}

static void BindCanvas()
{
    BindProperty<&Canvas::GetRenderMode, &Canvas::SetRenderMode>(CANVAS, "renderMode");
    BindProperty<[](const Canvas& self) { return !self.GetParentCanvas(); }>(CANVAS, "isRootCanvas");
    BindProperty<[](Canvas& self) { return &self.GetRootCanvas(); }>(CANVAS, "rootCanvas");
    BindProperty<&Canvas::GetPixelRect>(CANVAS, "pixelRect");
    BindProperty<&Canvas::GetRenderingDisplaySize>(CANVAS, "renderingDisplaySize");
    BindProperty<&Canvas::GetScaleFactor, &Canvas::SetScaleFactor>(CANVAS, "scaleFactor");
    BindProperty<&Canvas::GetReferencePixelsPerUnit, &Canvas::SetReferencePixelsPerUnit>(CANVAS,
                                                                                         "referencePixelsPerUnit");
    BindProperty<&Canvas::GetPixelPerfect, &Canvas::SetPixelPerfect>(CANVAS, "pixelPerfect");
    BindProperty<&Canvas::GetOverridePixelPerfect, &Canvas::SetOverridePixelPerfect>(CANVAS, "overridePixelPerfect");
    BindProperty<&Canvas::GetPlaneDistance, &Canvas::SetPlaneDistance>(CANVAS, "planeDistance");
    BindProperty<&Canvas::GetTargetDisplay, &Canvas::SetTargetDisplay>(CANVAS, "targetDisplay");
    BindProperty<&Canvas::GetWorldCamera, &Canvas::SetWorldCamera>(CANVAS, "worldCamera");
    BindProperty<&Canvas::GetAdditionalShaderChannels, &Canvas::SetAdditionalShaderChannels>(
        CANVAS, "additionalShaderChannels");
    BindProperty<&Canvas::GetVertexColorAlwaysGammaSpace, &Canvas::SetVertexColorAlwaysGammaSpace>(
        CANVAS, "vertexColorAlwaysGammaSpace");
    BindProperty<&Canvas::GetUpdateRectTransformForStandalone, &Canvas::SetUpdateRectTransformForStandalone>(
        CANVAS, "updateRectTransformForStandalone");
    BindInternalCall<&Canvas::UpdateCanvasRectTransform>(CANVAS "::UpdateCanvasRectTransform");
    BindInternalCall(CANVAS "::SetExternalCanvasEnabled",
                     [](bool isEnabled) { GetCanvasManager()->SetExternalCanvasEnabled(isEnabled); });
    BindInternalCall<&Canvas::GetDefaultMaterial>(CANVAS "::GetDefaultCanvasMaterial");
    BindInternalCall<&Canvas::GetDefaultMaterial>(CANVAS "::GetDefaultCanvasTextMaterial");
    BindInternalCall<&Canvas::GetETC1SupportedMaterial>(CANVAS "::GetETC1SupportedCanvasMaterial");
}

void RegisterCanvasCalls()
{
    BindCanvas();
    BindOrder();

    BindProperty<&CanvasGroup::GetAlpha, &CanvasGroup::SetAlpha>(GROUP, "alpha");
    BindProperty<&CanvasGroup::GetInteractable, &CanvasGroup::SetInteractable>(GROUP, "interactable");
    BindProperty<&CanvasGroup::GetBlocksRaycasts, &CanvasGroup::SetBlocksRaycasts>(GROUP, "blocksRaycasts");
    BindProperty<&CanvasGroup::GetIgnoreParentGroups, &CanvasGroup::SetIgnoreParentGroups>(GROUP, "ignoreParentGroups");

    BindInternalCall<&RectTransformUtility::PixelAdjustPoint>(UTILITY "::PixelAdjustPoint_Injected");
    BindInternalCall<&RectTransformUtility::PixelAdjustRect>(UTILITY "::PixelAdjustRect_Injected");
    BindInternalCall<&RectTransformUtility::PointInRectangle>(UTILITY "::PointInRectangle_Injected");

    // Players measure nothing.
    BindInternalCall(PROFILER "::BeginSample", [](int32_t) {});
    BindInternalCall(PROFILER "::EndSample", [](int32_t) {});
    BindInternalCall(PROFILER "::AddMarker", [](core::string_ref, Object*) {});
}
