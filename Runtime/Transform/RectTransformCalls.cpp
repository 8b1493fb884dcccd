#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Transform/RectTransform.h"

static const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall<&RectTransform::GetRect>("QuarnEngine.RectTransform::get_rect_Injected");
        BindInternalCall<&RectTransform::GetAnchorMin>("QuarnEngine.RectTransform::get_anchorMin_Injected");
        BindInternalCall<&RectTransform::SetAnchorMin>("QuarnEngine.RectTransform::set_anchorMin_Injected");
        BindInternalCall<&RectTransform::GetAnchorMax>("QuarnEngine.RectTransform::get_anchorMax_Injected");
        BindInternalCall<&RectTransform::SetAnchorMax>("QuarnEngine.RectTransform::set_anchorMax_Injected");
        BindInternalCall<&RectTransform::GetAnchoredPosition>(
            "QuarnEngine.RectTransform::get_anchoredPosition_Injected");
        BindInternalCall<&RectTransform::SetAnchoredPosition>(
            "QuarnEngine.RectTransform::set_anchoredPosition_Injected");
        BindInternalCall<&RectTransform::GetSizeDelta>("QuarnEngine.RectTransform::get_sizeDelta_Injected");
        BindInternalCall<&RectTransform::SetSizeDelta>("QuarnEngine.RectTransform::set_sizeDelta_Injected");
        BindInternalCall<&RectTransform::GetPivot>("QuarnEngine.RectTransform::get_pivot_Injected");
        BindInternalCall<&RectTransform::SetPivot>("QuarnEngine.RectTransform::set_pivot_Injected");
        BindInternalCall("QuarnEngine.RectTransform::ForceUpdateRectTransforms",
                         [](RectTransform&) { RectTransform::UpdateChangedRectTransforms(); });

        // Only an editor knows which object drives a transform.
        BindInternalCall("QuarnEngine.RectTransform::get_drivenByObject",
                         [](RectTransform&) -> Object* { return nullptr; });
        BindInternalCall("QuarnEngine.RectTransform::set_drivenByObject", [](RectTransform&, Object*) {});
        BindInternalCall("QuarnEngine.RectTransform::get_drivenProperties", [](RectTransform&) { return 0; });
        BindInternalCall("QuarnEngine.RectTransform::set_drivenProperties", [](RectTransform&, int32_t) {});
        BindInternalCall("QuarnEngine.DrivenPropertyManager::RegisterPropertyPartial", [] {});
        BindInternalCall("QuarnEngine.DrivenPropertyManager::TryRegisterPropertyPartial", [] { return false; });
        BindInternalCall("QuarnEngine.DrivenPropertyManager::UnregisterPropertyPartial", [] {});
        BindInternalCall("QuarnEngine.DrivenPropertyManager::UnregisterProperties", [] {});
    });
