#pragma once

#include "Host/PropertyList.h"

#include <atomic>
#include <future>
#include <mutex>

namespace Host
{
/// Values that an application remembers between its runs, by name. Each keeps the type that it was set with.
///
///     Host::Preferences& preferences = Host::Preferences::GetStandard();
///     preferences.RegisterDefaults({{"Volume", 0.8}});
///     preferences.Set("Volume", 0.5);
///     preferences.Synchronize();
///
/// Any thread may use them. Changes are saved only with Synchronize, which replaces the file as a whole: after a crash
/// it holds either the old values or the new ones, never a mixture. Nobody waits for the disk: until it has the new
/// file, the one before is kept, with ".old" added to its name, and stands in for it after a power cut. A damaged file
/// is kept beside the new one, with ".damaged" added to its name. A file that can't be read is not replaced. One that
/// somebody removes meanwhile comes back with all values.
class Preferences
{
public:
    /// The preferences of the running application, in "Library/Preferences" of the user's home folder. The file is
    /// named after the bundle's identifier. The path is determined at the first call.
    static Preferences& GetStandard();

    explicit Preferences(std::string file);

    /// Returns the value, or else the default of that name.
    std::optional<Property> Get(std::string_view name) const;
    void Set(std::string_view name, Property value);

    /// Makes the default visible again, if there is one.
    void Remove(std::string_view name);

    /// Adds defaults, which last as long as the process. Later ones replace earlier ones of the same name.
    void RegisterDefaults(PropertyMap defaults);

    /// The names of all values and defaults.
    std::vector<std::string> GetNames() const;

    /// Writes the changes made here, and takes over those of other processes. Returns false when the file can't be
    /// written: the changes then wait for the next call.
    bool Synchronize();

    /// Returns when the disk has what was saved. The running application does so when it ends.
    void WaitForDisk();

    /// Returns a description for the log of what is wrong with the file. Empty when nothing is, or when this problem
    /// has been returned before.
    std::string TakeProblem();

private:
    enum FileState
    {
        kFileGood,
        kFileMissing,
        kFileDamaged,
        kFileUnreadable
    };
    /// Sets `good` to the file's content if it could be decoded.
    FileState Read(PropertyMap& values, std::optional<std::string>& good);
    void SetProblem(std::string problem);
    void TellUnsaved(int reason);
    void FlushToDisk();

    const std::string m_File;
    mutable std::mutex m_Mutex; // guards all below
    std::string m_Problem;
    bool m_IsProblemTold = false;
    PropertyMap m_Values;
    /// The content of the file that m_Values was read from. Unless the file has changed, it needn't be decoded again.
    std::optional<std::string> m_KnownBytes;
    PropertyMap m_Defaults;
    /// What was changed since the last writing. Nothing stands for a value that was removed.
    std::map<std::string, std::optional<Property>, std::less<>> m_Changes;

    std::atomic<bool> m_IsFlushing = false; // changes only while the folder is locked
    std::shared_future<void> m_Flush;       // last, since the others must outlive it
};
} // namespace Host
