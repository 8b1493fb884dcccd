#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Host
{
/// The traces that a crashed process has left behind.
struct CrashReport
{
    struct Thread
    {
        int32_t number = 0;
        bool hasCrashed = false;
        std::vector<uint64_t> frames; ///< addresses of instructions, the innermost first
    };
    /// The program or a library.
    struct Image
    {
        uint64_t base = 0;
        uint64_t size = 0;
        std::string name; ///< its path
        std::string uuid; ///< of the build
    };
    struct LogMessage
    {
        std::string text;
        uint64_t timeStamp = 0;
        uint32_t frameCount = 0;
        int32_t type = 0;
    };
    struct Metadata
    {
        std::string key;
        std::string value;
    };

    std::string signalName; ///< "SIGSEGV"
    std::string signalCode; ///< why it came
    uint64_t address = 0;   ///< that could not be accessed, for example
    std::vector<Thread> threads;
    std::vector<Image> images; ///< the program first
    std::vector<LogMessage> log;
    std::vector<Metadata> metadata;
};

/// The fields of a report and of what lies in it, as protocol buffers number them.
struct CrashReportField
{
    enum Report : uint32_t
    {
        kSignal = 1,
        kThread = 2,
        kImage = 3,
        kLogMessage = 12,
        kMetadata = 13,
    };
    enum Signal : uint32_t
    {
        kSignalName = 1,
        kSignalCode = 2,
        kSignalAddress = 3,
    };
    enum Thread : uint32_t
    {
        kThreadNumber = 1,
        kThreadHasCrashed = 2,
        kThreadFrame = 3, ///< repeated
    };
    enum Image : uint32_t
    {
        kImageBase = 1,
        kImageSize = 2,
        kImageName = 3,
        kImageUUID = 4,
    };
    enum LogMessage : uint32_t
    {
        kLogText = 1,
        kLogTimeStamp = 2,
        kLogFrameCount = 3,
        kLogType = 4,
    };
    enum Metadata : uint32_t
    {
        kMetadataKey = 1,
        kMetadataValue = 2,
    };
};

/// Reads a report. Returns nothing when the bytes are no report. Unknown fields are skipped, and a truncated end is
/// left out.
std::optional<CrashReport> ParseCrashReport(std::string_view bytes);

/// Writes a report while the process crashes. It makes only system calls, and allocates nothing.
///
///     CrashReportWriter report(descriptor);
///     report.AddMessage(CrashReportField::kMetadata, [](CrashReportWriter& entry) {
///         entry.AddText(CrashReportField::kMetadataKey, "level");
///         entry.AddText(CrashReportField::kMetadataValue, "3");
///     });
class CrashReportWriter
{
public:
    explicit CrashReportWriter(int descriptor) : m_Descriptor(descriptor) {}
    ~CrashReportWriter() { Flush(); }
    CrashReportWriter(const CrashReportWriter&) = delete;

    void AddNumber(uint32_t field, uint64_t value);
    void AddText(uint32_t field, std::string_view text);

    /// Adds a message. `fill` is called twice, since the length stands before the content.
    template <class Function>
    void AddMessage(uint32_t field, Function fill)
    {
        CrashReportWriter counter(kOnlyCount);
        fill(counter);
        BeginBytes(field, counter.m_Size);
        fill(*this);
    }

private:
    static constexpr int kOnlyCount = -1;

    void BeginBytes(uint32_t field, uint64_t size);
    void WriteVarint(uint64_t value);
    void Write(const char* bytes, size_t size);
    void Flush();

    const int m_Descriptor;
    uint64_t m_Size = 0;
    size_t m_Buffered = 0;
    char m_Buffer[256];
};
} // namespace Host
