#pragma once

#include "Runtime/Core/String.h"

#include <span>

class GameObject;

// An animated figure has its skeleton twice: in its avatar, and as transforms, which cost time in each frame. These
// functions take the transforms away, and bring them back. The game object must have an animator with an avatar.
// Otherwise nothing happens.

/// Removes all transforms except for exposed ones, which are paths below the game object, and those that carry
/// something. All that stay hang directly below the avatar's root then.
void OptimizeTransformHierarchy(GameObject& gameObject, std::span<const core::string> exposedPaths);

/// Makes all transforms again, as they stood when the avatar was set up. Transforms that are still there find their old
/// place.
void DeoptimizeTransformHierarchy(GameObject& gameObject);
