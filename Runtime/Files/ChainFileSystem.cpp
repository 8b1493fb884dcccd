/*
 * Presents several file system handlers as one by putting each request to the children in turn,
 * the newest first. FindChild does the walking and stops at the first child that says yes; the
 * methods differ in what they ask. Size, date and kind come from the child in which the entry
 * exists, found by FindOwner. The requests at the end, such as Delete or Copy, go straight to the
 * children, so one that refuses passes the request on to those added before it. Enumerate alone
 * visits all of them on purpose.
 */
#include "Runtime/Files/ChainFileSystem.h"

/// The first child that answers true; null when none does.
template <class Question>
FileSystemHandler* ChainFileSystem::FindChild(Question question)
{
    // Counts down with an unsigned index: the test comes before the decrement, so three children
    // are visited as 2, 1, 0, and an empty list ends at once.
    for (size_t i = m_Children.size(); i-- > 0;)
        if (question(*m_Children[i]))
            return m_Children[i];
    return nullptr;
}

// Existence decides ownership: if two children have the entry, the one added later hides the
// other. The search runs anew at each call.
FileSystemHandler* ChainFileSystem::FindOwner(FileSystemEntry& entry)
{
    return FindChild([&](FileSystemHandler& child) { return child.Exists(entry); });
}

bool ChainFileSystem::Open(FileSystemEntry& entry, FileMode mode, uint32_t options)
{
    // The pointer that FindChild returns turns into the bool: it is null when no child could open
    // the entry.
    return FindChild([&](FileSystemHandler& child) { return child.Open(entry, mode, options); });
}

// --- What only the owner of an entry knows ---

uint64_t ChainFileSystem::GetSize(FileSystemEntry& entry)
{
    FileSystemHandler* owner = FindOwner(entry);
    // 0 can mean an empty file or that no child has the entry; Exists tells them apart.
    return owner ? owner->GetSize(entry) : 0;
}

DateTime ChainFileSystem::GetLastModified(FileSystemEntry& entry)
{
    FileSystemHandler* owner = FindOwner(entry);
    return owner ? owner->GetLastModified(entry) : DateTime();
}

bool ChainFileSystem::IsDirectory(FileSystemEntry& entry)
{
    FileSystemHandler* owner = FindOwner(entry);
    return owner && owner->IsDirectory(entry);
}

bool ChainFileSystem::IsFile(FileSystemEntry& entry)
{
    FileSystemHandler* owner = FindOwner(entry);
    return owner && owner->IsFile(entry);
}

bool ChainFileSystem::IsHidden(FileSystemEntry& entry)
{
    FileSystemHandler* owner = FindOwner(entry);
    return owner && owner->IsHidden(entry);
}

bool ChainFileSystem::IsSymLink(FileSystemEntry& entry)
{
    FileSystemHandler* owner = FindOwner(entry);
    return owner && owner->IsSymLink(entry);
}

// --- What any child may answer, or do ---

core::string ChainFileSystem::ToAbsolutePath(core::string_ref path)
{
    core::string absolute(path);
    // A changed path counts as an answer. A child that returns the path as it came lets the next
    // one try, and if none changes it, the result equals the input.
    FindChild(
        [&](FileSystemHandler& child)
        {
            absolute = child.ToAbsolutePath(path);
            return absolute != path;
        });
    return absolute;
}

const char* ChainFileSystem::GetFileName(const char* path)
{
    const char* name = nullptr;
    // The assignment inside the test keeps the pointer, since FindChild itself returns the child
    // and not its answer.
    FindChild([&](FileSystemHandler& child) { return (name = child.GetFileName(path)) != nullptr; });
    return name;
}

bool ChainFileSystem::Enumerate(const char* directory, dynamic_array<FileEntryInfo>& found, bool recursive,
                                uint64_t& totalSize, uint32_t filterFlags)
{
    bool hasAnswer = false;
    FindChild(
        [&](FileSystemHandler& child)
        {
            hasAnswer |= child.Enumerate(directory, found, recursive, totalSize, filterFlags);
            // Answering false keeps FindChild going, so the children all add to the same list and
            // total. Nothing here removes an entry that two of them report.
            return false;
        });
    return hasAnswer;
}

// Passes a method's own arguments on to the children, by reference. The commas of a call such as
// Copy(source, destination) lie inside its parentheses, so the macro still sees one argument.
#define ANY_CHILD(call) FindChild([&](FileSystemHandler& child) { return child.call; })

bool ChainFileSystem::OwnsPath(core::string_ref path)
{
    return ANY_CHILD(OwnsPath(path));
}
bool ChainFileSystem::IsAbsolutePath(core::string_ref path)
{
    return ANY_CHILD(IsAbsolutePath(path));
}
bool ChainFileSystem::GetParentDirectory(const char* path, core::string& parent)
{
    return ANY_CHILD(GetParentDirectory(path, parent));
}
bool ChainFileSystem::IsLocked(FileSystemEntry& entry)
{
    return ANY_CHILD(IsLocked(entry));
}
bool ChainFileSystem::SetAttributes(FileSystemEntry& entry, uint32_t mask, uint32_t values)
{
    return ANY_CHILD(SetAttributes(entry, mask, values));
}
bool ChainFileSystem::CreateFile(FileSystemEntry& entry)
{
    return ANY_CHILD(CreateFile(entry));
}
bool ChainFileSystem::CreateDirectory(FileSystemEntry& entry)
{
    return ANY_CHILD(CreateDirectory(entry));
}
bool ChainFileSystem::Delete(FileSystemEntry& entry, bool recursive)
{
    return ANY_CHILD(Delete(entry, recursive));
}
bool ChainFileSystem::ResolveRealPath(FileSystemEntry& entry, FileSystemEntry& resolved)
{
    return ANY_CHILD(ResolveRealPath(entry, resolved));
}
bool ChainFileSystem::Lock(FileSystemEntry& entry, FileLockOperation operation)
{
    return ANY_CHILD(Lock(entry, operation));
}
bool ChainFileSystem::Copy(FileSystemEntry& source, FileSystemEntry& destination)
{
    return ANY_CHILD(Copy(source, destination));
}
bool ChainFileSystem::Move(FileSystemEntry& source, FileSystemEntry& destination)
{
    return ANY_CHILD(Move(source, destination));
}
bool ChainFileSystem::ExistsOfKind(FileSystemEntry& entry, uint32_t kind)
{
    return ANY_CHILD(ExistsOfKind(entry, kind));
}
bool ChainFileSystem::GetLocalFileSystemName(FileSystemEntry& entry, core::string& path, uint64_t& offset,
                                             uint64_t& size)
{
    return ANY_CHILD(GetLocalFileSystemName(entry, path, offset, size));
}
bool ChainFileSystem::Exists(FileSystemEntry& entry)
{
    return ANY_CHILD(Exists(entry));
}
#undef ANY_CHILD
