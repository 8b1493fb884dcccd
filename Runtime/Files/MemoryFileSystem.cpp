/*
 * Keeps files and directories as nodes of one sorted map, where a node with data is a file and one
 * without is a directory. Paths are turned into keys and looked up under the mutex. Open hands a
 * file's data to a handle in the entry, and reads and writes then go through that handle without
 * the map. Copies share their data until one of them is opened for writing and gets a clone. Open
 * marks a file as being written and Close clears the mark, which meanwhile bars opening, copying
 * from or moving the file.
 */
#include "Runtime/Files/MemoryFileSystem.h"

#include "Runtime/Core/PathName.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>

static ProfilerMarker s_Open("Loading.MemoryFileSystemOpen", kProfilerLoading);
static ProfilerMarker s_Close("Loading.MemoryFileSystemClose", kProfilerLoading);
static ProfilerMarker s_Size("Loading.MemoryFileSystemSize", kProfilerLoading);
static ProfilerMarker s_Read("Loading.MemoryFileSystemRead", kProfilerLoading);
static ProfilerMarker s_Write("Loading.MemoryFileSystemWrite", kProfilerLoading);

MemoryFileSystem::MemoryFileSystem(core::string_ref prefix)
    : m_Prefix(core::EndsWith(prefix, "/") ? prefix.substr(0, prefix.size() - 1) : prefix)
{
    m_Nodes.try_emplace(""); // the root
}

MemoryFileSystem::~MemoryFileSystem() = default;

// --- Paths ---

core::string_ref MemoryFileSystem::StripPrefix(core::string_ref path) const
{
    // The prefix is looked for anywhere in the path, and what stands before it is dropped too.
    // With the prefix "mem:", the path "mem:/Data/" becomes "Data", and "mem:/" becomes empty,
    // which is the root. The result points into the given path and must not outlive it.
    const size_t prefix = m_Prefix.empty() ? core::string_ref::npos : path.find(m_Prefix);
    if (prefix != core::string_ref::npos)
        path = path.substr(prefix + m_Prefix.size());
    while (core::BeginsWith(path, "/"))
        path = path.substr(1);
    return core::EndsWith(path, "/") ? path.substr(0, path.size() - 1) : path;
}

// Only the letters A to Z change, so a key is as long as the stripped path. Move relies on that
// when it cuts display names.
core::string MemoryFileSystem::ToKey(core::string_ref path) const
{
    core::string key(StripPrefix(path));
    for (char& letter : key)
        if (letter >= 'A' && letter <= 'Z')
            letter += 'a' - 'A';
    return key;
}

// The caller must hold the mutex for as long as it uses the node, since Delete or Move on another
// thread could take it away. A directory that was never created is not found, even if files lie in
// it.
MemoryFileSystem::Node* MemoryFileSystem::Find(core::string_ref path)
{
    const auto found = m_Nodes.find(ToKey(path));
    return found != m_Nodes.end() ? &found->second : nullptr;
}

// A node that exists is returned as it is and may be a directory, so callers have to test for
// that. Directories above a new file are not made.
MemoryFileSystem::Node& MemoryFileSystem::GetOrCreateFile(core::string_ref path)
{
    const auto [entry, isNew] = m_Nodes.try_emplace(ToKey(path));
    Node& node = entry->second;
    if (isNew)
    {
        node.data = new MemoryBlockData;
        node.displayName = StripPrefix(path);
    }
    return node;
}

/// All that lies in a directory, at any depth. Of the root that is every node.
std::ranges::subrange<MemoryFileSystem::Nodes::iterator> MemoryFileSystem::GetContents(const core::string& directoryKey)
{
    // The slash keeps neighbours out: for "data" the range holds "data/a", but neither "data2" nor
    // "data" itself. Keys with the same beginning lie side by side in the map, so the range ends
    // at the first that differs.
    const core::string prefix = directoryKey.empty() ? directoryKey : directoryKey + "/";
    const auto first = m_Nodes.lower_bound(prefix);
    auto last = first;
    while (last != m_Nodes.end() && core::BeginsWith(last->first, prefix))
        ++last;
    return {first, last};
}

