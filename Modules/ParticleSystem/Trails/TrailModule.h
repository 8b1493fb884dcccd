#pragma once

#include "Modules/ParticleSystem/MinMaxGradient.h"
#include "Modules/ParticleSystem/ParticleSystemModule.h"

class ParticleBuffer;
class ParticleSystemUpdateContext;

struct TrailSettings
{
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

    bool enabled = false;
    Mode mode = Mode::kPerParticle;
    float ratio = 1;                ///< the part of the particles that have trails
    MinMaxCurve lifetime{1};        ///< of a point, as a part of the particle's
    float minVertexDistance = 0.2F; ///< between two points
    TextureMode textureMode = TextureMode::kStretch;
    Vector2f textureScale = {1, 1};
    int32_t ribbonCount = 1;
    float shadowBias = 0.5F;
    bool worldSpace = false; ///< where points stay, whatever the particles do
    bool dieWithParticles = true;
    bool sizeAffectsWidth = true;
    bool sizeAffectsLifetime = false;
    bool inheritParticleColor = true;
    bool generateLightingData = false;
    bool splitSubEmitterRibbons = false; ///< one for each particle from which others come
    bool attachRibbonsToTransform = false;
    MinMaxGradient colorOverLifetime;
    MinMaxCurve widthOverTrail{1};
    MinMaxGradient colorOverTrail;
};

/// Draws ribbons behind particles, or from one to the next.
class TrailModule final : public ParticleSystemModule<TrailModule, TrailSettings>
{
public:
    static const char* GetTypeString() { return "TrailModule"; }
    static constexpr bool kIsDrawn = true;

    void Reset();

    /// Has particles remember where they are. New ones have a step of 0.
    void Update(ParticleSystemUpdateContext& context, size_t first, size_t end, float step);
    /// The time in seconds for which a point of this particle's trail lasts.
    float GetPointLifetime(const ParticleBuffer& particles, size_t index) const;

    /// Whether particles remember their way.
    bool HasTrailPerParticle() const { return enabled && mode == Mode::kPerParticle; }

    // These are only used while the system runs.
    bool arePointsMoved = false; ///< from the particles' space into the world
    double trailClock = 0;
};
