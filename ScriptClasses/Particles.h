/*
 * Lets scripts drive the engine's particle systems from C++. A call on a system goes through
 * CallEngine to the engine method of the given name. Settings are grouped into modules: a getter
 * such as GetMain returns a small handle that holds just the system pointer, and the handle's
 * methods read or write the engine's state. Curves, gradients, bursts and particles are plain
 * structs that carry values across, so a changed copy has no effect until it is passed back.
 */
#pragma once

#include "ScriptClasses/Meshes.h"
#include "ScriptClasses/Renderers.h"

namespace QuarnEngine
{

// The order gives the numbers that reach the engine inside a MinMaxCurve, from Constant as 0 to
// TwoConstants as 3, so new entries can't be put in between.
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

// Adjacent string literals are joined at compile time, so CALL "Play" becomes one full method name
// that can serve as a template argument.
#define CALL "QuarnEngine.ParticleSystem::"
struct ParticleSystem : Component
{
    ParticleSystem() {}

    /// A number, a curve over time, or any value between two of these.
    struct MinMaxCurve
    {
        MinMaxCurve() = default;
        // Not explicit, so that a plain number can be passed where a curve is wanted:
        // SetStartSpeed(5) arrives with mode Constant and constantMax 5. A single value belongs in
        // the max field, and constantMin stays 0.
        MinMaxCurve(float constant) : constantMax(constant) {}
        MinMaxCurve(float min, float max)
            : mode(ParticleSystemCurveMode::TwoConstants), constantMin(min), constantMax(max)
        {
        }
        // A single curve goes into curveMax and leaves curveMin null. TwoCurves has no
        // constructor, so its mode, multiplier and both curves have to be filled in by hand.
        MinMaxCurve(float scale, AnimationCurve* curve)
            : mode(ParticleSystemCurveMode::Curve), multiplier(scale), curveMax(curve)
        {
        }

        ParticleSystemCurveMode mode = ParticleSystemCurveMode::Constant;
        // Starts at 0, and only the curve constructor sets it. Code that fills in a curve by hand
        // must set the scale as well.
        float multiplier = 0;
        AnimationCurve* curveMin = nullptr;
        AnimationCurve* curveMax = nullptr;
        float constantMin = 0;
        float constantMax = 0;
    };

    struct MinMaxGradient
    {
        MinMaxGradient() = default;
        // Like the constructor for a gradient below, this converts implicitly, so a setter for a
        // MinMaxGradient also takes a Color. The modes with two values and RandomColor need their
        // fields set by hand.
        MinMaxGradient(const Color& color) : colorMax(color) {}
        MinMaxGradient(Gradient* gradient) : mode(ParticleSystemGradientMode::Gradient), gradientMax(gradient) {}

        ParticleSystemGradientMode mode = ParticleSystemGradientMode::Color;
        Gradient* gradientMin = nullptr;
        Gradient* gradientMax = nullptr;
        Color colorMin = {};
        Color colorMax = {};
    };

    /// The base of all modules. A module changes the settings of its system.
    struct Module
    {
        // The only data of a module. The derived modules add just methods, which keeps them
        // aggregates that can be built from this one pointer.
        ParticleSystem* system = nullptr;
    };

    struct Burst
    {
        float time = 0;
        MinMaxCurve count;
        // A value of 2 therefore makes three bursts in all.
        int32_t repeatCount = 0; ///< bursts after the first one. -1: without end.
        float repeatInterval = 0;
        float improbability = 0;
    };

