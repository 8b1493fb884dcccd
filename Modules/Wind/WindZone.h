#pragma once

#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/Modules/WindModuleInterface.h"

/// Lets trees sway, and carries particles along: see WindZoneMode. Its strength comes and goes. Main thread only.
class WindZone final : public Behaviour, public WindZoneInterface
{
    DECLARE_NATIVE_CLASS(WindZone, Behaviour, 182)
    DECLARE_OBJECT_TRANSFER()

public:
    WindZone(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}

    void Reset() override;
    void AddToManager() override;
    void RemoveFromManager() override { m_Node.Unlink(); }

    bool IsActive() const override;
    uint32_t GetLayerMask() const override;
    Matrix4x4f GetLocalToWorldMatrix() const override;

    /// Stores a setting. Any value is taken as it is.
    template <class T>
    void Set(T WindZoneSettings::*setting, T value)
    {
        if (m_Settings.*setting == value)
            return;
        m_Settings.*setting = value;
        ReportChange();
    }

protected:
    ~WindZone() override = default;

private:
    void ReportChange();

    ListNode<WindZoneInterface> m_Node{this};
};
