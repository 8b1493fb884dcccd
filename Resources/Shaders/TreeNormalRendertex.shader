// Which way the surfaces of trees look, as the camera sees them: x to the right, y up, z to the camera.
#pragma shader Hidden/Nature/Grovewright Normal Rendertex
#define TREE_NORMALS
#pragma include TreePicture.glsl
