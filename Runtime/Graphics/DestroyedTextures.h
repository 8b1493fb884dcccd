#pragma once

#include "Runtime/GfxDevice/GfxResourceID.h"

// Textures that have gone, while materials still have their numbers: shaders would find whichever texture gets the same
// number next. So a number is free only once all materials have forgotten it, which they do for many at a time. Main
// thread.

void AddDestroyedTexture(TextureID texture);
/// Before anything is drawn.
void ForgetDestroyedTextures();
