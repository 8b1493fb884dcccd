#pragma once

#include "Runtime/GameCode/BehaviourManager.h"
#include "Runtime/GameCode/Component.h"

/// A component with an enabled switch that runs every frame. While it is enabled and its game object active, it is
/// registered with the behaviour managers that its class chooses.
class Behaviour : public Component
{
    DECLARE_NATIVE_CLASS(Behaviour, Component, 8)
    DECLARE_OBJECT_TRANSFER()

public:
    Behaviour(MemLabelId label, ObjectCreationMode mode, bool enabled = false)
        : Component(label, mode), m_Enabled(enabled)
    {
    }

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Deactivate(DeactivateOperation operation) override;
    bool HasEnabledFlag() const override { return true; }
    bool GetEnabled() const override { return m_Enabled; }
    void SetEnabled(bool enabled) override;

    // The order of the virtual operations is part of the engine's interface.
    virtual void Update() {}
    virtual void FixedUpdate() {}
    virtual void LateUpdate() {}
    virtual void AddToManager() = 0;
    virtual void RemoveFromManager() = 0;

    bool IsAddedToManager() const { return m_IsAdded; }

private:
    void UpdateRegistration(bool shouldBeAdded);

    uint8_t m_Enabled;
    bool m_IsAdded = false;
};
