/*
 * Translates numbers: a result into an English text, and a speaker mode into its count of
 * speakers. Both functions take plain integers and have an answer for values outside of their
 * enums, so callers need not check first. System uses a count of 0 to refuse a speaker mode.
 */
#include "Host/Sound/SoundKit.h"

namespace SoundKit
{
const char* GetResultText(int32_t result)
{
    // The texts are literals, which stay valid as long as the program runs and must not be freed.
    switch (result)
    {
    case kOk:
        return "No errors.";
    case kNoFreeChannel:
        return "All channels are in use.";
    case kBadFile:
        return "The file cannot be read.";
    case kCannotSeek:
        return "The file cannot be read from another place yet.";
    case kEndOfFile:
        return "The file ends here.";
    case kFileNotFound:
        return "There is no such file.";
    case kWrongFormat:
        return "The file is of another type, or of one that cannot be played.";
    case kTimedOut:
        return "The data did not arrive in time.";
    case kInternalError:
        return "The sound system has failed.";
    case kInvalidNumber:
        return "The value is no finite number.";
    case kInvalidHandle:
        return "There is no such object.";
    case kInvalidParameter:
        return "An argument is out of range.";
    case kNotReady:
        return "The sound is not ready yet.";
    case kOutputFailed:
        return "The output device cannot be opened.";
    case kTooManyChannels:
        return "There are more channels than can be mixed.";
    case kNotInitialized:
        return "The sound system is not initialized.";
    case kUnsupported:
        return "This is not supported.";
    default:
        return "Unknown error.";
    }
}

int32_t GetSpeakerCount(int32_t mode)
{
    // The order is that of SpeakerMode, so k5Point1, which is 5, finds 6. A new mode needs an
    // entry here, and the check below has to include it.
    constexpr int32_t kCounts[] = {0, 1, 2, 4, 5, 6, 8, 2};
    return mode >= 0 && mode <= kPrologic ? kCounts[mode] : 0;
}
} // namespace SoundKit
