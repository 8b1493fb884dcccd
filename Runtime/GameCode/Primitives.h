#pragma once

#include <cstdint>

class GameObject;

/// The shapes that scripts make with one call. Scripts know the numbers.
enum PrimitiveType : int32_t
{
    kPrimitiveSphere,
    kPrimitiveCapsule,
    kPrimitiveCylinder,
    kPrimitiveCube,
    kPrimitivePlane,
    kPrimitiveQuad,
};

/// Makes an active game object with a built-in mesh, a collider around it and the default material. Returns null for
/// another number. Main thread only.
GameObject* CreatePrimitive(PrimitiveType type);
