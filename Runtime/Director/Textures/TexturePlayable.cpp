#include "Runtime/Director/Textures/TexturePlayable.h"

#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Mono/CoreScriptingClasses.h"

Object* TexturePlayable::GetOutputObject()
{
    return GetOutputTexture();
}

bool TexturePlayable::IsOfType(ScriptingClassPtr type) const
{
    return type == GetCoreScriptingClasses().Playable || Playable::IsOfType(type);
}

void TexturePlayable::OnDestroy()
{
    ReleaseOutputTexture();
    Playable::OnDestroy();
}

RenderTexture* TexturePlayable::GetOutputTexture(const Playable& playable)
{
    return playable.GetKind() == kPlayableTexture ? static_cast<const TexturePlayable&>(playable).GetOutputTexture()
                                                  : nullptr;
}

RenderTexture* TexturePlayable::GetOrCreateOutputTexture(int32_t width, int32_t height)
{
    if (width < 1 || height < 1)
        return nullptr;
    RenderTexture* texture = m_OutputTexture;
    if (texture && texture->GetDataWidth() == width && texture->GetDataHeight() == height)
        return texture;
    ReleaseOutputTexture();
    texture = RenderBufferManager::Get()->GetTempBuffer(width, height, kFormatNone,
                                                        GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatLDR));
    m_OutputTexture = texture;
    return texture;
}

void TexturePlayable::ReleaseOutputTexture()
{
    RenderTexture* texture = m_OutputTexture;
    m_OutputTexture = {};
    if (RenderBufferManager* buffers = RenderBufferManager::Get())
        buffers->ReleaseTempBuffer(texture);
}
