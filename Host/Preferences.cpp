#include "Host/Preferences.h"

#include "Host/Bundle.h"
#include "Host/Paths.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace
{
std::string GetStandardFile()
{
    const Host::Bundle application(Host::GetBundlePath());
    std::string name = application.GetIdentifier();
    if (name.empty() || name.find('/') != std::string::npos)
        name = std::filesystem::path(Host::GetExecutablePath()).filename().string();
    return Host::GetHomeFolder() + "/Library/Preferences/" + name + ".plist";
}

/// A descriptor that closes itself, which also releases its lock.
class Descriptor
{
public:
    explicit Descriptor(int descriptor) : m_Descriptor(descriptor) {}
    ~Descriptor()
    {
        if (m_Descriptor >= 0)
            close(m_Descriptor);
    }
    Descriptor(const Descriptor&) = delete;
    operator int() const { return m_Descriptor; }

private:
    const int m_Descriptor;
};

/// The file that keeps the previous contents, for as long as the present file may not be on the disk yet.
std::string GetOldFile(const std::string& path)
{
    return path + ".old";
}

bool WriteFile(const std::string& path, std::string_view bytes)
{
    const Descriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
    while (file >= 0 && !bytes.empty())
    {
        const ssize_t written = write(file, bytes.data(), bytes.size());
        if (written < 0 && errno != EINTR)
            return false;
        bytes.remove_prefix(std::max<ssize_t>(written, 0));
    }
    return file >= 0;
}

int OpenFolder(const std::string& path)
{
    return open(std::filesystem::path(path).parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
}

bool IsStillAt(const Descriptor& file, const std::string& path)
{
    struct stat opened, found;
    return fstat(file, &opened) == 0 && stat(path.c_str(), &found) == 0 && opened.st_ino == found.st_ino;
}

/// Returns nothing if that fails: errno tells why.
std::optional<std::string> ReadAll(const Descriptor& file)
{
    std::string bytes;
    char buffer[4096];
    while (file >= 0)
    {
        const ssize_t count = read(file, buffer, sizeof(buffer));
        if (count == 0)
            return bytes;
        if (count > 0)
            bytes.append(buffer, size_t(count));
        else if (errno != EINTR)
            break;
    }
    return std::nullopt;
}

/// Keeps the present file for as long as the disk may lack the new one.
void KeepOldFile(const std::string& path, const std::string& newFile)
{
    const bool isKept = link(path.c_str(), GetOldFile(path).c_str()) == 0;
    if (!isKept && errno != EEXIST && errno != ENOENT) // without links, the new file must be on the disk first
        fsync(Descriptor(open(newFile.c_str(), O_RDONLY | O_CLOEXEC)));
}

/// The new file takes the place of the old one when it is complete. Returns false when that fails: errno tells why.
bool ReplaceFile(const std::string& path, std::string_view bytes, bool isDamaged)
{
    const std::string unfinished = path + ".new";
    const bool isWritten = WriteFile(unfinished, bytes);
    if (isWritten && isDamaged) // what is left of it may still be of use
        rename(path.c_str(), (path + ".damaged").c_str());
    if (isWritten)
        KeepOldFile(path, unfinished);
    if (isWritten && rename(unfinished.c_str(), path.c_str()) == 0)
        return true;
    const int reason = errno;
    unlink(unfinished.c_str());
    errno = reason;
    return false;
}
} // namespace

Host::Preferences& Host::Preferences::GetStandard()
{
    // Never destroyed: others may still use it while the process ends.
    static Preferences& s_Standard = *new Preferences(GetStandardFile());
    static const pid_t s_Process = getpid();
    [[maybe_unused]] static const int s_AtExit = std::atexit(
        []
        {
            if (getpid() == s_Process) // forked processes lack the thread that it waits for
                s_Standard.WaitForDisk();
        });
    return s_Standard;
}

Host::Preferences::Preferences(std::string file) : m_File(std::move(file))
{
    if (Read(m_Values, m_KnownBytes) != kFileDamaged)
        return;
    if (std::optional<PropertyMap> old = ReadPropertyList(GetOldFile(m_File)))
        m_Values = std::move(*old);
    else
        SetProblem("The preferences in '" + m_File +
                   "' are damaged: the game begins without them, and keeps the file beside the new one");
}

Host::Preferences::FileState Host::Preferences::Read(PropertyMap& values, std::optional<std::string>& good)
{
    const Descriptor file(open(m_File.c_str(), O_RDONLY | O_CLOEXEC));
    if (file < 0 && errno == ENOENT)
        return kFileMissing;
    const std::optional<std::string> bytes = ReadAll(file);
    if (!bytes)
    {
        SetProblem("The preferences in '" + m_File + "' cannot be read, and nothing is saved: " + strerror(errno));
        return kFileUnreadable;
    }
    std::optional<PropertyMap> decoded = bytes == m_KnownBytes ? m_Values : DecodePropertyList(*bytes);
    if (!decoded)
        return kFileDamaged;
    values = std::move(*decoded);
    good = bytes;
    return kFileGood;
}

void Host::Preferences::SetProblem(std::string problem)
{
    m_IsProblemTold = m_IsProblemTold && problem == m_Problem;
    m_Problem = std::move(problem);
}

void Host::Preferences::TellUnsaved(int reason)
{
    SetProblem("The preferences could not be saved in '" + m_File + "': " + strerror(reason));
}

std::string Host::Preferences::TakeProblem()
{
    const std::lock_guard lock(m_Mutex);
    return std::exchange(m_IsProblemTold, true) ? std::string() : m_Problem;
}

std::optional<Host::Property> Host::Preferences::Get(std::string_view name) const
{
    const std::lock_guard lock(m_Mutex);
    for (const PropertyMap* values : {&m_Values, &m_Defaults})
        if (const auto found = values->find(name); found != values->end())
            return found->second;
    return std::nullopt;
}

void Host::Preferences::Set(std::string_view name, Property value)
{
    const std::lock_guard lock(m_Mutex);
    m_Changes.insert_or_assign(std::string(name), value);
    m_Values.insert_or_assign(std::string(name), std::move(value));
}

void Host::Preferences::Remove(std::string_view name)
{
    const std::lock_guard lock(m_Mutex);
    m_Changes.insert_or_assign(std::string(name), std::nullopt);
    if (const auto found = m_Values.find(name); found != m_Values.end())
        m_Values.erase(found);
}

void Host::Preferences::RegisterDefaults(PropertyMap defaults)
{
    const std::lock_guard lock(m_Mutex);
    defaults.merge(m_Defaults);
    m_Defaults = std::move(defaults);
}

std::vector<std::string> Host::Preferences::GetNames() const
{
    const std::lock_guard lock(m_Mutex);
    std::vector<std::string> names;
    for (const auto& [name, value] : m_Values)
        names.push_back(name);
    for (const auto& [name, value] : m_Defaults)
        if (!m_Values.contains(name))
            names.push_back(name);
    return names;
}

bool Host::Preferences::Synchronize()
{
    const std::lock_guard lock(m_Mutex);
    std::error_code error;
    std::filesystem::create_directories(std::filesystem::path(m_File).parent_path(), error);

    // The file itself is replaced, so processes take turns by locking its folder.
    const Descriptor turn(OpenFolder(m_File));
    if (turn < 0)
    {
        if (!m_Changes.empty())
            TellUnsaved(error ? error.value() : errno);
        return m_Changes.empty();
    }
    while (flock(turn, LOCK_EX) != 0 && errno == EINTR) // some network drives have no locks: saving matters more
        ;

    PropertyMap values;
    std::optional<std::string> bytes;
    const FileState state = Read(values, bytes);
    if (state == kFileUnreadable)
        return m_Changes.empty();
    const bool isLost = state == kFileMissing && m_KnownBytes;
    if (state == kFileDamaged || isLost)
        values = m_Values; // what this process knows replaces the file's values
    for (const auto& [name, value] : m_Changes)
        if (value)
            values.insert_or_assign(name, *value);
        else
            values.erase(name);

    if (!m_Changes.empty() || isLost)
    {
        bytes = EncodePropertyList(values);
        if (!ReplaceFile(m_File, *bytes, state == kFileDamaged))
        {
            TellUnsaved(errno);
            return false;
        }
        SetProblem({});
        if (!m_IsFlushing.exchange(true))
            m_Flush = std::async(std::launch::async, [this] { FlushToDisk(); });
    }
    m_Changes.clear();
    m_Values = std::move(values);
    m_KnownBytes = std::move(bytes);
    return true;
}

void Host::Preferences::WaitForDisk()
{
    std::unique_lock lock(m_Mutex);
    const std::shared_future<void> flush = m_Flush;
    lock.unlock(); // FlushToDisk may need it
    if (flush.valid())
        flush.wait();
}

/// Runs on a thread of its own: a disk may take longer than many frames.
void Host::Preferences::FlushToDisk()
{
    for (;;)
    {
        const Descriptor folder(OpenFolder(m_File)), file(open(m_File.c_str(), O_RDONLY | O_CLOEXEC));
        const bool isOnDisk = file >= 0 && fsync(file) == 0 && fsync(folder) == 0; // with its new name
        if (!isOnDisk)
        {
            const int reason = errno;
            const std::lock_guard lock(m_Mutex);
            TellUnsaved(reason);
        }
        flock(folder, LOCK_EX);
        if (isOnDisk && !IsStillAt(file, m_File)) // replaced meanwhile
            continue;
        if (isOnDisk)
            unlink(GetOldFile(m_File).c_str());
        m_IsFlushing = false;
        return;
    }
}