bool MemoryFileSystem::OwnsPath(core::string_ref path)
{
    return path.find(m_Prefix) != core::string_ref::npos;
}

core::string MemoryFileSystem::ToAbsolutePath(core::string_ref path)
{
    return AppendPathName(m_Prefix, path);
}

bool MemoryFileSystem::IsAbsolutePath(core::string_ref path)
{
    return core::BeginsWith(path, m_Prefix);
}

// --- Questions ---

bool MemoryFileSystem::GetParentDirectory(const char* path, core::string& parent)
{
    // The parent is filled in even when the answer is false, which means that no node stands for
    // it.
    parent = DeleteLastPathNameComponent(path);
    Mutex::AutoLock lock(m_Mutex);
    return Find(parent);
}

bool MemoryFileSystem::Exists(FileSystemEntry& entry)
{
    Mutex::AutoLock lock(m_Mutex);
    return Find(entry.Path());
}

bool MemoryFileSystem::IsDirectory(FileSystemEntry& entry)
{
    Mutex::AutoLock lock(m_Mutex);
    const Node* node = Find(entry.Path());
    return node && !node->data;
}

bool MemoryFileSystem::IsFile(FileSystemEntry& entry)
{
    Mutex::AutoLock lock(m_Mutex);
    const Node* node = Find(entry.Path());
    return node && node->data;
}

bool MemoryFileSystem::IsHidden(FileSystemEntry& entry)
{
    Mutex::AutoLock lock(m_Mutex);
    const Node* node = Find(entry.Path());
    return node && (node->attributes & kFileAttributeHidden);
}

DateTime MemoryFileSystem::GetLastModified(FileSystemEntry& entry)
{
    Mutex::AutoLock lock(m_Mutex);
    const Node* node = Find(entry.Path());
    return node ? node->lastModified : DateTime();
}

bool MemoryFileSystem::IsLocked(FileSystemEntry& entry)
{
    Mutex::AutoLock lock(m_Mutex);
    const Node* node = Find(entry.Path());
    return node && node->isWritten;
}

bool MemoryFileSystem::SetAttributes(FileSystemEntry& entry, uint32_t mask, uint32_t values)
{
    Mutex::AutoLock lock(m_Mutex);
    Node* node = Find(entry.Path());
    // The bits of the mask are cleared before the values go in: attributes 6 with mask 2 and
    // values 0 become 4.
    if (node)
        node->attributes = (node->attributes & ~mask) | values;
    return node;
}

bool MemoryFileSystem::Enumerate(const char* directory, dynamic_array<FileEntryInfo>& found, bool recursive, uint64_t&,
                                 uint32_t filterFlags)
{
    Mutex::AutoLock lock(m_Mutex);
    const core::string directoryKey = ToKey(directory);
    if (m_Nodes.find(directoryKey) == m_Nodes.end())
        return false;
    for (const auto& [key, node] : GetContents(directoryKey))
    {
        // For "data/a/b" in "data" the name starts at 5, and the slash found at 6 shows that it
        // lies deeper. The empty key is the root, which is among its own contents and is left out.
        const size_t nameStart = directoryKey.empty() ? 0 : directoryKey.size() + 1;
        if (key.empty() || (!recursive && key.find('/', nameStart) != core::string::npos) ||
            IsFilteredFromEnumeration(GetLastPathNameComponent(key), !node.data, false, filterFlags))
            continue;
        FileEntryInfo& info = found.emplace_back();
        info.path = IsAbsolutePath(directory) ? AppendPathName(m_Prefix, node.displayName) : node.displayName;
        info.lastModified = node.lastModified;
        info.isDirectory = !node.data;
    }
    return true;
}

// --- Changes ---

bool MemoryFileSystem::CreateFile(FileSystemEntry& entry)
{
    Mutex::AutoLock lock(m_Mutex);
    if (Find(entry.Path()))
        return false;
    GetOrCreateFile(entry.Path());
    return true;
}

