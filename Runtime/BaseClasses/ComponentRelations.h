#pragma once

#include "Runtime/BaseClasses/NativeTypeRecord.h"

template <class T>
class dynamic_array;

// The demands of native component classes on the game object that they are added to. Derived classes inherit demands.
// They are worked out at the first question, which must come after all modules have registered. Main thread only.

/// Classes of which the game object must have one each, by runtime index.
const dynamic_array<const NativeTypeRecord*>& GetRequiredComponents(const NativeTypeRecord& type);

/// Classes of which the game object must have none, by runtime index.
const dynamic_array<const NativeTypeRecord*>& GetConflictingComponents(const NativeTypeRecord& type);

/// Whether a game object may have several components of exactly this class: the answer is not inherited.
bool DoesComponentAllowMultipleInclusion(const NativeTypeRecord& type);
