#pragma once

#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Lighting/LightProbes/LightProbeData.h"
#include "Runtime/Math/SphericalHarmonicsL2.h"

class LightProbes;

/// Light probes with their light.
struct LightProbeState
{
    dynamic_array<SphericalHarmonicsL2> coefficients; ///< one for each probe, unless scripts have stored others
    dynamic_array<LightProbeOcclusion> occlusion;
    LightProbeData data;
};

/// Probes as frames see them: they hold a reference, and keep what was when they began.
class SharedLightProbeData final : public SharedObject, public LightProbeState
{
public:
    explicit SharedLightProbeData(MemLabelId label) : SharedObject(label) {}
    SharedLightProbeData(const LightProbeState& state, MemLabelId label) : SharedObject(label), LightProbeState(state)
    {
    }
};

/// The light that real-time global illumination adds to each probe. It is written while others read.
class RealtimeProbeLight final : public SharedObject
{
public:
    RealtimeProbeLight(size_t probeCount, MemLabelId label)
        : SharedObject(label), coefficients(probeCount, SphericalHarmonicsL2(), label)
    {
    }

    dynamic_array<SphericalHarmonicsL2> coefficients;
};

/// The light probes by which renderers are lit: those of all scenes. A single asset is used as it is. With a second
/// one, scripts hear that there is more, and the first goes on alone until one of them asks for cells between all
/// probes:
///
///     GetCurrentLightProbes().AddLightProbes(*asset);
///     TetrahedralizeCurrentLightProbes(false);
///     SharedObjectRef<const SharedLightProbeData> probes(&GetCurrentLightProbes().GetSharedData());   // for a frame
///
/// Assets count by what they hold: see ComputeLightProbesHash. Main thread only, except for the shared data.
class LightProbesManager
{
public:
    LightProbesManager();
    LightProbesManager(const LightProbesManager&) = delete;
    ~LightProbesManager();

    const SharedLightProbeData& GetSharedData() const { return *m_Shared; }

    /// An asset that is there already is counted once more.
    void AddLightProbes(const LightProbes& probes);
    /// Call it once for each time that the asset was added. Its probes stay until cells are made again.
    void RemoveLightProbes(const Hash128& hash);
    void Clear();

    /// Puts the same probes into another light. Logs a warning when the number is not theirs.
    void SetBakedCoefficients(const dynamic_array<SphericalHarmonicsL2>& coefficients);
    /// Reads the light of the probes at these positions. Coefficients of places without a probe stay as they are.
    void CopyLight(const dynamic_array<Vector3f>& positions, dynamic_array<SphericalHarmonicsL2>& coefficients) const;

    /// Sets the light that is worked out while the game runs. Light for another number of probes is ignored, and so is
    /// null while there are probes: see ForgetRealtimeLight. Waits until nobody draws with the last one, unless the
    /// caller has done so.
    void SetRealtimeLight(const RealtimeProbeLight* light, bool skipsWait);
    void ForgetRealtimeLight();
    const RealtimeProbeLight* GetRealtimeLight() const { return m_RealtimeLight.Get(); }

private:
    friend void TetrahedralizeCurrentLightProbes(bool async);

    /// The manager's copy of an asset, which may change or go.
    struct Asset
    {
        Hash128 hash;
        int32_t refCount;
        SharedObjectRef<const SharedLightProbeData> probes; ///< null: the asset has none
    };
    /// Makes one set of probes out of many.
    struct BuildJob
    {
        void Merge();
        void Append(const LightProbeState& added);

        uint32_t number; ///< the manager's m_LastNumber when the build was asked for
        dynamic_array<SharedObjectRef<const SharedLightProbeData>> assets;
        LightProbeState result;
    };

    SharedLightProbeData& GetWritableData();
    BuildJob* CreateBuildJob();
    void Apply(BuildJob& job);
    void FinishTetrahedralization(BuildJob& job);
    void Install(LightProbeState&& state);

    SharedLightProbeData* m_Shared; // a reference
    dynamic_array<Asset> m_Assets{kMemGI};
    SharedObjectRef<const RealtimeProbeLight> m_RealtimeLight;
    uint32_t m_LastNumber = 0;  // grows with each build or clear that is asked for
    uint32_t m_ShownNumber = 0; // the number of the build or clear that the present data come from
};

LightProbesManager& GetCurrentLightProbes();

/// Makes cells between the probes of all assets: at once, or on another thread. Then the new probes come in one of the
/// next frames, and scripts hear of it.
void TetrahedralizeCurrentLightProbes(bool async);
