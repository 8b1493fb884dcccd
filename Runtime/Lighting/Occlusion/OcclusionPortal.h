#pragma once

#include "Runtime/GameCode/Component.h"
#include "Runtime/Math/Vector3f.h"

/// A door or a window, as the baked occlusion data know it. As long as it is closed, it hides what lies behind it. On a
/// game object that isn't active, it hides nothing. Main thread only.
class OcclusionPortal : public Component
{
    DECLARE_NATIVE_CLASS(OcclusionPortal, Component, 41)
    DECLARE_OBJECT_TRANSFER()

public:
    using Component::Component;

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Deactivate(DeactivateOperation operation) override;

    bool GetOpen() const { return m_Open; }
    void SetOpen(bool isOpen);
    /// Whether one sees through it.
    bool GetEffectiveOpen() const;

    /// Called by the renderer scene with the portal's number in the data that are used, or -1.
    void SetPortalIndex(int32_t index) { m_PortalIndex = index; }

protected:
    ~OcclusionPortal() override = default;

private:
    void UpdateScene(bool isOpen) const;

    int32_t m_PortalIndex = -1;
    bool m_Open = true;
    Vector3f m_Center = Vector3f::kZero;
    Vector3f m_Size = Vector3f::kOne;
};
