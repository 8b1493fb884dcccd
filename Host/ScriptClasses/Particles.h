#pragma once

#include "Host/ScriptClasses/Meshes.h"
#include "Host/ScriptClasses/Renderers.h"

namespace QuarnEngine
{

enum class ParticleSystemCurveMode
{
    Constant,
    Curve,
    TwoCurves,
    TwoConstants
};

enum class ParticleSystemGradientMode
{
    Color,
    Gradient,
    TwoColors,
    TwoGradients,
    RandomColor
};

struct ParticleSystem : Component
{
    ParticleSystem() {}

    /// A number, or how it changes, or anything between two of them.
    struct MinMaxCurve
    {
        MinMaxCurve() = default;
        MinMaxCurve(float constant) : constantMax(constant) {}
        MinMaxCurve(float min, float max)
            : mode(ParticleSystemCurveMode::TwoConstants), constantMin(min), constantMax(max)
        {
        }
        MinMaxCurve(float scale, AnimationCurve* curve)
            : mode(ParticleSystemCurveMode::Curve), multiplier(scale), curveMax(curve)
        {
        }

        ParticleSystemCurveMode mode = ParticleSystemCurveMode::Constant;
        float multiplier = 0;
        AnimationCurve* curveMin = nullptr;
        AnimationCurve* curveMax = nullptr;
        float constantMin = 0;
        float constantMax = 0;
    };

    struct MinMaxGradient
    {
        MinMaxGradient() = default;
        MinMaxGradient(const Color& color) : colorMax(color) {}
        MinMaxGradient(Gradient* gradient) : mode(ParticleSystemGradientMode::Gradient), gradientMax(gradient) {}

        ParticleSystemGradientMode mode = ParticleSystemGradientMode::Color;
        Gradient* gradientMin = nullptr;
        Gradient* gradientMax = nullptr;
        Color colorMin = {};
        Color colorMax = {};
    };

    /// What all modules are: a way to the settings of their system.
    struct Module
    {
        ParticleSystem* system = nullptr;
    };

    struct Burst
    {
        float time = 0;
        MinMaxCurve count;
        int32_t repeatCount = 0; ///< after the first time. -1: for ever
        float repeatInterval = 0;
        float improbability = 0;
    };

#define CALL "QuarnEngine.ParticleSystem/" PARTICLE_MODULE "::"
#define PARTICLE_SETTING(Type, Name, name)                                                                             \
    Type Get##Name() const                                                                                             \
    {                                                                                                                  \
        return CallEngine<CALL "get_" name "_Injected", Type>(*this);                                                  \
    }                                                                                                                  \
    void Set##Name(Type const& value) const                                                                            \
    {                                                                                                                  \
        CallEngine<CALL "set_" name "_Injected">(*this, value);                                                        \
    }
#define PARTICLE_CURVE(Name, name)                                                                                     \
    PARTICLE_SETTING(MinMaxCurve, Name, name)                                                                          \
    PARTICLE_SETTING(float, Name##Multiplier, name "Multiplier")

#define PARTICLE_MODULE "EmissionModule"
    struct EmissionModule : Module
    {
        PARTICLE_SETTING(bool, Enabled, "enabled")
        PARTICLE_CURVE(RateOverTime, "rateOverTime")
        PARTICLE_CURVE(RateOverDistance, "rateOverDistance")
        PARTICLE_SETTING(int32_t, BurstCount, "burstCount")
        Burst GetBurst(int32_t index) const
        {
            Burst burst;
            CallEngine<CALL "GetBurst_Injected">(*this, index, &burst);
            return burst;
        }
        void SetBurst(int32_t index, const Burst& burst) const
        {
            CallEngine<CALL "SetBurst_Injected">(*this, index, burst);
        }
    };
#undef PARTICLE_MODULE

#define PARTICLE_MODULE "ShapeModule"
    struct ShapeModule : Module
    {
        PARTICLE_SETTING(bool, Enabled, "enabled")
        PARTICLE_SETTING(int32_t, ShapeType, "shapeType")
        PARTICLE_SETTING(float, Radius, "radius")
        PARTICLE_SETTING(int32_t, ArcMode, "arcMode")
        PARTICLE_CURVE(ArcSpeed, "arcSpeed")
        PARTICLE_SETTING(Vector3, BoxThickness, "boxThickness")
        PARTICLE_SETTING(Vector3, Rotation, "rotation")
        PARTICLE_SETTING(Mesh*, Mesh, "mesh")
        PARTICLE_SETTING(int32_t, TextureClipChannel, "textureClipChannel")
    };
#undef PARTICLE_MODULE

#define PARTICLE_MODULE "LifetimeByEmitterSpeedModule"
    struct LifetimeByEmitterSpeedModule : Module
    {
        PARTICLE_CURVE(Curve, "curve")
        PARTICLE_SETTING(Vector2, Range, "range")
    };
#undef PARTICLE_MODULE

#define PARTICLE_MODULE "ColorOverLifetimeModule"
    struct ColorOverLifetimeModule : Module
    {
        PARTICLE_SETTING(bool, Enabled, "enabled")
        PARTICLE_SETTING(MinMaxGradient, Color, "color")
    };
#undef PARTICLE_MODULE

#define PARTICLE_MODULE "CustomDataModule"
    struct CustomDataModule : Module
    {
        int32_t GetMode(int32_t stream) const { return CallEngine<CALL "GetMode_Injected", int32_t>(*this, stream); }
        void SetMode(int32_t stream, int32_t mode) const { CallEngine<CALL "SetMode_Injected">(*this, stream, mode); }
        MinMaxCurve GetVector(int32_t stream, int32_t component) const
        {
            MinMaxCurve curve;
            CallEngine<CALL "GetVector_Injected">(*this, stream, component, &curve);
            return curve;
        }
        void SetVector(int32_t stream, int32_t component, const MinMaxCurve& curve) const
        {
            CallEngine<CALL "SetVector_Injected">(*this, stream, component, curve);
        }
    };
#undef PARTICLE_MODULE
#undef PARTICLE_CURVE
#undef PARTICLE_SETTING
#undef CALL

    EmissionModule GetEmission()
    {
        return {this};
    }
    ShapeModule GetShape()
    {
        return {this};
    }
    LifetimeByEmitterSpeedModule GetLifetimeByEmitterSpeed()
    {
        return {this};
    }
    ColorOverLifetimeModule GetColorOverLifetime()
    {
        return {this};
    }
    CustomDataModule GetCustomData()
    {
        return {this};
    }
};

/// Draws the particles of the system beside it.
struct ParticleSystemRenderer : Renderer
{
    ParticleSystemRenderer() {}
};

/// Pulls and pushes the particles of systems that let it.
struct ParticleSystemForceField : Behaviour
{
    ParticleSystemForceField() {}
};

} // namespace QuarnEngine
