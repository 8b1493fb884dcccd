#pragma once

#include "Runtime/BaseClasses/PPtr.h"

class Material;
class Mesh;
class RenderTexture;
struct VRDeviceSDKTable;

/// Shows the eyes' pictures in the game's window as the display shows them to its lenses: drawn on grids that the
/// display's plug-in has bent.
///
///     distortion.EnsureEyeMeshes(table);
///     distortion.DrawEyes(left, right, nullptr);
///
/// The left half of the window is for the left eye. Main thread only.
class VRDistortion
{
public:
    VRDistortion() = default;
    VRDistortion(const VRDistortion&) = delete;
    ~VRDistortion() { Release(); }

    // For a texture for each eye
    void EnsureEyeMeshes(const VRDeviceSDKTable& table);
    void DrawEyes(const RenderTexture* left, const RenderTexture* right, RenderTexture* target);

    // For a texture that both eyes share side by side
    void EnsureCombinedMesh(const VRDeviceSDKTable& table);
    void DrawCombined(const RenderTexture* both);

    void Release();

private:
    bool EnsureMaterial();
    /// Makes the grid of an eye. With `isShared`, the coordinates are those of the eye's half of a texture. Returns
    /// true when there is a new grid.
    bool EnsureEyeMesh(const VRDeviceSDKTable& table, uint32_t eye, bool isShared, bool rebuilds);
    void Draw(Mesh* mesh, const RenderTexture* texture, const RenderTexture* target);

    PPtr<Material> m_Material;
    PPtr<Mesh> m_EyeMesh[2];
    PPtr<Mesh> m_CombinedMesh;
};
