/*
 * Opens a tile file in two passes: a plain file handle reads the header and the index, and then
 * the callbacks open the same path again for the handle that lasts. FindTile answers from the
 * index in memory and doesn't touch the file. Close goes through the callbacks given to Open, so
 * they must outlive the open file.
 */
#include "Modules/VirtualTexturing/Kit/TileFile.h"

#include "Modules/VirtualTexturing/Kit/VTPlatform.h"

namespace TileKit
{
Result TileFile::Open(const char* path, ReadCallbacks& callbacks)
{
    File* const file = VTPlatform::OpenFile(path);
    if (!file)
        return kFileError;
    Result result = Read(file);
    if (result == kOk)
    {
        // Reads the index's last entry first, so that no memory is taken for an index that the file is too short for.
        const uint64_t size = GetTable().entryCount * sizeof(Place);
        Place last;
        const bool isWhole = VTPlatform::SeekFile(file, m_Header.indexOffset + size - sizeof(Place)) &&
                             VTPlatform::ReadFile(file, &last, sizeof(last)) &&
                             VTPlatform::SeekFile(file, m_Header.indexOffset);
        if (isWhole)
            m_Index.resize(GetTable().entryCount);
        if (!isWhole || !VTPlatform::ReadFile(file, m_Index.data(), uint32_t(size)))
            result = kDamagedFile;
    }
    VTPlatform::CloseFile(file);
    if (result != kOk)
        return result;

    const TableDesc& table = GetTable();
    // Level 0 begins at 0. A table of 4x4, 2x2 and 1x1 entries has its levels begin at 0, 16 and
    // 20.
    for (uint32_t level = 1; level < table.levelCount; ++level)
        m_LevelBegins[level] = m_LevelBegins[level - 1] + table.width[level - 1] * table.height[level - 1];
    m_Path = path;
    m_Callbacks = &callbacks;
    return callbacks.Open(path, m_Handle) ? kOk : kFileError;
}

void TileFile::Close()
{
    if (m_Handle)
        m_Callbacks->Close(m_Handle);
    m_Handle = nullptr;
}

TileFile::Place TileFile::FindTile(uint32_t entry) const
{
    const TableDesc& table = GetTable();
    const uint32_t level = GetEntryLevel(entry), x = GetEntryX(entry), y = GetEntryY(entry);
    // A packed entry can name levels and tiles beyond the table. They get a size of 0, as a
    // missing tile does.
    if (level >= table.levelCount || x >= table.width[level] || y >= table.height[level])
        return {};
    return m_Index[m_LevelBegins[level] + y * table.width[level] + x];
}
} // namespace TileKit
