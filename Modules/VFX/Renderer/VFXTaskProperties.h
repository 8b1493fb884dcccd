#pragma once

#include <span>

class Material;
class ShaderPropertySheet;
class VisualEffect;
struct VFXMapping;
struct VFXTaskDesc;

// What the tasks of an effect hand to the shaders that draw: the values, buffers and textures that they name, and
// "bakedTexture" with the curves of the effect's batch. Main thread; the effect has an instance.

/// `perCamera`: of temporary buffers, the ones of the camera that is being prepared. `ownValues` are those that each
/// effect of a batch brings itself when it is drawn.
void PrepareTaskMaterial(VisualEffect& effect, Material& material, const VFXTaskDesc& task, bool perCamera,
                         std::span<const VFXMapping> ownValues = {});
void FillTaskProperties(VisualEffect& effect, ShaderPropertySheet& properties, const VFXTaskDesc& task, bool perCamera);
/// Sets only one of a task's values.
void SetTaskValue(VisualEffect& effect, ShaderPropertySheet& properties, const VFXMapping& value);
