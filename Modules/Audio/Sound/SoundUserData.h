#pragma once

#include <cstdint>

/// What the sound kit keeps for its callers, so that its functions find the engine's object again:
///
///     if (auto* instance = SoundUserData<SoundHandle::Instance>::GetOwner(sound.GetUserData()))
///
/// The kit's objects may belong to others, whose data begins with another tag.
template <class T>
class SoundUserData
{
public:
    explicit SoundUserData(T& owner) : m_Owner(&owner) {}

    static T* GetOwner(void* userData)
    {
        const auto* data = static_cast<const SoundUserData*>(userData);
        return data && data->m_Tag == &s_Tag ? data->m_Owner : nullptr;
    }

private:
    static inline const char s_Tag = 0; // only its address counts

    const void* m_Tag = &s_Tag;
    T* m_Owner;
};
