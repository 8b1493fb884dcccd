#pragma once

#include "Modules/Audio/Source/AudioBehaviour.h"
#include "Runtime/Math/Matrix4x4f.h"

/// The ears of the player: all that plays in the world is heard from where this component is. The filters on its game
/// object change everything that is heard.
///
/// Of several, the one that was enabled last hears: see AudioManager::GetListener.
class AudioListener final : public AudioBehaviour
{
    DECLARE_NATIVE_CLASS(AudioListener, AudioBehaviour, 81)
    DECLARE_OBJECT_TRANSFER()

public:
    AudioListener(MemLabelId label, ObjectCreationMode mode) : Super(label, mode) {}
    static void InitializeClass();

    void AddToManager() override;
    void RemoveFromManager() override;
    void Update() override;
    void FixedUpdate() override;

    /// Puts the units of all filters on the game object into the mix.
    void ApplyFilters();

    // These are as of the last update.
    const Vector3f& GetPosition() const { return m_Position; }
    const Vector3f& GetVelocity() const { return GetMeasuredVelocity(); }
    const Matrix4x4f& GetWorldToLocalMatrix() const { return m_WorldToLocal; }
    /// How far its game object has moved since then.
    Vector3f GetWaySinceUpdate() const;

    ListNode<AudioListener>& GetListNode() { return m_ManagerNode; }

private:
    void UpdatePlace();

    Vector3f m_Position = Vector3f(0, 0, 0);
    Matrix4x4f m_WorldToLocal = Matrix4x4f::identity;
    ListNode<AudioListener> m_ManagerNode{this};
};
