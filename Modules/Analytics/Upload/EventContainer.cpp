#include "Modules/Analytics/Upload/EventContainer.h"

#include "Modules/Analytics/AnalyticsClock.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/ParseNumber.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/File.h"
#include "Runtime/Files/FileOperations.h"

#include <algorithm>
#include <atomic>
#include <xxhash.h>

static constexpr uint64_t kIDsPerSecond = 100000;

/// Writes over what is in the file, without emptying it first. A container only grows, so that its old content survives
/// when writing breaks off.
static bool WriteFileOver(const core::string& path, core::string_ref content)
{
    File file;
    uint64_t written = 0;
    return EnsureFileExists(path) && file.Open(path, kFileModeReadWrite) &&
           (content.empty() || (file.Write(content.size(), content.data(), written) && written == content.size()));
}

/// Leaves the text as it is when there is no such file, or it is empty.
static bool ReadFileWhole(const core::string& path, core::string& text)
{
    core::string content;
    if (!ReadTextFile(content, path) || content.empty())
        return false;
    text = std::move(content);
    return true;
}

uint64_t GetContainerID(core::string_ref name)
{
    return core::StringToUInt64(name);
}

uint32_t GetContainerSeconds(core::string_ref name)
{
    return uint32_t(GetContainerID(name) / kIDsPerSecond);
}

uint32_t GetContainerNameHash(core::string_ref name)
{
    const size_t dot = name.find('.');
    return dot == core::string_ref::npos ? 0
                                         : uint32_t(strtoul(core::string(name.substr(dot + 1)).c_str(), nullptr, 16));
}

void MarkContainerDelivered(core::string_ref archiveFolder, core::string_ref name)
{
    EnsureFileExists(AppendPathName(AppendPathName(archiveFolder, name), "d"));
}

bool IsContainerDelivered(core::string_ref archiveFolder, core::string_ref name)
{
    return IsFileCreated(AppendPathName(AppendPathName(archiveFolder, name), "d"));
}

EventContainer::EventContainer(core::string_ref archiveFolder, core::string_ref sessionHeader,
                               core::string_ref groupKey)
    : m_ArchiveFolder(archiveFolder)
    , m_GroupKey(groupKey)
    , m_SessionHeader(sessionHeader)
    , m_HeaderLine(sessionHeader)
    , m_GroupLine(groupKey)
    , m_IsHeaderNew(true)
{
}

core::string EventContainer::GetFolder() const
{
    return AppendPathName(m_ArchiveFolder, m_Name);
}

void EventContainer::AddEvent(core::string_ref text, uint32_t priority)
{
    m_Events.push_back({core::string(text), priority});
    m_Priorities |= priority;
    m_HasUnsavedEvents = true;
    AssignID();
}

void EventContainer::AssignID()
{
    static std::atomic<uint64_t> s_Count{0};
    if (m_ID == 0)
        m_ID = AnalyticsClock::GetMilliseconds() / 1000 * kIDsPerSecond + s_Count++;
}

void EventContainer::MakeName()
{
    constexpr uint32_t kSeed = 0x8F37154B;
    AssignID();
    const core::string& header = GetSessionHeader();
    if (m_Name.empty())
        m_Name = core::Format("%llu.%08x", (unsigned long long)m_ID, XXH32(header.data(), header.size(), kSeed));
}

void EventContainer::SaveSentCount() const
{
    WriteFileOver(AppendPathName(GetFolder(), "p"), core::Format("%llu", (unsigned long long)m_SentCount));
}

bool EventContainer::Save()
{
    MakeName();
    const core::string folder = GetFolder();
    if (!CreateDirectory(folder))
        return false;

    bool isSaved = !m_IsHeaderNew;
    if (m_IsHeaderNew)
    {
        isSaved = WriteFileOver(AppendPathName(folder, "s"), m_SessionHeader);
        if (!m_GroupKey.empty())
            WriteFileOver(AppendPathName(folder, "g"), m_GroupKey);
    }
    if (m_SentCount != 0)
        SaveSentCount();
    WriteFileOver(AppendPathName(folder, "c"), core::Format("%zu", m_Events.size()));

    core::string lines;
    const auto addHeader = [&](const char* mark, const core::string& line)
    {
        if (!line.empty())
            ((lines += mark) += line) += '\n';
    };
    addHeader("(s)|", m_HeaderLine);
    addHeader("(g)|", m_GroupLine);
    for (const Event& event : m_Events)
    {
        if (event.priority != 0)
            lines += core::Format("(%u)", event.priority);
        (lines += event.text) += '\n';
    }
    isSaved |= WriteFileOver(AppendPathName(folder, "e"), lines) && !m_Events.empty();

    if (isSaved)
        m_HasUnsavedEvents = m_IsHeaderNew = false;
    return isSaved;
}

bool EventContainer::Load(core::string_ref archiveFolder, core::string_ref name)
{
    *this = EventContainer();
    m_ArchiveFolder = archiveFolder;
    m_Name = name;
    m_ID = GetContainerID(name);
    const core::string folder = GetFolder();
    const bool hasEvents = LoadEvents();
    const bool hasHeader = ReadFileWhole(AppendPathName(folder, "s"), m_SessionHeader);
    ReadFileWhole(AppendPathName(folder, "g"), m_GroupKey);
    core::string sentCount;
    if (ReadFileWhole(AppendPathName(folder, "p"), sentCount))
        m_SentCount = core::StringToUInt64(sentCount);
    return hasEvents || hasHeader;
}

bool EventContainer::LoadEvents()
{
    File file;
    if (!file.Open(AppendPathName(GetFolder(), "e"), kFileModeRead))
        return false;
    const uint64_t size = file.GetSize();
    core::string begun; // of a line that goes on in the next piece
    for (uint64_t position = 0; position < size;)
    {
        char buffer[2048];
        uint64_t count = 0;
        file.Read(std::min<uint64_t>(sizeof(buffer), size - position), buffer, count);
        if (count == 0)
            return false;
        position += count;
        core::string_ref piece(buffer, count);
        for (size_t end; (end = piece.find('\n')) != core::string_ref::npos; piece.remove_prefix(end + 1))
        {
            begun += piece.substr(0, end);
            ParseLine(begun);
            begun.clear();
        }
        begun += piece; // without an end, a line is unfinished, and doesn't count
    }
    return size > 0;
}

void EventContainer::ParseLine(core::string_ref line)
{
    uint32_t priority = 0;
    if (line.starts_with("(s)|"))
        return void(m_HeaderLine = line.substr(4));
    if (line.starts_with("(g)|"))
        return void(m_GroupLine = line.substr(4));
    if (line.starts_with("("))
    {
        const size_t end = line.find(')');
        if (end != core::string_ref::npos && sscanf(core::string(line.substr(0, end)).c_str(), "(%u", &priority) == 1)
            line = line.substr(end + 1);
    }
    else if (line.empty())
    {
        return;
    }
    m_Events.push_back({core::string(line), priority});
    m_Priorities |= priority;
}
