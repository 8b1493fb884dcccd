/*
 * Loads and checks a player's settings, chooses between clip and address, and answers questions
 * about the film. A change of source ends in Reinitialize, which stops the old film, makes the
 * settings consistent and plays again if that is wanted. Joining the manager can start a film too,
 * and leaving it stops the film. Sizes, rates and lengths come from the film if it knows them,
 * then from the played clip, and are otherwise 0.
 */
#include "Modules/Video/Player/VideoPlayer.h"

#include "Modules/Audio/Source/AudioSource.h"
#include "Modules/Video/Frames/VideoShaders.h"
#include "Modules/Video/Player/VideoManager.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>
#include <numeric>

REGISTER_NATIVE_CLASS(VideoPlayer, "Video",
                      {.initialize = &VideoPlayer::InitializeClass, .cleanup = &VideoPlayer::CleanupClass})

void VideoPlayer::InitializeClass()
{
    VideoManager::Create();
}

void VideoPlayer::CleanupClass()
{
    VideoManager::Destroy();
}

// --- Files ---

template <class TransferFunction>
void VideoPlayer::Transfer(TransferFunction& transfer)
{
    // The same calls read and write, so their names and order are the stored format. Values are
    // taken as they come; CheckConsistency brings them into range.
    Super::Transfer(transfer);
    transfer.Transfer(m_VideoClip, "m_VideoClip");
    transfer.Transfer(m_TargetCameraAlpha, "m_TargetCameraAlpha");
    TransferEnum(transfer, m_TargetCamera3DLayout, "m_TargetCamera3DLayout");
    transfer.Transfer(m_TargetCamera, "m_TargetCamera");
    transfer.Transfer(m_TargetTexture, "m_TargetTexture");
    TransferEnum(transfer, m_TimeReference, "m_TimeReference");
    transfer.Transfer(m_TargetMaterialRenderer, "m_TargetMaterialRenderer");
    // Stored as text and turned back into a property name only when reading. An empty text gives
    // the default name, which stands for the material's main texture.
    core::string property = GetTargetMaterialProperty();
    transfer.Transfer(property, "m_TargetMaterialProperty");
    if (TransferFunction::kIsReading)
        m_TargetMaterialProperty = property.empty() ? FastPropertyName() : FastPropertyName(property.c_str());
    TransferEnum(transfer, m_RenderMode, "m_RenderMode");
    TransferEnum(transfer, m_AspectRatio, "m_AspectRatio");
    TransferEnum(transfer, m_DataSource, "m_DataSource");
    TransferEnum(transfer, m_TimeUpdateMode, "m_TimeUpdateMode");
    transfer.Transfer(m_PlaybackSpeed, "m_PlaybackSpeed");
    TransferEnum(transfer, m_AudioOutputMode, "m_AudioOutputMode");
    transfer.Transfer(m_TargetAudioSources, "m_TargetAudioSources");
    transfer.Transfer(m_DirectAudioVolumes, "m_DirectAudioVolumes");
    transfer.Transfer(m_Url, "m_Url");
    transfer.Transfer(m_EnabledAudioTracks, "m_EnabledAudioTracks");
    transfer.Transfer(m_DirectAudioMutes, "m_DirectAudioMutes");
    transfer.Transfer(m_ControlledAudioTrackCount, "m_ControlledAudioTrackCount");
    transfer.Transfer(m_PlayOnAwake, "m_PlayOnAwake");
    transfer.Transfer(m_SkipOnDrop, "m_SkipOnDrop");
    transfer.Transfer(m_Looping, "m_Looping");
    transfer.Transfer(m_WaitForFirstFrame, "m_WaitForFirstFrame");
    transfer.Transfer(m_FrameReadyEventEnabled, "m_FrameReadyEventEnabled");
    // Pads the stream after the small flags, before the shader references.
    transfer.Align();
    transfer.Transfer(m_VideoShaders, "m_VideoShaders");
}
IMPLEMENT_OBJECT_TRANSFER(VideoPlayer)

