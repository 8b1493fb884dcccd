#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/Behaviour.h"

class Material;

/// A sky of its own for the camera of the same game object.
class Skybox : public Behaviour
{
    DECLARE_NATIVE_CLASS(Skybox, Behaviour, 45)
    DECLARE_OBJECT_TRANSFER()

public:
    Skybox(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}

    Material* GetMaterial() const; ///< may be null
    void SetMaterial(Material* material);

    // No manager has to know it: cameras look for it.
    void AddToManager() override {}
    void RemoveFromManager() override {}

private:
    PPtr<Material> m_CustomSkybox;
};