    /// A single particle, in the space of the simulation.
    struct Particle
    {
        Vector3 position;
        Vector3 velocity;
        Vector3 animatedVelocity;
        Vector3 inheritedVelocity;
        Vector3 axisOfRotation;
        Vector3 rotation; ///< in radians
        Vector3 angularVelocity;
        Vector3 startSize;
        Color32 startColor;
        uint32_t randomSeed = 0;
        uint32_t parentRandomSeed = 0;
        float remainingLifetime = 0;
        float startLifetime = 0;
        int32_t meshIndex = -1;
        float emitAccumulators[2] = {};
        uint32_t flags = 0;
    };
    // Eight vectors of 12 bytes, a color of 4 and eight more values of 4 bytes make 96 + 4 + 32 =
    // 132. Whole arrays of particles are shared with the engine, so a different size would shift
    // each element after the first. The check doesn't notice two swapped fields of the same size.
    static_assert(sizeof(Particle) == 132);

    /// A particle that a script wants. The system decides on everything that isn't set.
    struct EmitParams
    {
        Particle particle;
        // Filling in a field of the particle isn't enough, as its flag has to be set too. To
        // choose the velocity, set both particle.velocity and hasVelocity.
        bool hasPosition = false;
        bool hasVelocity = false;
        bool hasAxisOfRotation = false;
        bool hasRotation = false;
        bool hasAngularVelocity = false;
        bool hasStartSize = false;
        bool hasStartColor = false;
        bool hasRandomSeed = false;
        bool hasStartLifetime = false;
        bool hasMeshIndex = false;
        // Unlike the flags above, this one has no matching field in the particle.
        bool appliesShape = false;
    };

    bool IsPlaying() { return CallEngine<CALL "get_isPlaying", bool>(this); }
    bool IsStopped() { return CallEngine<CALL "get_isStopped", bool>(this); }
    bool IsPaused() { return CallEngine<CALL "get_isPaused", bool>(this); }
    bool IsAlive(bool withChildren = true) { return CallEngine<CALL "IsAlive", bool>(this, withChildren); }
    int32_t GetParticleCount() { return CallEngine<CALL "get_particleCount", int32_t>(this); }
    float GetTime() { return CallEngine<CALL "get_time", float>(this); }
    void SetTime(float time) { CallEngine<CALL "set_time">(this, time); }
    uint32_t GetRandomSeed() { return CallEngine<CALL "get_randomSeed", uint32_t>(this); }
    void SetRandomSeed(uint32_t seed) { CallEngine<CALL "set_randomSeed">(this, seed); }
    bool GetUseAutoRandomSeed() { return CallEngine<CALL "get_useAutoRandomSeed", bool>(this); }

    void Play(bool withChildren = true) { CallEngine<CALL "Play">(this, withChildren); }
    void Pause(bool withChildren = true) { CallEngine<CALL "Pause">(this, withChildren); }
    /// Stops the system. With `clears`, its particles vanish at once. Otherwise they live on.
    void Stop(bool withChildren = true, bool clears = false)
    {
        // The engine takes a number for the stop behavior here, not a flag: 0 stops and clears, 1
        // only stops emitting. Hence the negation, which turns clears = true into 0.
        CallEngine<CALL "Stop">(this, withChildren, int32_t(!clears));
    }
    void Clear(bool withChildren = true) { CallEngine<CALL "Clear">(this, withChildren); }
    /// Takes the system so many seconds further at once, and pauses it.
    void Simulate(float time, bool withChildren = true, bool restarts = true, bool hasFixedSteps = true)
    {
        // Since restarts is true by default, a script that advances a system bit by bit has to
        // pass false for it.
        CallEngine<CALL "Simulate">(this, time, withChildren, restarts, hasFixedSteps);
    }

