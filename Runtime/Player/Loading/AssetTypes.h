#pragma once

struct NativeTypeRecord;

/// Whether it is no game object, no component and no manager of the scene.
bool IsPlainAssetType(const NativeTypeRecord& type);

/// Whether such assets awake one by one while a scene is still being read: materials, sprites, animation clips,
/// textures of all kinds, audio clips and meshes.
bool IsEarlyIntegratedAssetType(const NativeTypeRecord& type);

/// Whether it is one of those that cost the main thread the most.
bool IsLargeAssetType(const NativeTypeRecord& type);
