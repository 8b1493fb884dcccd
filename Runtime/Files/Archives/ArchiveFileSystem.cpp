#include "Runtime/Files/Archives/ArchiveFileSystem.h"

#include "Runtime/Core/PathName.h"
#include "Runtime/Core/StringCompare.h"

#include <algorithm>

/// An open file of an archive.
struct ArchiveFileSystem::OpenNode
{
    explicit OpenNode(const Node& opened) : storage(*opened.storage), node(*opened.node) { storage.Retain(); }
    ~OpenNode()
    {
        storage.Close();
        storage.Release();
    }

    bool ReadAt(uint64_t from, uint64_t size, void* buffer, uint64_t& bytesRead, uint32_t flags)
    {
        bytesRead = 0;
        if (from > node.size)
            return false;
        const bool succeeded = storage.Read(node.offset + from, std::min(size, node.size - from), buffer, bytesRead,
                                            flags & kReadKeepsBlocks);
        position = from + bytesRead;
        return succeeded;
    }

    ArchiveStorage& storage;
    const ArchiveNode node; // the archive may be taken out meanwhile
    uint64_t position = 0;
};

ArchiveFileSystem::ArchiveFileSystem(core::string_ref root) : m_Root(root)
{
    if (core::EndsWith(m_Root, "/"))
        m_Root.resize(m_Root.size() - 1);
}

ArchiveFileSystem::~ArchiveFileSystem()
{
    for (ArchiveStorage* storage : m_OwnStorages)
        storage->Release();
}

// --- Mounting ---

bool ArchiveFileSystem::MountArchive(core::string_ref archivePath, core::string_ref mountPoint)
{
    ArchiveStorage* storage = new ArchiveStorage;
    if (storage->Open(FileSystemEntry(archivePath)) != kArchiveOK)
    {
        storage->Release();
        return false;
    }
    storage->mountPoint = mountPoint;
    storage->mountPrefix = DeleteLastPathNameComponent(archivePath);
    {
        Mutex::AutoLock lock(m_Mutex);
        if (std::ranges::any_of(m_OwnStorages, [&](const ArchiveStorage* mounted)
                                { return mounted->GetPath() == storage->GetPath(); }))
        {
            storage->Close();
            storage->Release();
            return false;
        }
        m_OwnStorages.push_back(storage);
    }
    AddStorage(*storage);
    storage->Close(); // until one of its files is opened
    return true;
}

void ArchiveFileSystem::AddStorage(ArchiveStorage& storage)
{
    Mutex::AutoLock lock(m_Mutex);
    m_Storages.push_back(&storage);
    for (const ArchiveNode& node : storage.GetNodes())
        m_Nodes.emplace(storage.mountPoint + node.path, Node{&storage, &node});
}

void ArchiveFileSystem::RemoveStorage(ArchiveStorage& storage)
{
    Mutex::AutoLock lock(m_Mutex);
    if (!erase(m_Storages, &storage))
        return;
    m_Storages.shrink_to_fit();
    for (const ArchiveNode& node : storage.GetNodes())
    {
        auto [entry, end] = m_Nodes.equal_range(storage.mountPoint + node.path);
        while (entry != end)
            entry = entry->second.storage == &storage ? m_Nodes.erase(entry) : std::next(entry);
    }
}

bool ArchiveFileSystem::HasStorages() const
{
    Mutex::AutoLock lock(m_Mutex);
    return !m_Storages.empty();
}

// --- Paths ---

core::string_ref ArchiveFileSystem::StripPrefix(core::string_ref path) const
{
    size_t prefixSize = 0;
    if (core::BeginsWith(path, m_Root))
        prefixSize = m_Root.size();
    else
        for (const ArchiveStorage* storage : m_Storages)
            if (core::BeginsWith(path, storage->mountPrefix))
            {
                prefixSize = storage->mountPrefix.size();
                break;
            }
    path = path.substr(prefixSize);
    return core::BeginsWith(path, "/") ? path.substr(1) : path;
}

ArchiveFileSystem::Node ArchiveFileSystem::Find(core::string_ref path) const
{
    const auto [first, end] = m_Nodes.equal_range(StripPrefix(path));
    return first != end ? std::prev(end)->second : Node();
}

bool ArchiveFileSystem::OwnsPath(core::string_ref path)
{
    if (core::BeginsWith(path, m_Root))
        return true;
    Mutex::AutoLock lock(m_Mutex);
    return std::ranges::any_of(m_Storages, [&](const ArchiveStorage* storage)
                               { return core::BeginsWith(path, storage->mountPrefix); });
}

core::string ArchiveFileSystem::ToAbsolutePath(core::string_ref path)
{
    return AppendPathName(m_Root, path);
}

bool ArchiveFileSystem::GetParentDirectory(const char* path, core::string& parent)
{
    parent = DeleteLastPathNameComponent(path);
    Mutex::AutoLock lock(m_Mutex);
    return Find(parent).node;
}

