/*
 * Sends paths to the backend responsible for them. FindMounted searches the mounted handlers under
 * m_HandlersLock; without an answer, the lookup falls back to m_Default, to m_Local or to the path
 * as given. File operations build a FileSystemEntry and run on it outside the lock. Mounting
 * changes who answers: the memory file system is in the list while it has users, and
 * MountPlayerData replaces the default with a chain of disk and archive.
 */
#include "Runtime/Files/VirtualFileSystem.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/Archives/ArchiveFileSystem.h"
#include "Runtime/Files/ChainFileSystem.h"
#include "Runtime/Files/LocalFileSystem.h"
#include "Runtime/Files/MemoryFileSystem.h"
#include "Runtime/Logging/Console.h"

namespace
{
VirtualFileSystem* g_FileSystem = nullptr;
}

VirtualFileSystem* GetFileSystem()
{
    return g_FileSystem;
}

void SetFileSystem(VirtualFileSystem* fileSystem)
{
    g_FileSystem = fileSystem;
}

VirtualFileSystem::VirtualFileSystem(LocalFileSystem* local)
    : m_Default(local), m_Local(local), m_Handlers(kMemFile), m_Memory(std::make_unique<MemoryFileSystem>("mem:/"))
{
}

// Members are destroyed after this body has run, when the local file system is deleted already, so
// m_PlayerData has to be dropped by hand first.
VirtualFileSystem::~VirtualFileSystem()
{
    m_PlayerData = nullptr; // its archives are local files
    DeleteWithLabel(m_Local, kMemFile);
}

/// The last mounted handler that answers the question with true.
template <class Question>
FileSystemHandler* VirtualFileSystem::FindMounted(Question question)
{
    // The caller holds m_HandlersLock. Counting down this way stops at 0 without wrapping the
    // unsigned index, also for an empty list.
    for (size_t i = m_Handlers.size(); i-- > 0;)
        if (question(m_Handlers[i]))
            return m_Handlers[i];
    return nullptr;
}

FileSystemHandler* VirtualFileSystem::GetHandlerForPath(core::string_ref path)
{
    // The lock covers the search, not the use of the result: a handler has to stay alive for as
    // long as callers may work with it.
    ReadWriteLock::AutoReadLock lock(m_HandlersLock);
    FileSystemHandler* owner = FindMounted([&](FileSystemHandler* handler) { return handler->OwnsPath(path); });
    return owner ? owner : m_Default;
}

bool VirtualFileSystem::AddHandler(FileSystemHandler* handler)
{
    ReadWriteLock::AutoWriteLock lock(m_HandlersLock);
    if (!handler || contains(m_Handlers, handler))
        return false;
    m_Handlers.push_back(handler);
    return true;
}

bool VirtualFileSystem::RemoveHandler(FileSystemHandler* handler)
{
    ReadWriteLock::AutoWriteLock lock(m_HandlersLock);
    return erase(m_Handlers, handler) != 0;
}

bool VirtualFileSystem::MountPlayerData(core::string_ref dataFolder, core::string_ref archivePath)
{
    FileSystemEntry archive(archivePath);
    if (!archive.Exists())
        return false;
    PrintfConsole("Loading player data from %s\n", archive.Path());
    // The first call builds the archive file system and the chain; later ones add another archive,
    // and dataFolder is then ignored. When an archive cannot be read the chain stays, so a later
    // call goes straight to mounting.
    if (!m_PlayerData)
    {
        m_PlayerData = std::make_unique<ArchiveFileSystem>(dataFolder);
        m_Chain = std::make_unique<ChainFileSystem>();
        m_Chain->AddChild(*m_Local);
        m_Chain->AddChild(*m_PlayerData);
        // Both children are in place before the chain becomes the default, so no other thread
        // finds it half built.
        ReadWriteLock::AutoWriteLock lock(m_HandlersLock);
        m_Default = m_Chain.get();
    }
    if (m_PlayerData->MountArchive(archivePath))
        return true;
    PrintfConsole("Failed to install Player data archive: %s!\n", archive.Path());
    return false;
}

MemoryFileSystem& VirtualFileSystem::AcquireMemoryFileSystem()
{
    // Counting and mounting share one mutex. Otherwise a release could drop the count to 0, an
    // acquire raise it to 1 and find the handler still mounted, and the release then unmount it
    // under its new user.
    Mutex::AutoLock lock(m_MemoryMutex);
    if (m_MemoryUserCount++ == 0)
        AddHandler(m_Memory.get());
    return *m_Memory;
}

