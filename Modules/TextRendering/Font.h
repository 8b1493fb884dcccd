#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"

class FontImpl;
class Material;
class Texture;

/// These are bits: text that is bold and italic has both.
enum FontStyle : int32_t
{
    kFontStyleNormal = 0,
    kFontStyleBold = 1,
    kFontStyleItalic = 2,
};

constexpr int32_t kMaxFontSize = 500; ///< larger texts are drawn at this size, and then enlarged

/// How characters look, and where they lie in the font's texture. There are two kinds:
///
/// - a static font is a finished sheet: its texture has all its characters, in one size;
/// - a dynamic font has the bytes of a font file, or the names of fonts that the system has. Its characters come into
///   the texture when a text needs them, in any size and style.
///
/// Both answer the same questions: see FontImpl, which has them. Main thread only.
class Font : public NamedObject
{
    DECLARE_NATIVE_CLASS(Font, NamedObject, 128)
    DECLARE_OBJECT_TRANSFER()

public:
    Font(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void CheckConsistency() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Reset() override;

    FontImpl& GetImpl() { return *m_Impl; }
    const FontImpl& GetImpl() const { return *m_Impl; }

    bool IsDynamic() const;
    /// Says whether the font can show a character. A dynamic font shows all but control characters, if need be through
    /// another font.
    bool HasCharacter(uint32_t character);

    /// Returns the font's own texture, or else its material's, or else null.
    Texture* GetTexture() const;
    void SetTexture(PPtr<Texture> texture) { m_Texture = texture; }
    PPtr<Material> GetDefaultMaterial() const { return m_DefaultMaterial; }
    void SetDefaultMaterial(PPtr<Material> material) { m_DefaultMaterial = material; }

    int32_t GetFontSize() const { return m_FontSize; }
    void SetFontSize(int32_t size) { m_FontSize = size; }
    /// Returns the distance from one line to the next, in pixels at the font's own size. The ascent is measured in the
    /// same way.
    float GetLineSpacing() const { return m_LineSpacing; }
    void SetLineSpacing(float spacing) { m_LineSpacing = spacing; }
    float GetAscent() const;

private:
    void TakeOwnTexture();

    float m_LineSpacing = 0.1F;
    int32_t m_FontSize = 0;
    PPtr<Material> m_DefaultMaterial;
    PPtr<Texture> m_Texture;
    FontImpl* m_Impl;
};

/// Returns the font that stands in for every missing one, or null if the player's own resources lack it.
Font* GetBuiltinFont();
