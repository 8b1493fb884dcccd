/*
 * Carries playback commands from one system to its children and to the sub-emitters of each system
 * found. Collect first writes the whole effect into a flat list with a role for each entry, and
 * only then are the commands run on it, because a command may end objects that are still to come.
 * Sub-emitters are listed before the system that emits into them, and the role lets each command
 * decide whether to treat, skip or only refresh such a system.
 */
#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

namespace
{
/// One system of an effect. Systems that emit into it come first.
struct EffectPart
{
    enum Role
    {
        kItself,     ///< nobody else emits into it, as far as is known
        kSubEmitter, ///< of the system that comes next
        kKnown       ///< again: it was a sub-emitter before
    };

    PPtr<ParticleSystem> system; // scripts may end it meanwhile
    Role role;
};

// Walks the transforms depth first. If P emits into its child S, the list becomes S as
// kSubEmitter, P as kItself, then S as kKnown when the walk gets to the child. Sub-emitters are
// added even if they lie outside the hierarchy or are inactive.
void Collect(const Transform& transform, bool withChildren, bool onlyActive, dynamic_array<EffectPart>& parts)
{
    auto* const system = transform.GetGameObject().GetComponent<ParticleSystem>();
    if (system && (!onlyActive || transform.GetGameObject().IsActive()))
    {
        system->AwaitJob();
        for (const SubEmitterData& entry : system->GetModules().sub.CollectSubEmitters())
            parts.push_back({entry.emitter, EffectPart::kSubEmitter});
        const auto isIt = [system](const EffectPart& part)
        { return part.role == EffectPart::kSubEmitter && part.system.GetInstanceID() == system->GetInstanceID(); };
        const bool isKnown = std::any_of(parts.begin(), parts.end(), isIt);
        parts.push_back({PPtr<ParticleSystem>(system), isKnown ? EffectPart::kKnown : EffectPart::kItself});
    }
    // Goes on below objects that have no system or were left out as inactive.
    if (withChildren)
        for (const Transform& child : transform.GetChildren())
            Collect(child, true, onlyActive, parts);
}

/// Calls the function with each system and its role, until it returns false.
template <class Function>
void ForEachPart(const ParticleSystem& system, bool withChildren, bool onlyActive, Function function)
{
    dynamic_array<EffectPart> parts(kMemTempAlloc);
    Collect(system.GetTransform(), withChildren, onlyActive, parts);
    // The pointer is looked up anew for each part, just before its call, so a system that an
    // earlier call has ended is passed over.
    for (const EffectPart& part : parts)
        if (ParticleSystem* const found = part.system; found && found->GetGameObjectPtr())
            if (!function(*found, part.role))
                return;
}

/// Calls the function for the system and its parts, but leaves out those that have been seen as sub-emitters.
template <class Function>
void ForEachPartOnce(const ParticleSystem& system, bool withChildren, Function function)
{
    ForEachPart(system, withChildren, false,
                [&](ParticleSystem& part, EffectPart::Role role)
                {
                    if (role != EffectPart::kKnown)
                        function(part, role);
                    return true;
                });
}
} // namespace

void ParticleSystem::SimulateHierarchy(bool withChildren, uint32_t flags, float time)
{
    ForEachPartOnce(*this, withChildren,
                    [&](ParticleSystem& part, EffectPart::Role role)
                    {
                        part.SyncJobs(kWaitForRendering);
                        // On a restart a sub-emitter is only reset, with no time of its own. It
                        // comes before the system that emits into it, so the particles it gets
                        // from that one's simulation aren't cleared again. Without a restart each
                        // part moves on by the full time.
                        const bool isFilledByOthers = role == EffectPart::kSubEmitter && (flags & kSimulateRestart);
                        part.Simulate(flags, isFilledByOthers ? 0 : time);
                    });
}

void ParticleSystem::PlayHierarchy(bool withChildren)
{
    ForEachPart(*this, withChildren, true,
                [](ParticleSystem& part, EffectPart::Role role)
                {
                    // The system that emits into it drives it, so it isn't played by itself.
                    if (role == EffectPart::kSubEmitter)
                        return true;
                    part.SyncJobs();
                    if (role == EffectPart::kItself)
                        part.Play(true);
                    else
                    {
                        // A sub-emitter met again in the hierarchy gets its transforms brought up
                        // to date, but no Play, which would start its own emission.
                        part.UpdateEmitterTransforms();
                        part.SetTransformInterests(true);
                    }
                    return true;
                });
}

void ParticleSystem::Pause()
{
    SyncJobs();
    if (m_State.playState == ParticleSystemPlayState::kStopped)
        m_State.proceduralSupported = ComputeProceduralSupported(); // Play resumes it, and won't do this
    m_State.playState = ParticleSystemPlayState::kPaused;
    // Lets the next Play go on from the present time, where a restart would reset time, loops and
    // delay.
    m_State.needsRestart = false;
    ParticleSystemManager::Get().Remove(*this);
}

void ParticleSystem::PauseHierarchy(bool withChildren)
{
    ForEachPartOnce(*this, withChildren, [](ParticleSystem& part, EffectPart::Role) { part.Pause(); });
}

void ParticleSystem::StopHierarchy(bool withChildren, bool clears)
{
    ForEachPartOnce(*this, withChildren,
                    [clears](ParticleSystem& part, EffectPart::Role role)
                    {
                        if (role == EffectPart::kSubEmitter && !clears)
                            return; // it ends with the system that emits into it
                        part.SyncJobs(clears);
                        part.StopEmitting();
                        // StopEmitting has to come first, as Clear sets the system to stopped only
                        // if it no longer emits. While particles are left and aren't to be
                        // cleared, the play state stays as it is and they live on.
                        if (clears || part.GetParticles().GetCount() == 0)
                            part.Clear();
                    });
}

void ParticleSystem::ClearHierarchy(bool withChildren)
{
    ForEachPartOnce(*this, withChildren,
                    [](ParticleSystem& part, EffectPart::Role)
                    {
                        part.SyncJobs(kWaitForRendering);
                        // Removes the particles only: a system that still emits keeps its play
                        // state and goes on.
                        part.Clear();
                    });
}

bool ParticleSystem::IsAliveHierarchy(bool withChildren)
{
    bool isAlive = false;
    ForEachPart(*this, withChildren, false,
                [&isAlive](ParticleSystem& part, EffectPart::Role)
                {
                    part.SyncJobs();
                    isAlive = part.IsAlive();
                    // One living part is enough, so the walk ends there.
                    return !isAlive;
                });
    return isAlive;
}
