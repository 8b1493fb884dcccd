#pragma once

#include "Runtime/Core/Hash128.h"

/// A system or a probe set that the solver has: its data are found by one hash, the solver knows it by the other.
struct RegisteredGIObject
{
    Hash128 dataHash;
    Hash128 guid;
};

inline const Hash128& GetHashKey(const RegisteredGIObject& object)
{
    return object.dataHash;
}
