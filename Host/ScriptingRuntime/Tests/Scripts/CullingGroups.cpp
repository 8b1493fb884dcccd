#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/CullingGroup.h"

using namespace QuarnEngine;

namespace
{
std::string s_Trace;

void Note(CullingGroup*, const CullingGroupEvent& event)
{
    s_Trace += std::to_string(event.index) + (event.WasVisible() ? "+" : "-") +
               std::to_string(event.GetPreviousDistance()) + (event.IsVisible() ? "+" : "-") +
               std::to_string(event.GetDistance()) + " ";
}

// The player keeps them alive.
CullingGroup* s_Watched;
CullingGroup* s_Unwatched; // no camera looks at it
Array<BoundingSphere>* s_Spheres;

void Prepare()
{
    auto* camera = New<GameObject>("Camera")->AddComponent<Camera>();
    CullingGroup* shortLived;
    s_Spheres = Array<BoundingSphere>::New(
        {{{0, 0, 5}, 1}, {{0, 0, 12}, 1}, {{0, 0, 25}, 1}, {{0, 0, -5}, 1}, {{0, 0, 12}, 10}});
    for (CullingGroup** group : {&shortLived, &s_Watched, &s_Unwatched})
    {
        *group = New<CullingGroup>();
        (*group)->onStateChanged = &Note;
        (*group)->SetBoundingSpheres(s_Spheres);
        (*group)->SetBoundingDistances(Array<float>::New({5, 20}));
        if (group != &s_Unwatched)
            (*group)->SetTargetCamera(camera);
    }
    shortLived->SetBoundingSphereCount(1);
    shortLived->onStateChanged = [](CullingGroup* group, const CullingGroupEvent&)
    {
        s_Trace += "end ";
        group->Dispose();
    };
}

void CheckEvents()
{
    // The third one is too far away; the last one is so large that it is near.
    Expect(std::exchange(s_Trace, "") == "end 0-0+0 1-0+1 2-0-2 4-0+0 ");
    Expect(s_Watched->IsVisible(0) && !s_Unwatched->IsVisible(0));
    Expect(s_Watched->GetDistance(1) == 1 && s_Unwatched->GetDistance(1) == 1);

    (*s_Spheres)[0].position.x = 100;
    s_Watched->SetBoundingDistances(Array<float>::New({5, __builtin_inff()}));
}

void CheckChanges()
{
    Expect(std::exchange(s_Trace, "") == "0+0-1 2-2+1 ");
    s_Watched->Dispose();
    s_Unwatched->Dispose();
}

const auto s_Checks = Class<void>("Game.CullingGroups")
                          .StaticMethod("Prepare", &Prepare)
                          .StaticMethod("CheckEvents", &CheckEvents)
                          .StaticMethod("CheckChanges", &CheckChanges);
} // namespace
