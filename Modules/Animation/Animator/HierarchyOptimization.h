#pragma once

#include "Runtime/Core/String.h"

#include <span>

class GameObject;

// An animated figure has its skeleton twice: in its avatar, and as transforms, which cost time in each frame. These
// take the transforms away, and bring them back. The game object has the animator. Nothing happens without one, without
// an avatar, or when it is so already.

/// Transforms stay that something hangs on, or that are exposed: paths below the game object. All of them hang directly
/// below the avatar's root then.
void OptimizeTransformHierarchy(GameObject& gameObject, std::span<const core::string> exposedPaths);

/// Makes all transforms again, as they stood when the avatar was set up. Transforms that are still there find their old
/// place.
void DeoptimizeTransformHierarchy(GameObject& gameObject);
