#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Float4.h"

class ParticleSystem;
class ParticleSystemUpdateContext;

enum class SubEmitterType : int32_t
{
    kBirth, ///< at its birth, and as long as it lives
    kCollision,
    kDeath, ///< once its trail has gone, too
    kTrigger,
    kManual
};
constexpr int kSubEmitterTypeCount = 5;

/// The properties that new particles take from the one from which they come.
enum SubEmitterProperties : uint32_t
{
    kInheritNothing = 0,
    kInheritColor = 1,
    kInheritSize = 2,
    kInheritRotation = 4,
    kInheritLifetime = 8,
    kInheritDuration = 16
};

struct SubEmitterData
{
    static const char* GetTypeString() { return "SubEmitterData"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    PPtr<ParticleSystem> emitter;
    SubEmitterType type = SubEmitterType::kBirth;
    uint32_t properties = kInheritNothing;
    float emitProbability = 1;
};

struct SubSettings
{
    bool enabled = false;
    dynamic_array<SubEmitterData> subEmitters{kMemParticles};
};

/// Has other systems emit where something happens to a particle. Scripts know it as SubEmittersModule.
class SubModule final : public ParticleSystemModule<SubModule, SubSettings>
{
public:
    static const char* GetTypeString() { return "SubModule"; }
    static constexpr int16_t kVersion = 2;
    template <class TransferFunction>
    void ReadOldLayout(TransferFunction& transfer);

    /// The number of sub-emitters. It is 0, too, when the only entry keeps the place for a system that isn't there.
    size_t GetSubEmittersCount() const;
    /// The sub-emitters whose game objects are switched on, each once for every type; by type, then by instance ID.
    /// None while the module is off.
    dynamic_array<SubEmitterData> CollectSubEmitters() const;
    /// Emits the particles that are due while others live. `steps` has a time step for each lane of a group.
    static void ProcessBirthSubEmitters(ParticleSystemUpdateContext& context, size_t first, size_t end, Float4 steps);
};
