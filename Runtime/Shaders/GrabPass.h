#pragma once

class Camera;
class GrabPassRecordMap;
class ShaderPass;
class ShaderPropertySheet;

// Grab passes draw nothing. They copy what the camera has drawn so far into a texture, which the passes after them find
// by its name: "_GrabTexture", or one that the shader gives. Those of the first name copy each time; those of another
// one only the first time that a camera meets the name.
//
//     PrepareGrabPass(records, pass, camera);    // for a render loop, which draws in jobs
//     pass.ApplyPass({..., .grabRecords = &records});
//     ...
//     ReleaseGrabTextures();                     // when the camera is done
//
// On the main thread, except for ApplyPreparedGrabPass.

/// Returns false when there is no texture for it. The camera's target must be active.
bool PrepareGrabPass(GrabPassRecordMap& records, const ShaderPass& pass, Camera& camera);
/// Called on the thread that draws. `outProperties` gets the texture.
void ApplyPreparedGrabPass(const ShaderPass& pass, const GrabPassRecordMap& records,
                           ShaderPropertySheet& outProperties);
/// Does both at once, for those who have prepared nothing.
void ApplyGrabPassImmediate(const ShaderPass& pass, ShaderPropertySheet& outProperties);

void ReleaseGrabTextures();
/// Call it after all borrowed textures are gone.
void ForgetGrabTextures();
