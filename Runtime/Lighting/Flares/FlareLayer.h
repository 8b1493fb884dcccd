#pragma once

#include "Runtime/GameCode/Behaviour.h"

class Camera;
class Matrix4x4f;

/// Has the camera of the same game object show lens flares.
// Provisional: is not registered: no game object has one.
class FlareLayer : public Behaviour
{
    DECLARE_NATIVE_CLASS(FlareLayer, Behaviour, 124)

public:
    using Behaviour::Behaviour;

    void AddToManager() override {}
    void RemoveFromManager() override {}
};

/// Those that the camera sees.
// Provisional: there are none.
inline void RenderFlares(Camera& camera, const Matrix4x4f& worldToCamera) {}
