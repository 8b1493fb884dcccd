/*
 * Lets libavformat read from a MediaLoader through callbacks. Read serves bytes from a few cached
 * pieces, ordered by their last use, and calls Load when none has the position. Seek merely moves
 * the position, so loading waits for the next read.
 */
#include "Host/Media/LoaderStream.h"

#include <algorithm>
#include <cstring>

// LibAV::Get must not return null here. The context keeps a pointer to this object, which must
// therefore stay at its address.
Host::LoaderStream::LoaderStream(std::unique_ptr<MediaLoader> loader) : m_Loader(std::move(loader))
{
    constexpr int kBufferSize = 32768;
    const LibAV& av = *LibAV::Get();
    auto* buffer = static_cast<unsigned char*>(av.av_malloc(kBufferSize));
    m_Context = av.avio_alloc_context(
        buffer, kBufferSize, 0, this,
        [](void* self, uint8_t* out, int size) { return static_cast<LoaderStream*>(self)->Read(out, size); }, nullptr,
        [](void* self, int64_t offset, int origin) { return static_cast<LoaderStream*>(self)->Seek(offset, origin); });
    // Without a context, nobody else frees the buffer.
    if (!m_Context)
        av.av_freep(&buffer);
}

Host::LoaderStream::~LoaderStream()
{
    const LibAV& av = *LibAV::Get();
    if (m_Context)
        av.av_freep(&m_Context->buffer); // the library may have replaced the buffer
    av.avio_context_free(&m_Context);
}

int Host::LoaderStream::Read(uint8_t* out, int size)
{
    if (m_Position >= m_Loader->GetSize())
        return AVERROR_EOF;
    const auto piece = std::ranges::find_if(m_Pieces, [&](const Piece& piece) { return piece.Contains(m_Position); });
    // The piece that was found moves to the front and the ones before it move back: A B C becomes
    // C A B.
    if (piece != m_Pieces.end())
        std::rotate(m_Pieces.begin(), piece, piece + 1);
    else if (!Load())
        return AVERROR(EIO);
    const Piece& first = m_Pieces.front();
    // A read ends with its piece, and the library asks again for the rest. At 131000 in a piece
    // that ends at 131072, it gets 72 bytes.
    const auto count = int(std::min<uint64_t>(uint64_t(size), first.GetEnd() - m_Position));
    std::memcpy(out, first.bytes.data.get() + (m_Position - first.offset), size_t(count));
    m_Position += uint64_t(count);
    return count;
}

/// The first piece becomes the one that begins here.
bool Host::LoaderStream::Load()
{
    constexpr uint64_t kMinSize = 128 * 1024;
    constexpr uint64_t kMaxSize = 1024 * 1024;
    // A piece that ends right here means reading in sequence. The size then doubles from 128 KB up
    // to 1 MB, while a jump elsewhere starts small again. It is computed before the rotation moves
    // the pieces.
    const auto last = std::ranges::find(m_Pieces, m_Position, &Piece::GetEnd);
    const uint64_t size = last == m_Pieces.end() ? kMinSize : std::clamp(last->bytes.size * 2, kMinSize, kMaxSize);
    // The piece unused for longest comes to the front and is replaced.
    std::rotate(m_Pieces.begin(), m_Pieces.end() - 1, m_Pieces.end());
    m_Pieces.front() = {}; // its memory can be used again
    m_Pieces.front() = {m_Position, m_Loader->Load(m_Position, size)};
    return m_Pieces.front().bytes.size > 0;
}

int64_t Host::LoaderStream::Seek(int64_t offset, int origin)
{
    const auto size = int64_t(m_Loader->GetSize());
    // A question about the size, which leaves the position alone.
    if (origin & AVSEEK_SIZE)
        return size;
    origin &= ~AVSEEK_FORCE;
    const int64_t position = offset + (origin == SEEK_CUR ? int64_t(m_Position) : origin == SEEK_END ? size : 0);
    if (position < 0)
        return AVERROR(EINVAL);
    // A position past the end is accepted, and Read then reports the end of the file.
    m_Position = uint64_t(position);
    return position;
}
