#pragma once

/// Lets go of what copies between textures keep on the graphics device.
// Provisional: there are no such copies.
inline void ReleaseBlitResources() {}
