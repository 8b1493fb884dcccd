#pragma once

#include <span>

class Material;
class ShaderPropertySheet;
class VisualEffect;
struct VFXMapping;
struct VFXTaskDesc;

// These hand the values, buffers and textures that an effect's tasks name to the shaders that draw, and "bakedTexture"
// with the curves of the effect's batch. Main thread; the effect has an instance.

/// Sets the values of a task. With `perCamera`, temporary buffers are those of the camera that is being prepared.
/// `ownValues` are the values that each effect of a batch brings itself when it is drawn.
void PrepareTaskMaterial(VisualEffect& effect, Material& material, const VFXTaskDesc& task, bool perCamera,
                         std::span<const VFXMapping> ownValues = {});
void FillTaskProperties(VisualEffect& effect, ShaderPropertySheet& properties, const VFXTaskDesc& task, bool perCamera);
/// Sets only one of a task's values.
void SetTaskValue(VisualEffect& effect, ShaderPropertySheet& properties, const VFXMapping& value);
