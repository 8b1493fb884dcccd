// Images of canvases.
#pragma shader UI/Default
#pragma include UIPass.glsl
