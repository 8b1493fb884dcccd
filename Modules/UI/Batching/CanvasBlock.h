#pragma once

#include "Modules/UI/Batching/SplitInstruction.h"

#include <span>

/// The settings for all that a canvas draws.
struct CanvasBlockSettings
{
    bool operator==(const CanvasBlockSettings& other) const = default;

    VertexChannelLayout layout;
    uint32_t vertexStride;
    bool convertsColors; ///< to linear ones
    bool isOnScreen;     ///< things without height or width are not seen there
};

/// The geometry of some neighbouring instructions of a canvas, in the canvas's space. It stays as it is: when one of
/// them changes, another block takes its place, while geometry jobs may still read this one.
struct CanvasBlock final : SharedObject
{
    using SharedObject::SharedObject;

    void Fill(std::span<const CanvasRendererHandle* const> handles, const CanvasBlockSettings& settings);

    dynamic_array<SplitInstruction> parts{kMemRenderer}; ///< of all that have any, seen or not
    dynamic_array<uint8_t> vertices{kMemRenderer};
    dynamic_array<uint16_t> indices{kMemRenderer};
    MinMaxAABB bounds;      ///< of what is seen
    bool isInOrder = false; ///< the CanvasDrawOrder knows its parts

private:
    ~CanvasBlock() override = default;
};
