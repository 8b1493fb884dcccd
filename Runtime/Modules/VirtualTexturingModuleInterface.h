#pragma once

#include "Runtime/Math/RectInt.h"
#include "Runtime/Modules/ModuleInterfaces.h"

class RenderTexture;

/// What the engine asks of textures that are in memory only tile by tile.
class VirtualTexturingModuleInterface
{
public:
    virtual void Initialize() = 0; ///< there is a graphics device

    /// The part of a picture tells which tiles were looked at. Unknown resolvers do nothing.
    virtual void ProcessFeedback(uint32_t resolver, RenderTexture& texture, int32_t slice, int32_t mip,
                                 const RectInt& part) = 0;

protected:
    ~VirtualTexturingModuleInterface() = default;
};