void VirtualFileSystem::ReleaseMemoryFileSystem()
{
    Mutex::AutoLock lock(m_MemoryMutex);
    if (--m_MemoryUserCount == 0)
        RemoveHandler(m_Memory.get());
}

core::string VirtualFileSystem::ToAbsolutePath(core::string_ref path)
{
    ReadWriteLock::AutoReadLock lock(m_HandlersLock);
    FileSystemHandler* deciding =
        FindMounted([&](FileSystemHandler* handler)
                    { return handler->IsAbsolutePath(path) || handler->ResolvesRelativePath(path); });
    // Here the local disk decides, not m_Default: "data/x" becomes "/game/Data/data/x" when
    // "/game/Data" is the current folder.
    if (!deciding)
        return m_Local->ToAbsolutePath(path);
    return deciding->IsAbsolutePath(path) ? core::string(path) : deciding->ToAbsolutePath(path);
}

bool VirtualFileSystem::IsAbsolutePath(core::string_ref path)
{
    ReadWriteLock::AutoReadLock lock(m_HandlersLock);
    return FindMounted([&](FileSystemHandler* handler) { return handler->IsAbsolutePath(path); }) ||
           m_Local->IsAbsolutePath(path);
}

core::string VirtualFileSystem::ToPhysicalPath(core::string_ref path)
{
    ReadWriteLock::AutoReadLock lock(m_HandlersLock);
    FileSystemHandler* owner = FindMounted([&](FileSystemHandler* handler) { return handler->OwnsPath(path); });
    core::string physical = (owner ? owner : m_Default)->ToPhysicalPath(path);
    return physical.empty() ? core::string(path) : physical;
}

core::string VirtualFileSystem::ToLogicalPath(core::string_ref path)
{
    ReadWriteLock::AutoReadLock lock(m_HandlersLock);
    core::string logical;
    // The question stores its answer in logical as it goes, and an empty one moves on to the next
    // handler. The default handler is not asked.
    FindMounted([&](FileSystemHandler* handler) { return !(logical = handler->ToLogicalPath(path)).empty(); });
    return logical.empty() ? core::string(path) : logical;
}

bool VirtualFileSystem::GetLocalFileSystemName(core::string_ref path, core::string& localPath, uint64_t& offset,
                                               uint64_t& size)
{
    offset = size = 0;
    return FileSystemEntry(ToAbsolutePath(path)).GetLocalFileSystemName(localPath, offset, size);
}

bool VirtualFileSystem::Delete(core::string_ref path, bool recursive)
{
    return FileSystemEntry(path).Delete(recursive);
}

bool VirtualFileSystem::Enumerate(core::string_ref path, dynamic_array<FileEntryInfo>& found, bool recursive,
                                  uint32_t filterFlags)
{
    FileSystemEntry directory(path);
    uint64_t totalSize = 0;
    return directory.handler &&
           directory.handler->Enumerate(directory.Path(), found, recursive, totalSize, filterFlags);
}

bool VirtualFileSystem::CreateDirectoryRecursive(core::string_ref path)
{
    FileSystemEntry whole(path);
    const bool isAbsolute = IsAbsolutePath(path);
    if (isAbsolute && whole.CreateDirectory())
        return true;

    dynamic_array<core::string_ref> components;
    SplitPath(path, '/', components);
    // With "C:/x" the colon is at index 1, so the steps are "C:" and "C:/x"; "/a/b" starts from
    // "/" and goes through "/a" to "/a/b".
    const bool hasDrive = !components.empty() && components[0].find(':') == 1;
    core::string parent = isAbsolute && !hasDrive ? "/" : "";
    for (core::string_ref component : components)
    {
        if (!parent.empty() && parent.back() != '/')
            parent += '/';
        parent += component;
        FileSystemEntry(parent).CreateDirectory(); // one that exists fails, which is as good
    }
    // Failures on the way were ignored, so the answer comes from a look at the folder itself: true
    // too when it was there before.
    return whole.IsDirectoryCreated();
}

core::string VirtualFileSystem::SetCurrentDirectory(core::string_ref path)
{
    core::string previous = m_CurrentDirectory;
    m_CurrentDirectory = path.substr(0, FileSystemEntry::kPathCapacity - 1);
    return previous;
}
