#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

// Films for tests and samples: WebM files whose pictures show their numbers.

namespace GameData
{

/// Samples between -1 and 1 of all channels, side by side, in the order that Vorbis has: left, centre, right, and so
/// on.
struct FilmSound
{
    int channels = 1;
    int frequency = 48000;
    std::vector<float> samples;
    std::string language = "eng";
    std::string codec = "A_VORBIS";
    std::string comment = {}; ///< which makes its header longer
};

struct FilmDescription
{
    int width = 64;
    int height = 48;
    int frameCount = 25;
    double frameRate = 25;
    int keyFrameDistance = 10; ///< pictures that need no other, where one can seek to
    bool hasAlpha = false;     ///< the lower half is half transparent
    bool tellsFrameRate = true;
    bool isRecording = false; ///< written while it was made: nobody knew the length, nor where anything would lie
    std::vector<FilmSound> sounds = {};
    // What it says of itself, rightly or not.
    std::string codec = "V_VP8";
    int statedWidth = 0; ///< 0: the width
};
/// Pictures in VP8, sounds in Vorbis.
std::string Film(const FilmDescription& film);

/// In the formats that the machine's own kit reads: "mp4" or "mov", with pictures in "libx264", "mpeg4" or, with
/// transparency of their own, "qtrle", and "mpeg" with "mpeg2video". Other films have their transparency in the right
/// half of their pictures, which are twice as wide. Empty when the machine lacks the libraries that write them.
///
///     const std::string film = GameData::PlatformFilm({}, "mp4", "libx264");
///     if (film.empty())
///         GTEST_SKIP();
std::string PlatformFilm(const FilmDescription& film, const char* container, const char* codec);

/// Whether a picture is white there. It is brown else.
bool IsFilmNumberWhite(int number, double x, double y);
/// The number that a picture shows in white, from 0 to 999; -1 when it can't be read. `isWhite` is asked for places
/// between (0, 0), the upper left corner, and (1, 1).
int ReadFilmNumber(const std::function<bool(double x, double y)>& isWhite);

} // namespace GameData
