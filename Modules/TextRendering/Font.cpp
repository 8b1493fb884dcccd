#include "Modules/TextRendering/Font.h"

#include "Modules/TextRendering/FontImpl.h"
#include "Modules/TextRendering/Fonts/FontFaces.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Player/BuiltinResourceManager.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Shaders/Material.h"

#include <algorithm>
#include <cmath>

REGISTER_NATIVE_CLASS(Font, "TextRendering", {.initialize = &InitializeDynamicFonts, .cleanup = &CleanupDynamicFonts},
                      "TextRendering")

static const FastPropertyName s_MainTex("_MainTex");

Font::Font(MemLabelId label, ObjectCreationMode mode)
    : Super(label, mode), m_Impl(NewWithLabel<FontImpl>(label, *this, label))
{
}

void Font::MainThreadCleanup()
{
    DeleteWithLabel(m_Impl, GetMemoryLabel());
    m_Impl = nullptr;
}

template <class TransferFunction>
void Font::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(5);
    transfer.Transfer(m_LineSpacing, "m_LineSpacing");
    transfer.Transfer(m_DefaultMaterial, "m_DefaultMaterial");
    if (transfer.IsVersionEqual(1))
        m_LineSpacing += 1.0F;
    auto fontSize = float(m_FontSize);
    transfer.Transfer(fontSize, "m_FontSize", kMetaHidden);
    if (TransferFunction::kIsReading)
        m_FontSize = std::isfinite(fontSize) ? int32_t(std::clamp(fontSize, -1e6F, 1e6F)) : 0;
    transfer.Transfer(m_Texture, "m_Texture", kMetaHidden);
    transfer.Align();
    m_Impl->Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(Font)

void Font::CheckConsistency()
{
    Super::CheckConsistency();
    m_Impl->CheckConsistency();
}

/// Two fonts can't keep their characters in one texture.
void Font::TakeOwnTexture()
{
    auto* texture = CreateEngineObject<Texture2D>();
    texture->SetName(GetName());
    m_Texture = texture;
    if (const Material* shared = m_DefaultMaterial)
    {
        Material* material = Material::CreateMaterialCopy(*shared, 0);
        material->SetTexture(s_MainTex, texture);
        m_DefaultMaterial = material;
    }
}

void Font::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (mode == kAwakeInstantiated && IsDynamic())
        TakeOwnTexture();
    m_Impl->AwakeFromLoad(mode);
}

void Font::Reset()
{
    Super::Reset();
    m_LineSpacing = 0.1F;
    m_DefaultMaterial = {};
    m_Impl->Reset();
}

bool Font::IsDynamic() const
{
    return m_Impl->IsDynamic();
}

bool Font::HasCharacter(uint32_t character)
{
    constexpr uint32_t kFirstPrintable = 32;
    return IsDynamic() ? character >= kFirstPrintable : m_Impl->HasCharacterInTexture(character, 0, kFontStyleNormal);
}

Texture* Font::GetTexture() const
{
    if (Texture* texture = m_Texture)
        return texture;
    const Material* material = m_DefaultMaterial;
    return material ? material->GetTexture(s_MainTex) : nullptr;
}

float Font::GetAscent() const
{
    return m_Impl->GetAscent();
}

Font* GetBuiltinFont()
{
    return GetBuiltinResourceManager().GetResource<Font>("LegacyRuntime.ttf");
}
