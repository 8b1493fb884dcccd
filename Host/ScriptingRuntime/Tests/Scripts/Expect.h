#pragma once

#include "ScriptClasses/Script.h"

#include <source_location>

// For scripts that test: each method throws at the first thing that is wrong.

inline void Expect(bool condition, std::source_location place = std::source_location::current())
{
    if (!condition)
        Scripting::Throw<System::InvalidOperationException>("not so: line " + std::to_string(place.line()));
}

template <class E, class F>
void ExpectThrows(F function, std::source_location place = std::source_location::current())
{
    try
    {
        function();
    }
    catch (const Scripting::Thrown& thrown)
    {
        if (thrown.As<E>())
            return;
        throw;
    }
    Scripting::Throw<System::InvalidOperationException>("nothing thrown: line " + std::to_string(place.line()));
}
