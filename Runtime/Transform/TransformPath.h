#pragma once

#include "Runtime/Core/String.h"

class Transform;

// Paths name transforms by their game objects, from parent to child: "Hips/Spine/Head". ".." is the parent.

/// The path is relative to the transform. If it begins with "/", it starts from the active game objects instead. With
/// `activeOnly`, the first step leaves out inactive children. Null when there is no such transform.
Transform* FindRelativeTransformWithPath(Transform& transform, core::string_ref path, bool activeOnly = false);

/// Starts from any active game object, or from a root if the path begins with "/". If several match, the one that was
/// active first is preferred.
Transform* FindTransformWithAbsolutePath(core::string_ref path);

/// The path from below `root` down to the transform. With a root that is none of its ancestors, it starts at the top.
core::string CalculateTransformPath(const Transform& transform, const Transform* root);
/// Adds a step to a path.
void AppendTransformPath(core::string& path, core::string_ref name);

/// The first of that name in the subtree, the transform included, parents first.
Transform* FindChildRecursive(Transform& transform, core::string_ref name);
