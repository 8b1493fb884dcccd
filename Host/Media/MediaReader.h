#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace Host
{
struct MediaBytes
{
    std::shared_ptr<const uint8_t> data; ///< stays as long as somebody holds it
    uint64_t size = 0;
};

/// Fetches the bytes of a film. One thread at a time asks it.
class MediaLoader
{
public:
    virtual ~MediaLoader() = default;

    virtual uint64_t GetSize() const = 0;
    /// Reads up to `size` bytes from `offset` on. Returns none when they can't be read.
    virtual MediaBytes Load(uint64_t offset, uint64_t size) = 0;
};

/// The layout of a picture's pixels.
enum class MediaPixels
{
    kRGBA,  ///< rows without gaps, and some bytes to spare behind the last
    kYUV420 ///< planes: luma from 16 to 235, two at half the size, and alpha where there is any
};

/// A decoded picture, which stays as long as somebody holds it. The uppermost row comes first.
struct MediaPicture
{
    struct Plane
    {
        const uint8_t* pixels = nullptr;
        int32_t rowBytes = 0;
    };

    double time; ///< in seconds; that of the film's first is 0
    MediaPixels format;
    int32_t width;
    int32_t height;
    Plane planes[4];
    std::shared_ptr<const void> memory;
};

/// Samples between -1 and 1, channels side by side: left, right, centre, bass, then those behind and beside.
struct MediaSound
{
    double time = 0;
    std::vector<float> samples;
};

struct MediaSoundTrack
{
    uint16_t channelCount = 0; ///< 0 when it can't be played
    uint32_t sampleRate = 0;
    std::string language;
};

struct MediaDescription
{
    int32_t width = 0; ///< in pixels, which need not be squares
    int32_t height = 0;
    uint32_t pixelAspectNumerator = 1;
    uint32_t pixelAspectDenominator = 1;
    double frameRate = 0; ///< as the file says it, 0 when it doesn't
    double duration = 0;
    bool hasAlpha = false;
    std::string colorPrimaries; ///< "ITU_R_709_2", "SMPTE_C", "ITU_R_2020" or another name; empty when nobody knows
    std::vector<MediaSoundTrack> soundTracks;
};

struct MediaError
{
    int64_t code = 0; ///< 0: none
    std::string description;
};

/// Reads films in the formats of MP4, MOV, MPEG and DV files:
///
///     Host::MediaError error;
///     const std::unique_ptr<Host::MediaReader> reader = Host::MediaReader::Open(std::move(loader), error);
///     while (const std::shared_ptr<const Host::MediaPicture> picture = reader->ReadPicture())
///         Show(*picture);
///
/// The libraries behind it are not part of a game: a machine may lack them. One thread at a time.
class MediaReader
{
public:
    static bool IsAvailable();
    /// Returns null, with the reason, when the film can't be played.
    static std::unique_ptr<MediaReader> Open(std::unique_ptr<MediaLoader> loader, MediaError& error);
    /// Opens an address of "http" or "https", and reads on while it plays. Any thread may set `isCancelled`, which
    /// outlives the reader: then everything that waits for the network fails at once.
    static std::unique_ptr<MediaReader> OpenAddress(const std::string& address, const std::atomic<bool>& isCancelled,
                                                    MediaError& error);

    virtual ~MediaReader() = default;
    virtual const MediaDescription& GetDescription() const = 0;

    /// Sets the layout of all pictures from now on. It is kRGBA at first.
    virtual void SetPixels(MediaPixels format) = 0;
    /// Returns the next picture, or null at the end. Damaged ones are skipped.
    virtual std::shared_ptr<const MediaPicture> ReadPicture() = 0;
    /// The error that has ended the reading. Its code is 0 when the film is simply over.
    virtual const MediaError& GetError() const = 0;

    /// Sets whether the sounds of a track are decoded. All are at first; those that nobody wants cost nothing.
    virtual void SetSoundWanted(size_t track, bool isWanted) = 0;
    /// Reads the next samples of a track. Those that nobody reads are kept for a while. Returns false at the track's
    /// end, and when its next sound comes much later than the next picture.
    virtual bool ReadSound(size_t track, MediaSound& sound) = 0;

    /// Goes to a time. The next picture is then the one that is seen at that time; sound may begin a little before.
    virtual bool Seek(double seconds) = 0;
};
} // namespace Host
