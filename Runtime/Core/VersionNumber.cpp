#include "Runtime/Core/VersionNumber.h"

#include "Runtime/Core/EngineVersion.h"
#include "Runtime/Logging/LogEntry.h"

namespace
{
class VersionParser
{
public:
    explicit VersionParser(const char* text) : m_Position(text) {}

    // Each returns false once the parse is over for a fault.

    bool ReadNumber(uint32_t& number)
    {
        if (!IsDigit() && !IsAtEnd())
            return Fail("number digit(0 - 9)");
        for (; IsDigit(); ++m_Position)
            number = number * 10 + (*m_Position - '0');
        return true;
    }

    bool ReadSeparatorAndNumber(uint32_t& number)
    {
        if (IsAtEnd())
            return true;
        if (*m_Position != '.')
            return Fail("separator (.)");
        ++m_Position;
        return ReadNumber(number);
    }

    bool ReadReleaseType(uint32_t& type)
    {
        switch (*m_Position | 0x20)
        {
        case 'a':
            type = VersionNumber::kAlpha;
            break;
        case 'b':
            type = VersionNumber::kBeta;
            break;
        case 'f':
            type = VersionNumber::kFinal;
            break;
        case 'p':
            type = VersionNumber::kPatch;
            break;
        case 'x':
            type = VersionNumber::kExperimental;
            return false; // experimental versions have no revision
        default:
            if (!IsAtEnd())
                return Fail("release type(a|b|f|p|x)");
            type = VersionNumber::kFinal;
            return true;
        }
        ++m_Position;
        return true;
    }

private:
    bool IsAtEnd() const { return *m_Position == '\0'; }
    bool IsDigit() const { return *m_Position >= '0' && *m_Position <= '9'; }
    bool Fail(const char* expected)
    {
        LogError("Invalid version provided - %s or end of string expected, got %c", expected, *m_Position);
        return false;
    }

    const char* m_Position;
};
} // namespace

void ParseVersionNumber(VersionNumber& version, const char* text)
{
    version = VersionNumber();
    VersionParser parser(text);
    parser.ReadNumber(version.major) && parser.ReadSeparatorAndNumber(version.minor) &&
        parser.ReadSeparatorAndNumber(version.patch) && parser.ReadReleaseType(version.releaseType) &&
        parser.ReadNumber(version.revision);
}

const VersionNumber& GetEngineVersionNumber()
{
    static const VersionNumber version = []
    {
        VersionNumber parsed;
        ParseVersionNumber(parsed, kEngineVersion);
        return parsed;
    }();
    return version;
}
