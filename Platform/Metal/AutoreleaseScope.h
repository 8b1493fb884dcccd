#pragma once

/// Calls a member function, and afterwards lets go of the objects that it left to the system to release.
// Provisional: only Metal makes such objects, so that there is nothing to let go.
template <class Object, class Result, class Argument>
Result RunInAutoreleaseScope(Object& object, Result (Object::*function)(Argument&), Argument& argument)
{
    return (object.*function)(argument);
}
