#include "Modules/Video/Player/VideoClip.h"

#include "Modules/Video/Frames/VideoShaders.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Shaders/Shader.h"

REGISTER_NATIVE_CLASS(VideoClip, "Video")

template <class TransferFunction>
void VideoClip::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_OriginalPath, "m_OriginalPath", kMetaHidden);
    transfer.Transfer(m_ProxyWidth, "m_ProxyWidth", kMetaHidden);
    transfer.Transfer(m_ProxyHeight, "m_ProxyHeight", kMetaHidden);
    transfer.Transfer(m_SourceWidth, "Width", kMetaHidden);
    transfer.Transfer(m_SourceHeight, "Height", kMetaHidden);
    transfer.Transfer(m_PixelAspecRatioNum, "m_PixelAspecRatioNum", kMetaHidden);
    transfer.Transfer(m_PixelAspecRatioDen, "m_PixelAspecRatioDen", kMetaHidden);
    transfer.Transfer(m_FrameRate, "m_FrameRate", kMetaHidden);
    transfer.Transfer(m_FrameCount, "m_FrameCount", kMetaHidden);
    transfer.Transfer(m_Format, "m_Format", kMetaHidden);
    transfer.Transfer(m_AudioChannelCount, "m_AudioChannelCount", kMetaHidden);
    transfer.Transfer(m_AudioSampleRate, "m_AudioSampleRate", kMetaHidden);
    transfer.Transfer(m_AudioLanguage, "m_AudioLanguage", kMetaHidden);
    transfer.Align();
    transfer.Transfer(m_VideoShaders, "m_VideoShaders");
    transfer.Transfer(m_ExternalResources, "m_ExternalResources");
    transfer.Transfer(m_HasSplitAlpha, "m_HasSplitAlpha");
    transfer.Transfer(m_sRGB, "m_sRGB", kMetaHidden);
}
IMPLEMENT_OBJECT_TRANSFER(VideoClip)

void VideoClip::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    SetVideoShaderList(m_VideoShaders);
    m_VideoShaders.clear_dealloc();
}

VideoLocation VideoClip::GetLocation() const
{
    return {.path = m_ExternalResources.m_Source,
            .offset = uint64_t(m_ExternalResources.m_Offset),
            .size = m_ExternalResources.m_Size,
            .kind = VideoMediaKind(m_Format),
            .splitAlpha = m_HasSplitAlpha};
}
