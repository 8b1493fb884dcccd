#pragma once

#include "Modules/ParticleSystem/MinMaxCurve.h"

#include <tuple>

class AnimationPropertyBindingTable;

/// One side of what a particle system does: its bounces, its trails. Each system has all modules; most are switched
/// off. A module adds to its settings what it does with them:
///
///     struct WindSettings
///     {
///         bool enabled = false;
///         MinMaxCurve strength{1};
///     };
///     class WindModule final : public ParticleSystemModule<WindModule, WindSettings> { ... };
///
/// Its source file tells what files, scripts and animations call the settings: see ParticleSettings.h.
///
/// Settings change on the main thread, after the system's job has ended; kernels only read them, on the job's thread.
template <class Module, class Settings>
class ParticleSystemModule : public Settings
{
public:
    using SettingsType = Settings;

    static constexpr int16_t kVersion = 1;          ///< of the stored form. Later ones have a ReadOldLayout.
    static constexpr bool kIsDrawn = false;         ///< whether geometry jobs read the settings, too
    static constexpr bool kKeepsSameValues = false; ///< whether a script that sets what is there changes nothing

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);
    static void BindCalls();
    static void AddAnimatedSettings(AnimationPropertyBindingTable& table);

    /// Restores the default settings. What belongs to a running simulation stays.
    void Reset() { static_cast<Settings&>(*this) = Settings(); }

protected:
    /// Restores the default settings, except for these.
    template <class... Kept>
    void ResetAllBut(Kept&... kept)
    {
        const std::tuple<Kept...> values(kept...);
        static_cast<Settings&>(*this) = Settings();
        std::tie(kept...) = values;
    }
};

/// Maps a range to numbers from 0 at its start to 1 at its end, and on beyond them.
struct RangeToScaleOffset
{
    explicit RangeToScaleOffset(const Vector2f& range)
        : scale(__builtin_fabsf(range.y - range.x) > 1e-9F ? 1 / (range.y - range.x) : range.x)
        , offset(-range.x * scale)
    {
    }

    template <class T>
    T operator()(T value) const
    {
        return value * scale + offset;
    }

    float scale;
    float offset;
};