bool MemoryFileSystem::CreateDirectory(FileSystemEntry& entry)
{
    Mutex::AutoLock lock(m_Mutex);
    entry.error = Find(entry.Path()) ? kFileErrorAlreadyExists : kFileErrorNone;
    if (entry.error != kFileErrorNone)
        return false;
    m_Nodes[ToKey(entry.Path())].displayName = StripPrefix(entry.Path());
    return true;
}

bool MemoryFileSystem::Delete(FileSystemEntry& entry, bool recursive)
{
    const core::string key = ToKey(entry.Path());
    Mutex::AutoLock lock(m_Mutex);
    const auto found = m_Nodes.find(key);
    if (key.empty() || found == m_Nodes.end())
        return false;
    if (!found->second.data)
    {
        const auto contents = GetContents(key);
        if (!recursive && !contents.empty())
            return false;
        // The directory's own node is not among its contents, so the iterator to it is still valid
        // for the erase below.
        m_Nodes.erase(contents.begin(), contents.end());
    }
    m_Nodes.erase(found);
    return true;
}

bool MemoryFileSystem::Copy(FileSystemEntry& source, FileSystemEntry& destination)
{
    Mutex::AutoLock lock(m_Mutex);
    Node* from = Find(source.Path());
    const Node* old = Find(destination.Path());
    // Comparing the nodes also catches a copy onto itself under a name that differs only in case.
    if (!from || !from->data || from->isWritten || old == from || (old && !old->data))
        return false;
    Node& to = GetOrCreateFile(destination.Path());
    // The reference for the destination is taken before its old data is let go. Handles still open
    // on the old data keep it alive. Both nodes get the mark, as either may be the first to be
    // written.
    from->data->Retain();
    to.SetData(from->data);
    to.isWritten = false;
    from->sharesData = to.sharesData = true;
    return true;
}

bool MemoryFileSystem::Move(FileSystemEntry& source, FileSystemEntry& destination)
{
    const core::string from = ToKey(source.Path()), to = ToKey(destination.Path());
    const core::string toName(StripPrefix(destination.Path()));
    Mutex::AutoLock lock(m_Mutex);
    const Node* moved = Find(from);
    const Node* old = Find(to);
    const auto contents = GetContents(from);
    // The root can't move, nor a directory into itself, nor anything onto a directory or a file
    // being written. One file being written inside a directory holds back the whole move. All this
    // is tested before a node is taken out, so a refusal changes nothing.
    if (from.empty() || !moved || moved->isWritten || from == to || core::BeginsWith(to, from + "/") ||
        (old && (!old->data || old->isWritten)) ||
        std::ranges::any_of(contents, [](const auto& entry) { return entry.second.isWritten; }))
        return false;

    // All leave before the first arrives: a directory may move up into the place of its parent.
    dynamic_array<Nodes::node_type> nodes;
    // The iterator steps on before its node is taken out, because from a node outside the map
    // there is no way to the next.
    for (auto entry = contents.begin(); entry != contents.end();)
        nodes.push_back(m_Nodes.extract(entry++));
    nodes.push_back(m_Nodes.extract(from));
    for (Nodes::node_type& node : nodes)
    {
        core::string& name = node.mapped().displayName;
        // Moving "data" to "Save" turns the name "Data/Level.bin" into "Save/Level.bin", and the
        // key "data/level.bin" into "save/level.bin".
        name = toName + name.substr(from.size());
        node.key() = to + node.key().substr(from.size());
        // An insert doesn't replace a node that has the same key, so the old file at the
        // destination has to go first.
        m_Nodes.erase(node.key());
        m_Nodes.insert(std::move(node));
    }
    return true;
}

// --- Open files ---

static MemoryFileHandle* GetHandle(const FileSystemEntry& entry)
{
    return static_cast<MemoryFileHandle*>(entry.openHandle);
}

