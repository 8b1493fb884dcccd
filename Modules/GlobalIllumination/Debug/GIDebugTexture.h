#pragma once

#include "Modules/GlobalIllumination/Systems/GITextures.h"

class EnlightenRuntimeManager;
class Texture2D;
struct Hash128;

/// A picture of what the solver works with: the surfaces of a system as they were drawn, its lightmaps, or the light of
/// each point that passes light on. Terrains, which are many systems, come as a whole: `system` is their first. The
/// caller destroys it. Null when there is nothing to be seen yet, and for types of baked light.
Texture2D* CreateGIDebugTexture(EnlightenRuntimeManager& manager, const Hash128& system, GITextureType type);