static core::string Trim(const core::string& text)
{
    constexpr char kBlanks[] = " \t";
    const size_t first = text.find_first_not_of(kBlanks);
    // For two blanks, "ab" and a blank, first is 2 and the last letter is at 3, so 3 + 1 - 2 = 2
    // characters are kept. Text of nothing but blanks has no first letter and becomes empty.
    return first == core::string::npos ? core::string()
                                       : text.substr(first, text.find_last_not_of(kBlanks) + 1 - first);
}

void VideoPlayer::CheckConsistency()
{
    Super::CheckConsistency();
    const VideoClip* clip = GetPlayedClip();
    // A clip dictates how many tracks there are; for an address the stored count stands.
    ResizeAudioTrackArrays(clip ? clip->GetAudioTrackCount() : m_ControlledAudioTrackCount);
    // The order of arguments matters: a comparison with NaN is false, so max returns its first
    // argument, 0. Swapped, it would return NaN.
    m_PlaybackSpeed = std::max(0.0F, m_PlaybackSpeed); // also when it is NaN
    // An address of blanks becomes empty, and so counts as no source in IsSourceValid.
    m_Url = Trim(m_Url);
}

// --- Lifecycle ---

void VideoPlayer::AwakeFromLoad(AwakeFromLoadMode mode)
{
    SetVideoShaderList(m_VideoShaders);
    // The list is only needed until it has been handed over, so its memory is given back.
    m_VideoShaders.clear_dealloc();
    // A player that is already in the manager may have a film open, which has to take over the
    // loaded settings.
    if (IsAddedToManager())
        ApplySettingsToPlayback();
    Super::AwakeFromLoad(mode);
}

/// Takes what stands on the same game object.
void VideoPlayer::ResetFromComponents()
{
    const GameObject* gameObject = GetGameObjectPtr();
    AudioSource* source = gameObject ? gameObject->GetComponent<AudioSource>() : nullptr;
    // Stays so only without a game object; otherwise the components below decide.
    m_RenderMode = kVideoAPIOnly;
    m_AudioOutputMode = source || !gameObject ? kVideoAudioSource : kVideoAudioDirect;
    // Makes room for the one track whose source is set next.
    ResizeAudioTrackArrays(1);
    m_TargetAudioSources[0] = source;
    if (!gameObject)
        return;
    m_TargetCamera = gameObject->GetComponent<Camera>();
    // A renderer wins over a camera: with both, the film goes on the renderer, though the camera
    // is still remembered. With a camera alone it goes on the far plane, and with neither into a
    // render texture.
    if (gameObject->GetComponent<Renderer>())
        m_RenderMode = kVideoMaterialOverride;
    else
        m_RenderMode = m_TargetCamera.IsNull() ? kVideoRenderTexture : kVideoCameraFarPlane;
}

void VideoPlayer::AddToManager()
{
    // Comes first, because it tells the player whether the game is paused before Play is called.
    GetVideoManager().AddVideoPlayer(*this);
    InitializeVideoShaders();
    PlayIfWanted();
}

void VideoPlayer::RemoveFromManager()
{
    // The film is closed while the player is still listed. Once removed, it is also skipped by a
    // walk that is under way.
    Stop();
    GetVideoManager().RemoveVideoPlayer(*this);
}

// --- What is played ---

/// Returns null when something else is played.
VideoClip* VideoPlayer::GetPlayedClip() const
{
    // The clip is kept while an address is played, so that switching the source back finds it
    // again.
    return m_DataSource == kVideoFromClip ? static_cast<VideoClip*>(m_VideoClip) : nullptr;
}

bool VideoPlayer::IsSourceValid() const
{
    return m_DataSource == kVideoFromClip ? GetPlayedClip() != nullptr : !m_Url.empty();
}

void VideoPlayer::PlayIfWanted()
{
    // A player outside the manager stays still when it gets a new source; AddToManager calls this
    // again and starts it then.
    if (m_PlayOnAwake && IsAddedToManager() && IsSourceValid())
        Play();
}

