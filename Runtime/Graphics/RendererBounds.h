#pragma once

#include "Runtime/Math/AABB.h"

class GameObject;
class Renderer;

// The box around what a renderer draws, in the space of its own transform. Returns false, and an empty box, when there
// is no renderer or nothing to draw. Main thread only.

bool CalculateRendererLocalAABB(Renderer* renderer, AABB& box);
/// Gives the box of the first renderer.
bool GetGameObjectRendererAABB(const GameObject& gameObject, AABB& box);
