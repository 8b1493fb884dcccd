/*
 * Keeps up to ten files open and lends out pointers into its slots. A lookup compares paths; a
 * miss closes the slot with the smallest use number and opens the new file there. A returned
 * pointer is therefore good only until a later call closes or reuses its slot.
 */
#include "Runtime/Files/AsyncReadFileCache.h"

#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <iterator>

void AsyncReadFileCache::Slot::Close()
{
    file.Close();
    path.clear();
    lastUse = 0;
}

FileWrapper* AsyncReadFileCache::GetOrOpen(core::string_ref path, bool asItIsNow)
{
    if (path.empty())
        return nullptr;

    ++m_UseCount;
    for (Slot& slot : m_Slots)
    {
        if (slot.path != path)
            continue;
        if (asItIsNow && slot.file.IsReplaced())
        {
            slot.Close();
            break;
        }
        slot.lastUse = m_UseCount;
        return &slot.file;
    }

    // A closed slot has lastUse 0, so it is taken before an open file is given up.
    Slot& slot = *std::min_element(std::begin(m_Slots), std::end(m_Slots),
                                   [](const Slot& a, const Slot& b) { return a.lastUse < b.lastUse; });
    slot.Close();
    if (!slot.file.Open(path, kFileModeRead))
    {
        LogError("Could not open file %s for read", core::string(path).c_str());
        return nullptr;
    }
    slot.path = path;
    slot.lastUse = m_UseCount;
    return &slot.file;
}

void AsyncReadFileCache::CloseFile(core::string_ref path)
{
    if (path.empty())
        return;
    for (Slot& slot : m_Slots)
        if (slot.path == path)
            slot.Close();
}

void AsyncReadFileCache::CloseAll()
{
    for (Slot& slot : m_Slots)
        slot.Close();
}
