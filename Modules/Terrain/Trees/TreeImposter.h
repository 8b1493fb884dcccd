#pragma once

#include "Modules/Terrain/OwnedObject.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Math/Vector3f.h"

class RenderTexture;
class TerrainData;
struct PreparedTreePrototype;
struct TreeInstance;

/// Pictures of all kinds of trees, side by side in one texture, as a camera sees them that looks in this direction.
class TreeImposter
{
public:
    explicit TreeImposter(const TerrainData& data);

    /// Draws them again when the camera has turned.
    void Update(const Vector3f& forward, const TerrainData& data);

    RenderTexture* GetTexture() const;
    const Rectf& GetPicture(size_t prototype) const { return m_Pictures[prototype]; }
    /// In the colours that the device computes with.
    static ColorRGBAf GetTreeColor(const TreeInstance& tree);

    // When they were drawn
    float GetPitch() const { return m_Pitch; } ///< down, in radians
    const Quaternionf& GetRotation() const { return m_Rotation; }
    /// From 0.1 to 1: how far the camera looks along the trunks.
    float GetSteepness() const;

private:
    void CreateTexture();
    void DrawTree(const PreparedTreePrototype& prototype, const Rectf& picture) const;

    dynamic_array<Rectf> m_Pictures{kMemTerrain};
    int32_t m_Width = 0;
    OwnedObject<RenderTexture> m_Texture;
    float m_Pitch = __builtin_inff();
    float m_Yaw = 0;
    Quaternionf m_Rotation = Quaternionf::kIdentity;
};
