/*
 * Binds the script properties of areas and portals to the native getters and setters, so a
 * script's write has the same effects as a native call.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Lighting/Occlusion/OcclusionArea.h"
#include "Runtime/Lighting/Occlusion/OcclusionPortal.h"

static const CoreInternalCalls s_Calls(
    []
    {
        BindProperty<&OcclusionArea::GetCenter, &OcclusionArea::SetCenter>("QuarnEngine.OcclusionArea", "center");
        BindProperty<&OcclusionArea::GetSize, &OcclusionArea::SetSize>("QuarnEngine.OcclusionArea", "size");
        BindProperty<&OcclusionPortal::GetOpen, &OcclusionPortal::SetOpen>("QuarnEngine.OcclusionPortal", "open");
    });
