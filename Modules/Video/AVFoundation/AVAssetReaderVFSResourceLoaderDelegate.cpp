/*
 * Serves byte ranges of a film to the media reader, from a provider opened on one part of a file.
 */
#include "Modules/Video/AVFoundation/AVAssetReaderVFSResourceLoaderDelegate.h"

#include "Modules/Video/AVFoundation/VideoReadBuffers.h"

#include <algorithm>

std::unique_ptr<AVAssetReaderVFSResourceLoaderDelegate>
AVAssetReaderVFSResourceLoaderDelegate::Open(const core::string& path, uint64_t offset, uint64_t size)
{
    auto loader = std::make_unique<AVAssetReaderVFSResourceLoaderDelegate>();
    return loader->m_Data.Open(path, offset, size) ? std::move(loader) : nullptr;
}

Host::MediaBytes AVAssetReaderVFSResourceLoaderDelegate::Load(uint64_t offset, uint64_t size)
{
    // The inner minimum keeps the unsigned subtraction from wrapping when the offset lies past the
    // end. Of 10 MB, a request for 8 MB at 7 MB gets 3 MB.
    size = std::min({size, kMaxLoadSize, m_Data.GetSize() - std::min(offset, m_Data.GetSize())});
    if (size == 0)
        return {};
    const std::shared_ptr<uint8_t> block = VideoReadBuffers::AcquireBlock(size);
    return {block, block ? m_Data.ReadAt(offset, size, block.get()) : 0};
}
