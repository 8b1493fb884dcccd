/*
 * Lists the stored fields of a film clip and of a player for it. The clip holds no picture or
 * sound, only their measures and the place of the film's bytes in a resource file. The player
 * refers to the clip and holds a number for where it shows the film. Its camera, texture and
 * renderer are left empty, so a caller whose target needs one has to set that field afterwards.
 */
#include "GameData/Video.h"

namespace GameData
{

StoredObject VideoClip(std::string name, const VideoClipData& data)
{
    // VideoClipData gives only channel counts, so every track is declared with 48000 samples a
    // second and as "eng". Taking the length from channelCounts keeps the three lists equally
    // long: two tracks give two of each, no tracks give empty lists.
    const std::vector<uint32_t> sampleRates(data.channelCounts.size(), 48000);
    const std::vector<std::string> languages(data.channelCounts.size(), "eng");
    // The proxy size repeats the real size, and pixels are square, 1 to 1. Source serves twice:
    // after "Assets/" as the original path, and alone as the resource file in which offset and
    // size apply. The names of fields are part of the layout, so m_PixelAspecRatioNum must keep
    // its spelling.
    return {.classID = 329,
            .className = "VideoClip",
            .fields = {
                String("m_Name", std::move(name), 0x80001), String("m_OriginalPath", "Assets/" + data.source, 1),
                UInt("m_ProxyWidth", data.width, 1), UInt("m_ProxyHeight", data.height, 1),
                UInt("Width", data.width, 1), UInt("Height", data.height, 1), UInt("m_PixelAspecRatioNum", 1, 1),
                UInt("m_PixelAspecRatioDen", 1, 1), Double("m_FrameRate", data.frameRate, 1),
                UInt64("m_FrameCount", data.frameCount, 1), Int("m_Format", 4, 1),
                Vector(
                    "m_AudioChannelCount", data.channelCounts, [](uint16_t count) { return UInt16("data", count); }, 1),
                Vector(
                    "m_AudioSampleRate", sampleRates, [](uint32_t rate) { return UInt("data", rate); }, 1),
                Strings("m_AudioLanguage", languages, 1).Align(), References("m_VideoShaders", "Shader", {}),
                Struct("m_ExternalResources", "StreamedResource",
                       {String("m_Source", data.source, 1), Number("FileSize", "m_Offset", data.offset, 8, 1),
                        UInt64("m_Size", data.size, 1)}),
                Bool("m_HasSplitAlpha", false), Bool("m_sRGB", true, 1)}};
}

// By default the player has no clip and shows nothing.
StoredObject VideoPlayer(ObjectRef clip, VideoTarget target)
{
    // The target is stored as its number in VideoTarget, so kVideoOnTexture becomes 2 and the
    // order of that enum must not change. The functions beside the empty lists tell which kind of
    // field an element is. Of the five flags from m_PlayOnAwake on, only the last is aligned, so
    // they lie together before the next list.
    return {.classID = 328,
            .className = "VideoPlayer",
            .fields = {Reference("m_VideoClip", "VideoClip", clip),
                       Float("m_TargetCameraAlpha", 1),
                       Int("m_TargetCamera3DLayout", 0),
                       Reference("m_TargetCamera", "Camera", {}),
                       Reference("m_TargetTexture", "RenderTexture", {}),
                       Int("m_TimeReference", 0),
                       Reference("m_TargetMaterialRenderer", "Renderer", {}),
                       String("m_TargetMaterialProperty", ""),
                       Int("m_RenderMode", target),
                       Int("m_AspectRatio", 2),
                       Int("m_DataSource", 0),
                       Int("m_TimeUpdateMode", 2),
                       Float("m_PlaybackSpeed", 1),
                       Int("m_AudioOutputMode", 0),
                       References("m_TargetAudioSources", "AudioSource", {}),
                       Vector("m_DirectAudioVolumes", std::vector<float>(),
                              [](float volume) { return Float("data", volume); }),
                       String("m_Url", ""),
                       Vector("m_EnabledAudioTracks", std::vector<int>(), [](int on) { return Bool("data", on); }),
                       Vector("m_DirectAudioMutes", std::vector<int>(), [](int on) { return Bool("data", on); }),
                       UInt16("m_ControlledAudioTrackCount", 0),
                       Bool("m_PlayOnAwake", true),
                       Bool("m_SkipOnDrop", true),
                       Bool("m_Looping", false),
                       Bool("m_WaitForFirstFrame", true),
                       Bool("m_FrameReadyEventEnabled", false).Align(),
                       References("m_VideoShaders", "Shader", {})}};
}

} // namespace GameData
