#pragma once

#include "Runtime/GameCode/Component.h"
#include "Runtime/Math/Vector3f.h"

/// The box in which the author wanted occlusion data. It was for the baking: the game only knows that it is there.
class OcclusionArea : public Component
{
    DECLARE_NATIVE_CLASS(OcclusionArea, Component, 192)
    DECLARE_OBJECT_TRANSFER()

public:
    using Component::Component;

    void Reset() override;

    const Vector3f& GetSize() const { return m_Size; }
    void SetSize(const Vector3f& size);
    const Vector3f& GetCenter() const { return m_Center; }
    void SetCenter(const Vector3f& center);

protected:
    ~OcclusionArea() override = default;

private:
    Vector3f m_Size = Vector3f::kOne;
    Vector3f m_Center = Vector3f::kZero;
    bool m_IsViewVolume = true; ///< cameras may be in it
};
