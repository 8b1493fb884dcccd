#pragma once

#include "Host/PropertyList.h"

#include <mutex>

namespace Host
{
/// What an application remembers between its runs: values by name, each of the kind it was set with.
///
///     Host::Preferences& preferences = Host::Preferences::GetStandard();
///     preferences.RegisterDefaults({{"Volume", 0.8}});
///     preferences.Set("Volume", 0.5);
///     preferences.Synchronize();
///
/// Any thread may call it. Changes reach the disk with Synchronize alone, which replaces the file as a whole: after a
/// crash the old values or the new ones are there, never a mixture. A damaged file stays beside the new one, with
/// ".damaged" behind its name; one that can't be read isn't replaced.
class Preferences
{
public:
    /// The preferences of the running application. They lie in "Library/Preferences" of the user's home folder, in a
    /// file with the bundle's identifier as its name. The first call settles the place.
    static Preferences& GetStandard();

    explicit Preferences(std::string file);

    /// A value that was set hides the default of its name.
    std::optional<Property> Get(std::string_view name) const;
    void Set(std::string_view name, Property value);

    /// Makes the default visible again, if there is one.
    void Remove(std::string_view name);

    /// Defaults last as long as the process. Later ones replace earlier ones of the same name.
    void RegisterDefaults(PropertyMap defaults);

    /// The names of all values and defaults.
    std::vector<std::string> GetNames() const;

    /// Writes what was changed here, and takes over what another process has changed. False when the file cannot be
    /// written: the changes then wait for the next call.
    bool Synchronize();

    /// Tells for the log what is wrong with the file. Empty when that has been asked for already, or when nothing is.
    std::string TakeProblem();

private:
    enum FileState
    {
        kFileGood, // or not there yet
        kFileDamaged,
        kFileUnreadable
    };
    /// `good`: what the file holds, if that can be used.
    FileState Read(PropertyMap& values, std::optional<std::string>& good);
    void SetProblem(std::string problem);

    const std::string m_File;
    mutable std::mutex m_Mutex; // guards all below
    std::string m_Problem;
    bool m_IsProblemTold = false;
    PropertyMap m_Values;
    std::optional<std::string> m_KnownBytes; // as long as the file is these, m_Values has what it holds
    PropertyMap m_Defaults;
    std::map<std::string, std::optional<Property>, std::less<>> m_Changes; // since the last writing; nothing: removed
};
} // namespace Host