    // Leaves the look and motion of the new particles to the system, while the overload below can
    // override them.
    void Emit(int32_t count) { CallEngine<CALL "Emit_Internal">(this, count); }
    void Emit(const EmitParams& particle, int32_t count) { CallEngine<CALL "Emit_Injected">(this, particle, count); }
    /// Gets the particles, and returns how many there were.
    int32_t GetParticles(Array<Particle>* particles, int32_t offset = 0)
    {
        // The caller has to allocate the array, as its pointer is passed by value and a new array
        // couldn't come back this way. The -1 stands where SetParticles has its size and sets no
        // limit besides the array itself.
        return CallEngine<CALL "GetParticles", int32_t>(this, particles, -1, offset);
    }
    /// Replaces all particles of the system by the first ones of the array.
    void SetParticles(Array<Particle>* particles, int32_t size = -1, int32_t offset = 0)
    {
        // After GetParticles, pass the count it returned as the size. If it filled 40 elements of
        // an array of 1000, the default of -1 wouldn't tell the engine where those 40 end.
        CallEngine<CALL "SetParticles">(this, particles, size, offset);
    }
    float GetCurrentSize(const Particle& particle)
    {
        return CallEngine<CALL "GetParticleCurrentSize", float>(this, particle);
    }

// PARTICLE_MODULE is looked up where this macro is used, not here. Each module must therefore
// define it before its struct and undefine it afterwards, or its calls would go to the wrong
// module.
#define MODULE_CALL "QuarnEngine.ParticleSystem/" PARTICLE_MODULE "::"
// Makes a getter and a setter. For Duration in the main module, the getter calls
// QuarnEngine.ParticleSystem/MainModule::get_duration_Injected. Both pass the module itself, not
// the system, and both are const because they leave the handle unchanged, so they also work on a
// temporary such as GetMain().
#define PARTICLE_SETTING(Type, Name, name)                                                                             \
    Type Get##Name() const                                                                                             \
    {                                                                                                                  \
        return CallEngine<MODULE_CALL "get_" name "_Injected", Type>(*this);                                           \
    }                                                                                                                  \
    void Set##Name(Type const& value) const                                                                            \
    {                                                                                                                  \
        CallEngine<MODULE_CALL "set_" name "_Injected">(*this, value);                                                 \
    }
// Makes four methods: StartSize gets a getter and a setter for the whole curve, and another pair
// for StartSizeMultiplier, which deals with a single float.
#define PARTICLE_CURVE(Name, name)                                                                                     \
    PARTICLE_SETTING(MinMaxCurve, Name, name)                                                                          \
    PARTICLE_SETTING(float, Name##Multiplier, name "Multiplier")

#define PARTICLE_MODULE "MainModule"
    struct MainModule : Module
    {
        // Choices such as the simulation space or the stop action are plain integers here, so
        // callers have to pass the engine's own numbers.
        PARTICLE_SETTING(float, Duration, "duration")
        PARTICLE_SETTING(bool, Loop, "loop")
        PARTICLE_CURVE(StartDelay, "startDelay")
        PARTICLE_CURVE(StartLifetime, "startLifetime")
        PARTICLE_CURVE(StartSpeed, "startSpeed")
        PARTICLE_CURVE(StartSize, "startSize")
        PARTICLE_SETTING(MinMaxGradient, StartColor, "startColor")
        PARTICLE_CURVE(GravityModifier, "gravityModifier")
        PARTICLE_SETTING(int32_t, SimulationSpace, "simulationSpace")
        PARTICLE_SETTING(float, SimulationSpeed, "simulationSpeed")
        PARTICLE_SETTING(bool, PlayOnAwake, "playOnAwake")
        PARTICLE_SETTING(int32_t, MaxParticles, "maxParticles")
        PARTICLE_SETTING(int32_t, StopAction, "stopAction")
        PARTICLE_SETTING(Vector3, EmitterVelocity, "emitterVelocity")
        PARTICLE_SETTING(int32_t, EmitterVelocityMode, "emitterVelocityMode")
    };
#undef PARTICLE_MODULE

#define PARTICLE_MODULE "EmissionModule"
    struct EmissionModule : Module
    {
        PARTICLE_SETTING(bool, Enabled, "enabled")
        PARTICLE_CURVE(RateOverTime, "rateOverTime")
        PARTICLE_CURVE(RateOverDistance, "rateOverDistance")
        PARTICLE_SETTING(int32_t, BurstCount, "burstCount")
        Burst GetBurst(int32_t index) const
        {
            // The engine fills in this local through its address. The caller gets a copy, so
            // changing a burst takes three steps: get it, edit it and hand it to SetBurst. Indices
            // start at 0 and stay below GetBurstCount.
            Burst burst;
            CallEngine<MODULE_CALL "GetBurst_Injected">(*this, index, &burst);
            return burst;
        }
        void SetBurst(int32_t index, const Burst& burst) const
        {
            CallEngine<MODULE_CALL "SetBurst_Injected">(*this, index, burst);
        }
    };
#undef PARTICLE_MODULE

#define PARTICLE_MODULE "ShapeModule"
    struct ShapeModule : Module
    {
        // The mesh setting is why the macro writes Type const& and not const Type&. With Mesh* as
        // the type, the const then applies to the pointer, not to the mesh it points to.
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
        // This module has no Enabled setting here, unlike those for emission, shape and color.
        PARTICLE_CURVE(Curve, "curve")
        PARTICLE_SETTING(Vector2, Range, "range")
    };
#undef PARTICLE_MODULE

#define PARTICLE_MODULE "ColorOverLifetimeModule"
    struct ColorOverLifetimeModule : Module
    {
        // Despite the name, GetColor returns a MinMaxGradient, not a Color.
        PARTICLE_SETTING(bool, Enabled, "enabled")
        PARTICLE_SETTING(MinMaxGradient, Color, "color")
    };
#undef PARTICLE_MODULE

#define PARTICLE_MODULE "CustomDataModule"
    struct CustomDataModule : Module
    {
        // These methods are written out because the setting macros have no room for a stream or
        // component index.
        int32_t GetMode(int32_t stream) const
        {
            return CallEngine<MODULE_CALL "GetMode_Injected", int32_t>(*this, stream);
        }
        void SetMode(int32_t stream, int32_t mode) const
        {
            CallEngine<MODULE_CALL "SetMode_Injected">(*this, stream, mode);
        }
        MinMaxCurve GetVector(int32_t stream, int32_t component) const
        {
            // Filled in by the engine through its address, as in GetBurst.
            MinMaxCurve curve;
            CallEngine<MODULE_CALL "GetVector_Injected">(*this, stream, component, &curve);
            return curve;
        }
        void SetVector(int32_t stream, int32_t component, const MinMaxCurve& curve) const
        {
            CallEngine<MODULE_CALL "SetVector_Injected">(*this, stream, component, curve);
        }
    };
#undef PARTICLE_MODULE
#undef PARTICLE_CURVE
#undef PARTICLE_SETTING
#undef MODULE_CALL

    MainModule GetMain()
    {
        // The pointer lands in Module::system, without a call to the engine. This form needs the
        // module to stay an aggregate, so giving it a constructor of its own could break it. The
        // five getters below work the same way.
        return {this};
    }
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
#undef CALL

// The order matters, as SetRenderMode sends the position of the entry: Billboard is 0, Mesh is 4
// and None is 5.
enum class ParticleSystemRenderMode
{
    Billboard,
    Stretch,
    HorizontalBillboard,
    VerticalBillboard,
    Mesh,
    None
};

/// Draws the particles of the system beside it.
struct ParticleSystemRenderer : Renderer
{
    ParticleSystemRenderer() {}

    void SetRenderMode(ParticleSystemRenderMode mode)
    {
        // The name is spelled out because CALL belongs to ParticleSystem and is no longer defined
        // here.
        CallEngine<"QuarnEngine.ParticleSystemRenderer::set_renderMode">(this, int32_t(mode));
    }
};

/// Pulls and pushes the particles of systems that allow it.
struct ParticleSystemForceField : Behaviour
{
    // Adds no calls of its own, so scripts work with a force field through what Behaviour offers.
    ParticleSystemForceField() {}
};

} // namespace QuarnEngine
