#include "Runtime/Camera/Camera.h"

bool Camera::RenderToCubemap(Texture*, uint32_t, StereoEye)
{
    return false;
}
