#include "ScriptClasses/Script.h"

// Calls the engine over and over, to be measured.

using namespace QuarnEngine;

namespace
{
void UseProperty(Object* object, int32_t times)
{
    for (int32_t i = 0; i < times; ++i)
    {
        const auto flags = CallEngine<"QuarnEngine.Object::get_hideFlags", uint32_t>(object);
        CallEngine<"QuarnEngine.Object::set_hideFlags">(object, flags ^ 1);
    }
}

/// Each time into the same list. The benchmark binds the call.
void GetHits(int32_t times)
{
    auto* hits = New<List<Vector3>>();
    for (int32_t i = 0; i < times; ++i)
        CallEngine<"Game.Engine::FindManyHits", int32_t>(hits);
}

const auto s_ManyCalls =
    Class<void>("Game.ManyCalls").StaticMethod("UseProperty", &UseProperty).StaticMethod("GetHits", &GetHits);
} // namespace
