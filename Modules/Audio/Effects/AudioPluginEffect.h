#pragma once

#include "Host/Sound/DSP.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/GfxDevice/SharedObject.h"

#include <atomic>
#include <memory>

/// Describes a parameter of an effect for native plug-ins.
struct AudioEffectParameterDefinition
{
    char name[16];
    char unit[16];
    const char* description;
    float minimum;
    float maximum;
    float initial;
    float displayScale;
    float displayExponent;
};
static_assert(sizeof(AudioEffectParameterDefinition) == 64);

struct AudioEffectState;

enum AudioEffectFlags : uint32_t
{
    kEffectIsSideChainTarget = 1,
    kEffectIsSpatializer = 2,
    kEffectIsAmbisonicDecoder = 4,
    kEffectAppliesDistanceAttenuation = 8,
    kEffectNeedsSpatializerData = 16
};

/// An effect, as native plug-ins describe it. Every function may be missing; they return 0 when all is well.
struct AudioEffectDefinition
{
    uint32_t reserved[5] = {};
    uint32_t parameterCount = 0;
    uint32_t flags = 0; ///< AudioEffectFlags
    uint32_t reservedFlags = 0;
    char name[32] = {};
    int32_t (*create)(AudioEffectState* state) = nullptr;
    int32_t (*release)(AudioEffectState* state) = nullptr;
    int32_t (*reset)(AudioEffectState* state) = nullptr;
    int32_t (*process)(AudioEffectState* state, float* input, float* output, uint32_t length, int32_t inputChannels,
                       int32_t outputChannels) = nullptr;
    int32_t (*setPosition)(AudioEffectState* state, uint32_t position) = nullptr;
    const AudioEffectParameterDefinition* parameters = nullptr;
    int32_t (*setFloatParameter)(AudioEffectState* state, int32_t index, float value) = nullptr;
    int32_t (*getFloatParameter)(AudioEffectState* state, int32_t index, float* value, char* text) = nullptr;
    int32_t (*getFloatBuffer)(AudioEffectState* state, const char* name, float* buffer, int32_t count) = nullptr;
};
static_assert(sizeof(AudioEffectDefinition) == 136);

/// The clock of the mix, as effects see it. There is one for the process; it goes on when the sound system restarts.
struct AudioMixClock
{
    static AudioMixClock& Get();

    std::atomic<uint64_t> currentTick{0}; ///< sample frames mixed; the mixer thread's
    std::atomic<uint32_t> flags{1};       ///< bit 0 always, bit 1 while the player pauses
    std::atomic<uint32_t> sampleRate{0};
    std::atomic<uint32_t> dspBufferSize{0};
};

/// Tells a spatializer where its sound is. The source updates it in each frame: see SetAudioEffectPlace.
struct AudioSpatializerData
{
    using DistanceAttenuation = int32_t (*)(AudioEffectState* state, float distance, float attenuation, float* out);

    float listenerMatrix[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}; ///< world to listener
    float sourceMatrix[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};   ///< source to world
    float spatialBlend = 0;
    float reverbZoneMix = 0;
    float spread = 0;
    float stereoPan = 0;
    DistanceAttenuation distanceAttenuation = nullptr; ///< null unless the effect sets it
    float minDistance = 0;
    float maxDistance = 0;
};
static_assert(sizeof(AudioSpatializerData) == 160);

/// Tells an ambisonic decoder where its sound is.
struct AudioAmbisonicData : AudioSpatializerData
{
    float volume = 0;
    int32_t outputChannelCount = 0;
};

/// The argument of an effect's functions. The layout is part of the plug-in interface.
struct AudioEffectState
{
    uint32_t structSize = sizeof(AudioEffectState);
    uint32_t sampleRate = 0;
    uint64_t currentTick = 0;
    uint64_t previousTick = 0; ///< when it last ran
    float* sideChainBuffer = nullptr;
    void* effectData = nullptr; ///< the effect's own
    uint32_t flags = 0;
    AudioMixClock* mixClock = nullptr;
    AudioSpatializerData* spatializerData = nullptr;
    uint32_t dspBufferSize = 0;
    uint32_t hostApiVersion = 0x10402;
    AudioAmbisonicData* ambisonicData = nullptr;
};
static_assert(sizeof(AudioEffectState) == 80);

/// A copy of an effect's definition, which its units share. It lives as long as one of them, or an entry.
class AudioPluginEffectRecord final : public SharedObject
{
public:
    /// Makes a record with one reference, which is the caller's.
    static AudioPluginEffectRecord* FromDefinition(const AudioEffectDefinition& definition);

    AudioPluginEffectRecord(MemLabelId label, const AudioEffectDefinition& definition);

    const AudioEffectDefinition& GetDefinition() const { return m_Definition; }
    const SoundKit::DSPDescription& GetDescription() const { return m_Description; }

private:
    ~AudioPluginEffectRecord() override = default;

    AudioEffectDefinition m_Definition; // names and parameters are copies
    SoundKit::DSPDescription m_Description;
    std::unique_ptr<AudioEffectParameterDefinition[]> m_Parameters;
    std::unique_ptr<SoundKit::DSPParameter[]> m_KitParameters;
    dynamic_array<core::string> m_Descriptions;
};

/// The data that a unit's functions find in their state.
struct AudioEffectData
{
    void* effectData = nullptr;
    float* sideChainBuffer = nullptr;
    bool isAmbisonicDecoder = false;
};

/// An effect that units can be made of: a plug-in's, the engine's own, or one of the sound kit.
///
///     AudioPluginEffectEntry effect(definition);
///     SoundKit::DSP* fader = effect.CreateDSP(system, {.effectData = &record});
struct AudioPluginEffectEntry
{
    explicit AudioPluginEffectEntry(const AudioEffectDefinition& definition) { SetDefinition(definition); }
    explicit AudioPluginEffectEntry(SoundKit::DSPType type) : builtInType(type) {}
    void SetDefinition(const AudioEffectDefinition& definition);
    void Clear() { record = {}; }

    /// Makes a unit, which belongs to the caller. Returns null when the effect refuses.
    SoundKit::DSP* CreateDSP(SoundKit::System& system, const AudioEffectData& data = {}) const;

    SharedObjectRef<AudioPluginEffectRecord> record; ///< none for effects of the kit
    uint32_t builtInType = 0;                        ///< a SoundKit::DSPType; 0: by the record
    bool isFound = true;
};

/// The definition of a unit that CreateDSP has made by a record. Null for those of the kit.
const AudioEffectDefinition* GetAudioEffectDefinition(const SoundKit::DSP& unit);
/// Tells the plug-in whether anybody hears the mixer's group that it is in. Does nothing for units of the kit.
void SetAudioEffectMuted(const SoundKit::DSP& unit, bool isMuted);
/// Tells a spatializer or an ambisonic decoder where its sound is. The plug-in sees all of it from its next block on.
void SetAudioEffectPlace(const SoundKit::DSP& unit, const AudioAmbisonicData& place);
/// Lets the plug-in replace how loud its sound is at a distance, if it wants to.
float AskForDistanceGain(const SoundKit::DSP& unit, float distance, float gain);

/// Lists the effects of the loaded plug-ins whose flags share a bit with the mask.
void GetAudioPluginEffectsWithFlags(dynamic_array<AudioPluginEffectEntry*>& effects, uint32_t flagMask);
