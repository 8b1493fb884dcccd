#pragma once

struct NativeTypeRecord;

/// No game object, no component and no manager of the scene.
bool IsPlainAssetType(const NativeTypeRecord& type);

/// Assets that awake one by one while a scene is still being read: materials, sprites, animation clips, textures of all
/// kinds, audio clips and meshes.
bool IsEarlyIntegratedAssetType(const NativeTypeRecord& type);

/// Those among them that cost the main thread the most.
bool IsLargeAssetType(const NativeTypeRecord& type);
