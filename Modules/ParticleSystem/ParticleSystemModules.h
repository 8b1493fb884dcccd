#pragma once

#include "Modules/ParticleSystem/Birth/InheritVelocityModule.h"
#include "Modules/ParticleSystem/Birth/InitialModule.h"
#include "Modules/ParticleSystem/Birth/LifetimeByEmitterSpeedModule.h"
#include "Modules/ParticleSystem/Collision/CollisionModule.h"
#include "Modules/ParticleSystem/Events/LightsModule.h"
#include "Modules/ParticleSystem/Events/SubModule.h"
#include "Modules/ParticleSystem/Events/TriggerModule.h"
#include "Modules/ParticleSystem/Forces/ExternalForcesModule.h"
#include "Modules/ParticleSystem/Noise/NoiseModule.h"
#include "Modules/ParticleSystem/OverLife/ClampVelocityModule.h"
#include "Modules/ParticleSystem/OverLife/ColorBySpeedModule.h"
#include "Modules/ParticleSystem/OverLife/ColorModule.h"
#include "Modules/ParticleSystem/OverLife/CustomDataModule.h"
#include "Modules/ParticleSystem/OverLife/ForceModule.h"
#include "Modules/ParticleSystem/OverLife/RotationBySpeedModule.h"
#include "Modules/ParticleSystem/OverLife/RotationModule.h"
#include "Modules/ParticleSystem/OverLife/SizeBySpeedModule.h"
#include "Modules/ParticleSystem/OverLife/SizeModule.h"
#include "Modules/ParticleSystem/Shape/ShapeModule.h"
#include "Modules/ParticleSystem/Simulation/EmissionModule.h"
#include "Modules/ParticleSystem/TextureSheet/UVModule.h"
#include "Modules/ParticleSystem/Trails/TrailModule.h"
#include "Modules/ParticleSystem/Velocity/VelocityModule.h"

/// All modules of a particle system, in the order in which they are stored.
struct ParticleSystemModules
{
    /// Calls the function with each module.
    template <class Function>
    void ForEach(Function function)
    {
        // The compiler counts: a new module wants a letter.
        auto& [a, b, c, d, e, f, g, h, i, j, k, l, m, n, o, p, q, r, s, t, u, v, w] = *this;
        const auto callAll = [&](auto&... module) { (function(module), ...); };
        callAll(a, b, c, d, e, f, g, h, i, j, k, l, m, n, o, p, q, r, s, t, u, v, w);
    }

    /// The module of this class.
    template <class Module>
    Module& Get()
    {
        Module* found = nullptr;
        ForEach(
            [&](auto& module)
            {
                if constexpr (std::is_same_v<std::remove_reference_t<decltype(module)>, Module>)
                    found = &module;
            });
        return *found;
    }

    void ResetSeeds(uint32_t seed)
    {
        ForEach(
            [seed](auto& module)
            {
                if constexpr (requires { module.ResetSeeds(seed); })
                    module.ResetSeeds(seed);
            });
    }

    InitialModule initial;
    ShapeModule shape;
    EmissionModule emission;
    SizeModule size;
    RotationModule rotation;
    ColorModule color;
    UVModule uv;
    VelocityModule velocity;
    InheritVelocityModule inheritVelocity;
    LifetimeByEmitterSpeedModule lifetimeByEmitterSpeed;
    ForceModule force;
    ExternalForcesModule externalForces;
    ClampVelocityModule clampVelocity;
    NoiseModule noise;
    SizeBySpeedModule sizeBySpeed;
    RotationBySpeedModule rotationBySpeed;
    ColorBySpeedModule colorBySpeed;
    CollisionModule collision;
    TriggerModule trigger;
    SubModule sub;
    LightsModule lights;
    TrailModule trail;
    CustomDataModule customData;
};
