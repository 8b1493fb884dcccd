#pragma once

#include "Host/Media/MediaReader.h"
#include "Modules/Video/Playback/VideoDataProvider.h"

/// Lets the machine's own kit read films that lie in the engine's files, even in archives or in the middle of other
/// files.
class AVAssetReaderVFSResourceLoaderDelegate final : public Host::MediaLoader
{
public:
    /// Opens a part of a file. Returns null when the file can't be opened.
    static std::unique_ptr<AVAssetReaderVFSResourceLoaderDelegate> Open(const core::string& path, uint64_t offset,
                                                                        uint64_t size);

    uint64_t GetSize() const override { return m_Data.GetSize(); }
    /// Reads at most kMaxLoadSize bytes at once.
    Host::MediaBytes Load(uint64_t offset, uint64_t size) override;

    static constexpr uint64_t kMaxLoadSize = 4 * 1024 * 1024;

private:
    VideoDataFileProvider m_Data;
};
