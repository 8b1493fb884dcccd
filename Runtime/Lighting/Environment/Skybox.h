#pragma once

#include "Runtime/GameCode/Behaviour.h"

class Camera;
class Material;

/// A sky of its own for the camera of the same game object.
// Provisional: is not registered: no game object has one.
class Skybox : public Behaviour
{
    DECLARE_NATIVE_CLASS(Skybox, Behaviour, 45)

public:
    using Behaviour::Behaviour;

    Material* GetMaterial() const { return nullptr; }
    void AddToManager() override {}
    void RemoveFromManager() override {}
};

/// Draws the material as the camera's sky, behind everything.
// Provisional: draws nothing.
inline void RenderSkybox(Material& material, Camera& camera) {}
