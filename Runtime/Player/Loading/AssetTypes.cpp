#include "Runtime/Player/Loading/AssetTypes.h"

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/GameCode/GameObject.h"

#include <initializer_list>
#include <string_view>

bool IsPlainAssetType(const NativeTypeRecord& type)
{
    return !type.IsDerivedFrom(GameObject::GetClassType()) && !type.IsDerivedFrom(Component::GetClassType()) &&
           !type.IsDerivedFrom(LevelGameManager::GetClassType());
}

/// The classes go by their names, since the modules of some may be missing.
static bool IsAssetOfAny(const NativeTypeRecord& type, std::initializer_list<std::string_view> classNames)
{
    if (!IsPlainAssetType(type)) // like nearly all that a scene has
        return false;
    for (const NativeTypeRecord* base = &type; base; base = base->base)
        if (contains(classNames, base->className))
            return true;
    return false;
}

bool IsEarlyIntegratedAssetType(const NativeTypeRecord& type)
{
    return IsLargeAssetType(type) || IsAssetOfAny(type, {"Material", "Sprite"});
}

bool IsLargeAssetType(const NativeTypeRecord& type)
{
    return IsAssetOfAny(type, {"Texture", "AudioClip", "Mesh", "AnimationClip"});
}
