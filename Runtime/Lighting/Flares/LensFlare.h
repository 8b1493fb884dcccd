#pragma once

#include "Runtime/BaseClasses/BitField.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/Math/ColorRGBAf.h"

class Flare;

/// Shines into the lenses of cameras that have a FlareLayer, without lighting anything.
class LensFlare : public Behaviour
{
    DECLARE_NATIVE_CLASS(LensFlare, Behaviour, 123)
    DECLARE_OBJECT_TRANSFER()

public:
    LensFlare(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}

    void Reset() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void AddToManager() override;
    void RemoveFromManager() override;

    float GetBrightness() const { return m_Brightness; }
    void SetBrightness(float brightness) { Set(m_Brightness, brightness); }
    float GetFadeSpeed() const { return m_FadeSpeed; }
    void SetFadeSpeed(float speed) { Set(m_FadeSpeed, speed); }
    const ColorRGBAf& GetColor() const { return m_Color; }
    void SetColor(const ColorRGBAf& color) { Set(m_Color, color); }
    PPtr<Flare> GetFlare() const { return m_Flare; }
    void SetFlare(PPtr<Flare> flare) { Set(m_Flare, flare); }

protected:
    ~LensFlare() override = default;

private:
    template <class T>
    void Set(T& setting, const T& value)
    {
        setting = value;
        Changed();
    }
    void Changed();

    PPtr<Flare> m_Flare;
    ColorRGBAf m_Color = ColorRGBAf(1, 1, 1, 0);
    float m_Brightness = 1;
    float m_FadeSpeed = 3;
    BitField m_IgnoreLayers = {6}; ///< what is there does not hide it
    bool m_Directional = false;    ///< infinitely far away, opposite to where the transform looks
};
