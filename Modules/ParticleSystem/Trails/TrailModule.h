#pragma once

#include "Modules/ParticleSystem/MinMaxGradient.h"
#include "Modules/ParticleSystem/ParticleSystemModule.h"

class ParticleBuffer;
class ParticleSystemUpdateContext;

/// Particles draw ribbons behind them, or are joined by them.
class TrailModule final : public ParticleSystemModule
{
public:
    enum class Mode : int32_t
    {
        kPerParticle,
        kRibbon
    };
    enum class TextureMode : int32_t
    {
        kStretch,
        kTile,
        kDistributePerSegment,
        kRepeatPerSegment,
        kStatic
    };

    static constexpr SettingRange<int32_t> kRibbonCountRange = {1, INT32_MAX};

    static const char* GetTypeString() { return "TrailModule"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    TrailModule() { Reset(); }

    void Reset() override;

    /// Has particles remember where they are. New ones with a step of 0.
    void Update(ParticleSystemUpdateContext& context, size_t first, size_t end, float step);
    /// In seconds, of a point of that particle's trail.
    float GetPointLifetime(const ParticleBuffer& particles, size_t index) const;

    /// Whether particles remember their way.
    bool HasTrailPerParticle() const { return enabled && mode == Mode::kPerParticle; }

    Mode mode;
    float ratio;             ///< the part of the particles that have trails
    MinMaxCurve lifetime;    ///< of a point, as a part of the particle's
    float minVertexDistance; ///< between two points
    TextureMode textureMode;
    Vector2f textureScale;
    int32_t ribbonCount;
    float shadowBias;
    bool worldSpace; ///< where points stay, whatever the particles do
    bool dieWithParticles;
    bool sizeAffectsWidth;
    bool sizeAffectsLifetime;
    bool inheritParticleColor;
    bool generateLightingData;
    bool splitSubEmitterRibbons; ///< one for each particle from which others come
    bool attachRibbonsToTransform;
    MinMaxGradient colorOverLifetime;
    MinMaxCurve widthOverTrail;
    MinMaxGradient colorOverTrail;

    // While the system runs
    bool arePointsMoved; ///< from the particles' space into the world
    double trailClock;
};
