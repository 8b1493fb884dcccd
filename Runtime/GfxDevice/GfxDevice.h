#pragma once

/// Whether the graphics device is there.
inline bool IsGfxDevice()
{
    return false; // Provisional: there are no graphics devices yet.
}
