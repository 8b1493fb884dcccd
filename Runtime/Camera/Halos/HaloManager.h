#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Matrix4x4f.h"

class Component;
class Material;

/// Draws soft glowing discs around lamps: those of Halo components, and of lights. They follow their game objects, are
/// seen by cameras that see their layers, and fade out as a camera comes near. Main thread only.
class HaloManager
{
public:
    /// Gives the component's game object a halo, or changes the one that it has.
    void UpdateHalo(const Component& owner, ColorRGBA32 color, float size);
    /// Does nothing when there is none.
    void RemoveHalo(const Component& owner);

    bool HasHalos() const { return !m_Halos.empty(); }
    /// Draws them for the camera that renders.
    void RenderHalos(const Matrix4x4f& worldToCamera);

private:
    struct Entry
    {
        const Component* owner;
        ColorRGBA32 color;
        float size;
    };

    dynamic_array<Entry> m_Halos{kMemRenderer};
    PPtr<Material> m_Material; ///< of the shader that the project has for it
};

HaloManager& GetHaloManager();
