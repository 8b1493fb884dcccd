#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Files/Archives/ArchiveStorage.h"

/// The folder of an archive that was converted while it was loaded. It is deleted with this object.
class BundleFolder : public ArchiveSource
{
public:
    const core::string& GetPath() const { return m_Path; }
    core::string GetArchivePath() const;

protected:
    explicit BundleFolder(core::string path) : m_Path(std::move(path)) {}

private:
    core::string m_Path;
};

/// Makes a new folder in memory, whose name begins as asked. Returns null, with a line in the log, if that fails.
std::unique_ptr<BundleFolder> CreateBundleFolderInMemory(core::string_ref name);

inline constexpr char kArchivePathPrefix[] = "archive:/";

/// The archive that an asset bundle is read from. While it is mounted, its files are found in a folder below
/// "archive:/", named after the first of them.
///
///     bundle.archive = std::make_unique<BundleArchive>(storage);
///     bundle.archive->Mount();
class BundleArchive
{
public:
    /// Takes over the caller's reference.
    explicit BundleArchive(ArchiveStorage& storage);
    BundleArchive(const BundleArchive&) = delete;
    ~BundleArchive(); ///< unmounts it

    ArchiveStorage& GetStorage() const { return m_Storage; }
    const core::string& GetMountPath() const { return m_MountPath; }

    enum FileKind
    {
        kAllFiles,
        kSerializedFiles,
    };
    /// Returns the paths under which the archive's files are found, in the archive's order.
    dynamic_array<core::string> GetFilePaths(FileKind kind) const;

    void Mount();

    /// Reports that the bundle's files aren't what they should be. Their owner may fetch them again.
    void ReportDamage();

private:
    ArchiveStorage& m_Storage;
    core::string m_MountPath;
    bool m_IsMounted = false;
};

/// Says whether a loaded bundle reads the file. Any thread may call it.
bool IsBundleArchiveMounted(core::string_ref filePath);
