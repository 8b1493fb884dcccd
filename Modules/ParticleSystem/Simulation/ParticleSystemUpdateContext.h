#pragma once

#include "Modules/ParticleSystem/Forces/ParticleForceSource.h"
#include "Modules/ParticleSystem/ParticleSystem.h"

/// What one update of one system works on. The main thread makes it, and has each module add what it will need; then it
/// belongs to the job.
///
///     auto context = ParticleSystemUpdateContext::Create(system, ParticleSystemUpdateContext::kFixedTimeStep, 0.02F);
///     context->Prepare();
///     UpdateParticleSystem(*context);
///
/// Below it hang the contexts of its sub-emitters, which get particles from this system.
class ParticleSystemUpdateContext final : public SharedObject
{
public:
    enum Flags : uint32_t
    {
        kFixedTimeStep = 1,
        kProcedural = 2,   ///< particles are made at the end, as old as they are by then
        kNoLargeSteps = 4, ///< however much time there is to be made up for
        kExplicitDeltaTime = 8
    };
    using Ref = SharedObjectRef<ParticleSystemUpdateContext>;

    static Ref Create(ParticleSystem& system, uint32_t flags, float deltaTime);

    /// Has the modules take from other objects what the job will read. Main thread.
    void Prepare();
    /// Prepares the emission of systems that get particles from others, and have no update of their own.
    void PrepareEmission();

    struct SubEmitter
    {
        Ref context;
        uint32_t properties; ///< SubEmitterProperties
        float emitProbability;
    };
    dynamic_array<SubEmitter>& GetSubEmitters(SubEmitterType type) { return m_SubEmitters[int(type)]; }
    template <class Function>
    void ForEachSubEmitter(Function function)
    {
        for (dynamic_array<SubEmitter>& entries : m_SubEmitters)
            for (SubEmitter& entry : entries)
                function(entry);
    }

private:
    SharedObjectRef<ParticleSystemData> m_Data; // the component may end first

public:
    ParticleSystem& system;
    const ParticleSystemMainSettings& settings;
    ParticleSystemRuntimeState& state;
    ParticleBuffer& particles;
    ParticleSystemModules& modules;
    const uint32_t flags;
    float deltaTime;  ///< 0 when the system doesn't play
    const double now; ///< by the system's clock
    const float fixedTimeStep;
    const float timeOfSteps;                                        ///< of all fixed steps in this frame
    const float longestTimeStep;                                    ///< longer frames are cut into several steps
    dynamic_array<ParticleForceSource> forceSources{kMemParticles}; ///< that may reach the particles
    dynamic_array<ParticleCollisionPlane> collisionPlanes{kMemParticles};
    /// The colliders that particles may be in. Scripts number those of both kinds together.
    template <class T>
    struct TriggerColliders
    {
        dynamic_array<T*> colliders{kMemParticles};
        dynamic_array<uint32_t> numbers{kMemParticles};
    };
    TriggerColliders<Collider> triggerColliders;
    TriggerColliders<Collider2D> triggerColliders2D;
    uint32_t physicsScene = 0;        ///< in which particles collide
    int32_t collisionQueryBudget = 0; ///< how many particles may ask the physics in each step

private:
    template <class T, class... Arguments>
    friend T* NewWithLabel(MemLabelId label, Arguments&&... arguments);

    ParticleSystemUpdateContext(ParticleSystem& owner, uint32_t updateFlags, float time);
    ~ParticleSystemUpdateContext() override;

    bool m_IsPrepared = false;
    dynamic_array<SubEmitter> m_SubEmitters[kSubEmitterTypeCount];
};
