/*
 * Makes a PNG file of a requested screenshot in two stages: Update() captures the image on the
 * main thread, then a writer thread converts, encodes and stores it. A heap-allocated Screenshot
 * carries path and image across and belongs to the thread from then on. Update() waits for the
 * previous write before it starts another.
 */
#include "Modules/ScreenCapture/ScreenshotFiles.h"

#include "Modules/ImageConversion/ImageEncoders.h"
#include "Modules/ScreenCapture/CaptureScreen.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Threads/Thread.h"

#include <utility>

namespace
{
Thread& GetWriter()
{
    static Thread s_Writer;
    return s_Writer;
}

struct Screenshot
{
    core::string path;
    std::unique_ptr<Image> image;
};

/// Games look whether the file is there, and show it: it appears when it is whole. An older one stays until then.
bool WriteWhole(const Image& image, const core::string& path)
{
    // For "a.png" the data goes to "a.png.new" in the same folder first.
    const core::string unfinished = path + ".new";
    if (!EncodeImageToPNGFile(image, unfinished))
        return false;
    if (MoveFileReplacing(unfinished, path))
        return true;
    DeleteIfExists(unfinished);
    return false;
}

void* Write(void* userData)
{
    const std::unique_ptr<Screenshot> screenshot(static_cast<Screenshot*>(userData));
    Image& image = *screenshot->image;
    // Drops the alpha channel at unchanged size, here rather than on the main thread.
    image.ReformatImage(image.GetWidth(), image.GetHeight(), kFormatRGB8_UNorm, kBlitCopy);
    if (!WriteWhole(image, screenshot->path))
        LogError("Failed to store screen shot (%s)", screenshot->path.c_str());
    return nullptr;
}
} // namespace

ScreenshotFiles& ScreenshotFiles::Get()
{
    static ScreenshotFiles s_Files;
    return s_Files;
}

void ScreenshotFiles::Request(core::string_ref path, int32_t superSize, int32_t stereoMode)
{
    m_Pending = {ResolvePath(path), superSize, stereoMode};
}

void ScreenshotFiles::Update()
{
    if (m_Pending.path.empty())
        return;
    // Taken out before the capture, so a failed one isn't tried again in the next frame.
    const PendingFile file = std::exchange(m_Pending, {});
    std::unique_ptr<Image> image = CaptureScreen(file.superSize, file.stereoMode);
    if (!image)
    {
        LogError("Failed to capture screen shot");
        return;
    }
    Wait();
    GetWriter().Run(&Write, new Screenshot{file.path, std::move(image)});
}

void ScreenshotFiles::Wait()
{
    GetWriter().WaitForExit();
}
