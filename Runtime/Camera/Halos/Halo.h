#pragma once

#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/Math/ColorRGBA32.h"

/// Surrounds its game object with a soft glow.
class Halo : public Behaviour
{
    DECLARE_NATIVE_CLASS(Halo, Behaviour, 122)
    DECLARE_OBJECT_TRANSFER()

public:
    Halo(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}

    void Reset() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void AddToManager() override;
    void RemoveFromManager() override;

protected:
    ~Halo() override = default;

private:
    ColorRGBA32 m_Color = {128, 128, 128, 255};
    float m_Size = 5.0F; ///< how far it reaches
};
