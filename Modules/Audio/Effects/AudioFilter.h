#pragma once

#include "Host/Sound/DSP.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GameCode/Behaviour.h"

/// A component that changes the sound of every source and listener on its game object. Each of these owners gets a unit
/// of its own, which follows the filter's fields, and changes nothing while the filter is disabled.
///
///     if (SoundKit::DSP* dsp = filter.GetOrCreateDSP(*this))
///         group->AddDSP(*dsp);
///
/// The owner gives it back when it releases its own part of the sound system. A filter that is destroyed takes all of
/// them away.
class AudioFilter : public Behaviour
{
    DECLARE_NATIVE_CLASS(AudioFilter, Behaviour, 181)

public:
    void MainThreadCleanup() override { ReleaseDSP(nullptr); }
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void AddToManager() override;
    void RemoveFromManager() override;
    /// Hands the fields to the units.
    void Update() override {}
    /// The time, in seconds, for which the filter is heard after the last sound has ended.
    virtual float GetTailLength() const { return 0.1F; }

    /// The unit of an owner, which is made if need be. Null while there is no sound system.
    SoundKit::DSP* GetOrCreateDSP(const Component& owner);
    SoundKit::DSP* FindDSP(const Component& owner) const;
    /// Releases the unit of an owner. Null stands for all owners.
    void ReleaseDSP(const Component* owner);

    void SetParameter(int32_t index, float value); ///< for all units
    /// Called after a field has changed.
    void ApplyChange();

protected:
    AudioFilter(MemLabelId label, ObjectCreationMode mode, SoundKit::DSPType type)
        : Super(label, mode, true), m_DSPType(type)
    {
    }

private:
    struct OwnedDSP
    {
        const Component* owner; // only compared
        SoundKit::DSP* dsp;
    };

    const SoundKit::DSPType m_DSPType;
    dynamic_array<OwnedDSP> m_DSPs{kMemAudio};
};

/// Collects the units of all filters on the game object of a source or a listener, those of scripts too, in their
/// order.
void CollectFilterDSPs(Component& owner, dynamic_array<SoundKit::DSP*>& units);
/// Gives the units of an owner back to their filters.
void ReleaseFilterDSPs(const Component& owner);
