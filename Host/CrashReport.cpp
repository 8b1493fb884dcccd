#include "Host/CrashReport.h"

#include <cstring>
#include <unistd.h>

namespace
{
enum WireType : uint32_t
{
    kVarint = 0,
    kBytes = 2,
};

/// Reads one field after the other.
class FieldReader
{
public:
    explicit FieldReader(std::string_view bytes) : m_Rest(bytes) {}

    /// Returns false at the end, and where the bytes make no sense.
    bool Next()
    {
        uint64_t key = 0, value = 0;
        if (m_Rest.empty() || !ReadVarint(key) || !ReadVarint(value))
            return false;
        field = uint32_t(key >> 3);
        number = value;
        bytes = {};
        if ((key & 7) == kVarint)
            return true;
        if ((key & 7) != kBytes || value > m_Rest.size())
            return false;
        bytes = m_Rest.substr(0, value);
        m_Rest.remove_prefix(value);
        return true;
    }

    uint32_t field = 0;
    uint64_t number = 0;
    std::string_view bytes;

private:
    bool ReadVarint(uint64_t& value)
    {
        for (int shift = 0; shift < 64 && !m_Rest.empty(); shift += 7)
        {
            const uint8_t byte = uint8_t(m_Rest.front());
            m_Rest.remove_prefix(1);
            value |= uint64_t(byte & 0x7F) << shift;
            if (byte < 0x80)
                return true;
        }
        return false;
    }

    std::string_view m_Rest;
};

using Field = Host::CrashReportField;
using Report = Host::CrashReport;

void ReadSignal(std::string_view bytes, Report& report)
{
    for (FieldReader reader(bytes); reader.Next();)
    {
        if (reader.field == Field::kSignalName)
            report.signalName = reader.bytes;
        else if (reader.field == Field::kSignalCode)
            report.signalCode = reader.bytes;
        else if (reader.field == Field::kSignalAddress)
            report.address = reader.number;
    }
}

Report::Thread ReadThread(std::string_view bytes)
{
    Report::Thread thread;
    for (FieldReader reader(bytes); reader.Next();)
    {
        if (reader.field == Field::kThreadNumber)
            thread.number = int32_t(reader.number);
        else if (reader.field == Field::kThreadHasCrashed)
            thread.hasCrashed = reader.number != 0;
        else if (reader.field == Field::kThreadFrame)
            thread.frames.push_back(reader.number);
    }
    return thread;
}

Report::Image ReadImage(std::string_view bytes)
{
    Report::Image image;
    for (FieldReader reader(bytes); reader.Next();)
    {
        if (reader.field == Field::kImageBase)
            image.base = reader.number;
        else if (reader.field == Field::kImageSize)
            image.size = reader.number;
        else if (reader.field == Field::kImageName)
            image.name = reader.bytes;
        else if (reader.field == Field::kImageUUID)
            image.uuid = reader.bytes;
    }
    return image;
}

Report::LogMessage ReadLogMessage(std::string_view bytes)
{
    Report::LogMessage message;
    for (FieldReader reader(bytes); reader.Next();)
    {
        if (reader.field == Field::kLogText)
            message.text = reader.bytes;
        else if (reader.field == Field::kLogTimeStamp)
            message.timeStamp = reader.number;
        else if (reader.field == Field::kLogFrameCount)
            message.frameCount = uint32_t(reader.number);
        else if (reader.field == Field::kLogType)
            message.type = int32_t(reader.number);
    }
    return message;
}

Report::Metadata ReadMetadata(std::string_view bytes)
{
    Report::Metadata metadata;
    for (FieldReader reader(bytes); reader.Next();)
        (reader.field == Field::kMetadataKey ? metadata.key : metadata.value) = reader.bytes;
    return metadata;
}
} // namespace

std::optional<Host::CrashReport> Host::ParseCrashReport(std::string_view bytes)
{
    CrashReport report;
    for (FieldReader reader(bytes); reader.Next();)
    {
        if (reader.field == Field::kSignal)
            ReadSignal(reader.bytes, report);
        else if (reader.field == Field::kThread)
            report.threads.push_back(ReadThread(reader.bytes));
        else if (reader.field == Field::kImage)
            report.images.push_back(ReadImage(reader.bytes));
        else if (reader.field == Field::kLogMessage)
            report.log.push_back(ReadLogMessage(reader.bytes));
        else if (reader.field == Field::kMetadata)
            report.metadata.push_back(ReadMetadata(reader.bytes));
    }
    if (report.signalName.empty())
        return std::nullopt;
    return report;
}

// --- Writer ---

void Host::CrashReportWriter::AddNumber(uint32_t field, uint64_t value)
{
    WriteVarint(field << 3 | kVarint);
    WriteVarint(value);
}

void Host::CrashReportWriter::AddText(uint32_t field, std::string_view text)
{
    BeginBytes(field, text.size());
    Write(text.data(), text.size());
}

void Host::CrashReportWriter::BeginBytes(uint32_t field, uint64_t size)
{
    WriteVarint(field << 3 | kBytes);
    WriteVarint(size);
}

void Host::CrashReportWriter::WriteVarint(uint64_t value)
{
    char bytes[10];
    size_t size = 0;
    for (; value >= 0x80; value >>= 7)
        bytes[size++] = char(value | 0x80);
    bytes[size++] = char(value);
    Write(bytes, size);
}

void Host::CrashReportWriter::Write(const char* bytes, size_t size)
{
    m_Size += size;
    if (m_Descriptor == kOnlyCount)
        return;
    while (size > 0)
    {
        const size_t part = size < sizeof(m_Buffer) - m_Buffered ? size : sizeof(m_Buffer) - m_Buffered;
        memcpy(m_Buffer + m_Buffered, bytes, part);
        m_Buffered += part;
        bytes += part;
        size -= part;
        if (m_Buffered == sizeof(m_Buffer))
            Flush();
    }
}

void Host::CrashReportWriter::Flush()
{
    for (size_t written = 0; written < m_Buffered;)
    {
        const ssize_t count = write(m_Descriptor, m_Buffer + written, m_Buffered - written);
        if (count <= 0)
            break; // the disk is full, and nobody is left to be told
        written += size_t(count);
    }
    m_Buffered = 0;
}
