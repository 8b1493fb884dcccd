/*
 * Turns the numbers that scripts use for platforms and languages into names, and tells whether
 * there is an audio device. Both tables are indexed by the number itself, so an entry's position
 * is its meaning and must not shift.
 */
#include "Runtime/Player/RuntimePlatform.h"

#include "Runtime/Modules/AudioModuleInterface.h"

#include <iterator>

core::string GetRuntimePlatformName()
{
    // GetRuntimePlatform returns 1, which gives "OSXPlayer".
    return RuntimePlatformName(GetRuntimePlatform());
}

core::string RuntimePlatformName(int32_t platform)
{
    // The nulls hold the places of numbers without a name, so that later ones stay right:
    // "AndroidPlayer" has to be at 11.
    constexpr const char* kNames[] = {
        "OSXEditor",
        "OSXPlayer",
        "WindowsPlayer",
        nullptr,
        nullptr,
        nullptr,
        nullptr,
        "WindowsEditor",
        "iPhonePlayer",
        nullptr,
        nullptr,
        "AndroidPlayer",
        nullptr,
        "LinuxPlayer",
        nullptr,
        nullptr,
        "LinuxEditor",
        "WebGL",
        "UWPPlayerX86",
        "UWPPlayerX64",
        "UWPPlayerARM",
        nullptr,
        nullptr,
        nullptr,
        nullptr,
        "PS4Player",
        nullptr,
        nullptr,
        nullptr,
        nullptr,
        nullptr,
        "tvOSPlayer",
        "SwitchPlayer",
        nullptr,
        "StadiaPlayer",
        nullptr,
        "GameCoreXboxSeriesPlayer",
        "GameCoreXboxOnePlayer",
        "PS5Player",
        "EmbeddedLinuxPlayerArm64",
        "EmbeddedLinuxPlayerArm32",
        "EmbeddedLinuxPlayerX64",
        "EmbeddedLinuxPlayerX86",
        "LinuxServer",
        "WindowsServer",
        "OSXServer",
        "QNXPlayerArm32",
        "QNXPlayerArm64",
        "QNXPlayerX64",
        "QNXPlayerX86",
        "VisionOSPlayer",
    };
    // Catches a row that was added or lost, but not two that were swapped.
    static_assert(std::size(kNames) == 51);
    // The cast turns a negative number into a huge one, so one comparison guards both ends. 3, a
    // null entry, and 51, past the end, both become "Unknown".
    const char* name = size_t(platform) < std::size(kNames) ? kNames[platform] : nullptr;
    return name ? name : "Unknown";
}

core::string SystemLanguageCode(int32_t language)
{
    // Indexed like the names above: 10 is "en", 15 is "de". Chinese has three places: 6, 40 and
    // 41.
    constexpr const char* kCodes[] = {"af", "ar", "eu", "be", "bg", "ca", "zh", "cs",      "da",      "nl", "en",
                                      "et", "fo", "fi", "fr", "de", "el", "he", "hu",      "is",      "id", "it",
                                      "ja", "ko", "lv", "lt", "no", "pl", "pt", "ro",      "ru",      "hr", "sk",
                                      "sl", "es", "sv", "th", "tr", "uk", "vi", "zh-hans", "zh-hant", "hi"};
    static_assert(std::size(kCodes) == 43);
    return size_t(language) < std::size(kCodes) ? kCodes[language] : "";
}

bool SupportsAudio()
{
    AudioModuleInterface* audio = GetAudioModuleInterface();
    // Without the audio module the answer is false.
    return audio && audio->HasDevice();
}
