#include "Host/ScriptingRuntime/Renderers.h"
#include "Host/ScriptingRuntime/Script.h"
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"

using namespace QuarnEngine;

namespace
{

void CheckSettings()
{
    auto* lamp = New<GameObject>("Lamp")->AddComponent<MeshRenderer>();
    Expect(lamp->IsEnabled() && !lamp->IsVisible() && lamp->ReceivesShadows());
    lamp->SetEnabled(false);
    lamp->SetShadowCastingMode(ShadowCastingMode::kShadowsOnly);
    lamp->SetReceivesShadows(false);
    Expect(!lamp->IsEnabled() && !lamp->ReceivesShadows());
    Expect(lamp->GetShadowCastingMode() == ShadowCastingMode::kShadowsOnly);

    lamp->SetSortingOrder(40000); // it has 16 bits
    Expect(lamp->GetSortingOrder() == 40000 - 65536);
    lamp->SetSortingLayerName("no such layer");
    Expect(lamp->GetSortingLayerName() == "Default");
    Object::DestroyImmediate(lamp);
    ExpectThrows<System::NullReferenceException>([=] { lamp->IsEnabled(); });
}

void CheckBounds()
{
    auto* crate = New<GameObject>("Crate")->AddComponent<MeshRenderer>();
    crate->GetTransform()->SetPosition({10, 0, 0});
    crate->SetLocalBounds({{0, 1, 0}, {2, 1, 1}});
    crate->GetTransform()->SetLocalScale({2, 2, 2});
    const Bounds bounds = crate->GetBounds();
    Expect(bounds.center == Vector3{10, 2, 0} && bounds.extents == Vector3{4, 2, 2});
    crate->ResetLocalBounds();
    Expect(crate->GetLocalBounds().extents == Vector3{0, 0, 0}); // there is no mesh
}

void CheckWhatIsDrawn()
{
    auto* door = New<GameObject>("Door")->AddComponent<MeshRenderer>();
    auto* filter = door->GetGameObject()->AddComponent<MeshFilter>();
    Expect(!filter->GetSharedMesh() && !door->GetSharedMaterial() && !door->HasPropertyBlock());

    static InternalCall<int32_t(Renderer*)> s_GetCount("QuarnEngine.Renderer::GetMaterialCount");
    static InternalCall<void(Renderer*, Array<Object*>*, int32_t)> s_SetArray("QuarnEngine.Renderer::SetMaterialArray");
    s_SetArray(door, Array<Object*>::New({nullptr, nullptr, nullptr}), 2);
    Expect(s_GetCount(door) == 2);
    s_SetArray(door, Array<Object*>::New({nullptr}), 5); // no more than there are
    Expect(s_GetCount(door) == 1);
    ExpectThrows<System::ArgumentNullException>([=] { s_SetArray(door, nullptr, 0); });
    ExpectThrows<System::NullReferenceException>([] { s_GetCount(nullptr); });
}

const auto s_RendererCalls = Class<void>("Game.RendererCalls")
                                 .StaticMethod("CheckSettings", &CheckSettings)
                                 .StaticMethod("CheckBounds", &CheckBounds)
                                 .StaticMethod("CheckWhatIsDrawn", &CheckWhatIsDrawn);

} // namespace
