#pragma once

#include "Runtime/GameCode/Component.h"

class Mesh;

/// Says which mesh the game object's renderer draws.
// Provisional: keeps none, and is not registered: no game object has one.
class MeshFilter : public Component
{
    DECLARE_NATIVE_CLASS(MeshFilter, Component, 33)

public:
    using Component::Component;

    void SetSharedMesh(const Mesh* mesh) {}
};
