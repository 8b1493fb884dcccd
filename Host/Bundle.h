#pragma once

#include "Host/PropertyList.h"

namespace Host
{
/// A folder laid out as an application or a plug-in: "Sample.app", "Foo.bundle". Its "Contents/Info.plist" describes
/// it.
///
///     const Host::Bundle game(Host::GetBundlePath());
///     Host::GetString(game.GetInfo(), "CFBundleVersion");
class Bundle
{
public:
    explicit Bundle(std::string path);

    const std::string& GetPath() const { return m_Path; }
    const PropertyMap& GetInfo() const { return m_Info; }

    /// The name by which the application is known among all others, in reversed domain order. Empty when the bundle has
    /// none.
    const std::string& GetIdentifier() const { return GetString(m_Info, "CFBundleIdentifier"); }

    /// The path of the bundle's program or library. Empty when it holds none.
    std::string FindExecutable() const;

    /// The path of a file in "Contents/Resources", whether or not it exists.
    std::string GetResourcePath(std::string_view name) const;

private:
    std::string m_Path;
    PropertyMap m_Info;
};
} // namespace Host
