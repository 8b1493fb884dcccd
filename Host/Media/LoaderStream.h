#pragma once

#include "Host/Media/LibAV.h"
#include "Host/Media/MediaReader.h"

#include <array>

namespace Host
{
/// Lets the libraries read a film through a loader. They read in small steps; the loader is asked for larger pieces,
/// which grow while the reading goes straight on.
class LoaderStream
{
public:
    explicit LoaderStream(std::unique_ptr<MediaLoader> loader);
    LoaderStream(const LoaderStream&) = delete;
    ~LoaderStream();

    /// Returns null when there is no memory.
    AVIOContext* GetContext() const { return m_Context; }

private:
    struct Piece
    {
        bool Contains(uint64_t place) const { return place >= offset && place < GetEnd(); }
        uint64_t GetEnd() const { return offset + bytes.size; }

        uint64_t offset = 0;
        MediaBytes bytes;
    };

    int Read(uint8_t* out, int size);
    int64_t Seek(int64_t offset, int origin);
    bool Load();

    const std::unique_ptr<MediaLoader> m_Loader;
    AVIOContext* m_Context;
    uint64_t m_Position = 0;
    std::array<Piece, 4> m_Pieces; // the one that was used last first: pictures and sounds may lie far apart
};
} // namespace Host
