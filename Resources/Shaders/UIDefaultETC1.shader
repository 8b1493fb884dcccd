// Images whose alpha is a texture of its own.
#pragma shader UI/DefaultETC1
#define HAS_ALPHA_TEXTURE
#pragma property _AlphaTex texture white
#pragma include UIPass.glsl
