/*
 * Ties the two culling types to their managed names, and turns an address and a count of events
 * into one callback call per event.
 */
#include "ScriptClasses/CullingGroup.h"

namespace QuarnEngine
{

static constexpr char kAssembly[] = "QuarnEngine.CoreModule.dll";
static const auto s_BoundingSphere = Class<BoundingSphere>("QuarnEngine.BoundingSphere", kAssembly);

static void SendEvents(CullingGroup* group, int64_t events, int32_t count)
{
    const auto* event = reinterpret_cast<const CullingGroupEvent*>(events);
    // The callback is tested again before each event, since a handler may clear it midway; the
    // remaining events are then dropped.
    for (; count > 0 && group->onStateChanged; --count)
        group->onStateChanged(group, *event++);
}
static const auto s_CullingGroup =
    Class<CullingGroup>("QuarnEngine.CullingGroup", kAssembly).StaticMethod("SendEvents", &SendEvents);

} // namespace QuarnEngine