void VideoPlayer::Reinitialize()
{
    // The old film must be closed before the track arrays are resized for the new clip, and both
    // must be done before Play.
    Stop();
    ReportObjectChanged(this);
    CheckConsistency();
    PlayIfWanted();
}

void VideoPlayer::SetSource(VideoSource source)
{
    // Setting the same source again must not restart a running film.
    if (m_DataSource == source)
        return;
    m_DataSource = source;
    Reinitialize();
}

void VideoPlayer::SetClip(VideoClip* clip)
{
    if (m_VideoClip == PPtr<VideoClip>(clip))
        return;
    m_VideoClip = clip;
    // Null leaves the source alone. If that is the clip, IsSourceValid then fails and the player
    // stays stopped.
    if (clip)
        m_DataSource = kVideoFromClip;
    Reinitialize();
}

void VideoPlayer::SetURL(const core::string& url)
{
    // There is no check for an equal address, so setting it again starts the film anew. An empty
    // one leaves the source as it is.
    m_Url = Trim(url);
    if (!m_Url.empty())
        m_DataSource = kVideoFromURL;
    Reinitialize();
}

/// Returns null until it is open.
const VideoMediaInfo* VideoPlayer::GetOpenFilm() const
{
    return m_Playback && m_Playback->IsPrepared() ? &m_Playback->GetInfo() : nullptr;
}

/// Returns the film's own value, or that of its clip, or 0.
template <class T, class FromClip>
static T Choose(T fromFilm, const VideoClip* clip, FromClip fromClip)
{
    // A value of 0 means that the film can't tell. A film without a width whose clip has 1920
    // gives 1920; when an address is played there is no clip, and the result is 0.
    if (fromFilm > 0)
        return fromFilm;
    return clip ? T((clip->*fromClip)()) : T();
}

uint64_t VideoPlayer::GetFrameCount() const
{
    // Asked of the playback itself, not of its info, so this doesn't wait for the film to be
    // prepared.
    return Choose(m_Playback ? m_Playback->GetFrameCount() : 0, GetPlayedClip(), &VideoClip::GetFrameCount);
}

float VideoPlayer::GetFrameRate() const
{
    const VideoMediaInfo* film = GetOpenFilm();
    return Choose(film ? film->frameRate : 0, GetPlayedClip(), &VideoClip::GetFrameRate);
}

double VideoPlayer::GetLength() const
{
    return Choose(m_Playback ? m_Playback->GetDuration() : 0, GetPlayedClip(), &VideoClip::GetLength);
}

uint32_t VideoPlayer::GetWidth() const
{
    const VideoMediaInfo* film = GetOpenFilm();
    return Choose(film ? film->width : 0, GetPlayedClip(), &VideoClip::GetWidth);
}

uint32_t VideoPlayer::GetHeight() const
{
    const VideoMediaInfo* film = GetOpenFilm();
    return Choose(film ? film->height : 0, GetPlayedClip(), &VideoClip::GetHeight);
}

VideoPlayer::Ratio VideoPlayer::GetPixelAspectRatio() const
{
    const VideoMediaInfo* film = GetOpenFilm();
    const VideoClip* clip = GetPlayedClip();
    Ratio ratio = {0, 0};
    if (film)
        ratio = {film->pixelAspectNumerator, film->pixelAspectDenominator};
    // A denominator of 0 marks a ratio as unknown, so the clip is asked next.
    if (ratio.denominator == 0 && clip)
        ratio = {clip->GetPixelAspectRatioNumerator(), clip->GetPixelAspectRatioDenominator()};
    // Square pixels when either part is 0. This also keeps the divisor below from being 0.
    if (ratio.denominator == 0 || ratio.numerator == 0)
        return {1, 1};
    // Reduced to lowest terms: 64 to 48 has the divisor 16 and becomes 4 to 3.
    const uint32_t divisor = std::gcd(ratio.numerator, ratio.denominator);
    return {ratio.numerator / divisor, ratio.denominator / divisor};
}
