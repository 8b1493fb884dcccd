#pragma once

#include "Modules/VirtualTexturing/Kit/TileSetInfo.h"

namespace TileKit
{
/// A file with tiles, ready for reading them. Behind its header it has an index, level by level and row by row.
class TileFile : public TileSetInfo
{
public:
    TileFile() = default;
    TileFile(const TileFile&) = delete;
    ~TileFile() { Close(); }

    Result Open(const char* path, ReadCallbacks& callbacks);
    void Close();

    struct Place
    {
        uint64_t offset;
        uint32_t size; ///< 0: there is no such tile. If it is that of the decoded data, nothing is compressed
        uint32_t reserved;
    };
    static_assert(sizeof(Place) == 16);
    Place FindTile(uint32_t entry) const;

    void* GetHandle() const { return m_Handle; }
    const core::string& GetPath() const { return m_Path; }

private:
    dynamic_array<Place> m_Index{kMemVirtualTexturing};
    uint32_t m_LevelBegins[kMaxLevels] = {};
    ReadCallbacks* m_Callbacks = nullptr;
    void* m_Handle = nullptr;
    core::string m_Path{kMemVirtualTexturing};
};
} // namespace TileKit
