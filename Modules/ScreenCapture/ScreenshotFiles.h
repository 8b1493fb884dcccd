#pragma once

#include "Runtime/Core/String.h"

/// Pictures of the screen as PNG files: of the frame that is drawn next. Main thread only, though a thread of their own
/// writes them.
class ScreenshotFiles
{
public:
    static ScreenshotFiles& Get();

    /// Asks for a screenshot. There is one a frame, and the last request counts.
    void Request(core::string_ref path, int32_t superSize, int32_t stereoMode);

    /// When a frame has been drawn.
    void Update();
    /// Waits until the last file is written.
    void Wait();

private:
    struct PendingFile
    {
        core::string path; ///< empty: nobody has asked
        int32_t superSize = 0;
        int32_t stereoMode = 0;
    };
    PendingFile m_Pending;
};
