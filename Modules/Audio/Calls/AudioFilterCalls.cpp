/*
 * Exposes the reverb zone and the audio filters to scripts, for the most part by binding
 * properties straight to their fields. A pointer to the field is a template argument, from which
 * the owner and value types are worked out, so one line per property is enough. Reading returns
 * the field; writing stores it and then calls ApplyChange on the object. The reverb presets, the
 * low-pass cutoff and the low-pass curve go through methods of their class instead.
 */
#include "Modules/Audio/Calls/AudioCalls.h"
#include "Modules/Audio/Effects/AudioFilters.h"
#include "Modules/Audio/Effects/AudioLowPassFilter.h"
#include "Modules/Audio/Effects/AudioReverbFilter.h"
#include "Modules/Audio/Effects/AudioReverbZone.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Logging/LogEntry.h"

#define ZONE "QuarnEngine.AudioReverbZone"
#define LOW_PASS "QuarnEngine.AudioLowPassFilter"
#define REVERB "QuarnEngine.AudioReverbFilter"

namespace
{
// Left undefined, so that a template argument which is no pointer to a member fails to compile.
template <class T>
struct FieldOf;
// Splits the type of a member pointer: for float Owner::*, Class is Owner and Type is float.
template <class Owner, class Value>
struct FieldOf<Value Owner::*>
{
    using Class = Owner;
    using Type = Value;
};

/// The field of a filter, or of a zone's properties; the rest hears of changes.
template <auto kField, class Self = typename FieldOf<decltype(kField)>::Class>
void BindField(const char* className, const char* property)
{
    using Value = typename FieldOf<decltype(kField)>::Type;
    // The lambdas are template arguments themselves and capture nothing; kField reaches them as a
    // constant. Self defaults to the class that declares the field. For an inherited field that is
    // the base, even when it is written as &Derived::field, so Self must then be named.
    BindProperty<[](Self& self) { return self.*kField; },
                 [](Self& self, Value value)
                 {
                     // Stored before ApplyChange, which can then read the new value from the
                     // object. The old value is not compared, so writing the same value again
                     // still applies the change.
                     self.*kField = value;
                     self.ApplyChange();
                 }>(className, property);
}
// The field belongs to the zone's properties and not to the zone, so FieldOf supplies the value
// type alone. The object is fixed to AudioReverbZone, as that is what the script holds and what
// has ApplyChange.
template <auto kField>
void BindZoneProperty(const char* property)
{
    using Value = typename FieldOf<decltype(kField)>::Type;
    BindProperty<[](AudioReverbZone& self) { return self.m_Properties.*kField; },
                 [](AudioReverbZone& self, Value value)
                 {
                     self.m_Properties.*kField = value;
                     self.ApplyChange();
                 }>(ZONE, property);
}

void BindReverbZone()
{
    using Properties = SoundKit::ReverbProperties;
    BindField<&AudioReverbZone::m_MinDistance>(ZONE, "minDistance");
    BindField<&AudioReverbZone::m_MaxDistance>(ZONE, "maxDistance");
    // Goes through the zone's own methods, so its setter decides what choosing a preset changes.
    BindProperty<&AudioReverbZone::GetReverbPreset, &AudioReverbZone::SetReverbPreset>(ZONE, "reverbPreset");
    BindZoneProperty<&Properties::room>("room");
    BindZoneProperty<&Properties::roomHF>("roomHF");
    BindZoneProperty<&Properties::roomLF>("roomLF");
    BindZoneProperty<&Properties::decayTime>("decayTime");
    BindZoneProperty<&Properties::decayHFRatio>("decayHFRatio");
    BindZoneProperty<&Properties::reflections>("reflections");
    BindZoneProperty<&Properties::reflectionsDelay>("reflectionsDelay");
    BindZoneProperty<&Properties::reverb>("reverb");
    BindZoneProperty<&Properties::reverbDelay>("reverbDelay");
    // The capitals are part of the script's name. The reverb filter spells its two properties
    // hfReference and lfReference, so the strings cannot be copied from one class to the other.
    BindZoneProperty<&Properties::hfReference>("HFReference");
    BindZoneProperty<&Properties::lfReference>("LFReference");
    BindZoneProperty<&Properties::diffusion>("diffusion");
    BindZoneProperty<&Properties::density>("density");
}

// An empty curve leaves the filter's present curve in place. That case is logged against the
// filter and raises no exception from here, so the script carries on after it. A curve with a
// single key is accepted.
void SetCustomLowpassLevelCurve(AudioLowPassFilter& self, Required<AnimationCurve, "value"> curve)
{
    if (curve->GetKeyCount() == 0)
        LogErrorObject(
            self.GetInstanceID(),
            "AudioLowPassFilter.customCutoffCurve must be passed an AnimationCurve with at least 1 element.");
    else
        self.SetCustomLowpassLevelCurve(*curve);
}

void BindLowPassFilter()
{
    // The cutoff uses the filter's methods, so a write from a script does not store the field
    // directly as BindField would.
    BindProperty<&AudioLowPassFilter::GetCutoffFrequency, &AudioLowPassFilter::SetCutoffFrequency>(LOW_PASS,
                                                                                                   "cutoffFrequency");
    BindField<&AudioLowPassFilter::m_LowpassResonanceQ>(LOW_PASS, "lowpassResonanceQ");
    // The curve is bound as two methods and not as a property. Reading goes straight to the
    // filter, while writing goes through the check for keys above.
    BindInternalCall<&AudioLowPassFilter::GetCustomLowpassLevelCurve>(LOW_PASS "::GetCustomLowpassLevelCurveCopy");
    BindInternalCall<&SetCustomLowpassLevelCurve>(LOW_PASS "::SetCustomLowpassLevelCurveHelper");
}

// Every property in here is a plain field, so a write takes effect through the ApplyChange call in
// BindField. A new filter bound this way needs an ApplyChange method of its own or from a base.
void BindSimpleFilters()
{
    constexpr char kHighPass[] = "QuarnEngine.AudioHighPassFilter";
    BindField<&AudioHighPassFilter::m_CutoffFrequency>(kHighPass, "cutoffFrequency");
    BindField<&AudioHighPassFilter::m_HighpassResonanceQ>(kHighPass, "highpassResonanceQ");

    BindField<&AudioDistortionFilter::m_DistortionLevel>("QuarnEngine.AudioDistortionFilter", "distortionLevel");

    constexpr char kEcho[] = "QuarnEngine.AudioEchoFilter";
    BindField<&AudioEchoFilter::m_Delay>(kEcho, "delay");
    BindField<&AudioEchoFilter::m_DecayRatio>(kEcho, "decayRatio");
    BindField<&AudioEchoFilter::m_DryMix>(kEcho, "dryMix");
    BindField<&AudioEchoFilter::m_WetMix>(kEcho, "wetMix");

    constexpr char kChorus[] = "QuarnEngine.AudioChorusFilter";
    BindField<&AudioChorusFilter::m_DryMix>(kChorus, "dryMix");
    BindField<&AudioChorusFilter::m_WetMix1>(kChorus, "wetMix1");
    BindField<&AudioChorusFilter::m_WetMix2>(kChorus, "wetMix2");
    BindField<&AudioChorusFilter::m_WetMix3>(kChorus, "wetMix3");
    BindField<&AudioChorusFilter::m_Delay>(kChorus, "delay");
    BindField<&AudioChorusFilter::m_Rate>(kChorus, "rate");
    BindField<&AudioChorusFilter::m_Depth>(kChorus, "depth");
}

void BindReverbFilter()
{
    // Bound to methods, unlike the fields that follow, whose setters store one value and apply it.
    BindProperty<&AudioReverbFilter::GetReverbPreset, &AudioReverbFilter::SetReverbPreset>(REVERB, "reverbPreset");
    BindField<&AudioReverbFilter::m_DryLevel>(REVERB, "dryLevel");
    BindField<&AudioReverbFilter::m_Room>(REVERB, "room");
    BindField<&AudioReverbFilter::m_RoomHF>(REVERB, "roomHF");
    BindField<&AudioReverbFilter::m_RoomLF>(REVERB, "roomLF");
    BindField<&AudioReverbFilter::m_DecayTime>(REVERB, "decayTime");
    BindField<&AudioReverbFilter::m_DecayHFRatio>(REVERB, "decayHFRatio");
    BindField<&AudioReverbFilter::m_ReflectionsLevel>(REVERB, "reflectionsLevel");
    BindField<&AudioReverbFilter::m_ReflectionsDelay>(REVERB, "reflectionsDelay");
    BindField<&AudioReverbFilter::m_ReverbLevel>(REVERB, "reverbLevel");
    BindField<&AudioReverbFilter::m_ReverbDelay>(REVERB, "reverbDelay");
    BindField<&AudioReverbFilter::m_Diffusion>(REVERB, "diffusion");
    BindField<&AudioReverbFilter::m_Density>(REVERB, "density");
    BindField<&AudioReverbFilter::m_HFReference>(REVERB, "hfReference");
    BindField<&AudioReverbFilter::m_LFReference>(REVERB, "lfReference");
}
} // namespace

// The groups share no class, so they do not depend on one another's order.
void BindAudioFilterCalls()
{
    BindReverbZone();
    BindLowPassFilter();
    BindSimpleFilters();
    BindReverbFilter();
}
