#pragma once

#include "Runtime/BaseClasses/ObjectDispatcher.h"

/// A component that has its settings in a struct, with their defaults; `Limit` brings each of them into its range.
///
///     AreaSettings2D settings = area.GetSettings();
///     settings.drag = 2;
///     area.SetSettings(settings);
template <class Base, class SettingsStruct>
class WithSettings2D : public Base
{
public:
    using Settings = SettingsStruct;
    using Base::Base;

    const Settings& GetSettings() const { return m_Settings; }
    void SetSettings(const Settings& settings)
    {
        const Settings old = m_Settings;
        m_Settings = settings;
        if constexpr (!requires { Settings::kMayExceedLimits; })
            m_Settings.Limit();
        ReportObjectChanged(this);
        SettingsChanged(old);
    }

    void CheckConsistency() override
    {
        Base::CheckConsistency();
        m_Settings.Limit();
    }
    void Reset() override
    {
        Base::Reset();
        m_Settings = {};
    }

protected:
    /// Called after a change. Classes override it to update what depends on the settings.
    virtual void SettingsChanged(const Settings& old) {}

    Settings m_Settings;
};

constexpr float kLargestSetting2D = 1000000;

/// Limits a number to the range of the setting. NaN counts as the lowest one.
template <class T>
void LimitSetting2D(T& value, float lowest, float highest = kLargestSetting2D)
{
    value = value > lowest ? value < highest ? value : highest : lowest;
}
