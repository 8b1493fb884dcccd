#pragma once

#include "Modules/TextRendering/Font.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/String.h"
#include "Runtime/GameCode/Component.h"
#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Vector2f.h"

class CachedText;
class Mesh;

/// A text in the scene. It becomes a mesh, with a part for each of the text's materials, which the MeshRenderer beside
/// it draws. Every change rebuilds the mesh:
///
///     textMesh.SetText("Exit");
///     textMesh.SetCharacterSize(0.1F);
class TextMesh : public Component
{
    DECLARE_NATIVE_CLASS(TextMesh, Component, 102)
    DECLARE_OBJECT_TRANSFER()

public:
    TextMesh(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Reset() override;

    /// The built-in font, when it has none.
    Font* GetFont() const;
    void SetFont(PPtr<Font> font) { Set(m_Font, font); }
    const core::string& GetText() const { return m_Text; }
    void SetText(const core::string& text) { Set(m_Text, text); }
    int32_t GetFontSize() const { return m_FontSize; }
    void SetFontSize(int32_t size) { Set(m_FontSize, size); }
    int32_t GetFontStyle() const { return m_FontStyle; }
    void SetFontStyle(int32_t style) { Set(m_FontStyle, style); }
    float GetOffsetZ() const { return m_OffsetZ; }
    void SetOffsetZ(float offset) { Set(m_OffsetZ, offset); }
    int32_t GetAlignment() const { return m_Alignment; }
    void SetAlignment(int32_t alignment) { Set(m_Alignment, int16_t(alignment)); }
    int32_t GetAnchor() const { return m_Anchor; }
    void SetAnchor(int32_t anchor) { Set(m_Anchor, int16_t(anchor)); }
    float GetCharacterSize() const { return m_CharacterSize; }
    void SetCharacterSize(float size) { Set(m_CharacterSize, size); }
    float GetLineSpacing() const { return m_LineSpacing; }
    void SetLineSpacing(float spacing) { Set(m_LineSpacing, spacing); }
    float GetTabSize() const { return m_TabSize; }
    void SetTabSize(float size) { Set(m_TabSize, size); }
    bool GetRichText() const { return m_RichText; }
    void SetRichText(bool richText) { Set(m_RichText, richText); }
    ColorRGBA32 GetColor() const { return m_Color; }
    void SetColor(const ColorRGBA32& color) { Set(m_Color, color); }

    void UpdateMesh();
    /// Called when letters lie elsewhere in the texture of a font. Null stands for all fonts.
    void OnFontRebuilt(const Font* font);
    /// Makes the mesh again if the texture with its letters was destroyed.
    void RestoreLostLetters();

    static void InitializeClass();

private:
    template <class T>
    void Set(T& field, const T& value)
    {
        if (!(field == value))
        {
            field = value;
            ++m_ChangeCount;
            UpdateMesh();
        }
        ReportObjectChanged(this);
    }
    void SetupMeshRenderer();
    Mesh& GetOrCreateMesh();
    void FillMesh(Mesh& mesh, const CachedText& text, float scale, const Vector2f& offset) const;

    core::string m_Text;
    PPtr<Font> m_Font;
    float m_OffsetZ = 0.0F;
    int16_t m_Alignment = 0;
    int16_t m_Anchor = 0;
    float m_CharacterSize = 1.0F;
    float m_LineSpacing = 1.0F;
    float m_TabSize = 4.0F;
    int32_t m_FontSize = 0;
    int32_t m_FontStyle = 0;
    ColorRGBA32 m_Color = {255, 255, 255, 255};
    bool m_RichText = true;
    uint32_t m_ChangeCount = 0;
    PPtr<Mesh> m_Mesh;                        // ours
    TextureID m_LetterTexture = kNoTextureID; // of a dynamic font
};
