/*
 * Binds the script calls for random numbers to native code. They work on one global generator, so
 * seeding it or restoring its state affects whatever draws from it afterwards.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Math/XorshiftRandom.h"

/// The member function, of the generator that all scripts share.
template <auto kFunction, class... A>
static auto Draw(A... arguments)
{
    // The member pointer is a template argument, so each instance is an ordinary function that can
    // itself be bound by template argument.
    return (GetGlobalRandom().*kFunction)(arguments...);
}

// The constructor of this static object takes the function that does the binding.
static const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall("QuarnEngine.Random::InitState", [](int32_t seed) { GetGlobalRandom().SetSeed(seed); });
        BindInternalCall("QuarnEngine.Random::set_seed", [](int32_t seed) { GetGlobalRandom().SetSeed(seed); });
        BindInternalCall("QuarnEngine.Random::get_seed", [] { return int32_t(GetGlobalRandom().GetSeed()); });
        // The lambda returns by value, so scripts get a copy that later draws don't change;
        // set_state puts such a copy back.
        BindInternalCall("QuarnEngine.Random::get_state_Injected", [] { return GetGlobalRandom(); });
        BindInternalCall("QuarnEngine.Random::set_state_Injected",
                         [](const XorshiftRandom& state) { GetGlobalRandom() = state; });

        // The argument types after the member pointer must be spelled out, as they can't be
        // deduced when an address is taken.
        BindInternalCall<&Draw<&XorshiftRandom::GetFloat>>("QuarnEngine.Random::get_value");
        BindInternalCall<&Draw<&XorshiftRandom::RangeFloat, float, float>>("QuarnEngine.Random::Range");
        BindInternalCall<&Draw<&XorshiftRandom::RangeInt, int32_t, int32_t>>("QuarnEngine.Random::RandomRangeInt");
        BindInternalCall<&Draw<&XorshiftRandom::OnUnitSphere>>("QuarnEngine.Random::get_onUnitSphere_Injected");
        BindInternalCall<&Draw<&XorshiftRandom::InsideUnitSphere>>("QuarnEngine.Random::get_insideUnitSphere_Injected");
        BindInternalCall<&Draw<&XorshiftRandom::InsideUnitCircle>>("QuarnEngine.Random::GetRandomUnitCircle");
        BindInternalCall<&Draw<&XorshiftRandom::Rotation>>("QuarnEngine.Random::get_rotation_Injected");
        BindInternalCall<&Draw<&XorshiftRandom::RotationUniform>>("QuarnEngine.Random::get_rotationUniform_Injected");
    });
