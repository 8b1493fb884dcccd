#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Matrix4x4f.h"

// Scripts draw gizmos for those who make a game. Players see none, but the scripts are the same.

#define GIZMOS "QuarnEngine.Gizmos::"

static const CoreInternalCalls s_Calls(
    []
    {
        for (const char* name :
             {GIZMOS "DrawLine_Injected", GIZMOS "DrawLineStrip", GIZMOS "DrawLineList",
              GIZMOS "DrawWireSphere_Injected", GIZMOS "DrawSphere_Injected", GIZMOS "DrawWireCube_Injected",
              GIZMOS "DrawCube_Injected", GIZMOS "DrawFrustum_Injected", GIZMOS "DrawMesh_Injected",
              GIZMOS "DrawWireMesh_Injected", GIZMOS "DrawIcon_Injected", GIZMOS "DrawGUITexture_Injected",
              GIZMOS "set_color_Injected", GIZMOS "set_matrix_Injected", GIZMOS "set_exposure"})
            BindInternalCall(name, [] {});
        BindInternalCall(GIZMOS "get_color_Injected", [](ColorRGBAf& color) { color = ColorRGBAf(1, 1, 1, 1); });
        BindInternalCall(GIZMOS "get_matrix_Injected", [](Matrix4x4f& matrix) { matrix = Matrix4x4f::identity; });
        BindInternalCall(GIZMOS "get_exposure", []() -> ScriptingObjectPtr { return nullptr; });
        BindInternalCall(GIZMOS "get_probeSize", [] { return 0.0F; });
    });
