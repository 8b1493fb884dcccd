#pragma once

#include "Modules/Animation/Avatar/Avatar.h"

class GameObject;
class Transform;

/// Makes an avatar for the transforms below a game object. Of a human, the description says which of them are its
/// bones, and how it stands with its arms stretched out. Returns what is wrong, or nothing; the avatar stays as it was
/// then.
core::string BuildAvatar(Avatar& avatar, GameObject& root, const HumanDescription& description, bool isHuman);

/// Builds the avatar's data anew from its description, with all transforms. Animators need this when their transforms
/// are not those of the avatar. The avatar may be null. Returns null when it cannot be done, which is logged.
AvatarConstant* BuildAvatarConstantForHierarchy(const Avatar* avatar, GameObject& root, RuntimeAllocator& allocator);

/// The transform in this subtree that the avatar fits best, or null when it fits none. Without the hierarchy, only
/// names can tell.
Transform* FindAvatarRoot(const AvatarConstant& avatar, Transform& root, bool hasTransformHierarchy);
