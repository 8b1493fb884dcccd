/*
 * Installs a reflection system written as a script, and records camera events as text. SetSystem
 * and RemoveSystem put LazyReflections in place and take it out. Listen must come before the
 * cameras A and B render, and CheckEvents after it, since that one compares the whole trace.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Cameras.h"
#include "ScriptClasses/ReflectionSystem.h"

using namespace QuarnEngine;

namespace
{
struct LazyReflections : RuntimeReflectionSystem
{
    int32_t ticks = 0;

    bool TickRealtimeProbes() override
    {
        // The first tick returns false, the second true, the third throws, and later ones return
        // false again.
        if (++ticks == 3)
            Throw<System::Exception>("The third time is too much.");
        return ticks == 2;
    }
};
const auto s_LazyReflections = Class<LazyReflections, System::Object>("Game.LazyReflections");

std::string s_Trace;
template <char kEvent>
void Note(Camera* camera)
{
    s_Trace += kEvent + camera->GetName() + " ";
}

const auto s_RenderingEvents =
    Class<void>("Game.RenderingEvents")
        .StaticMethod("SetSystem", [] { RuntimeReflectionSystem::Set(New<LazyReflections>()); })
        .StaticMethod("RemoveSystem", [] { RuntimeReflectionSystem::Set(nullptr); })
        .StaticMethod("Listen",
                      []
                      {
                          Camera::onPreCull = &Note<'1'>;
                          Camera::onPreRender = &Note<'2'>;
                          Camera::onPostRender = &Note<'3'>;
                      })
        .StaticMethod("CheckEvents",
                      []
                      {
                          Camera::onPreCull = Camera::onPreRender = nullptr;
                          Camera::onPostRender = nullptr;
                          // Camera A goes through all three events before B starts its first. The
                          // trace is never cleared, so one more rendered frame would break the
                          // comparison.
                          Expect(s_Trace == "1A 2A 3A 1B 2B 3B ");
                      });
} // namespace
