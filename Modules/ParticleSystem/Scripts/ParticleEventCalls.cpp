/*
 * Hands the collision and trigger events that the simulation recorded to scripts, and takes
 * changed trigger particles back. Each access goes through AwaitParticles first, since the job may
 * still be writing the events. Collisions are picked out by game object, triggers by the kind of
 * event, and both are copied into lists or arrays of the script. The list versions make the list
 * as long as the full set of recorded events and return how many entries at its front are real, so
 * callers must go by the returned count.
 */
#include "Modules/ParticleSystem/ModuleCalls.h"
#include "Modules/ParticleSystem/ParticleRecord.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"

namespace
{
#define CALL "QuarnEngine.ParticleSystemExtensionsImpl::"

/// The job writes down events while scripts run. Messages about them still come in their own time.
ParticleBuffer& AwaitParticles(ParticleSystem& system)
{
    system.AwaitJob();
    return system.GetParticles();
}

// --- Collisions ---

/// A ParticleCollisionEvent without its last field.
struct ScriptingCollisionEvent
{
    Vector3f intersection;
    Vector3f normal;
    Vector3f velocity;
    int32_t colliderInstanceID;
};
// Three vectors of 12 bytes and an ID of 4 make 40. Scripts read this memory directly, so fields
// must keep their order and size.
static_assert(sizeof(ScriptingCollisionEvent) == 40);

/// Finds the collisions with a game object, as seen by the first of its components that was hit.
dynamic_array<ScriptingCollisionEvent> FindEvents(ParticleSystem& system, const GameObject& gameObject)
{
    dynamic_array<ScriptingCollisionEvent> found(kMemTempAlloc);
    // Zero means that no component has been chosen yet. Events before the first match are skipped,
    // and the first event of another component ends the search, which relies on a component's
    // events lying next to each other. If the object owns components 8 and 9 and the events read
    // 5, 5, 8, 8, 9, the two for 8 are returned and the one for 9 is not.
    int32_t componentID = 0;
    for (const ParticleCollisionEvent& event : AwaitParticles(system).collisionEvents)
    {
        if (componentID == 0)
        {
            const auto* const component = dynamic_object_cast<Component>(Object::FindLoaded(event.componentInstanceID));
            if (!component || component->GetGameObjectPtr() != &gameObject)
                continue;
            componentID = event.componentInstanceID;
        }
        if (event.componentInstanceID != componentID)
            break;
        found.push_back({event.intersection, event.normal, event.velocity, event.colliderInstanceID});
    }
    return found;
}

using System = Required<ParticleSystem, "ps">;
using Other = Required<GameObject, "go">;

int32_t GetCollisionEventsDeprecated(System system, Other other, std::span<ScriptingCollisionEvent> events)
{
    const dynamic_array<ScriptingCollisionEvent> found = FindEvents(*system, *other);
    // The script's array has a fixed length, so events that don't fit are dropped, and the result
    // is the number copied rather than the number found.
    const size_t count = std::min(found.size(), events.size());
    std::copy_n(found.begin(), count, events.begin());
    return int32_t(count);
}

int32_t GetCollisionEvents(System system, Other other, ListResults<ScriptingCollisionEvent, "collisionEvents"> events)
{
    dynamic_array<ScriptingCollisionEvent> found = FindEvents(*system, *other);
    // The count is taken before the resize, as it is the only sign of where the real events end.
    // With 6 recorded events of which 2 belong to the object, the list gets 6 entries and the call
    // returns 2.
    const auto count = int32_t(found.size());
    found.resize(AwaitParticles(*system).collisionEvents.size()); // the list is as long as all of them
    events.Fill(found);
    return count;
}

void BindCollisions()
{
    BindInternalCall(CALL "GetSafeCollisionEventSize",
                     [](System system) { return int32_t(AwaitParticles(*system).collisionEvents.size()); });
    BindInternalCall<&GetCollisionEventsDeprecated>(CALL "GetCollisionEventsDeprecated");
    BindInternalCall<&GetCollisionEvents>(CALL "GetCollisionEvents");
}

// --- Triggers ---

/// The triggers' events of a kind. Empty when scripts are not told.
std::span<const ParticleTriggerEntry> GetEntries(ParticleSystem& system, int32_t event)
{
    const ParticleBuffer& particles = AwaitParticles(system);
    const TriggerModule& trigger = system.GetModules().trigger;
    // The order must match the event numbers, because the same index picks the action here and the
    // entries below: 0 inside, 1 outside, 2 enter, 3 exit. The range is tested before the lookup,
    // and the cast makes negative numbers fail too.
    const TriggerModule::Action actions[] = {trigger.inside, trigger.outside, trigger.enter, trigger.exit};
    if (uint32_t(event) >= kParticleTriggerEventCount || actions[event] != TriggerModule::Action::kCallback)
        return {};
    const dynamic_array<ParticleTriggerEntry>& entries = particles.triggerEvents[event];
    return entries;
}

/// Particles that triggers have met, with their entries. Entries that are no longer about the same particle are left
/// out.
struct FoundParticles
{
    dynamic_array<ParticleRecord> particles{kMemTempAlloc};
    dynamic_array<ParticleTriggerEntry> entries{kMemTempAlloc};
};
FoundParticles FindParticles(ParticleSystem& system, int32_t event)
{
    FoundParticles found;
    const ParticleBuffer& particles = AwaitParticles(system);
    // Both arrays grow together, so the particle and the entry at one index belong to each other.
    // FillColliderData relies on that when it records a start for each entry.
    for (const ParticleTriggerEntry& entry : GetEntries(system, event))
        if (particles.IsCurrent(entry))
        {
            found.particles.push_back(ReadParticle(particles, entry.particleIndex));
            found.entries.push_back(entry);
        }
    return found;
}

using ParticleList = ListResults<ParticleRecord, "particles">;

int32_t FillList(ParticleSystem& system, int32_t event, FoundParticles& found, const ParticleList& list)
{
    const auto count = int32_t(found.particles.size());
    // Pads the particles in place, so the count has to be read first. With 5 entries of which 2
    // are out of date, the list is 5 long and the result is 3.
    found.particles.resize(GetEntries(system, event).size()); // the list is as long as all of them
    list.Fill(found.particles);
    return count;
}

/// Which colliders each particle has met: indices into the first array, from the particle's start in the second on.
struct ScriptingColliderData
{
    ScriptingArrayPtr colliders;
    ScriptingArrayPtr colliderIndices;
    ScriptingArrayPtr particleStarts;
};

void FillColliderData(const ParticleSystem& system, const TriggerModule& trigger, const FoundParticles& found,
                      ScriptingColliderData& data)
{
    // This only warns. The arrays are still stored, with no indices and a start of 0 for each
    // particle.
    if (trigger.colliderQueryMode == kMeetAnyCollider)
        LogWarningObject(system.GetInstanceID(),
                         "Trigger module must enable collider queries in order to retrieve which "
                         "colliders caused each trigger event.");
    dynamic_array<PPtr<Component>> colliders(kMemTempAlloc);
    for (const PPtr<Component>& collider : trigger.primitives)
        if (static_cast<Component*>(collider))
            colliders.push_back(collider);
    dynamic_array<int32_t> indices(kMemTempAlloc), starts(kMemTempAlloc);
    for (const ParticleTriggerEntry& entry : found.entries)
    {
        // A particle's indices run from its own start to the next particle's start, or to the end
        // for the last one. If the first particle met colliders 0 and 2 and the second met
        // collider 1, the indices are 0, 2, 1 and the starts are 0, 2.
        starts.push_back(int32_t(indices.size()));
        if (trigger.colliderQueryMode == kMeetFirstCollider)
            indices.push_back(int32_t(entry.colliders));
        // In this mode the field is a set of bits, one for each collider, so 5 yields 0 and 2. In
        // the mode above it is the index itself.
        for (int32_t i = 0; i < 32 && trigger.colliderQueryMode == kMeetAllColliders; ++i)
            if (entry.colliders >> i & 1)
                indices.push_back(i);
    }
    StoreScriptingReference(&data.colliders, InternalCallDetail::ToScript(colliders));
    StoreScriptingReference(&data.colliderIndices, InternalCallDetail::ToScript(indices));
    StoreScriptingReference(&data.particleStarts, InternalCallDetail::ToScript(starts));
}

void SetParticles(ParticleSystem& system, int32_t event, std::span<const ParticleRecord> records, int32_t offset,
                  int32_t count)
{
    if (uint32_t(event) >= kParticleTriggerEventCount)
        return;
    ParticleBuffer& particles = AwaitParticles(system);
    ParticleSystemManager::Get().WaitForPreviousRendering();
    const dynamic_array<ParticleTriggerEntry>& entries = particles.triggerEvents[event];
    // The flag is off only while the records are written and is put back below. Leaving the loop
    // by break instead of returning makes sure that this happens after an error as well.
    const bool hadInside = std::exchange(particles.hasTriggerInside, false); // they are still where they were
    for (int32_t i = 0; i < std::min(count, int32_t(records.size())); ++i)
    {
        // The sum is made in 64 bits, so a large offset from a script cannot overflow before it is
        // compared with the number of entries.
        const int64_t index = int64_t(offset) + i;
        if (index < 0 || size_t(index) >= entries.size())
        {
            LogError("Assigning trigger particles to the wrong event type!");
            break;
        }
        // Particles may have gone since the event was recorded, so an entry can point past the end
        // of the buffer. Such a record is skipped and the next ones are still written.
        if (entries[size_t(index)].particleIndex < particles.GetCount())
            WriteParticle(particles, entries[size_t(index)].particleIndex, records[size_t(i)]);
    }
    particles.hasTriggerInside = hadInside;
}

int32_t GetTriggerParticles(System system, int32_t event, ParticleList particles)
{
    FoundParticles found = FindParticles(*system, event);
    return FillList(*system, event, found, particles);
}

int32_t GetTriggerParticlesWithData(System system, int32_t event, ParticleList particles, ScriptingColliderData& data)
{
    FoundParticles found = FindParticles(*system, event);
    FillColliderData(*system, system->GetModules().trigger, found, data);
    return FillList(*system, event, found, particles);
}

void BindTriggers()
{
    BindInternalCall(CALL "GetSafeTriggerParticlesSize",
                     [](System system, int32_t event) { return int32_t(GetEntries(*system, event).size()); });
    BindInternalCall<&GetTriggerParticles>(CALL "GetTriggerParticles");
    BindInternalCall<&GetTriggerParticlesWithData>(CALL "GetTriggerParticlesWithData");
    BindInternalCall(CALL "SetTriggerParticles",
                     [](System system, int32_t event, ParticleList particles, int32_t offset, int32_t count)
                     { SetParticles(*system, event, particles.GetElements(), offset, count); });
}
} // namespace

static const ParticleInternalCalls s_Calls(
    []
    {
        BindInternalCall("QuarnEngine.ParticleCollisionEvent::InstanceIDToColliderComponent",
                         [](int32_t instanceID) { return PPtr<Component>(instanceID); });
        BindCollisions();
        BindTriggers();
    });
