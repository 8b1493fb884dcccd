#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Matrix4x4f.h"

#include <limits>

class Camera;
class Component;
class Flare;
class FlareLayer;
class Material;

/// A light that shines into lenses.
struct FlareSource
{
    PPtr<Flare> flare; ///< may be null: then there is nothing to see
    ColorRGBAf color;
    float brightness;
    float fadeSpeed; ///< per second; flares vanish half as fast
    uint32_t ignoredLayers;
    bool isDirectional; ///< infinitely far away, opposite to where the transform looks
};

/// Draws what lenses show of bright lights: those of LensFlare components, and of lights. They follow their game
/// objects, and fade when colliders hide them. Each camera with a FlareLayer fades them by itself. Main thread only.
class FlareManager
{
public:
    /// Gives the component's game object a flare, or changes the one that it has.
    void UpdateFlare(const Component& owner, const FlareSource& source);
    /// Does nothing when there is none.
    void DeleteFlare(const Component& owner);

    /// From now on, all flares fade in for the layer's camera.
    void AddLayer(const FlareLayer& layer);
    void RemoveLayer(const FlareLayer& layer);

    /// Draws the flares that the layer's camera sees. With stereo, it is called for each eye.
    void RenderFlares(const FlareLayer& layer, Camera& camera, const Matrix4x4f& worldToCamera);

private:
    struct Entry
    {
        Vector3f GetPosition() const; ///< or the direction in which it shines

        const Component* owner;
        FlareSource source;
    };
    struct Layer
    {
        const FlareLayer* layer;
        dynamic_array<float> visibility;                       ///< of each entry, from 0 to 1
        int64_t frame = -1;                                    ///< in which `visibility` has changed last
        double time = std::numeric_limits<double>::infinity(); ///< of that frame
    };

    Layer* FindLayer(const FlareLayer& layer);
    void UpdateVisibility(Layer& layer, Camera& camera) const;

    dynamic_array<Entry> m_Flares{kMemRenderer};
    dynamic_array<Layer> m_Layers{kMemRenderer};
    PPtr<Material> m_Material; ///< of the shader that the project has for it
};

FlareManager& GetFlareManager();
