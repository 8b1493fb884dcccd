#pragma once

#include <cstdint>

/// Where a head-mounted display wants details, and where fewer pixels will do. Plug-ins know the layout. It must stay
/// as long as a device draws with it.
struct FoveatedRenderingConfiguration
{
    /// Where an eye looks, as a fraction of the screen from its left and upper edge.
    struct Focus
    {
        float x;
        float y;
    };

    float level; ///< from 0 (all details everywhere) to 1
    Focus focuses[2];
    int32_t screenWidth;
    int32_t screenHeight;
    // The device's own size for it: the targets need only that many pixels.
    mutable int32_t physicalWidth;
    mutable int32_t physicalHeight;
};
static_assert(sizeof(FoveatedRenderingConfiguration) == 36);
