#pragma once

#include "Runtime/Graphics/RenderTextures/CopyTexture.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Logging/LogEntry.h"

// These are asked before a copy or a conversion. False, with an error in the log, when it cannot be done.

template <class... Arguments>
bool RefuseTextureCopy(const Texture* texture, const char* format, Arguments... arguments)
{
    LogErrorObject(Object::PointerToID(texture), format, arguments...);
    return false;
}

/// Whether there are two textures, and the device has them.
bool CheckCopyTextureArguments(Texture* source, Texture* destination);
/// Checks this, and that both have these elements and levels.
bool CheckCopyTextureElements(const TextureLevel& source, const TextureLevel& destination);
