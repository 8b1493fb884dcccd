#pragma once

class Material;

/// What the light of a scene is like where no lamp shines: its sky, its fog, its ambient colours.
// Provisional: there is none of it.
class RenderSettings
{
public:
    Material* GetSkyboxMaterial() const { return nullptr; } ///< may be null
    bool GetUseFog() const { return false; }
    void SetUseFog(bool useFog) {}
};

/// Those of the active scene.
inline RenderSettings& GetRenderSettings()
{
    static RenderSettings s_Settings;
    return s_Settings;
}
