#include "Modules/Video/VideoMediaOutput.h"

// Provisional: films have no pictures until there are outputs.
std::unique_ptr<VideoMediaOutput> CreateVideoMediaOutput(VideoMedia& media, bool textureOutput, uint32_t frameCount)
{
    return nullptr;
}