bool MemoryFileSystem::Open(FileSystemEntry& entry, FileMode mode, uint32_t)
{
    const ProfilerMarker::AutoSample sample(s_Open);
    const bool isReading = mode == kFileModeRead;
    Mutex::AutoLock lock(m_Mutex);
    Node* node = isReading ? Find(entry.Path()) : &GetOrCreateFile(entry.Path());
    if (!node || node->isWritten || (!node->data && !isReading))
        return false;
    if (!isReading)
    {
        // The clone has to come before the file is emptied, or the copy that shares the data would
        // lose its bytes too. Handles already reading the shared data keep the old bytes.
        if (std::exchange(node->sharesData, false))
            node->SetData(node->data->Clone());
        if (mode == kFileModeWrite)
            node->data->SetLength(0);
        node->isWritten = true;
    }
    if (node->data)
        node->data->Retain();
    // The handle takes over one reference: for a file the one just added, for a directory the
    // first one of the new, empty data.
    MemoryFileHandle* handle = new MemoryFileHandle(node->data ? node->data : new MemoryBlockData, mode);
    if (mode == kFileModeAppend)
        handle->Seek(0, kSeekEnd);
    entry.handler = this;
    entry.accessor = this;
    entry.openHandle = handle;
    return true;
}

bool MemoryFileSystem::Close(FileSystemEntry& entry)
{
    const ProfilerMarker::AutoSample sample(s_Close);
    // The handle has to give back its reference before the count is tested. One reference left
    // then means that only the node holds the data. While another handle is open on it, even one
    // that reads, a file marked as written stays so.
    delete GetHandle(entry);
    entry.openHandle = nullptr;
    Mutex::AutoLock lock(m_Mutex);
    if (Node* node = Find(entry.Path()); node && node->data && node->data->HasOneReference())
        node->isWritten = false;
    return true;
}

bool MemoryFileSystem::ReadAt(FileSystemEntry& entry, uint64_t position, uint64_t size, void* buffer,
                              uint64_t& bytesRead, uint32_t)
{
    const ProfilerMarker::AutoSample sample(s_Read);
    return GetHandle(entry) && GetHandle(entry)->ReadAt(position, size, buffer, bytesRead);
}

bool MemoryFileSystem::Read(FileSystemEntry& entry, uint64_t size, void* buffer, uint64_t& bytesRead, uint32_t flags)
{
    return ReadAt(entry, GetPosition(entry), size, buffer, bytesRead, flags);
}

bool MemoryFileSystem::WriteAt(FileSystemEntry& entry, uint64_t position, uint64_t size, const void* bytes,
                               uint64_t& bytesWritten)
{
    const ProfilerMarker::AutoSample sample(s_Write);
    return GetHandle(entry) && GetHandle(entry)->WriteAt(position, size, bytes, bytesWritten);
}

bool MemoryFileSystem::Write(FileSystemEntry& entry, uint64_t size, const void* bytes, uint64_t& bytesWritten)
{
    return WriteAt(entry, GetPosition(entry), size, bytes, bytesWritten);
}

bool MemoryFileSystem::Seek(FileSystemEntry& entry, int64_t offset, FileSeekOrigin origin)
{
    return GetHandle(entry) && GetHandle(entry)->Seek(offset, origin);
}

uint64_t MemoryFileSystem::GetPosition(FileSystemEntry& entry)
{
    return GetHandle(entry) ? GetHandle(entry)->GetPosition() : 0;
}

bool MemoryFileSystem::SetLength(FileSystemEntry& entry, uint64_t length)
{
    return GetHandle(entry) && GetHandle(entry)->SetLength(length);
}

uint64_t MemoryFileSystem::GetSize(FileSystemEntry& entry)
{
    const ProfilerMarker::AutoSample sample(s_Size);
    // An open entry asks its own data, since the file at that path may have been deleted or
    // replaced in the meantime.
    if (GetHandle(entry))
        return GetHandle(entry)->GetSize();
    Mutex::AutoLock lock(m_Mutex);
    const Node* node = Find(entry.Path());
    return node && node->data ? node->data->GetLength() : 0;
}
