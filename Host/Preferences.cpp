#include "Host/Preferences.h"

#include "Host/Bundle.h"
#include "Host/Paths.h"

#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <unistd.h>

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

/// A descriptor that closes itself, and thereby gives up its lock.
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

bool WriteDurably(const std::string& path, std::string_view bytes)
{
    const Descriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
    while (file >= 0 && !bytes.empty())
    {
        const ssize_t written = write(file, bytes.data(), bytes.size());
        if (written < 0 && errno != EINTR)
            return false;
        bytes.remove_prefix(std::max<ssize_t>(written, 0));
    }
    return file >= 0 && fsync(file) == 0;
}
} // namespace

Host::Preferences& Host::Preferences::GetStandard()
{
    // Never destroyed: whoever ends late may still ask.
    static Preferences& s_Standard = *new Preferences(GetStandardFile());
    return s_Standard;
}

Host::Preferences::Preferences(std::string file)
    : m_File(std::move(file)), m_Values(ReadPropertyList(m_File).value_or(PropertyMap()))
{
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
    const std::filesystem::path folder = std::filesystem::path(m_File).parent_path();
    std::error_code error;
    std::filesystem::create_directories(folder, error);

    // The file itself is replaced, so processes take turns by locking its folder.
    const Descriptor turn(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (turn < 0 || flock(turn, LOCK_EX) != 0)
        return m_Changes.empty();

    // What this process knows stands in for a damaged file.
    PropertyMap values =
        std::filesystem::exists(m_File, error) ? ReadPropertyList(m_File).value_or(m_Values) : PropertyMap();
    for (const auto& [name, value] : m_Changes)
        if (value)
            values.insert_or_assign(name, *value);
        else
            values.erase(name);

    const std::string unfinished = m_File + ".new";
    if (!m_Changes.empty() &&
        !(WriteDurably(unfinished, EncodePropertyList(values)) && rename(unfinished.c_str(), m_File.c_str()) == 0))
    {
        unlink(unfinished.c_str());
        return false;
    }
    if (!m_Changes.empty())
        fsync(turn); // so that its new name outlasts a power cut
    m_Changes.clear();
    m_Values = std::move(values);
    return true;
}
