/*
 * Turns the preferred language that the host reports, such as "en-GB", into a fixed number. Names
 * that begin with "zh" are settled by how they end. Others take the number of the first table
 * entry whose code begins the name, or 43 when there is none. Nothing is kept between calls, so
 * each one asks the host again.
 */
#include "Runtime/System/SystemLanguage.h"

#include "Host/SystemInformation.h"

#include <algorithm>

namespace
{
struct Language
{
    const char* code;
    int32_t number;
};
constexpr Language kLanguages[] = {
    {"af", 0},  {"ar", 1},  {"eu", 2},  {"be", 3},  {"bg", 4},  {"ca", 5},  {"hr", 31}, {"cs", 7},  {"da", 8},
    {"nl", 9},  {"en", 10}, {"et", 11}, {"fo", 12}, {"fi", 13}, {"fr", 14}, {"de", 15}, {"el", 16}, {"he", 17},
    {"iw", 17}, {"hi", 42}, {"hu", 18}, {"is", 19}, {"id", 20}, {"in", 20}, {"it", 21}, {"ja", 22}, {"ko", 23},
    {"lv", 24}, {"lt", 25}, {"no", 26}, {"nb", 26}, {"nn", 26}, {"pl", 27}, {"pt", 28}, {"ro", 29}, {"ru", 30},
    {"sr", 31}, {"sk", 32}, {"sl", 33}, {"es", 34}, {"sv", 35}, {"th", 36}, {"tr", 37}, {"uk", 38}, {"vi", 39},
};
constexpr int32_t kChinese = 6;
constexpr int32_t kChineseSimplified = 40;
constexpr int32_t kChineseTraditional = 41;
constexpr int32_t kUnknownLanguage = 43;

int32_t GetLanguageNumber(const std::string& name)
{
    if (name.starts_with("zh"))
    {
        // Only the end counts, so a script in the middle makes no difference: "zh-Hans-CN" gives
        // 40, "zh-TW" 41 and plain "zh" 6.
        const auto isRegion = [&](const char* region) { return name.ends_with(region); };
        if (isRegion("TW") || isRegion("HK") || isRegion("MO"))
            return kChineseTraditional;
        return isRegion("CN") || isRegion("SG") || isRegion("MY") ? kChineseSimplified : kChinese;
    }
    // An empty name begins with none of the codes and so ends up at 43.
    const Language* found = std::find_if(std::begin(kLanguages), std::end(kLanguages),
                                         [&](const Language& language) { return name.starts_with(language.code); });
    return found != std::end(kLanguages) ? found->number : kUnknownLanguage;
}
} // namespace

int32_t GetSystemLanguage()
{
    return GetLanguageNumber(Host::SystemInformation::Get().GetPreferredLanguage());
}
