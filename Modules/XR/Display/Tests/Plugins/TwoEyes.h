#pragma once

#include <cstdint>

/// What tests and their headset say to each other: the interface 0x2EE5, 1 of the plug-in.
struct TwoEyesControl
{
    // The engine's wishes of the last frame, and how often each function was called
    uint32_t textureLayout;
    float viewportWidth;
    uint64_t changes;
    int32_t starts, frames, submits, stops;

    // The test's
    uint32_t supportedLayouts; ///< 1: an array; 4: a texture for each eye
    bool sharesTexture;        ///< both eyes in one picture, side by side
    bool keepsOneCullingPass;  ///< else each eye has its own
    int32_t result;            ///< of the next frame
    uint8_t isFocusLost;
    void* nativeTexture; ///< for the left eye
};
