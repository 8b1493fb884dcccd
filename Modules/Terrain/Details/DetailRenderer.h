#pragma once

#include "Modules/Terrain/Details/DetailIntermediateRenderers.h"
#include "Runtime/Math/Vector4f.h"

#include <compare>
#include <map>

class IntermediateRenderers;
class Material;
class ShaderPropertySheet;
struct SceneCullingParameters;

/// The settings of one cull for the details of a terrain.
struct DetailView
{
    const SceneCullingParameters& parameters;
    IntermediateRenderers& renderers; ///< the cull's own
    uint32_t layer;
    bool collectsPatches; ///< only what is near is kept
    float distance;
    float density; ///< from 0 to 1
};

/// Draws the grass of a terrain for one camera, and all small things there.
///
/// Patches within the distance are made by jobs, once: a mesh for each render mode, and instances of prototypes that
/// want it so. Then they stay until something changes. The wind moves the grass, which gets its colour.
///
/// It knows the prototypes as they were when it was made. Draws that still need a patch hold references. Main thread
/// only.
class DetailRenderer final : public SharedObject
{
public:
    DetailRenderer(const TerrainData& data, const Vector3f& terrainPosition);

    void Render(const DetailView& view);

    void SetPosition(const Vector3f& position);
    /// Has all patches rebuilt.
    void ResetCache() { m_Patches.clear(); }
    /// Removes the patches that have changed, as the data say.
    void RemoveDirtyPatches();

    uint16_t lightmapIndex[kLightmapKindCount] = {RendererData::kNoLightmap, RendererData::kNoLightmap};
    Vector4f lightmapScaleOffset[kLightmapKindCount] = {{1, 1, 0, 0}, {1, 1, 0, 0}};

private:
    static constexpr int kModeCount = kDetailGrass + 1;

    /// The place of a patch.
    struct Place
    {
        auto operator<=>(const Place&) const = default;

        int32_t row, column;
    };
    struct Patch
    {
        SharedObjectRef<DetailMeshRecord> meshes[kModeCount];
        SharedObjectRef<DetailInstanceData> instances;
        dynamic_array<SharedObjectRef<DetailInstanceCBCache>> caches{kMemTerrain}; // one for each group, or none
        uint32_t lastUsed = 0;                                                     // in calls of Render
        uint32_t groundVersion = 0;                                                // see DetailPatch
    };
    /// A prototype that is drawn as instances.
    struct InstancedPrototype
    {
        PPtr<Mesh> mesh;
        PPtr<Material> material;
        ShadowCastingMode shadowCastingMode;
        bool receivesShadows;
        uint32_t renderingLayerMask;
        OwnedObject<Material> copy; // that can be instanced, when the material can't
        uint32_t copiedHash;
    };
    /// A range of patches along one axis, up to the last one.
    struct Window
    {
        bool Contains(int32_t patch) const { return patch >= first && patch <= last; }

        int32_t first, last;
    };
    struct Generation;

    ~DetailRenderer() override;

    static Window GetWindow(float place, float size, float distance, int32_t patchCount);
    void AddInstancedPrototypes(const DetailDatabase& details);
    void MakePatches(const TerrainData& data, const Window& columns, const Window& rows);
    void ScheduleGeneration(Patch& patch, const DetailPatchSource& source,
                            dynamic_array<Generation>& generations) const;
    void UpdateProperties(const DetailView& view, const DetailDatabase& details);
    void UpdateMaterialCopies();
    void DrawPatch(const DetailView& view, const Patch& patch);
    void DrawInstances(const DetailView& view, const Patch& patch);
    bool IsInSight(const DetailView& view, const AABB& localBounds) const;
    void AddRenderer(const DetailView& view, IntermediateRenderer* renderer, ShaderPropertySheet& properties) const;

    const int32_t m_DataID;
    Vector3f m_Position;
    OwnedObject<Material> m_Materials[kModeCount];
    dynamic_array<InstancedPrototype> m_InstancedPrototypes{kMemTerrain}; // one for each prototype, or none at all
    std::map<Place, Patch> m_Patches;
    float m_Density = 1; // of these patches, as the next one
    bool m_UsesLegacyDistribution = false;
    uint32_t m_RenderCount = 0;
    SharedObjectRef<ShaderPropertySheet> m_Properties;          // of grass
    SharedObjectRef<ShaderPropertySheet> m_StillProperties;     // of what the wind doesn't move
    SharedObjectRef<ShaderPropertySheet> m_InstancedProperties; // of what has textures of its own
};
