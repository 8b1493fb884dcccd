/*
 * Creates renderers from script code, changes them and checks what they report: settings, bounds,
 * materials, lines, trails, bones, levels of detail and billboards. Each function builds its own
 * game objects, so none of them needs another to run first. Most calls go through the wrapper
 * classes; where a check has to pass arguments as the engine itself takes them, it uses
 * InternalCall or CallEngine with the engine's name for the method. At the end the functions are
 * registered under Game.RendererCalls, which is how they can be reached by name.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Renderers.h"
#include "ScriptClasses/Script.h"

using namespace QuarnEngine;

namespace
{

void CheckSettings()
{
    auto* lamp = New<GameObject>("Lamp")->AddComponent<MeshRenderer>();
    // Enabled and visible are separate answers: a new renderer is enabled although it is not
    // visible yet.
    Expect(lamp->IsEnabled() && !lamp->IsVisible() && lamp->ReceivesShadows());
    lamp->SetEnabled(false);
    lamp->SetShadowCastingMode(ShadowCastingMode::kShadowsOnly);
    lamp->SetReceivesShadows(false);
    Expect(!lamp->IsEnabled() && !lamp->ReceivesShadows());
    Expect(lamp->GetShadowCastingMode() == ShadowCastingMode::kShadowsOnly);

    lamp->SetSortingOrder(40000); // it has 16 bits
    // As a signed 16-bit number 40000 is past the limit of 32767, so it wraps round to -25536
    // instead of being clamped.
    Expect(lamp->GetSortingOrder() == 40000 - 65536);
    lamp->SetSortingLayerName("no such layer");
    Expect(lamp->GetSortingLayerName() == "Default");
    Object::DestroyImmediate(lamp);
    // The C++ pointer is still not null here. DestroyImmediate has removed the object behind it at
    // once, and a call through it must throw as it would for null.
    ExpectThrows<System::NullReferenceException>([=] { lamp->IsEnabled(); });
}

void CheckBounds()
{
    auto* crate = New<GameObject>("Crate")->AddComponent<MeshRenderer>();
    crate->GetTransform()->SetPosition({10, 0, 0});
    crate->SetLocalBounds({{0, 1, 0}, {2, 1, 1}});
    crate->GetTransform()->SetLocalScale({2, 2, 2});
    const Bounds bounds = crate->GetBounds();
    // World bounds follow the transform as it is now, even though the scale was set after the
    // local bounds. The centre is {0, 1, 0} * 2 + {10, 0, 0} = {10, 2, 0}, the extents are {2, 1,
    // 1} * 2 = {4, 2, 2}.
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
    // The last argument says how many entries to take, limited by the array's length: 2 of 3 gives
    // 2, and below 5 of 1 gives 1. Null materials still count as slots.
    s_SetArray(door, Array<Object*>::New({nullptr, nullptr, nullptr}), 2);
    Expect(s_GetCount(door) == 2);
    s_SetArray(door, Array<Object*>::New({nullptr}), 5); // no more than there are
    Expect(s_GetCount(door) == 1);
    // A null array is a bad argument, while a null renderer is a missing object, so the two throw
    // different exceptions.
    ExpectThrows<System::ArgumentNullException>([=] { s_SetArray(door, nullptr, 0); });
    ExpectThrows<System::NullReferenceException>([] { s_GetCount(nullptr); });
}

void CheckStrips()
{
    auto* rope = New<GameObject>("Rope")->AddComponent<LineRenderer>();
    Expect(rope->GetPositionCount() == 2 && rope->GetPosition(1) == Vector3{0, 0, 1});
    // A new line has two points. Setting three makes it longer, so index 2 can be read afterwards.
    rope->SetPositions(Array<Vector3>::New({{0, 0, 0}, {1, 2, 3}, {4, 5, 6}}));
    Expect(rope->GetPosition(2) == Vector3{4, 5, 6});
    rope->SetWidth(2, 0.5F);
    Expect(rope->GetEndWidth() == 0.5F);
    rope->SetColors({1, 0, 0, 1}, {0, 0, 1, 0});
    Expect(rope->GetStartColor().r == 1 && rope->GetStartColor().g == 0);
    // Handing the copied curve straight back must not change the line: the end width is still 0.5.
    auto* curve = CallEngine<"QuarnEngine.LineRenderer::GetWidthCurveCopy", AnimationCurve*>(rope);
    CallEngine<"QuarnEngine.LineRenderer::SetWidthCurve">(rope, curve);
    Expect(rope->GetEndWidth() == 0.5F);
    // A typed variable, so that CallEngine gets an AnimationCurve pointer and not a bare nullptr.
    AnimationCurve* const nothing = nullptr;
    ExpectThrows<System::ArgumentNullException>(
        [=] { CallEngine<"QuarnEngine.LineRenderer::SetWidthCurve">(rope, nothing); });

    auto* comet = New<GameObject>("Comet")->AddComponent<TrailRenderer>();
    Expect(comet->GetTime() == 5);
    comet->GetTransform()->SetPosition({3, 0, 0});
    Expect(comet->GetPositionCount() == 1);
    comet->Clear();
    Expect(comet->GetPositionCount() == 0);

    auto* puppet = New<GameObject>("Puppet")->AddComponent<SkinnedMeshRenderer>();
    // A null bone keeps its place, so the array comes back with a length of 2.
    puppet->SetBones(Array<Transform*>::New({puppet->GetTransform(), nullptr}));
    Expect(puppet->GetBones()->Length() == 2 && (*puppet->GetBones())[0] == puppet->GetTransform());
    // An index out of range reads as 0 and does not throw.
    Expect(puppet->GetBlendShapeWeight(-1) == 0);
}

void CheckLevelsOfDetail()
{
    auto* group = New<GameObject>("Tree")->AddComponent<LODGroup>();
    auto* leaves = New<GameObject>("Leaves")->AddComponent<MeshRenderer>();
    leaves->SetLocalBounds({{0, 1, 0}, {1, 2, 1}});
    Expect(group->GetLODs()->Length() == 3);
    // The height of 1.5 is clamped to 1. A null renderer inside a level and a level with no
    // renderer array are both accepted.
    group->SetLODs(Array<LOD>::New({{1.5F, 0, Array<Renderer*>::New({leaves, nullptr})}, {0.4F, 0.25F, nullptr}}));
    Array<LOD>* const lods = group->GetLODs();
    Expect(lods->Length() == 2 && (*lods)[0].screenRelativeTransitionHeight == 1);
    Expect((*lods)[0].renderers->Length() == 2 && (*(*lods)[0].renderers)[0] == leaves);
    // The size is the longest side of the leaves' bounds: extents of {1, 2, 1} are half sizes, so
    // the sides are 2, 4 and 2.
    Expect((*lods)[1].fadeTransitionWidth == 0.25F && group->GetSize() == 4);
    // Heights have to fall from one level to the next. Two equal ones do not, so the call leaves
    // the group as it was, without an exception.
    group->SetLODs(Array<LOD>::New({{0.5F, 0, nullptr}, {0.5F, 0, nullptr}})); // refused
    Expect(group->GetLODs()->Length() == 2 && group->GetSize() == 4);
    group->SetFadeMode(LODFadeMode::kCrossFade);
    group->SetAnimateCrossFading(true);
    // This is static: it holds for all groups and is not put back afterwards.
    LODGroup::SetCrossFadeAnimationDuration(0.5F);
    Expect(group->GetFadeMode() == LODFadeMode::kCrossFade);

    auto* asset = New<BillboardAsset>();
    auto* picture = New<GameObject>("Picture")->AddComponent<BillboardRenderer>();
    picture->SetBillboard(asset);
    asset->SetWidth(3);
    asset->SetVertices(Array<Vector2>::New({{0, 0}, {1, 1}}));
    Expect(picture->GetBillboard() == asset && asset->GetWidth() == 3 && asset->GetVertices()->Length() == 2);
    // The asset got its width after it was assigned, and the renderer's bounds still follow it:
    // half of 3 is 1.5.
    Expect(picture->GetLocalBounds().extents.x == 1.5F);
    Array<Vector2>* const nothing = nullptr;
    ExpectThrows<System::ArgumentNullException>([=] { asset->SetVertices(nothing); });
}

const auto s_RendererCalls = Class<void>("Game.RendererCalls")
                                 .StaticMethod("CheckLevelsOfDetail", &CheckLevelsOfDetail)
                                 .StaticMethod("CheckStrips", &CheckStrips)
                                 .StaticMethod("CheckSettings", &CheckSettings)
                                 .StaticMethod("CheckBounds", &CheckBounds)
                                 .StaticMethod("CheckWhatIsDrawn", &CheckWhatIsDrawn);

} // namespace
