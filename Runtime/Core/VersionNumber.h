#pragma once

#include <compare>
#include <cstdint>

/// An engine version such as 2018.3.0f1. Later versions compare greater.
struct VersionNumber
{
    enum ReleaseType : uint32_t
    {
        kAlpha,
        kBeta,
        kFinal,
        kPatch,
        kExperimental,
    };

    uint32_t major = 0;
    uint32_t minor = 0;
    uint32_t patch = 0;
    uint32_t releaseType = 0;
    uint32_t revision = 0;

    auto operator<=>(const VersionNumber&) const = default;
};

/// Missing parts are 0, a missing release type is final, and what follows the revision is ignored. Malformed text is
/// logged and read up to the fault.
void ParseVersionNumber(VersionNumber& version, const char* text);

inline bool VersionNumberLess(const VersionNumber& a, const VersionNumber& b)
{
    return a < b;
}

/// The engine's own.
const VersionNumber& GetEngineVersionNumber();
