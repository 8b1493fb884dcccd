#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Rectf.h"

class Texture;

/// One of the pictures of a lens flare.
struct FlareElement
{
    static const char* GetTypeString() { return "FlareElement"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    uint32_t m_ImageIndex; ///< in the texture
    float m_Position;      ///< 0: at the light, 1: in the middle of the view, 2: as far behind it
    float m_Size;
    ColorRGBAf m_Color;
    bool m_UseLightColor;
    bool m_Rotate; ///< it points to the middle
    bool m_Zoom;   ///< it is as large as the light is bright
    bool m_Fade = true;
};

/// The reflections of a bright light in a lens: a row of small pictures, from the light through the middle of the view.
class Flare : public NamedObject
{
    DECLARE_NATIVE_CLASS(Flare, NamedObject, 121)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;

    void Reset() override;

    const dynamic_array<FlareElement>& GetElements() const { return m_Elements; }
    Texture* GetTexture() const; ///< may be null
    bool GetUseFog() const { return m_UseFog; }
    /// The element's part of the texture, from (0, 0), its first row, to (1, 1). Leaves out its edge, where other
    /// images would shine through.
    Rectf GetImageRect(uint32_t index, const Vector2f& edge) const;

protected:
    ~Flare() override = default;

private:
    dynamic_array<FlareElement> m_Elements;
    PPtr<Texture> m_FlareTexture;
    int32_t m_TextureLayout = 0; ///< how it is divided into images: 0 and 1 are special patterns, others grids
    bool m_UseFog = true;
};
