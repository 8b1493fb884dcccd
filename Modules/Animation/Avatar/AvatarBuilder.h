#pragma once

#include "Modules/Animation/Avatar/Avatar.h"

class GameObject;
class Transform;

/// Makes an avatar for the transforms below a game object. For a human, the description says which of them are its
/// bones, and how it stands with its arms stretched out. Returns an error text, which is empty on success; after an
/// error the avatar is as it was.
core::string BuildAvatar(Avatar& avatar, GameObject& root, const HumanDescription& description, bool isHuman);

/// Rebuilds the avatar's data from its description, with all transforms. Animators need this when their transforms are
/// not those of the avatar. The avatar may be null. Returns null when it cannot be done, which is logged.
AvatarConstant* BuildAvatarConstantForHierarchy(const Avatar* avatar, GameObject& root, RuntimeAllocator& allocator);

/// Finds the transform in this subtree that the avatar fits best, or returns null when it fits none. Without the
/// transform hierarchy, only names can tell.
Transform* FindAvatarRoot(const AvatarConstant& avatar, Transform& root, bool hasTransformHierarchy);