bool ArchiveFileSystem::IsDirectory(FileSystemEntry& entry)
{
    Mutex::AutoLock lock(m_Mutex);
    const ArchiveNode* node = Find(entry.Path()).node;
    return node && node->IsDirectory();
}

bool ArchiveFileSystem::IsFile(FileSystemEntry& entry)
{
    Mutex::AutoLock lock(m_Mutex);
    const ArchiveNode* node = Find(entry.Path()).node;
    return node && !node->IsDirectory();
}

bool ArchiveFileSystem::Exists(FileSystemEntry& entry)
{
    Mutex::AutoLock lock(m_Mutex);
    return Find(entry.Path()).node;
}

bool ArchiveFileSystem::GetLocalFileSystemName(FileSystemEntry& entry, core::string& path, uint64_t& offset,
                                               uint64_t& size)
{
    Mutex::AutoLock lock(m_Mutex);
    const Node found = Find(entry.Path());
    return found.node && found.storage->GetLocalFileSystemName(*found.node, path, offset, size);
}

bool ArchiveFileSystem::Enumerate(const char* directory, dynamic_array<FileEntryInfo>& found, bool recursive, uint64_t&,
                                  uint32_t filterFlags)
{
    const bool isAbsolute = IsAbsolutePath(directory);
    Mutex::AutoLock lock(m_Mutex);
    core::string prefix(StripPrefix(directory));
    if (core::EndsWith(prefix, "/"))
        prefix.resize(prefix.size() - 1);

    auto entry = m_Nodes.begin();
    if (!prefix.empty())
    {
        entry = m_Nodes.find(prefix);
        prefix += '/';
    }
    if (entry == m_Nodes.end())
        return false;
    for (entry = m_Nodes.lower_bound(prefix); entry != m_Nodes.end() && core::BeginsWith(entry->first, prefix); ++entry)
    {
        const core::string& path = entry->first;
        const Node& node = entry->second;
        if (const auto next = std::next(entry); next != m_Nodes.end() && next->first == path)
            continue; // the next one has the same path, and hides this one
        if (!recursive && path.find('/', prefix.size()) != core::string::npos)
            continue;
        if (IsFilteredFromEnumeration(GetLastPathNameComponent(path), node.node->IsDirectory(), false, filterFlags))
            continue;
        FileEntryInfo& info = found.emplace_back();
        info.path = isAbsolute ? AppendPathName(node.storage->mountPrefix, path) : path;
        info.isDirectory = node.node->IsDirectory();
    }
    return true;
}

// --- Open files ---

bool ArchiveFileSystem::Open(FileSystemEntry& entry, FileMode mode, uint32_t)
{
    OpenNode* opened = nullptr;
    {
        Mutex::AutoLock lock(m_Mutex); // until the archive is retained
        const Node found = mode == kFileModeRead ? Find(entry.Path()) : Node();
        if (!found.node)
            return false;
        opened = new OpenNode(found);
    }
    if (!opened->storage.EnsureOpen(true))
    {
        delete opened;
        entry.error = kFileErrorUnknown;
        return false;
    }
    entry.handler = this;
    entry.accessor = this;
    entry.openHandle = opened;
    return true;
}

bool ArchiveFileSystem::Close(FileSystemEntry& entry)
{
    OpenNode* opened = static_cast<OpenNode*>(entry.openHandle);
    entry.openHandle = nullptr;
    delete opened;
    return opened;
}

bool ArchiveFileSystem::ReadAt(FileSystemEntry& entry, uint64_t position, uint64_t size, void* buffer,
                               uint64_t& bytesRead, uint32_t flags)
{
    OpenNode* opened = static_cast<OpenNode*>(entry.openHandle);
    return opened && opened->ReadAt(position, size, buffer, bytesRead, flags);
}

bool ArchiveFileSystem::Read(FileSystemEntry& entry, uint64_t size, void* buffer, uint64_t& bytesRead, uint32_t flags)
{
    OpenNode* opened = static_cast<OpenNode*>(entry.openHandle);
    return opened && opened->ReadAt(opened->position, size, buffer, bytesRead, flags);
}

bool ArchiveFileSystem::Seek(FileSystemEntry& entry, int64_t offset, FileSeekOrigin origin)
{
    OpenNode* opened = static_cast<OpenNode*>(entry.openHandle);
    if (!opened)
        return false;
    const uint64_t target = origin == kSeekBegin     ? offset
                            : origin == kSeekCurrent ? opened->position + offset
                                                     : opened->node.size - offset;
    if (target >= opened->node.size)
        return false;
    opened->position = target;
    return true;
}

uint64_t ArchiveFileSystem::GetPosition(FileSystemEntry& entry)
{
    const OpenNode* opened = static_cast<OpenNode*>(entry.openHandle);
    return opened ? opened->position : 0;
}

uint64_t ArchiveFileSystem::GetSize(FileSystemEntry& entry)
{
    if (const OpenNode* opened = static_cast<OpenNode*>(entry.openHandle))
        return opened->node.size;
    Mutex::AutoLock lock(m_Mutex);
    const ArchiveNode* node = Find(entry.Path()).node;
    return node ? node->size : 0;
}
