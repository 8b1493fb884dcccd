// The colours of trees.
#pragma shader Hidden/Nature/Grovewright Albedo Rendertex
#pragma include TreePicture.glsl
