/*
 * Puts an extra system into the engine's player loop and changes how often frames are drawn,
 * through static methods registered under a script class name. AddBell inserts a delegate whose
 * calls are counted in Bell::rings, and the two Expect methods read that counter. ExpectOneRing
 * also sets it back to zero, so a following check counts only later rings, whereas ExpectSilence
 * leaves it alone.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Cameras.h"

// A script that gives the frame one more system, and one that leaves frames out.

using namespace QuarnEngine;

namespace
{
#define LOOP "QuarnEngine.LowLevel.PlayerLoop::"

// The loop crosses the internal calls as a flat array in which a system is followed by everything
// below it. subSystemCount covers all of these descendants: the root of 132 entries holds 131.
struct PlayerLoopSystem
{
    System::Type* type = nullptr;
    System::Delegate* updateDelegate = nullptr;
    void* updateFunction = nullptr;
    void* loopConditionFunction = nullptr;
    int32_t subSystemCount = 0;
};
const auto s_PlayerLoopSystem = Class<PlayerLoopSystem>("Game.PlayerLoopSystem");

struct Bell : System::Delegate
{
    void Invoke() { ++rings; }

    static inline int32_t rings = 0;
};
const auto s_Bell = Class<Bell, System::Delegate>("Game.Bell").Method("Invoke", &Bell::Invoke);

/// Adds a system to the player loop, behind the update of all scripts.
void AddBell()
{
    static InternalCall<Array<PlayerLoopSystem>*()> s_GetDefault(LOOP "GetDefaultPlayerLoopInternal");
    static InternalCall<Array<PlayerLoopSystem>*()> s_GetCurrent(LOOP "GetCurrentPlayerLoopInternal");
    static InternalCall<void(Array<PlayerLoopSystem>*)> s_Set(LOOP "SetPlayerLoopInternal");

    Array<PlayerLoopSystem>& loop = *s_GetCurrent();
    Expect(loop.Length() == 132 && !loop[0].type && loop[0].subSystemCount == 131);
    Array<PlayerLoopSystem>& extended = *Array<PlayerLoopSystem>::New(133);
    int32_t place = 0;
    for (const PlayerLoopSystem& system : loop)
    {
        const std::string name = system.type ? system.type->ToString()->Utf8() : "";
        extended[place] = system;
        // The new entry lies below both the root, which has no type, and Update, so both counts
        // grow by one; the root goes from 131 to 132. Other entries add false, which is 0.
        extended[place++].subSystemCount += !system.type || name == "QuarnEngine.PlayerLoop.Update";
        if (name == "QuarnEngine.PlayerLoop.Update+ScriptRunBehaviourUpdate")
            extended[place++] = {System::Type::Of<Bell>(), New<Bell>()};
    }
    // Fails if the name matched no entry, since place would then stop at 132.
    Expect(place == 133);
    s_Set(&extended);
    Expect(s_GetCurrent()->Length() == 133 && s_GetDefault()->Length() == 132);
}

const auto s_PlayerLoopCalls =
    Class<void, System::Object>("Game.PlayerLoopCalls")
        .StaticMethod("AddBell", &AddBell)
        .StaticMethod("ExpectOneRing", [] { Expect(std::exchange(Bell::rings, 0) == 1); })
        .StaticMethod("ExpectSilence", [] { Expect(Bell::rings == 0); })
        .StaticMethod("DrawEachThirdFrame", [] { OnDemandRendering::renderFrameInterval = 3; })
        .StaticMethod("DrawEachFrame", [] { OnDemandRendering::renderFrameInterval = 1; });
} // namespace
