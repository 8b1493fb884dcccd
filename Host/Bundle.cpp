#include "Host/Bundle.h"

#include <filesystem>

Host::Bundle::Bundle(std::string path)
    : m_Path(std::move(path)), m_Info(ReadPropertyList(m_Path + "/Contents/Info.plist").value_or(PropertyMap()))
{
}

std::string Host::Bundle::FindExecutable() const
{
    std::string name = GetString(m_Info, "CFBundleExecutable");
    if (name.empty())
        name = std::filesystem::path(m_Path).stem().string();
    std::string executable = m_Path + "/Contents/MacOS/" + name;
    std::error_code error;
    return std::filesystem::is_regular_file(executable, error) ? executable : std::string();
}

std::string Host::Bundle::GetResourcePath(std::string_view name) const
{
    return m_Path + "/Contents/Resources/" + std::string(name);
}
