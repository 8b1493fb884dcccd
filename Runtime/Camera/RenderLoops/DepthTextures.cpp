#include "Runtime/Camera/Camera.h"

// Provisional: cameras have no textures of how far things are away.

void Camera::UpdateDepthTextures(CullResults&, GlobalShaderProperties&, uint32_t) {}
void Camera::UpdateODSWorldTexture(CullResults&, GlobalShaderProperties&, uint32_t) {}
