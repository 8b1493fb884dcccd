#pragma once

#include "Modules/Video/VideoMediaInfo.h"
#include "Runtime/Files/File.h"

#include <atomic>
#include <memory>

class IWWWStream;

/// The bytes of a film: a stretch of a file, or a download. One thread at a time.
///
///     std::unique_ptr<VideoDataProvider> data = OpenVideoData(path, offset, 0);
///     if (data && data->ReadAt(0, sizeof header, &header) == sizeof header)
///         ...
class VideoDataProvider
{
public:
    virtual ~VideoDataProvider() = default;

    virtual uint64_t GetSize() const = 0;
    /// Reads bytes, and returns how many there were. Positions begin with the stretch.
    virtual uint64_t ReadAt(uint64_t position, uint64_t count, void* buffer) = 0;
};

/// Opens `size` bytes from `offset` on, or as many as there are; 0 stands for all up to the end. Returns null when the
/// file can't be opened. If the location lies in the network, it waits for the whole download, or until somebody sets
/// `isCancelled`.
std::unique_ptr<VideoDataProvider> OpenVideoData(const core::string& location, uint64_t offset, uint64_t size,
                                                 const std::atomic<bool>& isCancelled = false);

/// Reads from the file each time.
class VideoDataFileProvider final : public VideoDataProvider
{
public:
    bool Open(core::string_ref path, uint64_t offset, uint64_t size);

    uint64_t GetSize() const override { return m_Size; }
    uint64_t ReadAt(uint64_t position, uint64_t count, void* buffer) override;

private:
    File m_File;
    uint64_t m_Start = 0;
    uint64_t m_Size = 0;
};

/// Keeps the whole download in memory.
class VideoDataDownloadProvider final : public VideoDataProvider
{
public:
    /// Waits for the stream's end. Returns false when nothing has come.
    bool Download(IWWWStream& stream, uint64_t offset, uint64_t size, const std::atomic<bool>& isCancelled = false);

    uint64_t GetSize() const override { return m_Bytes.size(); }
    uint64_t ReadAt(uint64_t position, uint64_t count, void* buffer) override;

private:
    dynamic_array<uint8_t> m_Bytes{kMemVideo};
};

/// The path to open, or the address as it is. "file://" is left out; the rest may be written as in an address, with
/// "%20" for a space.
core::string ResolveMediaPath(const core::string& location);

/// Finds the kind by the file's extension. Addresses in the network without a known one are the platform's.
VideoMediaKind DetectVideoMediaKind(const core::string& location);
