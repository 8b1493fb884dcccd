#pragma once

#include "Modules/Terrain/OwnedObject.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Math/SphericalHarmonicsL2.h"
#include "Runtime/Math/Vector3f.h"
#include "Runtime/Math/Vector4f.h"

class RenderTexture;
class Shader;
class TerrainData;
struct PreparedTreePrototype;
struct TreeInstance;
enum GraphicsFormat : int32_t;

/// Finds a shader by its name. When the game lacks it, it logs a complaint, and takes "Diffuse".
Shader* FindTreeShader(const TerrainData& data, const char* name, const char* complaint);

/// How much a camera with this direction looks along the trunks, from 0.1 to 1.
float GetTreeSteepness(const Vector3f& forward);

/// The light on trees: up to four lights that come from afar, and the light that comes from everywhere.
struct TreeLight
{
    static constexpr size_t kMostLights = 4;

    /// Whether trees look the same in another light.
    bool IsLike(const TreeLight& other) const;

    Vector4f directions[kMostLights] = {}; ///< to the lights
    Vector4f colors[kMostLights] = {};
    Vector4f around[SphericalHarmonicsL2::kShaderVectorCount] = {};
};

/// Pictures of all kinds of trees, side by side in one texture, as they look to a camera with a certain direction.
///
/// Both eyes of a head-mounted display share billboards that stand upright and face the head: their pictures show trees
/// from the side. Where the device can draw normals, too, these have no light in them, and are drawn only once.
class TreeImposter
{
public:
    TreeImposter(const TerrainData& data, bool standsUpright);

    /// Draws the pictures again when the camera has turned, or the light has changed.
    void Update(const Vector3f& forward, const TreeLight& light, const TerrainData& data);

    RenderTexture* GetTexture() const;
    RenderTexture* GetNormals() const; ///< null: the trees have light on them
    const Rectf& GetPicture(size_t prototype) const { return m_Pictures[prototype]; }
    /// The colour of the tree, in the colour space of the device.
    static ColorRGBAf GetTreeColor(const TreeInstance& tree);

    // These tell how the pictures were drawn last.
    float GetPitch() const { return m_Pitch; } ///< down, in radians
    const Quaternionf& GetRotation() const { return m_Rotation; }

private:
    /// A shader that the trees are drawn with instead of their own.
    struct Replacement
    {
        Shader* shader; ///< null: with their own
        Shader* bark;   ///< of what has no holes
    };
    OwnedObject<RenderTexture> CreateTexture(GraphicsFormat format) const;
    bool IsUpToDate(float pitch, float yaw, const TreeLight& light) const;
    void DrawTrees(RenderTexture& texture, const TerrainData& data, const Replacement& replacement) const;
    void DrawTree(const PreparedTreePrototype& prototype, const Rectf& picture, const Replacement& replacement) const;

    dynamic_array<Rectf> m_Pictures{kMemTerrain};
    int32_t m_Width = 0;
    const bool m_StandsUpright;
    OwnedObject<RenderTexture> m_Texture;
    OwnedObject<RenderTexture> m_Normals;
    float m_Pitch = __builtin_inff();
    float m_Yaw = 0;
    Quaternionf m_Rotation = Quaternionf::kIdentity;
    TreeLight m_Light;
};
